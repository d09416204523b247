#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

/// A stack of textures on one channel of a material.
///
/// Its inputs are the textures among its sources, the lowest first. Each has a blend mode, which says how it
/// combines with those below. An input gets its mode when it is connected from this object's side, and takes
/// it along however it leaves.
class ZEMSDK_API KZemLayeredTexture : public KZemTexture {
    KZEM_DECLARE_OBJECT(KZemLayeredTexture);

public:
    enum EBlendMode : int {
        eTranslucent = 0,
        eAdditive = 1,
        eModulate = 2,
        eModulate2 = 3,
    };

    /// False when the input has no mode.
    bool GetTextureBlendMode(int index, EBlendMode& mode) const;
    /// False also for a negative mode; any other number is kept.
    bool SetTextureBlendMode(int index, EBlendMode mode);

    /// All modes, as files hold them. They may be there before the inputs are, which then find theirs.
    const KArrayTemplate<EBlendMode>& GetBlendModes() const { return mBlendModes; }
    void SetBlendModes(const KArrayTemplate<EBlendMode>& modes) { mBlendModes = modes; }

    /// Whether both have the same inputs in the same order, each with a mode, and the same one.
    bool operator==(const KZemLayeredTexture& other) const;

    /// A clone of either type has the modes, and no inputs yet.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
    bool ConnecNotify(const KZemConnectEvent& event) override;

    /// Leaves the modes as they are: they belong to the inputs.
    virtual KZemLayeredTexture& operator=(const KZemLayeredTexture& other);

    /// Removes one mode; an index past the end means the last, a negative one none. Always true.
    bool RemoveInputData(int index);

private:
    KArrayTemplate<EBlendMode> mBlendModes;
};

}  // namespace zemsdk_vq_infra
