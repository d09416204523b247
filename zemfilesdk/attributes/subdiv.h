#pragma once

#include <map>

#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// A subdivision surface, as one mesh for each level: the base mesh at level 0, the finest at the last. It
/// computes none of them, and has no clones.
///
/// The meshes aren't its own. One that is destroyed leaves its level empty.
class ZEMSDK_API KZemSubdiv : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemSubdiv);

public:
    // The library keeps whatever numbers a file or the host gives it; all three start at 0.
    enum SubdivScheme : int {};
    enum TessPattern : int {};
    enum SubdivDisplaySmoothness : int {};

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    /// The count includes the base; a negative one is 0. Levels that stay keep their meshes.
    void InitSubdivLevel(int levelCount, SubdivScheme scheme, TessPattern pattern);
    int GetLevelCount() const { return mLevelCount; }

    /// Both are false when there are no levels.
    bool SetBaseMesh(KZemMesh* mesh);
    bool SetFinestMesh(KZemMesh* mesh);
    /// Also makes the level the current one. Does nothing out of range.
    void SetSubdivLevelMesh(int level, KZemMesh* mesh);

    KZemMesh* GetBaseMesh() const;
    KZemMesh* GetFinestMesh() const;
    /// For levels from 1 on: null for the base too.
    KZemMesh* GetMesh(int level) const;
    /// The finest mesh when `SetFinestMesh` gave one or `InitSubdivLevel` found one, else the base mesh. The
    /// current level has no part in it.
    KZemMesh* GetCurrentMesh() const;

    /// The level to show; it isn't checked.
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

    /// By level. Empty levels take no room, whatever count a file claims.
    std::map<int, KZemWeakPointer<KZemMesh>> mMeshes;
    bool mIsFinestCurrent = false;
    int mCurrentLevel = 0;
    int mLevelCount = 0;
    SubdivScheme mScheme = {};
    TessPattern mPattern = {};
    SubdivDisplaySmoothness mSmoothness = {};
};

}  // namespace zemsdk_vq_infra
