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
    // `size` is the number of decoded bytes, or -1 if `Decode` rejects the string. `Decode` ignores
    // everything after the padding, which consists of `=` characters. The length of the string must be a
    // multiple of 4. "Z===" is valid, but its 6 bits aren't enough for a byte.
    const struct {
        const char* text;
        int size;
    } cases[] = {{"Zg==Zm9v", 1}, {"Zg", -1}, {"Zm9v\n", -1}, {"Zm 9", -1}, {"Zm9\xff", -1}, {"Z===", 0}};
    for (const auto& c : cases) {
        char bytes[8];
        EXPECT_EQ(KZemBase64Decoder::Decode(c.text, bytes, sizeof bytes), c.size) << c.text;
    }
}

TEST(Base64, WritesNothingIfBufferIsTooSmallOrDataIsNull)
{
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
