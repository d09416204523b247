#include "zemfilesdk/base/encrypted_file.h"

#include <random>

#include "tests/base/temporary_file.h"
#include "tests/system/disk_limit.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/twofish_p.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr char kKey[] = "0123456789abcdef";

std::string Hex(const std::string& bytes)
{
    std::string text;
    for (const unsigned char byte : bytes) {
        text += "0123456789ABCDEF"[byte >> 4];
        text += "0123456789ABCDEF"[byte & 15];
    }
    return text;
}

const unsigned char* Bytes(const std::string& text)
{
    return reinterpret_cast<const unsigned char*>(text.data());
}

std::string Encipher(const std::string& key, const std::string& plain, KTwofish::EByteOrder order)
{
    const KTwofish cipher(Bytes(key), order);
    std::string result = plain;
    auto* place = reinterpret_cast<unsigned char*>(result.data());
    cipher.Encrypt(place, place, plain.size() / 16);
    std::string back(plain.size(), 0);
    cipher.Decrypt(place, reinterpret_cast<unsigned char*>(back.data()), plain.size() / 16);
    EXPECT_EQ(back, plain);
    return result;
}

std::string ReadAll(KChainedFile& file, size_t size)
{
    std::string text(size, '?');
    text.resize(file.Read(text.data(), size));
    return text;
}

}  // namespace

TEST(Twofish, EncryptionMatchesKnownResultsInBothByteOrders)
{
    // `Encipher` expects a key, the data and the byte order. It also checks that decryption restores the
    // data. Encrypted files use `eFileOrder`, and other implementations of Twofish use `eStandardOrder`.
    const std::string zero(16, 0);
    std::string count;
    for (char i = 0; i < 16; ++i) count += i;
    EXPECT_EQ(Hex(Encipher(zero, zero, KTwofish::eStandardOrder)), "9F589F5CF6122C32B6BFEC2F2AE8C35A");
    EXPECT_EQ(Hex(Encipher(count, count, KTwofish::eStandardOrder)), "9FB63337151BE9C71306D159EA7AFAA4");
    EXPECT_EQ(Hex(Encipher(zero, zero, KTwofish::eFileOrder)), "1FB7A3E349E3DA1FB4919F8900EE9527");
    EXPECT_EQ(Hex(Encipher(count, count, KTwofish::eFileOrder)), "F2B44E583E67DBBB7D16815ECE19A0D9");

    // Each step encrypts the result of the previous step. Its key is the text that the previous step has
    // encrypted. The result after 49 steps is published.
    std::string key = zero;
    std::string plain = zero;
    for (int step = 1; step < 49; ++step) {
        std::string result = Encipher(key, plain, KTwofish::eStandardOrder);
        key = std::exchange(plain, result);
    }
    EXPECT_EQ(Hex(Encipher(key, plain, KTwofish::eStandardOrder)), "5D9D4EEFFA9151575524F115815A12E0");
}

TEST(EncryptedFile, PadsLastBlockWithZerosAndKeepsDataBeforeBaseOffset)
{
    // The file starts with 100 bytes that aren't encrypted. The encrypted data follows at the base offset
    // 100, in blocks of 16 bytes.
    const std::string head(100, 'h');
    const TemporaryFile temporary(head);
    {
        KChainedFile bottom;
        ASSERT_TRUE(bottom.Open(temporary.Name(), "r+b"));
        bottom.Seek(kSeekEnd, 0);
        KEncryptedFile file(kKey, 100, &bottom, KChainedFile::eWrite, false);
        EXPECT_EQ(file.GetPosition(), 100);
        EXPECT_EQ(file.Write("hello", 5), 5u);
        EXPECT_TRUE(file.Close());
    }
    const std::string plain = "hello" + std::string(11, 0);
    EXPECT_EQ(temporary.Content(), head + Encipher(kKey, plain, KTwofish::eFileOrder));

    // Read the data again. The zeros at the end of the block are read too.
    KEncryptedFile file(kKey, 100, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(temporary.Name(), "rb"));
    EXPECT_FALSE(file.EndOfFile());
    EXPECT_EQ(ReadAll(file, 50), plain);
    EXPECT_TRUE(file.EndOfFile());
    file.Seek(kSeekEnd, 0);
    EXPECT_EQ(file.GetPosition(), 116);
    EXPECT_EQ(ReadAll(file, 1), "");
    // Positions include the 100 bytes before the encrypted data, so 101 is the second character of "hello".
    file.SetPosition(105 - 4);
    EXPECT_EQ(ReadAll(file, 3), "ell");
    file.SetPosition(90);
    EXPECT_EQ(ReadAll(file, 20), "") << "data before the base offset can't be read";
}

TEST(EncryptedFile, RandomReadsWritesAndSeeksKeepContentIntact)
{
    // `expected` is the content of the file after its first `kBase` bytes, before encryption. `place` is the
    // current position in `expected`.
    constexpr int kBase = 7;
    std::mt19937 random(11);
    const TemporaryFile temporary;
    KEncryptedFile file(kKey, kBase, new KChainedFile, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(temporary.Name(), "w+b"));
    std::string expected;
    const auto wholeBlocks = [](size_t size) { return (size + 15) / 16 * 16; };
    for (int step = 0; step < 4000; ++step) {
        const size_t length = random() % 3 ? random() % 40 : random() % 3000;
        const size_t place = file.GetPosition() - kBase;
        switch (random() % 4) {
            case 0:  // Move to another position.
                file.SetPosition(kBase + random() % (expected.size() + 1));
                break;
            case 1:  // Read.
                ASSERT_EQ(ReadAll(file, length),
                          place < expected.size() ? expected.substr(place, length) : "")
                    << step;
                break;
            default: {  // Write.
                std::string data(length, 0);
                for (char& c : data) c = char(random());
                ASSERT_EQ(file.Write(data.data(), length), length);
                // Writing pads the last block with zeros.
                if (length) expected.resize(std::max(expected.size(), wholeBlocks(place + length)));
                expected.replace(place, length, data);
            }
        }
        // Truncate the file when it becomes large.
        if (expected.size() > 200000) {
            file.SetPosition(kBase);
            ASSERT_EQ(file.Truncate(kBase + 1600), 0);
            expected.resize(1600);
        }
    }
    EXPECT_TRUE(file.Close());
    EXPECT_TRUE(temporary.Content() ==
                std::string(kBase, 0) + Encipher(kKey, expected, KTwofish::eFileOrder));
}

TEST(EncryptedFile, AppendModeStartsNewBlockAfterExistingData)
{
    // The data is stored in blocks of 16 bytes. The rest of a block is filled with zeros.
    const TemporaryFile temporary;
    platform::DeleteFile(temporary.Name());
    for (const char* text : {"one", "two"}) {
        KEncryptedFile file(kKey, 0, nullptr, KChainedFile::eClosed, true);
        ASSERT_TRUE(file.Open(temporary.Name(), kFileAppend, false));
        file.Format("%s", text);
    }  // The destructor writes the last block.
    KEncryptedFile file(kKey, 0, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(temporary.Name(), kFileRead, false));
    EXPECT_EQ(ReadAll(file, 99), "one" + std::string(13, 0) + "two" + std::string(13, 0));
}

TEST(EncryptedFile, GetMemoryFileInfoIncludesBufferedLastBlock)
{
    // The last 8 of the 1000 bytes don't fill a block, so they are only buffered. `GetMemoryFileInfo` has to
    // write them first.
    auto* bottom = new KChainedFile;
    ASSERT_TRUE(bottom->Open(nullptr, 0, true));
    KEncryptedFile file(kKey, 0, bottom, KChainedFile::eWrite, true);
    const std::string plain(1000, 'x');
    file.Write(plain.data(), plain.size());
    uint64_t size = 0;
    void* block = file.GetMemoryFileInfo(size);
    EXPECT_EQ(size, 1008u);  // 63 blocks of 16 bytes.
    EXPECT_TRUE(file.Close());

    // The last block is incomplete now, so it can't be read.
    ASSERT_TRUE(file.Open(block, size - 3, false));
    EXPECT_EQ(ReadAll(file, 2000), std::string(992, 'x')) << "an incomplete block can't be decrypted";
    ZemSdkFree(block);
}

TEST(EncryptedFile, WriteErrorIsReportedUntilClearError)
{
    // Writing to this file always fails, as on a full disk. 40 bytes are only buffered at first, so the error
    // occurs in `SetPosition`. The second `SetPosition` must not clear it.
    const FullFile full;
    for (const size_t size : {40, 100000}) {
        KChainedFile bottom;
        if (!bottom.Open(full.Name().c_str(), "r+b")) GTEST_SKIP() << full.Name() << " is missing";
        KEncryptedFile file(kKey, 0, &bottom, KChainedFile::eWrite, false);
        const std::string data(size, 'x');
        file.Write(data.data(), data.size());
        file.SetPosition(0);
        file.SetPosition(0);
        EXPECT_NE(file.GetError(), 0) << size;
        EXPECT_FALSE(file.Flush());
        file.ClearError();
        EXPECT_EQ(file.GetError(), 0);
    }
}

TEST(EncryptedFile, ReportsFailedWriteOfDataBeforeBaseOffset)
{
    // The first 4 bytes of the file aren't encrypted, so they are written directly to `bottom`. Writing to
    // this file always fails, as on a full disk.
    const FullFile full;
    KChainedFile bottom;
    if (!bottom.Open(full.Name().c_str(), "r+b")) GTEST_SKIP() << full.Name() << " is missing";
    bottom.Write("head", 4);  // Only buffered. Writing to the file fails later.
    KEncryptedFile file(kKey, 4, &bottom, KChainedFile::eWrite, false);
    file.SetPosition(4);
    EXPECT_NE(file.GetError(), 0);
    EXPECT_FALSE(file.Close());
}

TEST(EncryptedFile, CloseFailsIfDataDoesNotFitIntoMemoryBlock)
{
    // The encrypted data would start after the 32 bytes of the memory block, which can't grow.
    const std::string head(32, 'h');
    std::string block = head;
    KEncryptedFile file(kKey, 32, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(block.data(), block.size(), false));
    file.Write("lost", 4);
    EXPECT_EQ(file.Truncate(32), -1);  // Memory blocks can't be truncated.
    EXPECT_FALSE(file.Close());
    EXPECT_EQ(block, head);
}

TEST(EncryptedFile, SeekIgnoresOffsetsThatOverflow)
{
    std::string block(32, 'x');
    KEncryptedFile file(kKey, 0, nullptr, KChainedFile::eClosed, true);
    ASSERT_TRUE(file.Open(block.data(), block.size(), false));
    file.SetPosition(5);
    for (const kSeekPos origin : {kSeekCurrent, kSeekEnd}) {
        EXPECT_EQ(ReadAll(file, 1).size(), 1u);  // Reads one byte, so the position increases by 1.
        const int64_t position = file.GetPosition();
        file.Seek(origin, INT64_MAX);
        EXPECT_EQ(file.GetPosition(), position);
    }
    EXPECT_EQ(ReadAll(file, 99).size(), 25u);  // From position 7 to the end.
}
