// Reads and writes the headers and footers of files and sections.

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/fileio/engine_p.h"
#include "zemfilesdk/fileio/record_memory_p.h"

namespace zemsdk_vq_infra {

namespace {

/// The first bytes of each binary file. They include the terminating zero byte.
constexpr char kMagic[] = "Morvena ZEM Binary  ";
constexpr char kEndOfText = 0x1A;
constexpr int kHeaderSize = 27;
/// The version that the header contains in all files before version 6. The header extension of these files
/// contains the actual version.
constexpr uint32_t kOldHeaderVersion = 3000;

// After its records, a section contains a stamp that is calculated from the creation time. Zeros follow up to
// the next multiple of 16 bytes, then a footer block and a trailer.
constexpr int kAlignment = 16;
constexpr int kFooterBlockSize = 128;
constexpr int kFooterSize = kFooterBlockSize + kAlignment;
constexpr unsigned char kTrailer[kAlignment] = {0xAE, 0x65, 0x2A, 0xE9, 0x04, 0x1D, 0x46, 0x1D,
                                                0x28, 0x5B, 0x1E, 0x0A, 0xA3, 0x2E, 0x67, 0xAC};

/// The version that is assumed for an extension section if its footer doesn't contain the version.
constexpr uint32_t kOldSectionVersion = 4000;

constexpr char kOldFormat[] = "Trobane";
constexpr struct {
    int major;
    int minor;
    int version;
} kOldVersions[] = {{1, 5, 1000}, {2, 7, 2001}, {3, 0, 3000}, {4, 0, 4000}, {4, 1, 4001}, {4, 5, 4050}};

}  // namespace

void KZemEnginePrivate::BinaryWriteHeader()
{
    if (mBinary && CanWrite()) {
        const char marks[] = {kEndOfText, 0};
        Write(kMagic, sizeof(kMagic));
        Write(marks, sizeof(marks));
        WriteUInt32(mFileVersion < 6000 ? kOldHeaderVersion : mFileVersion);
    }
    CheckWritten();
}

bool KZemEnginePrivate::BinaryReadHeader()
{
    if (!mFile || !mFile->IsOpened()) return false;
    const int64_t position = mFile->GetPosition();
    char header[kHeaderSize] = {};
    const bool complete = mFile->Read(header, sizeof(header)) == sizeof(header);
    if (!complete || header[sizeof(kMagic) - 1] != 0 || KCompareNoCase(header, kMagic) != 0) {
        mFile->SetPosition(position);
        return false;
    }
    mSwap = header[sizeof(kMagic) + 1] != 0;
    mFileVersion = GetNumber<uint32_t>(header + sizeof(kMagic) + 2);
    return true;
}

bool KZemEnginePrivate::BinaryWriteExtensionCode(int64_t sectionStart, uint32_t version)
{
    const char zeros[kFooterBlockSize] = {};
    Write(zeros, uint64_t(kAlignment - mWindow.GetPosition() % kAlignment));
    const int64_t position = mWindow.GetPosition();
    const bool isExtension = sectionStart > 0 && sectionStart < position;
    WriteUInt32(isExtension ? uint32_t(position - sectionStart) : 0);
    WriteUInt32(version);
    Write(zeros, kFooterBlockSize - 2 * sizeof(uint32_t));
    Write(kTrailer, sizeof(kTrailer));
    CheckWritten();
    return mError.GetLastErrorID() == KZem::eNoError;
}

void KZemEnginePrivate::BinaryWriteSectionFooter()
{
    if (!CanWrite()) return;
    char stamp[kZemStampSize];
    CreateSourceCheck(stamp);
    Write(stamp, sizeof(stamp));
    const auto section = size_t(mCurrentSection);
    BinaryWriteExtensionCode(section > 0 ? mSectionPositions[section] : 0, mSectionVersions[section]);
}

bool KZemEnginePrivate::BinaryReadExtensionCode(int64_t end, int64_t& previousStart, uint32_t& version)
{
    const int64_t position = end / kAlignment * kAlignment - kFooterSize;
    char footer[kFooterSize];
    bool found = false;
    if (position >= mSectionPositions.front()) {
        const bool isRead = ReadFromFile(mFile, position, footer, sizeof(footer));
        if (!isRead) previousStart = -1;
        found = isRead && std::memcmp(footer + kFooterBlockSize, kTrailer, sizeof(kTrailer)) == 0;
    }
    mFile->SetPosition(end);
    if (!found) return false;

    const auto distance = GetNumber<uint32_t>(footer);
    version = GetNumber<uint32_t>(footer + sizeof(distance));
    previousStart = distance ? std::max<int64_t>(position - int64_t(distance), 0) : 0;
    return !distance || previousStart > mSectionPositions.front();
}

int KZemEnginePrivate::BinaryReadSectionFooter(char* stamp)
{
    const int64_t position = mFile->GetPosition();
    const auto count = int(mFile->Read(stamp, kZemStampSize));
    mFile->SetPosition(position);
    return count;
}

bool KZemEnginePrivate::BinaryHasOwnFooter()
{
    const int64_t position = mFile->GetPosition();
    const int64_t stampEnd = position + kZemStampSize;
    const int64_t trailerStart = stampEnd + kAlignment - stampEnd % kAlignment + kFooterBlockSize;
    char trailer[sizeof(kTrailer)];
    mFile->SetPosition(trailerStart);
    const bool found = mFile->GetPosition() == trailerStart &&
                       mFile->Read(trailer, sizeof(trailer)) == sizeof(trailer) &&
                       std::memcmp(trailer, kTrailer, sizeof(trailer)) == 0;
    mFile->SetPosition(position);
    return found;
}

bool KZemEnginePrivate::BinaryLeavesOnlyFooter()
{
    // Allow for 16 more bytes of padding than this library writes, because other programs can pad
    // differently.
    constexpr int kMaxFooterBytes = kZemStampSize + 2 * kAlignment + kFooterSize;
    const size_t next = size_t(mCurrentSection) + 1;
    const bool isLast = next == mSectionPositions.size();
    const int64_t rest = (isLast ? GetFileEnd() : mSectionPositions[next]) - mReadList->GetEndPosition();
    return rest <= kMaxFooterBytes && (!isLast || !mEndsInFooter || rest >= kFooterSize);
}

bool KZemEnginePrivate::BinaryReadSectionPosition()
{
    const int64_t mainStart = mFile->GetPosition();
    mSectionPositions.assign(1, mainStart);
    mSectionVersions.assign(1, mFileVersion);

    // Find the sections, starting with the last one. The footer of an extension section contains the distance
    // to the start of the section, which is also the end of the previous section.
    int64_t end = GetFileEnd();
    // In an encrypted file, a checksum follows the last complete cipher block. Exclude the checksum, because
    // the position of the footer is calculated from the end of the section.
    if (mEncrypted) end -= (end - mainStart) % kZemCipherBlock;
    int64_t start = 0;
    uint32_t version = 0;
    mEndsInFooter = false;
    while (BinaryReadExtensionCode(end, start, version)) {
        mEndsInFooter = true;
        if (start == 0) {
            if (version) mSectionVersions.front() = version;
            break;
        }
        mSectionPositions.push_back(start);
        mSectionVersions.push_back(version ? version : kOldSectionVersion);
        end = start;
    }
    std::reverse(mSectionPositions.begin() + 1, mSectionPositions.end());
    std::reverse(mSectionVersions.begin() + 1, mSectionVersions.end());
    mFile->SetPosition(mainStart);
    return start >= 0;
}

void KZemEnginePrivate::ASCIIWriteHeader()
{
    int major = 0, minor = 0, revision = 0;
    KZem::ProjectConvertVersionNumber(int(mFileVersion), major, minor, revision);
    mEngine.WriteComments(KString(" ZEM ") + major + "." + minor + "." + revision + " project file");
    mEngine.WriteComments(" Copyright (C) the authors of this scene.");
    mEngine.WriteComments(" All rights reserved.");
    mEngine.WriteComments(" ----------------------------------------------------");
    mEngine.WriteComments("");
}

bool KZemEnginePrivate::ASCIIReadHeader()
{
    if (!mFile || !mFile->IsOpened()) return false;
    constexpr int kLineSize = 64;
    char buffer[kLineSize] = {};
    const int64_t position = mFile->GetPosition();
    // Don't use `ReadString`: a host's stream might support only `Read`, which is enough for the rest of the
    // file.
    mFile->Read(buffer, sizeof(buffer) - 1);
    *std::find(buffer, std::end(buffer) - 1, '\n') = 0;
    // Skip the byte order mark that some text editors write at the start of UTF-8 files.
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    const bool isMarked = std::string_view(buffer).substr(0, kByteOrderMark.size()) == kByteOrderMark;
    const size_t start = isMarked ? kByteOrderMark.size() : 0;
    mFile->SetPosition(position + int64_t(start));
    const char* const line = buffer + start;

    const KCLocaleScope locale;
    char mark = 0, firstPoint = 0, secondPoint = 0;
    int major = 0, minor = 0, revision = 0;
    // No word is longer than the line, so `sscanf` can't write past the end of these buffers.
    char format[kLineSize], project[kLineSize], file[kLineSize];
    const bool isOld = std::sscanf(line, "%c %s %9d%c%9d%c%9d %s %s", &mark, format, &major, &firstPoint,
                                   &minor, &secondPoint, &revision, project, file) != 9;
    if (isOld) {
        if (std::sscanf(line, "%c %s %9d%c%9d %s %s", &mark, format, &major, &firstPoint, &minor, project,
                        file) != 7) {
            return false;
        }
        secondPoint = '.';
        revision = 0;
    }
    if (mark != ';' || firstPoint != '.' || secondPoint != '.' || KCompareNoCase(project, "project") != 0 ||
        KCompareNoCase(file, "file") != 0) {
        return false;
    }

    int64_t version = 1000 * int64_t(major) + 100 * (minor % 10) + revision % 100;
    for (const auto& old : kOldVersions) {
        if (isOld && old.major == major && old.minor == minor && std::strcmp(format, kOldFormat) == 0) {
            version = old.version;
        }
    }
    mFileVersion = uint32_t(std::clamp<int64_t>(version, INT_MIN, INT_MAX));
    return true;
}

bool KZemEnginePrivate::ASCIIReadSectionPosition()
{
    mSectionPositions.assign(1, mFile->GetPosition());
    mSectionVersions.assign(1, mFileVersion);
    return true;
}

}  // namespace zemsdk_vq_infra
