#pragma once

#include <map>

#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// A subdivision surface. It refers to a mesh for each level, from the base mesh at level 0 to the finest
/// mesh at the last level.
///
/// The library doesn't calculate these meshes. The surface doesn't own them: if a mesh is destroyed, its
/// level becomes empty.
///
/// Subdivision surfaces can't be cloned: `TypedClone` returns null, and `Clone` creates a plain
/// `KZemGeometry`.
class ZEMSDK_API KZemSubdiv : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemSubdiv);

public:
    // Types of settings. The library doesn't define any values: it only stores the numbers that the host sets
    // or a file contains. The defaults are 0.
    enum SubdivScheme : int {};
    enum TessPattern : int {};
    enum SubdivDisplaySmoothness : int {};

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    /// Sets the scheme, the pattern and the number of levels, which includes the base mesh. Treats a negative
    /// number as 0. The remaining levels keep their meshes.
    void InitSubdivLevel(int levelCount, SubdivScheme scheme, TessPattern pattern);
    int GetLevelCount() const { return mLevelCount; }

    /// `SetBaseMesh` and `SetFinestMesh` return false if there are no levels.
    bool SetBaseMesh(KZemMesh* mesh);
    bool SetFinestMesh(KZemMesh* mesh);
    /// Sets the mesh of a level, and makes this level the current one. Does nothing if the level is out of
    /// range.
    void SetSubdivLevelMesh(int level, KZemMesh* mesh);

    KZemMesh* GetBaseMesh() const;
    KZemMesh* GetFinestMesh() const;
    /// Returns the mesh of a level, or null if there is none. Also returns null for level 0: call
    /// `GetBaseMesh` instead.
    KZemMesh* GetMesh(int level) const;
    /// Returns the finest mesh if `InitSubdivLevel` has found one at the last level, or if `SetFinestMesh`
    /// has set one since then. Otherwise returns the base mesh. Ignores the current level.
    KZemMesh* GetCurrentMesh() const;

    /// Sets the level to show. Doesn't check that this level exists.
    void SetCurrentLevel(int level) { mCurrentLevel = level; }
    int GetCurrentLevel() const { return mCurrentLevel; }

    void SetSubdivScheme(SubdivScheme scheme) { mScheme = scheme; }
    SubdivScheme GetSubdivScheme() const { return mScheme; }
    void SetTessPattern(TessPattern pattern) { mPattern = pattern; }
    TessPattern GetTessPattern() const { return mPattern; }
    void SetDisplaySmoothness(SubdivDisplaySmoothness smoothness) { mSmoothness = smoothness; }
    SubdivDisplaySmoothness GetDisplaySmoothness() const { return mSmoothness; }

protected:
    void Destruct(bool recursive, bool dependents) override;

private:
    bool StoreMesh(int level, KZemMesh* mesh);
    KZemMesh* FindMesh(int level) const;

    /// The meshes by level. Empty levels need no memory, even if a damaged file contains a huge number of
    /// levels.
    std::map<int, KZemWeakPointer<KZemMesh>> mMeshes;
    bool mIsFinestCurrent = false;
    int mCurrentLevel = 0;
    int mLevelCount = 0;
    SubdivScheme mScheme = {};
    TessPattern mPattern = {};
    SubdivDisplaySmoothness mSmoothness = {};
};

}  // namespace zemsdk_vq_infra
