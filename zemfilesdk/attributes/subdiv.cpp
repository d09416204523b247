#include "zemfilesdk/attributes/subdiv.h"

#include <algorithm>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/geometry/mesh.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemSubdiv);

KZemSubdiv::KZemSubdiv(KZemSdkManager& manager, const char* name) : KZemGeometry(manager, name) {}

KZemSubdiv::~KZemSubdiv() = default;

void KZemSubdiv::Destruct(bool recursive, bool dependents)
{
    KZemTakeNodeContainer::Reset();
    KZemGeometry::Destruct(recursive, dependents);
}

KString KZemSubdiv::GetTypeName() const
{
    return "Subdiv";
}

KStringList KZemSubdiv::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemSubdiv::GetAttributeType() const
{
    return eSubdiv;
}

void KZemSubdiv::InitSubdivLevel(int levelCount, SubdivScheme scheme, TessPattern pattern)
{
    mLevelCount = std::max(levelCount, 0);
    mScheme = scheme;
    mPattern = pattern;
    mMeshes.erase(mMeshes.lower_bound(mLevelCount), mMeshes.end());
    mIsFinestCurrent = GetFinestMesh() != nullptr;
}

bool KZemSubdiv::StoreMesh(int level, KZemMesh* mesh)
{
    if (level < 0 || level >= mLevelCount) return false;
    mMeshes[level] = mesh;
    return true;
}

KZemMesh* KZemSubdiv::FindMesh(int level) const
{
    const auto found = mMeshes.find(level);
    return found != mMeshes.end() ? found->second.Get() : nullptr;
}

bool KZemSubdiv::SetBaseMesh(KZemMesh* mesh)
{
    return StoreMesh(0, mesh);
}

bool KZemSubdiv::SetFinestMesh(KZemMesh* mesh)
{
    if (!StoreMesh(mLevelCount - 1, mesh)) return false;
    mIsFinestCurrent = mesh != nullptr;
    return true;
}

void KZemSubdiv::SetSubdivLevelMesh(int level, KZemMesh* mesh)
{
    if (StoreMesh(level, mesh)) mCurrentLevel = level;
}

KZemMesh* KZemSubdiv::GetBaseMesh() const
{
    return FindMesh(0);
}

KZemMesh* KZemSubdiv::GetFinestMesh() const
{
    return FindMesh(mLevelCount - 1);
}

KZemMesh* KZemSubdiv::GetMesh(int level) const
{
    return level > 0 ? FindMesh(level) : nullptr;
}

KZemMesh* KZemSubdiv::GetCurrentMesh() const
{
    return mIsFinestCurrent ? GetFinestMesh() : GetBaseMesh();
}

}  // namespace zemsdk_vq_infra
