#include <functional>

#include "tests/shading/images/image_fixture.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/images/preview_manager.h"
#include "zemfilesdk/shading/images/thumbnail_generator.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/swatch_scene.h"

/// A host's preview generator, which stores its settings in properties.
class Painter : public KZemImageWidgetPreviewGenerator {
    KZEM_DECLARE_OBJECT(Painter);

public:
    using KZemPreviewGenerator::SetSwatchScene;
    using KZemPreviewGenerator::SetTarget;

    KZemObject* GeneratePreview(AbortCallback abort) override
    {
        return abort && abort() ? nullptr : KZemRawImage::Create(GetZemSdkManager(), "painted");
    }
    bool SpecificReleasePreview(const KZemObject*) override { return !mOnRelease || mOnRelease(); }

    std::function<bool()> mOnRelease;
};

KZEM_DEFINE_OBJECT(Painter);
Painter::Painter(KZemSdkManager& manager, const char* name) : KZemImageWidgetPreviewGenerator(manager, name)
{
}
Painter::~Painter() = default;

namespace {

const KZemPreviewDescriptor& kThumbnail = KZemThumbnailGeneratorFactory::kThumbnailPreview;

/// Creates generators that have the name of the factory.
struct NamedFactory : KZemPreviewGeneratorFactory {
    explicit NamedFactory(const char* name) : mName(name) {}
    bool CanGeneratePreviewFor(const KZemObject*, const KZemPreviewDescriptor&) override
    {
        return mIsEnabled;
    }
    KZemPreviewGenerator* CreateSpecificPreviewGenerator(const KZemObject* object,
                                                         const KZemPreviewDescriptor&) override
    {
        return Painter::Create(object->GetZemSdkManager(), mName);
    }

    const char* mName;
    bool mIsEnabled = true;
};

class Preview : public ManagerFixture {
protected:
    Preview()
    {
        Painter::ClassId = manager->Internal_RegisterZemClass(
            "Painter", KZemImageWidgetPreviewGenerator::ClassId, &KZemObjectBinding<Painter>::CreateFunction);
    }

    Painter* MakePainter(const KZemObject* target)
    {
        Painter* painter = Painter::Create(manager, "painter");
        painter->SetTarget(target);
        return painter;
    }

    /// Returns the names of the factories at these indices, such as "a b -". "-" means that the index has no
    /// factory.
    std::string GetFactoryNames(const kZemClassId& classId, std::vector<int> indices, bool recursive)
    {
        std::string names;
        for (const int index : indices) {
            auto* factory = previews.GetPreviewGeneratorFactory(classId, index, recursive);
            if (!names.empty()) names += ' ';
            names += factory ? static_cast<NamedFactory*>(factory)->mName : "-";
        }
        return names;
    }

    KZemPreviewManager& previews = manager->GetPreviewManager();
    KZemSurfacePhong* material = KZemSurfacePhong::Create(manager, "brass");
    NamedFactory a{"a"}, b{"b"}, c{"c"}, d{"d"};
};

TEST(PreviewDescriptor, IsEqualOnlyIfBothStringsExistAndMatch)
{
    // `kThumbnail` consists of the strings "ThumbnailPreview" and "KZemImage".
    char semantic[] = "ThumbnailPreview";
    const KZemPreviewDescriptor own(semantic, "KZemImage");
    // The descriptor has its own copy of the string, so it is still equal to `kThumbnail`.
    semantic[0] = 't';
    EXPECT_TRUE(own == kThumbnail);
    EXPECT_FALSE(KZemPreviewDescriptor(semantic, "KZemImage") == kThumbnail);
    EXPECT_FALSE(KZemPreviewDescriptor("ThumbnailPreview", "KZemRawImage") == kThumbnail);
    // If a string is null, a descriptor isn't even equal to itself.
    for (const KZemPreviewDescriptor& half : {KZemPreviewDescriptor(nullptr, "a"), {"a", nullptr}})
        EXPECT_FALSE(half == half);
}

TEST_F(Preview, FactoriesAreInsertedAtPositionAndRemovedOneByOne)
{
    const kZemClassId& phong = KZemSurfacePhong::ClassId;
    // These positions are invalid for an empty list.
    for (const int position : {5, 1, -1, -4})
        EXPECT_FALSE(previews.RegisterPreviewGeneratorFactory(&a, phong, position)) << position;
    EXPECT_FALSE(previews.RegisterPreviewGeneratorFactory(nullptr, phong, 0));
    // Each step inserts a factory at a position. -3 means the start of the list, and -2 its end.
    const std::pair<NamedFactory*, int> steps[] = {{&a, -2}, {&b, -3}, {&c, 1}, {&b, 3}, {&d, -2}};
    for (const auto& [factory, position] : steps)
        EXPECT_TRUE(previews.RegisterPreviewGeneratorFactory(factory, phong, position));
    // `false` excludes the factories of base classes. "-" means that there is no factory at this index.
    EXPECT_EQ(GetFactoryNames(phong, {0, 1, 2, 3, 4, 5}, false), "b c a b d -");

    // The list contains `b` twice, but only the first entry is removed.
    EXPECT_TRUE(previews.UnregisterPreviewGeneratorFactory(&b, phong));
    // `b` isn't registered for the base class `KZemObject`.
    EXPECT_FALSE(previews.UnregisterPreviewGeneratorFactory(&b, KZemObject::ClassId));
    EXPECT_EQ(GetFactoryNames(phong, {0, 1, 2, 3, 4}, false), "c a b d -");
}

TEST_F(Preview, FactoriesOfBaseClassesHaveLowerIndicesAndLowerPriority)
{
    // `KZemSurfaceMaterial` and `KZemObject` are base classes of Phong materials. If the last argument of the
    // functions is true, they also find the factories of base classes.
    const kZemClassId& phong = KZemSurfacePhong::ClassId;
    previews.RegisterPreviewGeneratorFactory(&c, phong);
    previews.RegisterPreviewGeneratorFactory(&d, phong);
    previews.RegisterPreviewGeneratorFactory(&b, KZemSurfaceMaterial::ClassId);
    previews.RegisterPreviewGeneratorFactory(&a, KZemObject::ClassId);
    EXPECT_EQ(previews.GetPreviewGeneratorFactoryCount(phong, true), 4);
    EXPECT_EQ(previews.GetPreviewGeneratorFactoryCount(phong, false), 2);
    // "-" means that there is no factory at this index. The indices -3 and -2 mean the first and the last
    // factory of the class itself. If it has none and the last argument is true, they mean those of the
    // nearest base class with factories.
    EXPECT_EQ(GetFactoryNames(phong, {0, 1, 2, 3, 4, -1, -3, -2}, true), "a b c d - - c d");
    EXPECT_EQ(GetFactoryNames(KZemSurfaceLambert::ClassId, {0, 1, 2, -3, -2}, true), "a b - b b");
    EXPECT_EQ(GetFactoryNames(KZemSurfaceLambert::ClassId, {0, -3, -2}, false), "- - -");
    // An invalid class id has no factories.
    EXPECT_EQ(GetFactoryNames(kZemClassId(), {0, -3}, true), "- -");

    // The last factory that supports the object creates the generator, and gives it its own name. Each round
    // then disables this factory with `mIsEnabled`. If the last argument is false, only `c` and `d` are
    // considered.
    for (NamedFactory* factory : {&d, &c, &b, &a}) {
        EXPECT_STREQ(previews.GetPreviewGenerator(material, kThumbnail, true)->GetName(), factory->mName);
        EXPECT_EQ(previews.GetPreviewGenerator(material, kThumbnail, false) != nullptr, c.mIsEnabled);
        factory->mIsEnabled = false;
    }
    EXPECT_EQ(previews.GetPreviewGenerator(material, kThumbnail, true), nullptr);
}

TEST_F(Preview, GeneratorsShareBlankThumbnailUntilItsLastRelease)
{
    KZemThumbnailGeneratorFactory factory;
    previews.RegisterPreviewGeneratorFactory(&factory, KZemObject::ClassId);
    // The factory supports only objects with the property "thumbnail".
    EXPECT_EQ(previews.GetPreviewGenerator(material, kThumbnail), nullptr);
    KZemProperty::Create(material, "thumbnail", DTString);
    // The object now has this property, but the factory doesn't support other kinds of previews.
    EXPECT_EQ(previews.GetPreviewGenerator(material, KZemImageWidgetPreviewGenerator::kImageWidgetPreview),
              nullptr);

    KZemPreviewGenerator* first = previews.GetPreviewGenerator(material, kThumbnail);
    KZemPreviewGenerator* second = previews.GetPreviewGenerator(material, kThumbnail);
    const KZemRawImage* image = KZemCheckedCast<KZemRawImage>(first->GetPreview());
    ASSERT_TRUE(image);
    // The thumbnail has 100 x 100 RGBA pixels, which are all 0.
    EXPECT_EQ(ChannelsOf(image), Bytes(100 * 100 * 4));
    first->Destroy();
    // The second generator returns the same image. Both calls of `GetPreview` need a call of
    // `ReleasePreview`.
    EXPECT_EQ(second->GetPreview(), image);
    EXPECT_TRUE(second->ReleasePreview(image));
    EXPECT_EQ(CountLiving<KZemRawImage>(), 1);
    EXPECT_TRUE(second->ReleasePreview(image));
    EXPECT_EQ(CountLiving<KZemRawImage>(), 0);
    // Only `second` is left, without the clone that stored the settings of `first`.
    EXPECT_EQ(CountLiving<KZemPreviewGenerator>(), 1);
    // The thumbnail no longer exists.
    EXPECT_FALSE(second->ReleasePreview(image));
}

TEST_F(Preview, ChangingTargetOrGeneratorSettingsCreatesNewPreview)
{
    // `Painter` is a host's preview generator, whose settings are properties.
    Painter* painter = MakePainter(material);
    const KZemProperty group = KZemProperty::Create(painter, "Look", DTCompound);
    KZemProperty::Create(group, "Model", DTReferenceObject);
    KZemProperty light =
        KZemProperty::Create(KZemProperty::Create(group, "Lamp", DTCompound), "Kind", DTEnum);
    for (const char* label : {"Sun", "Spot"}) light.AddEnumValue(label);
    const int spot = 1;

    // Changes a property of the target, two settings of the generator, its swatch scene, and the target
    // itself.
    const std::function<void()> changes[] = {
        [] {},  // The first preview needs no change.
        [&] { KZemProperty(material->FindProperty("DiffuseFactor")).Set(&spot, eZemInteger); },
        [&] { painter->TargetProperty.Set("Bump"); },
        [&] { light.Set(&spot, eZemInteger); },
        [&] { painter->SetSwatchScene(KZemSwatchScene::Create(manager, "ball")); },
        [&] { painter->SetTarget(KZemSurfacePhong::Create(manager, "tin")); },
    };
    int count = 0;
    for (const auto& change : changes) {
        // Only the first call of `GetPreview` after a change creates a preview.
        change();
        const KZemObject* preview = painter->GetPreview();
        EXPECT_EQ(painter->GetPreview(), preview) << count;
        EXPECT_EQ(CountLiving<KZemRawImage>(), ++count);
    }
}

TEST_F(Preview, NewTargetAtReusedAddressGetsNewPreview)
{
    // The generator must not mistake a new target for a destroyed one that had the same address.
    Painter* painter = MakePainter(nullptr);
    for (int count = 1; count <= 20; ++count) {
        KZemObject* target = KZemSurfacePhong::Create(manager, "tin");
        painter->SetTarget(target);
        const KZemObject* preview = painter->GetPreview();
        EXPECT_EQ(CountLiving<KZemRawImage>(), count);
        // The next target can get this address.
        target->Destroy();
        EXPECT_TRUE(preview);
    }
}

TEST_F(Preview, FailedGetPreviewLeavesNoObjects)
{
    Painter* painter = MakePainter(material);
    // The callback cancels the generation.
    EXPECT_EQ(painter->GetPreview([] { return true; }), nullptr);
    // The generator has no target any more.
    material->Destroy();
    EXPECT_EQ(painter->GetPreview(), nullptr);
    // There is neither an image nor a clone of the generator, which would store its settings.
    EXPECT_EQ(CountLiving<KZemRawImage>(), 0);
    EXPECT_EQ(CountLiving<Painter>(), 1);
}

TEST_F(Preview, DestroyedPreviewIsGeneratedAgain)
{
    const KZemObject* old = MakePainter(material)->GetPreview();
    const_cast<KZemObject*>(old)->Destroy();

    // A generator with the same target and settings must not return the destroyed preview.
    Painter* painter = MakePainter(material);
    EXPECT_FALSE(painter->ReleasePreview(old));
    const KZemObject* preview = painter->GetPreview();
    EXPECT_EQ(CountLiving<KZemRawImage>(), 1);
    EXPECT_TRUE(painter->ReleasePreview(preview));
    EXPECT_EQ(CountLiving<KZemRawImage>(), 0);
    // Only the two generators are left, without the clones that stored their settings.
    EXPECT_EQ(CountLiving<Painter>(), 2);
}

TEST_F(Preview, ReleasingPreviewMayReleaseAnotherPreview)
{
    // A host's generator can release the preview of another generator while it releases its own.
    Painter* inner = MakePainter(material);
    Painter* outer = MakePainter(KZemSurfacePhong::Create(manager, "coat"));
    const KZemObject* part = inner->GetPreview();
    // `outer` calls this function while it releases its own preview, and returns its result. The result is
    // false if the preview of `inner` has been released successfully.
    outer->mOnRelease = [&] { return !inner->ReleasePreview(part); };
    EXPECT_FALSE(outer->ReleasePreview(outer->GetPreview()));
    // Both previews are destroyed, although the result was false.
    EXPECT_EQ(CountLiving<KZemRawImage>(), 0);
}

TEST_F(Preview, GeneratorsSupportOnlyDeepClones)
{
    Painter* painter = MakePainter(material);
    painter->TargetProperty.Set("Bump");
    EXPECT_EQ(painter->Clone(nullptr, KZemObject::eReferenceClone), nullptr);
    Painter* clone = painter->TypedClone(material, KZemObject::eDeepClone);
    EXPECT_TRUE(material->IsConnectedSrcObject(clone));
    EXPECT_STREQ(clone->TargetProperty.Get(), "Bump");
    // The base class of all generators is abstract, so no object can be created.
    EXPECT_EQ(KZemPreviewGenerator::Create(manager, "abstract"), nullptr);
}

}  // namespace
