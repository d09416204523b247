#include "zemfilesdk/shading/materials/layered_texture.h"

#include <functional>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/shading/images/video.h"

using namespace zemsdk_vq_infra;

namespace {

using Mode = KZemLayeredTexture::EBlendMode;
using Modes = std::vector<int>;

Modes ModesOf(const KZemLayeredTexture& stack)
{
    Modes modes;
    for (Mode mode; stack.GetTextureBlendMode(int(modes.size()), mode);) modes.push_back(mode);
    return modes;
}

struct LayeredTexture : ManagerFixture {
    KZemTexture* Texture() { return KZemTexture::Create(manager, ""); }

    KZemLayeredTexture* Stack(const std::vector<KZemTexture*>& inputs, const Modes& modes)
    {
        KZemLayeredTexture* stack = KZemLayeredTexture::Create(manager, "stack");
        for (KZemTexture* input : inputs) stack->ConnectSrcObject(input);
        for (size_t i = 0; i < modes.size(); ++i) stack->SetTextureBlendMode(int(i), Mode(modes[i]));
        return stack;
    }
};

TEST_F(LayeredTexture, OnlyTexturesAddedWithConnectSrcObjectGetBlendMode)
{
    // `Stack` adds two textures with `ConnectSrcObject`. The second is a layered texture too. Both get the
    // default blend mode 0.
    KZemLayeredTexture* stack = Stack({Texture(), Stack({}, {})}, {});
    // These connections get no blend mode: a video, a texture that is connected to a property, and a texture
    // that is added with `ConnectDstObject`.
    stack->ConnectSrcObject(KZemVideo::Create(manager, ""));
    stack->mAlpha.ConnectSrcObject(Texture());
    Texture()->ConnectDstObject(stack);
    EXPECT_EQ(ModesOf(*stack), (Modes{0, 0}));

    // `SetTextureBlendMode` fails for a negative mode, and for an index without a blend mode. Index 2 is the
    // texture that was added with `ConnectDstObject`.
    EXPECT_TRUE(stack->SetTextureBlendMode(1, Mode(7)));
    EXPECT_FALSE(stack->SetTextureBlendMode(1, Mode(-1)));
    EXPECT_FALSE(stack->SetTextureBlendMode(2, Mode(0)));
    EXPECT_FALSE(stack->SetTextureBlendMode(-1, Mode(0)));
    EXPECT_EQ(ModesOf(*stack), (Modes{0, 7}));
}

TEST_F(LayeredTexture, BlendModeIsRemovedTogetherWithItsConnection)
{
    // The layered texture has three inputs, with the blend modes 1, 2 and 3. Each function ends a connection
    // of the second input. The last two functions end a connection without a blend mode, so all blend modes
    // are kept.
    const struct {
        const char* how;
        std::function<void(KZemLayeredTexture&, KZemTexture&)> disconnect;
        /// The remaining blend modes.
        Modes left;
    } cases[] = {
        {"layered texture disconnects the input",
         [](auto& stack, auto& input) { stack.DisconnectSrcObject(&input); },
         {1, 3}},
        {"input disconnects itself",
         [](auto& stack, auto& input) { input.DisconnectDstObject(&stack); },
         {1, 3}},
        {"input is destroyed", [](auto&, auto& input) { input.Destroy(); }, {1, 3}},
        {"input is disconnected from a property",
         [](auto& stack, auto& input) {
             stack.mAlpha.ConnectSrcObject(&input);
             stack.mAlpha.DisconnectSrcObject(&input);
         },
         {1, 2, 3}},
        {"second connection without a blend mode ends",
         [](auto& stack, auto& input) {
             // Connects the texture a second time, without a blend mode.
             input.ConnectDstObject(&stack);
             stack.DisconnectSrcObject(&input);
         },
         {1, 2, 3}},
    };
    for (const auto& c : cases) {
        KZemTexture* middle = Texture();
        KZemLayeredTexture* stack = Stack({Texture(), middle, Texture()}, {1, 2, 3});
        c.disconnect(*stack, *middle);
        EXPECT_EQ(ModesOf(*stack), c.left) << c.how;
    }
}

TEST_F(LayeredTexture, EqualityComparesInputsTheirOrderAndBlendModes)
{
    // `Stack` creates a layered texture with these inputs and blend modes.
    KZemTexture* a = Texture();
    KZemTexture* b = Texture();
    const KZemLayeredTexture& stack = *Stack({a, b}, {1, 2});
    EXPECT_TRUE(stack == *Stack({a, b}, {1, 2}));
    EXPECT_FALSE(stack == *Stack({b, a}, {1, 2}));
    EXPECT_FALSE(stack == *Stack({a, b}, {1, 3}));
    EXPECT_FALSE(stack == *Stack({a}, {1}));
    EXPECT_TRUE(*Stack({}, {}) == *Stack({}, {}));

    // An input that is added with `ConnectDstObject` has no blend mode. The layered texture then isn't even
    // equal to itself.
    KZemLayeredTexture* withoutMode = Stack({}, {});
    a->ConnectDstObject(withoutMode);
    EXPECT_FALSE(*withoutMode == *withoutMode);
}

TEST_F(LayeredTexture, ClonesKeepBlendModesForInputsConnectedLater)
{
    KZemTexture* a = Texture();
    KZemTexture* b = Texture();
    KZemLayeredTexture* stack = Stack({a, b}, {3, 2});
    stack->SetDefaultAlpha(0.5);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemLayeredTexture* clone = stack->TypedClone(nullptr, type);
        ASSERT_NE(clone, nullptr);
        // The clone has no inputs yet. The first one gets the first blend mode of the original, and so on.
        clone->ConnectSrcObject(a);
        clone->ConnectSrcObject(b);
        EXPECT_EQ(ModesOf(*clone), (Modes{3, 2}));
        EXPECT_EQ(clone->GetDefaultAlpha(), 0.5);
    }
    EXPECT_EQ(stack->Clone(nullptr, KZemObject::eNoClone), nullptr);
}

}  // namespace
