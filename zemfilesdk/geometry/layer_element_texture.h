#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_template.h"

namespace zemsdk_vq_infra {

/// The textures of one channel, and how they blend with those of the layers below. A texture that is
/// destroyed becomes null.
class ZEMSDK_API KZemLayerElementTexture : public KZemLayerElementTemplate<KZemTexture*> {
public:
    enum EBlendMode : int {
        eTranslucent = 0,
        eAdd = 1,
        eModulate = 2,
        eModulate2 = 3,
        eMaxBlend = 4,
    };

    /// Unlike the other kinds, a new one is index-to-direct.
    static KZemLayerElementTexture* Create(KZemLayerContainer* owner, const char* name);

    EBlendMode GetBlendMode() const { return mBlendMode; }
    void SetBlendMode(EBlendMode mode) { mBlendMode = mode; }
    double GetAlpha() const { return mAlpha; }
    /// At least 0; there is no upper bound.
    void SetAlpha(double alpha) { mAlpha = alpha > 0.0 ? alpha : 0.0; }

    int MemorySize() const override;
    bool ContentWriteTo(KZemStream& stream) const override;
    bool ContentReadFrom(const KZemStream& stream) override;

protected:
    KZemLayerElementTexture() { mReferenceMode = eIndexToDirect; }
    ~KZemLayerElementTexture() override = default;

private:
    EBlendMode mBlendMode = eTranslucent;
    double mAlpha = 1.0;
};

}  // namespace zemsdk_vq_infra
