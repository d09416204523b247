#include "zemfilesdk/shading/images/image_converter.h"

#include "tests/shading/images/image_fixture.h"

namespace {

using ImageConverter = ManagerFixture;

int Rename(int direction, KString& fileName, ImageConverterBuffer& buffer)
{
    fileName = direction == 0 ? "there.tif" : "back.tga";
    buffer.SetOriginalFormat(false);
    return 0;
}

int Fail(int, KString&, ImageConverterBuffer&)
{
    return -1;
}

bool Converts(KZemImageConverter* converter, KString fileName)
{
    ImageConverterBuffer buffer;
    return converter->Convert(0, fileName, buffer);
}

TEST(ConverterBuffer, InitMakesBufferValidUnlessRequestedPixelsCannotBeCreated)
{
    // `use` says whether the buffer should have pixels. `space` is the color space: 0 for RGB, 1 for YCbCr.
    // `size` is the number of bytes per pixel, and `valid` the expected result of `IsValid`.
    const struct {
        int width, height;
        bool use;
        int space;
        signed char size;
        bool valid;
    } cases[] = {
        {2, 3, true, 1, 3, true},
        {0, 10, false, 0, 3, true},                   // Valid, because no pixels are requested.
        {0, 10, true, 0, 3, false},                   // No columns.
        {-2, -3, true, 0, 3, false},                  // Negative width and height.
        {2, 3, true, 2, 3, false},                    // Unknown color space.
        {2, 3, true, 0, -3, false},                   // Negative pixel size.
        {INT32_MAX, INT32_MAX, true, 0, 127, false},  // Too large.
    };
    ImageConverterBuffer buffer;
    EXPECT_FALSE(buffer.IsValid());
    for (const auto& c : cases) {
        buffer.Init(c.width, c.height, c.use, c.space, c.size);
        EXPECT_EQ(buffer.IsValid(), c.valid) << "row " << &c - cases;
        EXPECT_EQ(buffer.GetData() != nullptr, c.valid && c.use) << "row " << &c - cases;
    }
}

TEST(ConverterBuffer, InitWithSameArgumentsKeepsPixelsAndCopiesHaveTheirOwnPixels)
{
    // The buffer has 2 x 2 pixels with 3 bytes each. Index 11 is its last byte.
    ImageConverterBuffer buffer;
    buffer.Init(2, 2, true, 0, 3);
    buffer.GetData()[11] = 5;
    // The second call has the same arguments, so it must not clear the pixels.
    buffer.Init(2, 2, true, 0, 3);
    const ImageConverterBuffer copy = buffer;
    // Changing the original must not change the copy.
    buffer.GetData()[11] = 6;
    EXPECT_EQ(copy.GetData()[11], 5);
    buffer = copy;
    EXPECT_NE(buffer.GetData(), copy.GetData());
    EXPECT_EQ(buffer.GetData()[11], 5);
}

TEST_F(ImageConverter, ConvertCallsFirstFunctionRegisteredForExtension)
{
    KZemImageConverter* converter = KZemImageConverter::Create(manager, "");
    // The new converter is a source of the SDK manager, where the library looks for converters. The first
    // argument of `GetSrcObject` only selects the class.
    EXPECT_EQ(manager->GetSrcObject(converter, 0), converter);
    // Null is ignored, so the first function for "tga" is `Rename`. "TGA" is the same extension, so `Fail`
    // isn't registered for it.
    converter->RegisterConverterFunction("tga", nullptr);
    converter->RegisterConverterFunction(KString("tga"), Rename);
    converter->RegisterConverterFunction("TGA", Fail);
    converter->RegisterConverterFunction("bmp", Fail);
    KString name = "a.b/picture.TGA";
    ImageConverterBuffer buffer;
    // The argument 1 is the direction, from the buffer to a file. `Rename` then changes the file name to
    // "back.tga", and passes false to `SetOriginalFormat`.
    EXPECT_TRUE(converter->Convert(1, name, buffer));
    EXPECT_STREQ(name.Buffer(), "back.tga");
    EXPECT_FALSE(buffer.GetOriginalFormat());
    // `Convert` fails if the name has no extension, if the extension has no function, or if the function
    // fails.
    for (const char* other : {"tga", "a.tga/b", "a.png", "a.bmp", ""})
        EXPECT_FALSE(Converts(converter, other)) << other;
}

TEST_F(ImageConverter, UnregisterAffectsOnlyOneExtensionAndNoClones)
{
    KZemImageConverter* converter = KZemImageConverter::Create(manager, "");
    converter->RegisterConverterFunction("tga", Rename);
    converter->RegisterConverterFunction("bmp", Rename);
    KZemImageConverter* clones[] = {converter->TypedClone(nullptr, KZemObject::eReferenceClone),
                                    converter->TypedClone(nullptr, KZemObject::eDeepClone)};
    // `Rename` is registered for two extensions. This call unregisters it only for "bmp", which comes first
    // in alphabetical order.
    converter->UnregisterConverterFunction(Rename);
    EXPECT_FALSE(Converts(converter, "a.bmp"));
    EXPECT_TRUE(Converts(converter, "a.tga"));
    // The clones have their own lists of functions.
    for (KZemImageConverter* clone : clones) EXPECT_TRUE(Converts(clone, "a.bmp"));
}

}  // namespace
