#pragma once

#include <optional>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A kind of preview: what it is for, and the name of the class of which the preview is an object. It keeps
/// copies of both texts; either may be null.
class ZEMSDK_API KZemPreviewDescriptor {
public:
    KZemPreviewDescriptor(const char* previewSemantic, const char* outputClassType)
    {
        if (previewSemantic) mSemantic = previewSemantic;
        if (outputClassType) mClassType = outputClassType;
    }

    const char* GetPreviewSemantic() const { return mSemantic ? mSemantic->c_str() : nullptr; }
    const char* GetOutputClassType() const { return mClassType ? mClassType->c_str() : nullptr; }

    /// Case counts. A descriptor with a null text equals none, not even itself.
    bool operator==(const KZemPreviewDescriptor& other) const
    {
        return mSemantic && mClassType && mSemantic == other.mSemantic && mClassType == other.mClassType;
    }

private:
    std::optional<std::string> mSemantic;
    std::optional<std::string> mClassType;
};

}  // namespace zemsdk_vq_infra
