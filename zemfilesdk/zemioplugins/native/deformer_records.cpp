#include <climits>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/binding_records_p.h"
#include "zemfilesdk/zemioplugins/native/deformer_records_p.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/surface_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kDeformerVersion = 100;
constexpr int kMatrixSize = 16;
// The misspelling is part of the file format.
constexpr const char* kAccuracyName = "Link_DeformAcuracy";
constexpr const char* kMultiLayerName = "MultiLayer";

// The values of the record "Mode". Files don't contain this record if the mode is `eNormalize`.
constexpr struct {
    KZemCluster::ELinkMode mMode;
    const char* mWord;
} kLinkModes[] = {{KZemCluster::eAdditive, "Additive"}, {KZemCluster::eTotal1, "Total1"}};

void WriteMatrix(KZem& file, RecordWriteForm& form, const char* name, const KZemXMatrix& matrix)
{
    WriteNumberRecord<double>(file, form, name, matrix, kMatrixSize);
}

/// Reads the record `name` into `matrix`. If there is no such record, returns false and doesn't change the
/// matrix.
bool ReadMatrix(KZem& file, const char* name, KZemXMatrix& matrix)
{
    const KReadRecord record(file, name);
    if (record) ReadFixedArray<double>(file, kMatrixSize, matrix);
    return bool(record);
}

enum EClusterForm { eClusterRecord, eLinkRecord };

void WriteIndices(KZem& file, const KZemCluster& cluster, EClusterForm clusterForm, RecordWriteForm& form)
{
    const int* own = cluster.GetControlPointIndices();
    std::vector<int> indices(own, own + cluster.GetControlPointIndicesCount());
    // A surface can be written with U and V exchanged, which changes the order of its control points.
    // `ApplyFlipLinks` adapts the indices to this order. "Link" records don't need this: they are written
    // from a copy of the surface whose clusters already have the new indices.
    auto* skin = KZemCheckedCast<KZemSkin>(cluster.GetDstObject(KZemSkin::ClassId, 0));
    const KZemGeometry* geometry = skin ? skin->GetGeometry() : nullptr;
    if (geometry && clusterForm == eClusterRecord) ApplyFlipLinks(*geometry, indices);
    WriteNumberRecord(file, form, "Indexes", indices.data(), int(indices.size()));
}

/// Converts `relative` to a global matrix. Files contain this matrix relative to the bone, whose global
/// matrix is `link`. For "Link" records, the calculation ignores the fourth column of both matrices.
KZemXMatrix ToGlobal(const KZemXMatrix& link, const KZemXMatrix& relative, EClusterForm clusterForm)
{
    if (clusterForm == eLinkRecord) return link * relative;
    const KZemMatrix product = KZemMatrix(link) * KZemMatrix(relative);
    KZemXMatrix global;
    std::copy_n(static_cast<const double*>(product), kMatrixSize, static_cast<double*>(global));
    return global;
}

void WriteClusterContent(KZem& file, KZemCluster& cluster, EClusterForm clusterForm, RecordWriteForm& form)
{
    for (const auto& known : kLinkModes) {
        if (known.mMode == cluster.GetLinkMode()) file.FieldWriteS("Mode", known.mWord);
    }
    {
        const KWriteRecord record(file, "UserData");
        file.FieldWriteS(cluster.GetUserDataID());
        file.FieldWriteS(cluster.GetUserData());
    }
    WriteIndices(file, cluster, clusterForm, form);
    WriteNumberRecord(file, form, "Weights", cluster.GetControlPointWeights(),
                      cluster.GetControlPointIndicesCount());

    KZemXMatrix link, matrix;
    const KZemXMatrix toLink = cluster.GetTransformLinkMatrix(link).Inverse();
    WriteMatrix(file, form, "Transform", toLink * cluster.GetTransformMatrix(matrix));
    WriteMatrix(file, form, "TransformLink", link);
    if (const KZemNode* model = cluster.GetAssociateModel()) {
        const KWriteRecord record(file, "AssociateModel");
        if (clusterForm == eLinkRecord) file.FieldWriteS(model->GetName());
        const KWriteBlock block(file);
        WriteMatrix(file, form, "Transform", toLink * cluster.GetTransformAssociateModelMatrix(matrix));
    }
    if (cluster.IsTransformParentSet())
        WriteMatrix(file, form, "TransformParent", cluster.GetTransformParentMatrix(matrix));
}

template <class Deformer>
void WriteMultiLayer(KZem& file, const Deformer& deformer)
{
    if (deformer.GetMultiLayer()) file.FieldWriteB(kMultiLayerName, true);
}

template <class Deformer>
void ReadMultiLayer(KZem& file, Deformer& deformer)
{
    deformer.SetMultiLayer(file.FieldReadB(kMultiLayerName, deformer.GetMultiLayer()));
}

KZemCluster::ELinkMode ReadLinkMode(KZem& file)
{
    const char* word = file.FieldReadS("Mode", "");
    for (const auto& known : kLinkModes) {
        if (KCompareNoCase(word, known.mWord) == 0) return known.mMode;
    }
    return KZemCluster::eNormalize;
}

void ReadControlPoints(KZem& file, KZemCluster& cluster)
{
    int count = 0;
    if (const KReadRecord record{file, "Indexes"}) {
        const KNumbers<int> indices = ReadNumbers<int>(file);
        count = indices.mCount;
        cluster.SetControlPointIWCount(count);
        std::copy(indices.begin(), indices.end(), cluster.GetControlPointIndices());
    }
    if (const KReadRecord record{file, "Weights"})
        ReadFixedArray(file, count, cluster.GetControlPointWeights());
}

void ReadMatrices(KZem& file, KZemCluster& cluster, EClusterForm clusterForm)
{
    KZemXMatrix transform, link;
    ReadMatrix(file, "Transform", transform);
    ReadMatrix(file, "TransformLink", link);
    cluster.SetTransformMatrix(ToGlobal(link, transform, clusterForm));
    cluster.SetTransformLinkMatrix(link);

    if (const KReadRecord record{file, "AssociateModel"}) {
        if (clusterForm == eLinkRecord) cluster.SetAssociateModelName(file.FieldReadS());
        const KReadBlock block(file);
        if (KZemXMatrix model; block && ReadMatrix(file, "Transform", model))
            cluster.SetTransformAssociateModelMatrix(ToGlobal(link, model, clusterForm));
    }
    if (KZemXMatrix parent; ReadMatrix(file, "TransformParent", parent))
        cluster.SetTransformParentMatrix(parent);
}

void ReadClusterContent(KZem& file, KZemCluster& cluster, EClusterForm clusterForm)
{
    cluster.SetLinkMode(ReadLinkMode(file));
    if (const KReadRecord record{file, "UserData"}) {
        const KString id = file.FieldReadS();
        cluster.SetUserData(id, file.FieldReadS());
    }
    ReadControlPoints(file, cluster);
    ReadMatrices(file, cluster, clusterForm);
}

KZemSkin* GetOrAddSkin(KZemGeometry& geometry, KZemSdkManager& manager)
{
    KZemSkin* skin = KZemCheckedCast<KZemSkin>(geometry.GetSrcObject(KZemSkin::ClassId));
    if (skin) return skin;
    skin = KZemSkin::Create(&manager, "");
    geometry.AddDeformer(skin);
    return skin;
}

/// Finds a node by its name in a file. Some files contain the name with a prefix such as "Model::", others
/// without it.
KZemNode* FindNode(const KNodesByName& nodes, const char* storedName)
{
    if (!*storedName) return nullptr;
    KZemNode* node = nodes.Find(storedName);
    return node ? node : nodes.Find(KZemObject::StripPrefix(storedName));
}

/// Whether the cluster stores the name of its bone or its associate model, but isn't connected to the node
/// itself.
bool MissesNode(const KZemCluster& cluster)
{
    return (*cluster.GetLinkName() && !cluster.GetLink()) ||
           (*cluster.GetAssociateModelName() && !cluster.GetAssociateModel());
}

/// Returns the number of control points of the smallest geometry that the cluster deforms. Ignores geometries
/// that aren't loaded. Returns `INT_MAX` if there is no loaded geometry.
int GetCommonPointCount(const KZemCluster& cluster)
{
    int count = INT_MAX;
    const auto limitBy = [&count](const KZemGeometry* geometry) {
        if (geometry && geometry->ContentIsLoaded())
            count = std::min(count, geometry->GetControlPointsCount());
    };
    for (const KZemSkin* skin : KZemDestinations<KZemSkin>(cluster)) {
        for (KZemObject* owner : KZemDestinations(*skin)) {
            KZemNode* node = KZemCheckedCast<KZemNode>(owner);
            limitBy(node ? node->GetGeometry() : KZemCheckedCast<KZemGeometry>(owner));
        }
    }
    return count;
}

void DropEntriesOutside(KZemCluster& cluster, int pointCount)
{
    int* indices = cluster.GetControlPointIndices();
    double* weights = cluster.GetControlPointWeights();
    int kept = 0;
    for (int i = 0; i < cluster.GetControlPointIndicesCount(); ++i) {
        if (indices[i] < 0 || indices[i] >= pointCount) continue;
        indices[kept] = indices[i];
        weights[kept++] = weights[i];
    }
    cluster.SetControlPointIWCount(kept);
}

}  // namespace

void WriteSkin(KZem& file, KZemSkin& skin, RecordWriteForm& form)
{
    file.FieldWriteI("Version", kDeformerVersion);
    form.WriteProperties(skin);
    file.FieldWriteD(kAccuracyName, skin.GetDeformAccuracy());
    WriteMultiLayer(file, skin);
}

void ReadSkin(KZem& file, KZemSkin& skin, RecordReadForm& form)
{
    form.ReadProperties(skin);
    skin.SetDeformAccuracy(file.FieldReadD(kAccuracyName, skin.GetDeformAccuracy()));
    ReadMultiLayer(file, skin);
}

void WriteVertexCacheDeformer(KZem& file, KZemVertexCacheDeformer& deformer, RecordWriteForm& form)
{
    WriteSimpleObject(file, deformer, form);
    WriteMultiLayer(file, deformer);
}

void ReadVertexCacheDeformer(KZem& file, KZemVertexCacheDeformer& deformer, RecordReadForm& form)
{
    form.ReadProperties(deformer);
    ReadMultiLayer(file, deformer);
}

void WriteCluster(KZem& file, KZemCluster& cluster, RecordWriteForm& form)
{
    file.FieldWriteI("Version", kDeformerVersion);
    form.WriteProperties(cluster);
    WriteClusterContent(file, cluster, eClusterRecord, form);
    WriteMultiLayer(file, cluster);
}

void WriteLink(KZem& file, KZemCluster& cluster, RecordWriteForm& form)
{
    const KZemNode* link = cluster.GetLink();
    if (!link) return;
    const KWriteRecord record(file, "Link");
    file.FieldWriteS(link->GetName());
    const KWriteBlock block(file);
    WriteClusterContent(file, cluster, eLinkRecord, form);
}

void ReadCluster(KZem& file, KZemCluster& cluster, RecordReadForm& form)
{
    form.ReadProperties(cluster);
    ReadClusterContent(file, cluster, eClusterRecord);
    ReadMultiLayer(file, cluster);
}

void ReadLink(KZem& file, KZemCluster& cluster)
{
    cluster.SetLinkName(file.FieldReadS());
    if (const KReadBlock block{file}) ReadClusterContent(file, cluster, eLinkRecord);
}

void ReadLinks(KZem& file, KZemGeometry& geometry, RecordReadForm& form, KReadClusters& clusters)
{
    if (!form.GetSettings().mLink || file.FieldGetInstanceCount("Link") < 1) return;
    KZemSkin* skin = GetOrAddSkin(geometry, form.GetManager());
    while (const KReadRecord record{file, "Link"}) {
        KZemCluster* cluster = KZemCluster::Create(&form.GetManager(), "");
        ReadLink(file, *cluster);
        skin->AddCluster(cluster);
        clusters.push_back(cluster);
    }
}

void LinkCluster(KZemCluster& cluster, const KNodesByName& nodes)
{
    if (!cluster.GetLink()) cluster.SetLink(FindNode(nodes, cluster.GetLinkName()));
    if (!cluster.GetAssociateModel())
        cluster.SetAssociateModel(FindNode(nodes, cluster.GetAssociateModelName()));
}

void FinishClusters(const KReadClusters& clusters)
{
    std::unordered_map<const KZemDocument*, KNodesByName> nodesOf;
    for (KZemCluster* cluster : clusters) {
        const KZemDocument* document = cluster->GetDocument();
        if (document && MissesNode(*cluster))
            LinkCluster(*cluster, nodesOf.try_emplace(document, *document).first->second);
        DropEntriesOutside(*cluster, GetCommonPointCount(*cluster));
    }
}

}  // namespace zemsdk_vq_infra::native
