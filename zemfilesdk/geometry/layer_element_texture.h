#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element_template.h"

namespace zemsdk_vq_infra {

/// The textures of one channel, such as the diffuse textures. The blend mode and the alpha value define how
/// these textures are combined with those of the layers below. If a texture is destroyed, its item in the
/// direct array becomes null.
class ZEMSDK_API KZemLayerElementTexture : public KZemLayerElementTemplate<KZemTexture*> {
public:
    enum EBlendMode : int {
        eTranslucent = 0,
        eAdd = 1,
        eModulate = 2,
        eModulate2 = 3,
        eMaxBlend = 4,
    };

    /// Creates an element with the reference mode `eIndexToDirect`. New elements of all other classes have
    /// the mode `eDirect`.
    static KZemLayerElementTexture* Create(KZemLayerContainer* owner, const char* name);

    EBlendMode GetBlendMode() const { return mBlendMode; }
    void SetBlendMode(EBlendMode mode) { mBlendMode = mode; }
    double GetAlpha() const { return mAlpha; }
    /// Negative values become 0. There is no upper limit.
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
