#include "zemfilesdk/base/zem_file.h"

#include <cstdarg>
#include <string>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/file_p.h"

namespace zemsdk_vq_infra {

KZemFile::KZemFile() : mFile(new KFile) {}

KZemFile::~KZemFile() = default;

bool KZemFile::Open(const char* name, const char* mode)
{
    return mFile->Open(name, mode);
}

bool KZemFile::Open(const char* name, eFileMode mode, bool text)
{
    return mFile->Open(name, kFileMode(mode), text);
}

bool KZemFile::Close()
{
    return mFile->Close();
}

uint64_t KZemFile::Read(void* buffer, uint64_t count)
{
    return mFile->Read(buffer, count);
}

char* KZemFile::ReadString(char* buffer, int size)
{
    return mFile->ReadString(buffer, size);
}

int32_t KZemFile::ReadInt32(int32_t* out, bool swap)
{
    return mFile->ReadInt32(out, swap);
}

uint32_t KZemFile::ReadUInt32(uint32_t* out, bool swap)
{
    return mFile->ReadUInt32(out, swap);
}

int16_t KZemFile::ReadInt16(int16_t* out, bool swap)
{
    return mFile->ReadInt16(out, swap);
}

uint16_t KZemFile::ReadUInt16(uint16_t* out, bool swap)
{
    return mFile->ReadUInt16(out, swap);
}

char KZemFile::ReadChar(char* out)
{
    return mFile->ReadChar(out);
}

unsigned char KZemFile::ReadUChar(unsigned char* out)
{
    return mFile->ReadUChar(out);
}

uint64_t KZemFile::Write(const void* data, uint64_t count)
{
    return mFile->Write(data, count);
}

void KZemFile::Seek(eSeekPos origin, int64_t offset)
{
    mFile->Seek(kSeekPos(origin), offset);
}

int64_t KZemFile::GetPosition() const
{
    return mFile->GetPosition();
}

void KZemFile::SetPosition(int64_t offset)
{
    mFile->SetPosition(offset);
}

bool KZemFile::IsOpened() const
{
    return mFile->IsOpened();
}

const char* KZemFile::GetFullFileName() const
{
    return mFile->GetFullFileName().Buffer();
}

KZemFile::eFileMode KZemFile::GetFileMode() const
{
    return eFileMode(mFile->GetFileMode());
}

int KZemFile::GetError() const
{
    return mFile->GetError();
}

void KZemFile::ClearError()
{
    mFile->ClearError();
}

bool KZemFile::EndOfFile() const
{
    return mFile->EndOfFile();
}

void KZemFile::Format(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    mFile->Write(text.data(), text.size());
}

int KZemFile::Truncate(uint64_t size)
{
    return mFile->Truncate(size);
}

bool KZemFile::Flush()
{
    return mFile->Flush();
}

int KZemFile::Remove(const char* name)
{
    return KFile::Remove(KString(name));
}

int KZemFile::Rename(const char* oldName, const char* newName)
{
    return KFile::Rename(KString(oldName), KString(newName));
}

}  // namespace zemsdk_vq_infra
