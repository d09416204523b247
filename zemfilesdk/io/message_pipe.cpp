#include "zemfilesdk/io/message_pipe.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <vector>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/log_msg.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kClassRecord[] = "ClassName";
constexpr char kValueRecord[] = "Property";
constexpr int kLengthSize = sizeof(int32_t);
constexpr int kReadStep = 64 * 1024;

struct KBlockFreer {
    void operator()(void* block) const { ZemSdkFree(block); }
};

struct KMessageDestroyer {
    void operator()(KZemMessage* message) const { message->Destroy(); }
};

using KOwnedBlock = std::unique_ptr<void, KBlockFreer>;
using KOwnedMessage = std::unique_ptr<KZemMessage, KMessageDestroyer>;

}  // namespace

struct KZemMessageCodec {
    static void Write(const KZemMessage& message, KZem& file)
    {
        file.FieldWriteC(kClassRecord, message.GetClassName());
        for (const auto* value = message.mValues.Minimum(); value; value = value->Successor()) {
            file.FieldWriteBegin(kValueRecord);
            file.FieldWriteC(value->GetKey());
            file.FieldWriteC(value->GetValue());
            file.FieldWriteEnd();
        }
    }

    static KOwnedMessage Read(KZem& file)
    {
        if (!file.FieldReadBegin(kClassRecord)) return nullptr;
        const KString className = file.FieldReadC();
        file.FieldReadEnd();

        KOwnedMessage message(className == "KZemLogMsg" ? new KZemLogMsg : new KZemMessage);
        const int count = file.FieldGetInstanceCount(kValueRecord);
        for (int i = 0; i < count && file.FieldReadBegin(kValueRecord, i); ++i) {
            const KString name = file.FieldReadC();
            message->mValues.Insert(name, file.FieldReadC());
            file.FieldReadEnd();
        }
        return message;
    }
};

bool KZemMessageSerializer::Serialize(const KZemMessage* message, void*& buffer, int& size)
{
    buffer = nullptr;
    size = 0;
    KZem file;
    if (!message || !file.ProjectCreate(nullptr, 0, nullptr, true, false, nullptr)) return false;
    KZemMessageCodec::Write(*message, file);

    void* address = nullptr;
    uint64_t length = 0;
    const bool isComplete = file.ProjectClose(&address, &length);
    KOwnedBlock block(address);
    if (!isComplete || length > INT_MAX) return false;
    buffer = block.release();
    size = static_cast<int>(length);
    return true;
}

KZemMessage* KZemMessageSerializer::Deserialize(const void* buffer, int size)
{
    if (!buffer || size < 1) return nullptr;
    KZem file;
    // The cast is safe: the file is only read, so the buffer isn't changed.
    if (!file.ProjectOpen(const_cast<void*>(buffer), static_cast<uint64_t>(size), nullptr)) return nullptr;
    KOwnedMessage message = KZemMessageCodec::Read(file);
    return file.GetLastErrorID() == KZem::eNoError ? message.release() : nullptr;
}

// Sending.

KZemPipeForwarder::KZemPipeForwarder() = default;

KZemPipeForwarder::KZemPipeForwarder(KZemNamedPipe* pipe) : mPipe(pipe) {}

KZemPipeForwarder::~KZemPipeForwarder() = default;

bool KZemPipeForwarder::Open(KZemNamedPipe* pipe)
{
    mPipe = pipe;
    return IsValid();
}

void KZemPipeForwarder::Close()
{
    mPipe = nullptr;
}

bool KZemPipeForwarder::IsValid() const
{
    return mPipe && mPipe->IsValid();
}

void KZemPipeForwarder::ReceiveLogMessage(KZemMessage* message)
{
    WriteOneMessage(mPipe, message);
}

bool KZemPipeForwarder::WriteOneMessage(KZemNamedPipe* pipe, const KZemMessage* message)
{
    void* bytes = nullptr;
    int32_t length = 0;
    if (!pipe || !pipe->IsValid() || !KZemMessageSerializer::Serialize(message, bytes, length)) return false;
    const KOwnedBlock block(bytes);
    return pipe->Write(&length, kLengthSize) == kLengthSize && pipe->Write(bytes, length) == length;
}

// Receiving.

KZemPipeRetransmitter::KZemPipeRetransmitter() = default;

KZemPipeRetransmitter::KZemPipeRetransmitter(KZemNamedPipe* pipe) : mPipe(pipe) {}

bool KZemPipeRetransmitter::Open(KZemNamedPipe* pipe)
{
    mPipe = pipe;
    return IsValid();
}

void KZemPipeRetransmitter::Close()
{
    mPipe = nullptr;
}

bool KZemPipeRetransmitter::IsValid() const
{
    return mPipe && mPipe->IsValid();
}

bool KZemPipeRetransmitter::RetransmitPipeMessage(KZemSdkManager* manager, int timeOut)
{
    KZemMessage* message = manager ? ReadOneMessage(mPipe, timeOut) : nullptr;
    if (!message) return false;
    manager->GetMessageEmitter().LogMessage(message);
    return true;
}

KZemMessage* KZemPipeRetransmitter::ReadOneMessage(KZemNamedPipe* pipe, int timeOut)
{
    int32_t length = 0;
    if (!pipe || !pipe->IsDataAvailable(timeOut) || pipe->Read(&length, kLengthSize) != kLengthSize)
        return nullptr;

    // The length can be wrong. So allocate memory only as the bytes arrive, instead of all at once.
    std::vector<char> bytes;
    for (int done = 0; done < length;) {
        const int step = std::min(length - done, kReadStep);
        bytes.resize(static_cast<size_t>(done + step));
        if (pipe->Read(bytes.data() + done, step) != step) return nullptr;
        done += step;
    }
    return KZemMessageSerializer::Deserialize(bytes.data(), length);
}

KZemMessage* KZemPipeRetransmitter::ReadOneMessage(const void* buffer, int size)
{
    return KZemMessageSerializer::Deserialize(buffer, size);
}

}  // namespace zemsdk_vq_infra
