#include "zemfilesdk/fileio/array_codec.h"

#include <zlib.h>

#include <cstdlib>
#include <new>
#include <random>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

using namespace zemsdk_vq_infra;

namespace {

/// Appends the output to a string, and accepts at most `capacity` bytes.
class TextConsumer : public KZemFieldZlibConsumer {
public:
    explicit TextConsumer(size_t capacity = SIZE_MAX) : mCapacity(capacity) {}

    int Write(const void* data, int size) override
    {
        const size_t taken = std::min(size_t(size), mCapacity - mText.size());
        mText.append(static_cast<const char*>(data), taken);
        return int(taken);
    }

    std::string mText;

private:
    size_t mCapacity;
};

std::string MakeNoise(size_t size)
{
    std::mt19937 random(1);
    std::string noise(size, ' ');
    for (char& c : noise) c = char(random());
    return noise;
}

std::string Compress(const std::string& data)
{
    KZemFieldZlib codec;
    TextConsumer consumer;
    const int result = codec.CompressBuffer(consumer, data.data(), int(data.size()), 1, 0, 1);
    EXPECT_EQ(result, int(consumer.mText.size()));
    return consumer.mText;
}

std::string Uncompress(const std::string& stream, size_t size)
{
    std::string data(size, ' ');
    uLongf length = size;
    EXPECT_EQ(uncompress(reinterpret_cast<Bytef*>(data.data()), &length,
                         reinterpret_cast<const Bytef*>(stream.data()), stream.size()),
              Z_OK);
    EXPECT_EQ(length, size);
    return data;
}

}  // namespace

TEST(ArrayCodec, CompressBufferSkipsGapsBetweenElements)
{
    // The array consists of elements with `element` bytes, and each is followed by `gap` unused bytes.
    const std::string data = MakeNoise(500000);
    for (const int element : {1, 24, 1023, 1024, 5000}) {
        for (const int gap : {0, 8}) {
            const int stride = element + gap;
            const int count = int(data.size()) / stride;
            std::string expected;
            for (int i = 0; i < count; ++i) expected.append(data, size_t(i * stride), size_t(element));
            KZemFieldZlib codec;
            TextConsumer consumer;
            const int result = codec.CompressBuffer(consumer, data.data(), count, element, stride, 1);
            EXPECT_EQ(result, int(consumer.mText.size()));
            EXPECT_TRUE(Uncompress(consumer.mText, expected.size()) == expected) << element << " " << gap;
        }
    }
}

TEST(ArrayCodec, StartCompressBufferFailsUntilPreviousCompressionEnds)
{
    // Data can be compressed in several parts. The cookie represents a compression that is in progress.
    KZemFieldZlib codec;
    codec.CompressionLevel(10);  // Ignored, because the maximum is 9.
    TextConsumer consumer;
    KZemFieldZlib::KZemCookie* cookie = codec.StartCompressBuffer();
    ASSERT_TRUE(cookie);
    EXPECT_FALSE(codec.StartCompressBuffer());
    for (int i = 0; i < 100; ++i) {
        EXPECT_GE(codec.CompressBufferChunk(cookie, consumer, "0123456789", 10, 1, 0, 1), 0);
    }
    EXPECT_GT(codec.EndCompressBuffer(cookie, consumer), 0);
    EXPECT_EQ(Uncompress(consumer.mText, 1000).substr(990), "0123456789");

    cookie = codec.StartCompressBuffer();
    EXPECT_TRUE(cookie) << "the first compression has ended";
    codec.EndCompressBuffer(cookie);
    // The second compression has ended too, so its cookie is invalid and nothing is compressed.
    EXPECT_EQ(codec.CompressBufferChunk(cookie, consumer, "0", 1, 1, 0, 1), 0) << "invalid cookie";
}

TEST(ArrayCodec, CompressionAndDecompressionFailIfOutputDoesntFit)
{
    // The consumers accept only `capacity` bytes. The data are larger, even after compression, because they
    // are random.
    const std::string data = MakeNoise(300000);
    for (const size_t capacity : {0, 1, 100000, 290000}) {
        KZemFieldZlib codec;
        TextConsumer consumer(capacity);
        EXPECT_LT(codec.CompressBuffer(consumer, data.data(), int(data.size()), 1, 0, 1), 0) << capacity;

        // Decompression fails too, but fills the buffer with the start of the data.
        const std::string stream = Compress(data);
        std::string block(capacity, ' ');
        KZemFieldZlibBufferConsumer buffer(block.data(), int(capacity));
        EXPECT_LT(codec.DecompressBuffer(buffer, stream.data(), int(stream.size())), 0) << capacity;
        EXPECT_TRUE(block == data.substr(0, capacity));
    }
}

TEST(ArrayCodec, CompressionWithoutMemoryThrowsAndFreesWhatItHasAllocated)
{
    static int room, blocks;  // The number of allocations that still succeed, and of allocated blocks.
    blocks = 0;
    SetMallocHandler([](size_t size) { return room-- > 0 ? ++blocks, std::malloc(size) : nullptr; });
    SetFreeHandler([](void* block) { --blocks, std::free(block); });
    for (const int available : {0, 1, 2}) {
        const KThrowOnAllocFailure throwing;
        KZemFieldZlib codec;
        room = available;
        EXPECT_THROW(codec.StartCompressBuffer(), std::bad_alloc);
        EXPECT_EQ(blocks, 0) << available;
    }
    SetMallocHandler(std::malloc);
    SetFreeHandler(std::free);
}

TEST(ArrayCodec, DecompressionFailsIfStreamIsDamagedOrOutputDoesntFit)
{
    const std::string data = MakeNoise(1000) + std::string(200000, 'x');
    const std::string stream = Compress(data);
    std::string damaged = stream;
    damaged[500] ^= 1;
    const struct {
        std::string stream;
        int blockSize;
        bool whole;  // Whether `DecompressBuffer` reads the whole stream and succeeds.
        bool fills;  // Whether `DecompressBlock` succeeds, which needs a block of the exact size.
    } cases[] = {
        {stream, int(data.size()), true, true},
        {stream, int(data.size()) + 1, true, false},                            // The block is too large.
        {stream, int(data.size()) - 1, false, false},                           // The data don't fit.
        {stream + "x", int(data.size()), false, false},                         // Another byte after the end.
        {stream.substr(0, stream.size() - 1), int(data.size()), false, false},  // Truncated.
        {damaged, int(data.size()), false, false},
        {"", 0, false, false},
    };
    for (const auto& c : cases) {
        std::string block(size_t(c.blockSize), ' ');
        const int size = int(c.stream.size());
        EXPECT_EQ(KZemFieldZlib::DecompressBlock(block.data(), c.blockSize, c.stream.data(), size), c.fills);
        EXPECT_TRUE(!c.fills || block == data);

        KZemFieldZlib codec;
        KZemFieldZlibBufferConsumer consumer(block.data(), c.blockSize);
        const int result = codec.DecompressBuffer(consumer, c.stream.data(), size);
        EXPECT_EQ(size > 0 && result == size, c.whole) << result;
        EXPECT_TRUE(!c.whole || consumer.GetUsed() == int(data.size()));
    }
}
