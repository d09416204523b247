#pragma once

#include <optional>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Describes a type of preview by two strings: its purpose, such as "ThumbnailPreview", and the class of the
/// preview object, such as "KZemImage". The constructor copies the strings. They can be null.
class ZEMSDK_API KZemPreviewDescriptor {
public:
    KZemPreviewDescriptor(const char* previewSemantic, const char* outputClassType)
    {
        if (previewSemantic) mSemantic = previewSemantic;
        if (outputClassType) mClassType = outputClassType;
    }

    const char* GetPreviewSemantic() const { return mSemantic ? mSemantic->c_str() : nullptr; }
    const char* GetOutputClassType() const { return mClassType ? mClassType->c_str() : nullptr; }

    /// Whether both descriptors contain the same strings. Case matters. Returns false if a string is null,
    /// even if a descriptor is compared with itself.
    bool operator==(const KZemPreviewDescriptor& other) const
    {
        return mSemantic && mClassType && mSemantic == other.mSemantic && mClassType == other.mClassType;
    }

private:
    std::optional<std::string> mSemantic;
    std::optional<std::string> mClassType;
};

}  // namespace zemsdk_vq_infra
