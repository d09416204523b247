#include "zemfilesdk/shading/images/thumbnail.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/scene/take_info.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemThumbnail);

namespace {

constexpr uint32_t kRGBSize = 3;
constexpr uint32_t kRGBASize = 4;

}  // namespace

KZemThumbnail::KZemThumbnail(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemThumbnail::~KZemThumbnail() = default;

bool KZemThumbnail::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemThumbnail::CustomHeight>, "CustomHeight", DTInteger, 100},
        {KZemMember<&KZemThumbnail::CustomWidth>, "CustomWidth", DTInteger, 100},
    };
    KZemObject::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemThumbnail::Clone(KZemObject* container, ECloneType type) const
{
    KZemThumbnail* clone = KZemObjectBinding<KZemThumbnail>::Clone(*this, container, type);
    if (clone && type == eReferenceClone) clone->CopyPictureFrom(*this);
    return clone;
}

KZemThumbnail& KZemThumbnail::operator=(const KZemThumbnail& other)
{
    if (this != &other) {
        KZemObject::operator=(other);
        CustomHeight.Set(other.CustomHeight.Get());
        CustomWidth.Set(other.CustomWidth.Get());
        CopyPictureFrom(other);
    }
    return *this;
}

void KZemThumbnail::CopyPictureFrom(const KZemThumbnail& other)
{
    mDataFormat = other.mDataFormat;
    mSize = other.mSize;
    MakeBlock(other.mPixelCount);
    if (mBlock) std::memcpy(mBlock.get(), other.mBlock.get(), mPixelCount * kRGBASize);
}

void KZemThumbnail::SetSize(EImageSize size)
{
    mSize = size;
    if (size == eSizeCustom) {
        MakeBlock(int64_t(std::max(CustomWidth.Get(), 0)) * std::max(CustomHeight.Get(), 0));
    } else {
        MakeBlock(size == eSize64 || size == eSize128 ? int(size) * int(size) : 0);
    }
}

void KZemThumbnail::MakeBlock(int64_t pixelCount)
{
    mBlock.reset();
    // With `calloc`, the system provides memory only for the parts that are written. So a damaged file with a
    // huge thumbnail size doesn't fill the memory.
    if (pixelCount > 0 && pixelCount <= INT32_MAX / kRGBASize) {
        mBlock.reset(static_cast<unsigned char*>(std::calloc(size_t(pixelCount), kRGBASize)));
    }
    mPixelCount = mBlock ? uint32_t(pixelCount) : 0;
}

void KZemThumbnail::KFree::operator()(unsigned char* block) const
{
    std::free(block);
}

uint32_t KZemThumbnail::GetSizeInBytes() const
{
    return mPixelCount * (mDataFormat == eFormatRGB ? kRGBSize : kRGBASize);
}

bool KZemThumbnail::SetThumbnailImage(const unsigned char* bytes)
{
    if (mSize == eSizeNone || (mBlock && !bytes)) return false;
    if (mBlock) std::memmove(mBlock.get(), bytes, GetSizeInBytes());
    return true;
}

// Thumbnails of documents and takes.

KZemThumbnail* KZemDocumentInfo::GetSceneThumbnail() const
{
    return mSceneThumbnail.Get();
}

void KZemDocumentInfo::SetSceneThumbnail(KZemThumbnail* thumbnail)
{
    mSceneThumbnail = thumbnail;
}

KZemThumbnail* KZemTakeInfo::GetTakeThumbnail() const
{
    return mTakeThumbnail.Get();
}

void KZemTakeInfo::SetTakeThumbnail(KZemThumbnail* thumbnail)
{
    mTakeThumbnail = thumbnail;
}

KZemThumbnail* KZemAnimStack::GetTakeThumbnail() const
{
    return mTakeThumbnail.Get();
}

void KZemAnimStack::SetTakeThumbnail(KZemThumbnail* thumbnail)
{
    mTakeThumbnail = thumbnail;
}

}  // namespace zemsdk_vq_infra
