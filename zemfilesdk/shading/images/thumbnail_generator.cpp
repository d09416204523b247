#include "zemfilesdk/shading/images/thumbnail_generator.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/shading/images/raw_image.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_BASE(KZemThumbnailGenerator);
KZEM_BIND_OBJECT(KZemObjectThumbnailGenerator);
KZEM_BIND_OBJECT_BASE(KZemImageWidgetPreviewGenerator);

const KZemPreviewDescriptor& KZemThumbnailGeneratorFactory::kThumbnailPreview =
    *new KZemPreviewDescriptor("ThumbnailPreview", "KZemImage");
const KZemPreviewDescriptor& KZemImageWidgetPreviewGenerator::kImageWidgetPreview =
    *new KZemPreviewDescriptor("ImageWidgetPreview", "KZemImage");

KZemThumbnailGenerator::KZemThumbnailGenerator(KZemSdkManager& manager, const char* name)
    : KZemPreviewGenerator(manager, name)
{
}

KZemThumbnailGenerator::~KZemThumbnailGenerator() = default;

// Thumbnails of objects.

KZemObjectThumbnailGenerator::KZemObjectThumbnailGenerator(KZemSdkManager& manager, const char* name)
    : KZemThumbnailGenerator(manager, name)
{
}

KZemObjectThumbnailGenerator::~KZemObjectThumbnailGenerator() = default;

KZemObject* KZemObjectThumbnailGenerator::GeneratePreview(AbortCallback)
{
    constexpr int kSide = 100;
    const KZemObject* target = GetTarget();
    KZemRawImage* image =
        target ? KZemRawImage::Create(target->GetZemSdkManager(), "ThumbnailPreview") : nullptr;
    if (image) image->Init({KZemImagePixelFormat::e8Bit, KZemImagePixelFormat::eRGBA}, kSide, kSide);
    return image;
}

bool KZemObjectThumbnailGenerator::Compare(KZemObject* other, eZemCompare)
{
    return other && other->Is(ClassId);
}

bool KZemThumbnailGeneratorFactory::CanGeneratePreviewFor(const KZemObject* object,
                                                          const KZemPreviewDescriptor& descriptor)
{
    return descriptor == kThumbnailPreview && object && object->FindProperty("thumbnail").IsValid();
}

KZemPreviewGenerator*
KZemThumbnailGeneratorFactory::CreateSpecificPreviewGenerator(const KZemObject* object,
                                                              const KZemPreviewDescriptor&)
{
    return object ? KZemObjectThumbnailGenerator::Create(object->GetZemSdkManager(), "") : nullptr;
}

// Previews for image widgets.

KZemImageWidgetPreviewGenerator::KZemImageWidgetPreviewGenerator(KZemSdkManager& manager, const char* name)
    : KZemThumbnailGenerator(manager, name)
{
}

KZemImageWidgetPreviewGenerator::~KZemImageWidgetPreviewGenerator() = default;

bool KZemImageWidgetPreviewGenerator::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemImageWidgetPreviewGenerator::TargetProperty>, "TargetProperty", DTString, ""},
    };
    KZemThumbnailGenerator::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

}  // namespace zemsdk_vq_infra
