#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

/// Combines several textures, so that a property of a material can use them together.
///
/// The textures that are connected as its sources are called inputs. The first input is at the bottom. Each
/// input has a blend mode, which defines how it is combined with the inputs below it.
///
/// To add an input, call `ConnectSrcObject` of the layered texture. If you call `ConnectDstObject` of the
/// input instead, the input gets no blend mode. When an input is disconnected or destroyed, its blend mode is
/// removed.
class ZEMSDK_API KZemLayeredTexture : public KZemTexture {
    KZEM_DECLARE_OBJECT(KZemLayeredTexture);

public:
    enum EBlendMode : int {
        eTranslucent = 0,
        eAdditive = 1,
        eModulate = 2,
        eModulate2 = 3,
    };

    /// Gets the blend mode of an input. Returns false if the input has no blend mode.
    bool GetTextureBlendMode(int index, EBlendMode& mode) const;
    /// Changes the blend mode of an input. Returns false if the input has no blend mode, or if `mode` is
    /// negative. Other values that aren't in `EBlendMode` are accepted.
    bool SetTextureBlendMode(int index, EBlendMode mode);

    /// The blend modes of all inputs, for readers and writers of files. A reader can set the blend modes
    /// before it connects the inputs. The first input then gets the first blend mode, and so on.
    const KArrayTemplate<EBlendMode>& GetBlendModes() const { return mBlendModes; }
    void SetBlendModes(const KArrayTemplate<EBlendMode>& modes) { mBlendModes = modes; }

    /// Whether both layered textures have the same inputs in the same order, with the same blend modes.
    /// Returns false if an input has no blend mode.
    bool operator==(const KZemLayeredTexture& other) const;

    /// Creates a clone with the same blend modes, but doesn't connect the inputs to it.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    bool ConstructProperties(bool forceSet) override;
    bool ConnecNotify(const KZemConnectEvent& event) override;

    /// Copies the properties, but not the blend modes: these belong to the inputs, which aren't copied.
    virtual KZemLayeredTexture& operator=(const KZemLayeredTexture& other);

    /// Removes the blend mode at this index. If the index is too large, removes the last one. If it is
    /// negative, does nothing. Always returns true.
    bool RemoveInputData(int index);

private:
    KArrayTemplate<EBlendMode> mBlendModes;
};

}  // namespace zemsdk_vq_infra
