#include "zemfilesdk/base/base64.h"

using namespace zemsdk_vq_infra;

TEST(Base64, EncodesAndDecodesBytes)
{
    const struct {
        std::string bytes;
        const char* text;
    } cases[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foob", "Zm9vYg=="},
        {"fooba", "Zm9vYmE="},
        {"foobar", "Zm9vYmFy"},
        {std::string("\0\xff\xfb\xf0", 4), "AP/78A=="},
    };
    for (const auto& c : cases) {
        KString text;
        EXPECT_EQ(KZemBase64Encoder::Encode(c.bytes.data(), int(c.bytes.size()), text), int(strlen(c.text)));
        EXPECT_STREQ(text.Buffer(), c.text);
        char bytes[8] = {};
        const int size = KZemBase64Decoder::Decode(c.text, bytes, sizeof bytes);
        EXPECT_EQ(std::string(bytes, size_t(size)), c.bytes);
    }
}

TEST(Base64, DecodeStopsAtPaddingAndRejectsInvalidStrings)
{
    // `size` is the number of decoded bytes, or -1 if `Decode` rejects the string.
    const struct {
        const char* text;
        int size;
    } cases[] = {{"Zg==Zm9v", 1},  // Everything after the first `=` is ignored.
                 {"Zg", -1},       // The length must be a multiple of 4.
                 {"Zm9v\n", -1},   // 5 characters.
                 {"Zm 9", -1},     // Spaces aren't allowed.
                 {"Zm9\xff", -1},  // Not a character of Base64.
                 {"Z===", 0}};     // One character has only 6 bits, which aren't enough for a byte.
    for (const auto& c : cases) {
        char bytes[8];
        EXPECT_EQ(KZemBase64Decoder::Decode(c.text, bytes, sizeof bytes), c.size) << c.text;
    }
}

TEST(Base64, WritesNothingIfBufferIsTooSmallOrDataIsNull)
{
    // The last argument is the size of the buffer. "f" needs 4 characters, and "Zm9v" needs 3 bytes.
    char buffer[4] = "old";
    EXPECT_EQ(KZemBase64Encoder::Encode("f", 1, buffer, 3), -1);
    EXPECT_EQ(KZemBase64Encoder::Encode(nullptr, 1, buffer, 4), -1);
    EXPECT_EQ(KZemBase64Decoder::Decode("Zm9v", buffer, 2), -1);
    EXPECT_STREQ(buffer, "old");
    // Four bytes are enough for "Zg==", because `Encode` writes no terminator.
    EXPECT_EQ(KZemBase64Encoder::Encode("f", 1, buffer, 4), 4);
    KString text("old");
    EXPECT_EQ(KZemBase64Encoder::Encode(nullptr, 1, text), -1);
    EXPECT_STREQ(text.Buffer(), "old");
}
