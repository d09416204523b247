#include "zemfilesdk/attributes/cluster.h"

#include <algorithm>
#include <new>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCluster);

namespace {

KZemNode* GetFirstNode(const KZemProperty& property)
{
    return KZemCheckedCast<KZemNode>(property.GetSrcObject(KZemNode::ClassId));
}

void DisconnectFirstNode(KZemProperty& property)
{
    if (KZemObject* node = property.GetSrcObject(KZemNode::ClassId)) property.DisconnectSrcObject(node);
}

/// Copies the matrix element by element. Copying its translation, rotation and scaling would lose the shear.
KZemXMatrix& CopyAffine(const KZemMatrix& from, KZemXMatrix& to)
{
    const double* source = from;
    double* target = to;
    for (int row = 0; row < 4; ++row) {
        std::copy_n(source + 4 * row, 3, target + 4 * row);
        target[4 * row + 3] = row == 3 ? 1.0 : 0.0;
    }
    return to;
}

}  // namespace

KZemCluster::KZemCluster(KZemSdkManager& manager, const char* name) : KZemSubDeformer(manager, name) {}

KZemCluster::~KZemCluster() = default;

bool KZemCluster::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemCluster::SrcModel>, "SrcModel", DTReferenceObject},
        {KZemMember<&KZemCluster::SrcModelReference>, "SrcModelReference", DTReferenceObject},
    };
    KZemSubDeformer::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

void KZemCluster::Reset()
{
    mUserDataID = mUserData = mLinkName = mAssociateModelName = "";
    mLinkMode = eAdditive;
    mTransform = mTransformLink = mTransformAssociateModel = mTransformParent = KZemMatrix();
    mIsTransformParentSet = false;
    mControlPointIndices.Clear();
    mControlPointWeights.Clear();
    DisconnectFirstNode(GetRootProperty());
    DisconnectFirstNode(SrcModelReference);
}

KZemCluster& KZemCluster::operator=(const KZemCluster& other)
{
    if (this == &other) return *this;
    const KZemMembershipHold hold;
    Reset();
    SetLink(other.GetLink());
    SetAssociateModel(other.GetAssociateModel());
    mLinkName = other.mLinkName;
    mAssociateModelName = other.mAssociateModelName;
    mUserDataID = other.mUserDataID;
    mUserData = other.mUserData;
    mLinkMode = other.mLinkMode;
    mTransform = other.mTransform;
    mTransformLink = other.mTransformLink;
    mTransformAssociateModel = other.mTransformAssociateModel;
    mTransformParent = other.mTransformParent;
    mIsTransformParentSet = other.mIsTransformParentSet;
    const int count = other.GetControlPointIndicesCount();
    SetControlPointIWCount(count);
    std::copy_n(other.GetControlPointIndices(), count, GetControlPointIndices());
    std::copy_n(other.GetControlPointWeights(), count, GetControlPointWeights());
    return *this;
}

KZemObject* KZemCluster::Clone(KZemObject* container, ECloneType type) const
{
    KZemCluster* clone = KZemObjectBinding<KZemCluster>::Clone(*this, nullptr, type);
    if (!clone) return nullptr;
    if (type == eReferenceClone) {
        *clone = *this;
        clone->SrcModelReference.DisconnectAllSrcObject();
        clone->mAssociateModelName = "";
    }
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

KZemSubDeformer::ESubDeformerType KZemCluster::GetSubDeformerType()
{
    return eCluster;
}

KString KZemCluster::GetTypeName() const
{
    return "Cluster";
}

KStringList KZemCluster::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("SubDeformer");
    return flags;
}

// Link and associate model.

void KZemCluster::SetLink(const KZemNode* link)
{
    if (link && ConnectSrcObject(const_cast<KZemNode*>(link))) mLinkName = link->GetName();
}

KZemNode* KZemCluster::GetLink()
{
    return GetFirstNode(GetRootProperty());
}

const KZemNode* KZemCluster::GetLink() const
{
    return GetFirstNode(GetRootProperty());
}

void KZemCluster::SetAssociateModel(KZemNode* model)
{
    if (!model) return;
    DisconnectFirstNode(SrcModelReference);
    if (SrcModelReference.ConnectSrcObject(model)) mAssociateModelName = model->GetName();
}

KZemNode* KZemCluster::GetAssociateModel() const
{
    return GetFirstNode(SrcModelReference);
}

// Control points. There is always a weight for each index, even after a function has failed because there
// wasn't enough memory.

void KZemCluster::AddControlPointIndex(int index, double weight)
{
    if (index < 0) return;
    if (mControlPointWeights.Add(weight) < 0 || mControlPointIndices.Add(index) < 0) {
        mControlPointWeights.SetCount(mControlPointIndices.GetCount());
        throw std::bad_alloc();
    }
}

void KZemCluster::SetControlPointIWCount(int count)
{
    count = std::max(count, 0);
    mControlPointWeights.SetCount(count);
    try {
        mControlPointIndices.SetCount(count);
    } catch (const std::bad_alloc&) {
        mControlPointWeights.SetCount(mControlPointIndices.GetCount());
        throw;
    }
}

// Matrices.

void KZemCluster::SetTransformMatrix(const KZemXMatrix& matrix)
{
    mTransform = matrix;
}

KZemXMatrix& KZemCluster::GetTransformMatrix(KZemXMatrix& matrix) const
{
    return CopyAffine(mTransform, matrix);
}

void KZemCluster::SetTransformLinkMatrix(const KZemXMatrix& matrix)
{
    mTransformLink = matrix;
}

KZemXMatrix& KZemCluster::GetTransformLinkMatrix(KZemXMatrix& matrix) const
{
    return CopyAffine(mTransformLink, matrix);
}

void KZemCluster::SetTransformAssociateModelMatrix(const KZemXMatrix& matrix)
{
    mTransformAssociateModel = matrix;
}

KZemXMatrix& KZemCluster::GetTransformAssociateModelMatrix(KZemXMatrix& matrix) const
{
    return CopyAffine(mTransformAssociateModel, matrix);
}

void KZemCluster::SetTransformParentMatrix(const KZemXMatrix& matrix)
{
    mIsTransformParentSet = true;
    mTransformParent = matrix;
}

KZemXMatrix& KZemCluster::GetTransformParentMatrix(KZemXMatrix& matrix) const
{
    return CopyAffine(mTransformParent, matrix);
}

// User data.

void KZemCluster::SetUserData(const char* id, const char* data)
{
    mUserDataID = id;
    mUserData = data;
}

KString KZemCluster::GetUserData(const char* id) const
{
    return mUserDataID.CompareNoCase(id) == 0 ? mUserData : KString();
}

}  // namespace zemsdk_vq_infra
