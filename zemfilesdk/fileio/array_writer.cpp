// Writes arrays of numbers to native files.

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/fileio/array_codec.h"
#include "zemfilesdk/fileio/engine_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int64_t kMaxNumbers = int64_t(1) << 30;
constexpr size_t kMaxAsciiLine = 2048;

/// An array in the memory of the caller. It has `mCount` elements, and each element has `mComponents`
/// numbers. `mStride` is the distance in bytes from the start of an element to the start of the next one. If
/// `mStride` is 0, there are no gaps between the elements.
template <typename T>
struct KArraySource {
    const T* mData;
    int mCount;
    int mComponents;
    int mStride;

    int64_t GetNumberCount() const { return int64_t(mCount) * mComponents; }
    int64_t GetSize() const { return GetNumberCount() * int64_t(sizeof(T)); }
    bool IsPacked() const { return mStride == 0 || mStride == int64_t(mComponents) * int64_t(sizeof(T)); }

    T Get(int element, int component) const
    {
        const int64_t stride = mStride == 0 ? int64_t(mComponents) * int64_t(sizeof(T)) : mStride;
        T value;
        std::memcpy(&value, reinterpret_cast<const char*>(mData) + element * stride + component * sizeof(T),
                    sizeof value);
        return value;
    }
};

/// Passes the numbers of the array to `take`, in the byte order of the file and without gaps. `take` can be
/// called several times, with a part of the array each time. If `take` returns false, the remaining parts are
/// skipped.
template <typename T, typename Take>
void ForEachRun(const KZemEnginePrivate& engine, const KArraySource<T>& source, Take take)
{
    if (source.IsPacked() && (!engine.mSwap || sizeof(T) == 1)) {
        take(source.mData, int(source.GetSize()));
        return;
    }
    char run[1024 * sizeof(T)];
    size_t used = 0;
    for (int i = 0; i < source.mCount; ++i) {
        for (int j = 0; j < source.mComponents; ++j) {
            engine.PutNumber(run + used, source.Get(i, j));
            used += sizeof(T);
            if (used < sizeof run) continue;
            if (!take(run, int(used))) return;
            used = 0;
        }
    }
    if (used > 0) take(run, int(used));
}

class KEngineConsumer : public KZemFieldZlibConsumer {
public:
    explicit KEngineConsumer(KZemEnginePrivate& engine) : mEngine(engine) {}

    int Write(const void* data, int size) override
    {
        mEngine.Write(data, uint64_t(size));
        mEngine.CheckWritten();
        return mEngine.CanWrite() ? size : 0;
    }

private:
    KZemEnginePrivate& mEngine;
};

/// Compresses and writes the array. Returns the number of bytes written.
template <typename T>
uint32_t WriteCompressed(KZemEnginePrivate& engine, const KArraySource<T>& source, KZemFieldZlib& codec)
{
    KZemFieldZlib::KZemCookie* cookie = codec.StartCompressBuffer();
    if (!cookie) {
        engine.Fail(KZem::eOutOfDiskSpace, "Unable to initialize array compressor");
        return 0;
    }
    KEngineConsumer consumer(engine);
    const int64_t start = engine.mWindow.GetPosition();
    bool compressed = true;
    ForEachRun(engine, source, [&](const void* run, int size) {
        compressed = codec.CompressBufferChunk(cookie, consumer, run, size, 1, 0, 1) >= 0;
        return compressed;
    });
    compressed = compressed && codec.EndCompressBuffer(cookie, consumer) > 0;
    // Record an error only if the compression has failed. If writing to the file has failed, the error is
    // already recorded, and `CanWrite` returns false.
    if (!compressed && engine.CanWrite()) {
        engine.Fail(KZem::eOutOfDiskSpace, "Error writing compressed array data");
    }
    return uint32_t(engine.mWindow.GetPosition() - start);
}

template <typename T>
void BinaryWriteArray(KZemEnginePrivate& engine, char code, const KArraySource<T>& source)
{
    const int64_t size = source.GetSize();
    KZemFieldZlib codec;
    codec.CompressionLevel(engine.mCompressLevel);
    const bool compress = engine.mCompressArrays && size >= engine.mCompressMinimumSize &&
                          codec.IsCompressionRecommended(source.mData, source.mCount, source.mComponents,
                                                         source.mStride, sizeof(T));

    // The header contains the type code, the number of values, the encoding and the size in bytes. The
    // encoding is a single byte (1 if compressed) and three zeros, whatever the byte order of the file.
    char head[13] = {code};
    engine.PutNumber(head + 1, uint32_t(source.GetNumberCount()));
    head[5] = compress;
    engine.PutNumber(head + 9, uint32_t(size));
    const int64_t start = engine.mWindow.GetPosition();
    engine.Write(head, sizeof head);

    auto written = uint32_t(size);
    if (compress) {
        written = WriteCompressed(engine, source, codec);
        engine.PutNumber(head + 9, written);
        engine.mWindow.Patch(start, head, sizeof head);
    } else if (size > 0) {
        ForEachRun(engine, source, [&](const void* run, int runSize) {
            engine.Write(run, uint64_t(runSize));
            return engine.CanWrite();
        });
    }
    engine.AddValue(sizeof head + written);
}

template <typename T>
std::string ToText(T value)
{
    if constexpr (std::is_same_v<T, float>) {
        return FormatGeneral(value, 7);
    } else if constexpr (std::is_same_v<T, double>) {
        return FormatGeneral(value, 15);
    } else {
        return std::to_string(value);
    }
}

/// Writes an array in the form `*3 { a: 1,2,3 }`. The number after `*` is the number of values.
template <typename T>
void ASCIIWriteArray(KZemEnginePrivate& engine, const KArraySource<T>& source)
{
    const int64_t start = engine.mWindow.GetPosition();
    std::string text = engine.mValueCounter > 1 ? ",*" : "*";
    text += std::to_string(source.GetNumberCount()) + " {\na: ";
    size_t column = size_t(engine.mCurrentColumn);
    for (int i = 0; i < source.mCount; ++i) {
        for (int j = 0; j < source.mComponents; ++j) {
            text += ToText(source.Get(i, j));
            if (j + 1 < source.mComponents) text += ',';
        }
        if (i + 1 == source.mCount) break;
        text += ',';
        if (column + text.size() > kMaxAsciiLine) {
            engine.WriteText(text += '\n');
            text.clear();
            column = 0;
        }
    }
    engine.WriteText(text += "\n} ");
    engine.mValuesStart += engine.mWindow.GetPosition() - start;
    engine.mCurrentColumn = 2;
    engine.AddValue(0);
}

template <typename T>
void WriteArray(KZemEnginePrivate& engine, char code, const KArraySource<T>& source)
{
    if (!engine.CanWrite() || !engine.CheckFieldOpened()) return;
    const auto fail = [&](const char* text) { engine.Fail(KZem::eInvalidData, text); };
    if (source.mCount < 0) return fail("Write Array Count : negative count");
    if (source.mCount != 0 && !source.mData) return fail("Write Field Error : NULL pointer received");
    if (!engine.mZem7Support) {
        return fail("Write field error : Arrays are not supported in ZEM files versions prior to 7.0");
    }
    if (source.mComponents < 1) return fail("Write Array Error : Size must be at least one.");
    if (source.GetNumberCount() > kMaxNumbers || source.GetSize() > INT32_MAX) {
        return fail("Write Array Error : Attempt to write too many entries in the array.");
    }

    if (engine.mBinary) {
        BinaryWriteArray(engine, code, source);
    } else {
        ASCIIWriteArray(engine, source);
    }
    engine.CheckWritten();
}

}  // namespace

#define ZEM_WRITE_ARRAY(OPERATION, TYPE, CODE)                                                               \
    void KZem::OPERATION(int count, const TYPE* data, int components, int stride)                            \
    {                                                                                                        \
        WriteArray<TYPE>(*mPrivate, CODE, {data, count, components, stride});                                \
    }

ZEM_WRITE_ARRAY(FieldWriteArraySBytes, signed char, 'c')
ZEM_WRITE_ARRAY(FieldWriteArrayBytes, unsigned char, 'c')
ZEM_WRITE_ARRAY(FieldWriteArrayShort, short, 'h')
ZEM_WRITE_ARRAY(FieldWriteArrayUShort, unsigned short, 'h')
ZEM_WRITE_ARRAY(FieldWriteArrayI, int, 'i')
ZEM_WRITE_ARRAY(FieldWriteArrayUI, unsigned int, 'i')
ZEM_WRITE_ARRAY(FieldWriteArrayF, float, 'f')
ZEM_WRITE_ARRAY(FieldWriteArrayD, double, 'd')
ZEM_WRITE_ARRAY(FieldWriteArrayLL, int64_t, 'l')
ZEM_WRITE_ARRAY(FieldWriteArrayULL, uint64_t, 'l')

#undef ZEM_WRITE_ARRAY

void KZem::FieldWriteArrayB(int count, const bool* data, int components, int stride)
{
    // Read the values as bytes. The caller's memory can contain other bytes than 0 and 1, and reading such a
    // byte as a `bool` is undefined behavior.
    const auto* bytes = reinterpret_cast<const unsigned char*>(data);
    WriteArray<unsigned char>(*mPrivate, 'b', {bytes, count, components, stride});
}

}  // namespace zemsdk_vq_infra
