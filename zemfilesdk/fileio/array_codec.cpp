#include "zemfilesdk/fileio/array_codec.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include <zlib.h>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kOutputSize = 65536;
/// `deflate` needs its input without gaps. If there are gaps between the elements of an array, and the
/// elements are smaller than `kSmallElement` bytes, they are first copied to a buffer of `kBatchSize` bytes.
/// One call of `deflate` can then compress many elements.
constexpr int kBatchSize = 4096;
constexpr int kSmallElement = 1024;
constexpr int kWorthCompressing = 1024;

/// Allocates memory for zlib. Returns null if there is none, because an exception must not pass through C
/// functions.
voidpf Allocate(voidpf, uInt items, uInt size)
{
    const KThrowOnAllocFailure returningNull(false);
    return ZemSdkMalloc(size_t(items) * size);
}

void Release(voidpf, voidpf block)
{
    ZemSdkFree(block);
}

z_stream MakeStream()
{
    z_stream stream{};
    stream.zalloc = Allocate;
    stream.zfree = Release;
    return stream;
}

/// Returns `status`, the result of a function of zlib. If it reports a lack of memory, throws
/// `std::bad_alloc` while `KThrowOnAllocFailure` is active.
int CheckMemory(int status)
{
    if (status == Z_MEM_ERROR) KThrowOnAllocFailure::ReturnNullOrThrow();
    return status;
}

/// Returns the result that reports a failure after `count` bytes: -`count`, or -1 if `count` is 0, because 0
/// would mean success.
int Failure(int64_t count)
{
    return -int(std::clamp<int64_t>(count, 1, INT32_MAX));
}

}  // namespace

struct KZemFieldZlib::KZemCookie {
    ~KZemCookie()
    {
        if (mEnd) mEnd(&mStream);
    }

    z_stream mStream = MakeStream();
    /// The function that frees the stream: `deflateEnd` or `inflateEnd`. Null until zlib has initialized the
    /// stream.
    int (*mEnd)(z_streamp) = nullptr;
    unsigned char mOutput[kOutputSize];
};

struct KZemFieldZlib::KZemImpl {
    std::unique_ptr<KZemCookie> mCompression;
    std::unique_ptr<KZemCookie> mDecompression;
    int mLevel = 3;
};

KZemFieldZlibConsumer::~KZemFieldZlibConsumer() = default;

int KZemFieldZlibFileConsumer::Write(const void* data, int size)
{
    return size > 0 ? int(mFile->Write(data, uint64_t(size))) : 0;
}

int KZemFieldZlibBufferConsumer::Write(const void* data, int size)
{
    if (!data || size < 0) return 0;
    const int taken = std::min(size, mCapacity - mUsed);
    if (taken > 0) std::memcpy(mBuffer + mUsed, data, size_t(taken));
    mUsed += taken;
    return taken;
}

KZemFieldZlib::KZemFieldZlib() = default;
KZemFieldZlib::~KZemFieldZlib() = default;

KZemFieldZlib::KZemImpl& KZemFieldZlib::GetImpl()
{
    if (!mImpl) mImpl = std::make_unique<KZemImpl>();
    return *mImpl;
}

void KZemFieldZlib::CompressionLevel(int level)
{
    if (level >= Z_NO_COMPRESSION && level <= Z_BEST_COMPRESSION) GetImpl().mLevel = level;
}

bool KZemFieldZlib::IsCompressionRecommended(const void*, int count, int components, int, int size) const
{
    return int64_t(count) * components * size >= kWorthCompressing;
}

KZemFieldZlib::KZemCookie* KZemFieldZlib::StartCompressBuffer()
{
    KZemImpl& impl = GetImpl();
    if (impl.mCompression) return nullptr;
    std::unique_ptr<KZemCookie> cookie(new (std::nothrow) KZemCookie);
    if (!cookie || CheckMemory(deflateInit(&cookie->mStream, impl.mLevel)) != Z_OK) return nullptr;
    cookie->mEnd = deflateEnd;
    impl.mCompression = std::move(cookie);
    return impl.mCompression.get();
}

int KZemFieldZlib::Deflate(KZemFieldZlibConsumer& consumer, const void* data, size_t size, int flush)
{
    KZemCookie& cookie = *GetImpl().mCompression;
    z_stream& stream = cookie.mStream;
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(data));
    stream.avail_in = uInt(size);
    int64_t taken = 0;
    do {
        stream.next_out = cookie.mOutput;
        stream.avail_out = kOutputSize;
        if (deflate(&stream, flush) == Z_STREAM_ERROR) return Failure(taken);
        const int produced = kOutputSize - int(stream.avail_out);
        const int accepted = produced > 0 ? consumer.Write(cookie.mOutput, produced) : 0;
        taken += accepted;
        if (accepted != produced || taken > INT32_MAX) return Failure(taken);
    } while (stream.avail_out == 0 || stream.avail_in > 0);
    return int(taken);
}

int KZemFieldZlib::CompressBufferChunk(KZemCookie* cookie, KZemFieldZlibConsumer& consumer, const void* data,
                                       int count, int components, int stride, int size)
{
    if (!data || count < 1 || !cookie || cookie != GetImpl().mCompression.get()) return 0;
    const int64_t element = int64_t(components) * size;
    if (element < 1) return 0;
    if (element > INT32_MAX / count) return Failure(0);
    if (stride == 0 || stride == element) {
        return Deflate(consumer, data, size_t(element * count), Z_NO_FLUSH);
    }

    const char* next = static_cast<const char*>(data);
    const bool gather = element < kSmallElement;
    const int batch = gather ? int(kBatchSize / element) : 1;
    char gathered[kBatchSize];
    int64_t taken = 0;
    for (int left = count; left > 0;) {
        const char* input = next;
        const int elements = std::min(left, batch);
        if (gather) {
            for (int i = 0; i < elements; ++i) {
                std::memcpy(gathered + i * element, next + int64_t(i) * stride, size_t(element));
            }
            input = gathered;
        }
        const int result = Deflate(consumer, input, size_t(elements * element), Z_NO_FLUSH);
        taken += std::abs(result);
        if (result < 0 || taken > INT32_MAX) return Failure(taken);
        left -= elements;
        next += int64_t(elements) * stride;
    }
    return int(taken);
}

int KZemFieldZlib::EndCompressBuffer(KZemCookie* cookie, KZemFieldZlibConsumer& consumer)
{
    if (!cookie || cookie != GetImpl().mCompression.get()) return 0;
    const int result = Deflate(consumer, nullptr, 0, Z_FINISH);
    GetImpl().mCompression.reset();
    return result;
}

int KZemFieldZlib::EndCompressBuffer(KZemCookie* cookie)
{
    if (cookie && cookie == GetImpl().mCompression.get()) GetImpl().mCompression.reset();
    return 0;
}

int KZemFieldZlib::CompressBuffer(KZemFieldZlibConsumer& consumer, const void* data, int count,
                                  int components, int stride, int size)
{
    if (!data || count < 1) return 0;
    KZemCookie* cookie = StartCompressBuffer();
    if (!cookie) return 0;
    const int fed = CompressBufferChunk(cookie, consumer, data, count, components, stride, size);
    if (fed < 0) {
        EndCompressBuffer(cookie);
        return fed;
    }
    const int64_t ended = EndCompressBuffer(cookie, consumer);
    const int64_t total = fed + std::abs(ended);
    return ended < 0 || total > INT32_MAX ? Failure(total) : int(total);
}

KZemFieldZlib::KZemCookie* KZemFieldZlib::StartDecompressBuffer()
{
    KZemImpl& impl = GetImpl();
    if (impl.mDecompression) return nullptr;
    std::unique_ptr<KZemCookie> cookie(new (std::nothrow) KZemCookie);
    if (!cookie || CheckMemory(inflateInit(&cookie->mStream)) != Z_OK) return nullptr;
    cookie->mEnd = inflateEnd;
    impl.mDecompression = std::move(cookie);
    return impl.mDecompression.get();
}

int KZemFieldZlib::DecompressBufferChunk(KZemCookie* cookie, KZemFieldZlibConsumer& consumer,
                                         const void* data, int size, bool mustEnd)
{
    z_stream& stream = cookie->mStream;
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(data));
    stream.avail_in = uInt(size);
    int status = Z_OK;
    bool taken = true;
    do {
        stream.next_out = cookie->mOutput;
        stream.avail_out = kOutputSize;
        status = CheckMemory(inflate(&stream, Z_NO_FLUSH));
        const int produced = kOutputSize - int(stream.avail_out);
        taken = status != Z_NEED_DICT && status != Z_DATA_ERROR && status != Z_MEM_ERROR &&
                (produced == 0 || consumer.Write(cookie->mOutput, produced) == produced);
    } while (taken && stream.avail_out == 0);

    const int consumed = size - int(stream.avail_in);
    return taken && (status == Z_STREAM_END || !mustEnd) ? consumed : Failure(consumed);
}

void KZemFieldZlib::EndDecompressBuffer(KZemCookie* cookie)
{
    if (cookie == GetImpl().mDecompression.get()) GetImpl().mDecompression.reset();
}

int KZemFieldZlib::DecompressBuffer(KZemFieldZlibConsumer& consumer, const void* data, int size)
{
    if (!data || size < 1) return 0;
    KZemCookie* cookie = StartDecompressBuffer();
    if (!cookie) return 0;
    const int result = DecompressBufferChunk(cookie, consumer, data, size, true);
    EndDecompressBuffer(cookie);
    return result;
}

bool KZemFieldZlib::DecompressBlock(void* block, int blockSize, const void* data, int size)
{
    if (!block || blockSize < 0 || !data || size < 1) return false;
    z_stream stream = MakeStream();
    if (CheckMemory(inflateInit(&stream)) != Z_OK) return false;
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(data));
    stream.avail_in = uInt(size);
    stream.next_out = static_cast<Bytef*>(block);
    stream.avail_out = uInt(blockSize);
    const int status = inflate(&stream, Z_FINISH);
    inflateEnd(&stream);
    return CheckMemory(status) == Z_STREAM_END && stream.avail_in == 0 && stream.avail_out == 0;
}

}  // namespace zemsdk_vq_infra
