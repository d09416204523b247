// Copies skins, shapes and the weights of shapes to another geometry. A weighted mapping relates the control
// points of the two geometries.

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/geometry_converter_p.h"
#include "zemfilesdk/geometry/geometry_exchange_p.h"
#include "zemfilesdk/geometry/loaded_geometry_p.h"
#include "zemfilesdk/geometry/shape_normals_p.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

namespace {

// Carries deformations over by chaining weights through a KZemWeightedMapping, whose source
// elements are old control points and whose destination elements are new ones.
// AddAlternateGeometry stores that mapping in a KZemGeometryWeightedMap, and
// ConvertGeometryAnimation reads it back from there to convert clusters, then shapes, then shape
// weights. Clusters are first turned into a second mapping, from cluster to old control point, so
// that a new cluster weight is a sum of products of both mappings. The cluster path normalizes the
// mapping it is given in place, whereas the shape path uses the weights as they are, with their
// signs.
constexpr auto kSource = KZemWeightedMapping::eSource;
constexpr auto kDestination = KZemWeightedMapping::eDestination;

// Looks only at the destination side. That is enough, because the mapping lists each relation
// under both of its elements.
bool HasNegativeWeight(const KZemWeightedMapping& mapping)
{
    for (int point = 0; point < mapping.GetElementCount(kDestination); ++point) {
        for (int i = 0; i < mapping.GetRelationCount(kDestination, point); ++i) {
            if (mapping.GetRelation(kDestination, point, i).mWeight < 0) return true;
        }
    }
    return false;
}

// Leaves out the link mode and the control point weights, which ConvertClusters and ConvertCluster
// set on the new cluster.
void CopyBinding(KZemCluster& target, const KZemCluster& source)
{
    target.SetLink(source.GetLink());
    target.SetAssociateModel(source.GetAssociateModel());
    target.SetUserData(source.GetUserDataID(), source.GetUserData());
    // Scratch space for the three getters below. Each result goes to its setter before the next
    // getter overwrites it.
    KZemXMatrix matrix;
    target.SetTransformMatrix(source.GetTransformMatrix(matrix));
    target.SetTransformLinkMatrix(source.GetTransformLinkMatrix(matrix));
    target.SetTransformAssociateModelMatrix(source.GetTransformAssociateModelMatrix(matrix));
}

/// Disconnects the skins of a geometry, and destroys those that no other geometry uses.
void RemoveSkins(KZemGeometry& geometry)
{
    // Runs backwards, so that removing a deformer doesn't shift the indices that are still to be
    // visited.
    for (int i = geometry.GetDeformerCount() - 1; i >= 0; --i) {
        KZemDeformer* deformer = geometry.GetDeformer(i);
        if (!deformer || deformer->GetDeformerType() != KZemDeformer::eSkin) continue;
        geometry.RemoveDeformer(i);
        if (deformer->GetDstObjectCount(KZemGeometry::ClassId) == 0) deformer->Destroy();
    }
}

}  // namespace

// Scales the relations of each destination element by their sum and drops the signs. For example,
// weights 1 and 3 at one element become 0.25 and 0.75. The mapping is changed in place, so a
// caller that still needs the old weights must pass a copy.
void KZemNormalizeDestinations(KZemWeightedMapping& mapping)
{
    std::vector<double> sums(mapping.GetElementCount(kDestination));
    // All sums must be taken before the first weight changes, since the loop below overwrites the
    // values that they are computed from.
    for (int i = 0; i < int(sums.size()); ++i) sums[i] = mapping.GetRelationSum(kDestination, i, true);
    // A relation has one weight in the source's list and another in the destination's list. Both
    // need the same scaling, or the two views of the mapping would disagree.
    for (const auto set : {kSource, kDestination}) {
        for (int element = 0; element < mapping.GetElementCount(set); ++element) {
            for (int i = 0, count = mapping.GetRelationCount(set, element); i < count; ++i) {
                auto& [other, weight] = mapping.GetRelation(set, element, i);
                // The divisor always belongs to the destination element. That is the element
                // itself in one pass, and the other end of the relation in the other pass.
                const size_t point = set == kDestination ? element : other;
                // An index outside of the mapping, which includes negative ones after the
                // conversion to size_t, and a sum of 0 both give the weight 0 instead of a bad
                // read or a division by zero.
                weight = point < sums.size() && sums[point] != 0 ? std::abs(weight / sums[point]) : 0;
            }
        }
    }
}

// Sorts by index and adds up the weights of equal indices, in place. For example, (5, 0.2), (2,
// 0.5), (5, 0.1) becomes (2, 0.5), (5, 0.3).
void KZemJoinRelations(std::vector<KZemWeightedMapping::KElement>& relations)
{
    // Without this return, the resize at the end would add an element to an empty list.
    if (relations.empty()) return;
    std::stable_sort(relations.begin(), relations.end(),
                     [](const auto& a, const auto& b) { return a.mIndex < b.mIndex; });
    // Position of the last merged relation. It stays below `i`, so writing there never overwrites
    // a relation that hasn't been read.
    size_t last = 0;
    for (size_t i = 1; i < relations.size(); ++i) {
        if (relations[i].mIndex == relations[last].mIndex) {
            relations[last].mWeight += relations[i].mWeight;
        } else {
            relations[++last] = relations[i];
        }
    }
    relations.resize(last + 1);
}

// Skins.

void KZemGeometryConverter::BuildClusterToSourceMapping(const KArrayTemplate<KZemCluster*>& clusters,
                                                        KZemWeightedMapping* mapping)
{
    // The cluster's index becomes the source element, and the control point becomes the
    // destination element. A null cluster just has no relations, so the other clusters keep their
    // indices.
    for (int c = 0; mapping && c < clusters.GetCount(); ++c) {
        const KZemCluster* cluster = clusters[c];
        for (int i = 0; cluster && i < cluster->GetControlPointIndicesCount(); ++i)
            mapping->Add(c, cluster->GetControlPointIndices()[i], cluster->GetControlPointWeights()[i]);
    }
}

void KZemGeometryConverter::ConvertCluster(int clusterIndex, KZemWeightedMapping* clusterMapping,
                                           KZemWeightedMapping* mapping, KZemCluster* newCluster)
{
    if (!clusterMapping || !mapping || !newCluster) return;
    // Store only the control points that the cluster influences. An array for all control points would be
    // slow, since rigs have many clusters, and most of them are small.
    const size_t pointCount = mapping->GetElementCount(kDestination);
    std::vector<KZemWeightedMapping::KElement> shares;
    for (int i = 0; i < clusterMapping->GetRelationCount(kSource, clusterIndex); ++i) {
        const auto [source, weight] = clusterMapping->GetRelation(kSource, clusterIndex, i);
        for (int k = 0, count = mapping->GetRelationCount(kSource, source); k < count; ++k) {
            const auto [point, share] = mapping->GetRelation(kSource, source, k);
            if (size_t(point) < pointCount) shares.push_back({point, std::abs(weight * share)});
        }
    }
    // A new control point appears once for each old one that leads to it. Joining the entries
    // gives the cluster one summed weight per point.
    KZemJoinRelations(shares);
    for (const auto& [point, weight] : shares) {
        if (weight != 0) newCluster->AddControlPointIndex(point, weight);
    }
}

// Converts all clusters with the link mode of the first one. Normalizes `mapping` in place, and
// appends to `newClusters` without clearing it. Null entries are skipped, so the result can be
// shorter than `clusters`.
void KZemGeometryConverter::ConvertClusters(const KArrayTemplate<KZemCluster*>& clusters, int sourceCount,
                                            KArrayTemplate<KZemCluster*>& newClusters, int,
                                            KZemWeightedMapping* mapping)
{
    const int count = clusters.GetCount();
    if (!mapping || count == 0 || !clusters[0]) return;
    const KZemCluster::ELinkMode mode = clusters[0]->GetLinkMode();
    KZemNormalizeDestinations(*mapping);
    KZemWeightedMapping clusterMapping(count, sourceCount);
    BuildClusterToSourceMapping(clusters, &clusterMapping);
    // The destination elements here are the old control points, so this makes the weights of all
    // clusters at one point add up to 1. Weights 2 and 6 become 0.25 and 0.75.
    if (mode == KZemCluster::eNormalize) KZemNormalizeDestinations(clusterMapping);

    for (int c = 0; c < count; ++c) {
        KZemCluster* cluster = clusters[c] ? KZemCluster::Create(mManager, "") : nullptr;
        if (!cluster) continue;
        CopyBinding(*cluster, *clusters[c]);
        // The weights have already been divided by their sums, so the new clusters take the mode
        // for weights that total 1.
        cluster->SetLinkMode(mode == KZemCluster::eNormalize ? KZemCluster::eTotal1 : mode);
        ConvertCluster(c, &clusterMapping, mapping, cluster);
        newClusters.Add(cluster);
    }
}

void KZemGeometryConverter::ConvertClusters(const KZemGeometry* source, KZemGeometry* destination,
                                            KZemWeightedMapping* mapping)
{
    if (!source || !destination || !mapping) return;
    // Only the first skin of the source is converted.
    KZemSkin* skin = source->GetDeformerCount(KZemDeformer::eSkin) > 0
                         ? KZemCheckedCast<KZemSkin>(source->GetDeformer(0, KZemDeformer::eSkin))
                         : nullptr;
    // Create the new skin before calling `RemoveSkins`. If `source` and `destination` are the same geometry,
    // this call destroys the old skin.
    KZemSkin* newSkin = skin ? skin->TypedClone(nullptr, KZemObject::eNoClone) : nullptr;
    if (newSkin) {
        KArrayTemplate<KZemCluster*> clusters, newClusters;
        for (int i = 0, count = skin->GetClusterCount(); i < count; ++i) {
            // Leaving out null clusters here matters, since the overload called below gives up if
            // the first entry is null.
            if (KZemCluster* cluster = skin->GetCluster(i)) clusters.Add(cluster);
        }
        ConvertClusters(clusters, source->GetControlPointsCount(), newClusters,
                        destination->GetControlPointsCount(), mapping);
        for (int i = 0; i < newClusters.GetCount(); ++i) newSkin->AddCluster(newClusters[i]);
    }
    // Also runs if the source has no skin, so the destination loses its old skins in either case.
    RemoveSkins(*destination);
    destination->AddDeformer(newSkin);
}

// Shapes.

void KZemGeometryConverter::ConvertShapes(const KZemGeometry* source, KZemGeometry* destination,
                                          KZemWeightedMapping* mapping)
{
    if (!source || !destination || !mapping) return;
    const int count = destination->GetControlPointsCount();
    KZemCloneMissingShapes(
        *this, *source, *destination, count,
        [&](const KZemShape& old, const std::vector<KZemVector4>& points, KZemShape& shape) {
            // The callback gets a clone whose control points and normals KZemCloneMissingShapes
            // has already set up for the destination's point count.
            KZemMapShapeNormals(*source, old, *destination, *mapping, shape);
            for (int point = 0; point < count; ++point) {
                KZemVector4& sum = shape.GetControlPoints()[point];
                const int relationCount = mapping->GetRelationCount(kDestination, point);
                // The shape doesn't move control points without relations in the mapping, so copy the
                // position from the destination.
                if (relationCount == 0) sum = destination->GetControlPoints()[point];
                for (int i = 0; i < relationCount; ++i) {
                    const auto [from, weight] = mapping->GetRelation(kDestination, point, i);
                    if (size_t(from) >= points.size()) continue;
                    // Sums only x, y and z. The fourth component keeps the value from
                    // InitializeWeightInControlPoints.
                    for (int axis = 0; axis < 3; ++axis) sum[axis] += weight * points[from][axis];
                }
            }
        });
}

// Clones each loadable shape, resizes the clone to `pointCount`, and lets `fill` compute the new
// contents from the old shape and its positions.
void KZemCloneMissingShapes(KZemGeometryConverter& converter, const KZemGeometry& source,
                            KZemGeometry& destination, int pointCount, const KZemShapeFiller& fill)
{
    std::vector<KZemVector4> points;
    for (int i = 0, count = source.GetShapeCount(); i < count; ++i) {
        const KZemShape* shape = source.GetShape(i);
        if (!shape) continue;
        const KZemLoadedContent content(*shape);
        KZemShape* clone = content.IsLoaded() ? shape->TypedClone(nullptr, KZemObject::eDeepClone) : nullptr;
        if (!clone) continue;
        clone->InitControlPoints(pointCount);
        clone->InitNormals();
        converter.InitializeWeightInControlPoints(clone);
        converter.InitializeWeightInNormals(clone);

        // Pads a shape that has fewer control points than its geometry with the geometry's own
        // positions. With 3 points in the shape and 5 in the source, entries 3 and 4 come from the
        // source.
        points.assign(shape->GetControlPoints(), shape->GetControlPoints() + shape->GetControlPointsCount());
        for (int k = int(points.size()); k < source.GetControlPointsCount(); ++k)
            points.push_back(source.GetControlPoints()[k]);
        fill(*shape, points, *clone);
        // A clone that the destination doesn't accept has no owner, so it is destroyed here.
        if (destination.AddShape(clone, source.GetShapeName(i)) < 0) clone->Destroy();
    }
}

void KZemDestroyWithShapes::operator()(KZemGeometry* geometry) const
{
    // The shapes go first, because they are reached through the geometry. Counting down keeps the
    // remaining indices valid if a destroyed shape leaves the list.
    for (int i = geometry->GetShapeCount() - 1; i >= 0; --i) geometry->GetShape(i)->Destroy();
    geometry->Destroy();
}

// Several geometries of one node.

bool KZemGeometryConverter::AddAlternateGeometry(KZemNode* node, KZemGeometry* source,
                                                 KZemGeometry* destination, KZemWeightedMapping* mapping,
                                                 bool convertDeformations)
{
    // The source must already be an attribute of the node. The destination stays attached even if
    // a later step returns false.
    if (!node || node->GetNodeAttributeIndex(source) < 0 || !node->AddNodeAttribute(destination))
        return false;
    if (!mapping) return true;

    KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(mManager, "");
    if (!map) return false;
    // `ConnectSrcObject` of the destination also moves the map to the scene of the destination.
    // `ConnectDstObject` of the map wouldn't do that.
    if (!destination->ConnectSrcObject(map) || !map->ConnectSrcObject(source)) {
        map->Destroy();
        return false;
    }
    // Must precede the conversion, which takes the mapping from the map connected to the
    // destination and not from a parameter.
    map->SetValues(mapping);
    return !convertDeformations || ConvertGeometryAnimation(node, source, destination);
}

bool KZemGeometryConverter::ConvertGeometryAnimation(KZemNode* node, KZemGeometry* source,
                                                     KZemGeometry* destination)
{
    if (!node || node->GetNodeAttributeIndex(source) < 0 || node->GetNodeAttributeIndex(destination) < 0)
        return false;
    const KZemGeometryWeightedMap* map = destination->GetSourceGeometryWeightedMap();
    // Refuses to convert unless the stored mapping was made for exactly this source.
    if (!map || map->GetSourceGeometry() != source || !map->GetValues()) return false;

    const KZemLoadedGeometry content(*source);
    if (!content.IsLoaded() || !destination->ContentEnsure()) return false;

    // `ConvertClusters` makes all weights of its mapping positive, but `ConvertShapes` needs the negative
    // ones. So pass a copy to `ConvertClusters`. The mappings of cardinal patches have negative weights, for
    // example.
    KZemWeightedMapping* mapping = map->GetValues();
    // Filled only if there is a skin and a negative weight. Otherwise ConvertClusters works on the
    // stored mapping itself, and the shapes then use the normalized weights.
    std::optional<KZemWeightedMapping> forSkin;
    if (source->GetDeformerCount(KZemDeformer::eSkin) > 0 && HasNegativeWeight(*mapping)) forSkin = *mapping;
    ConvertClusters(source, destination, forSkin ? &*forSkin : mapping);
    ConvertShapes(source, destination, mapping);
    KZemCopyShapeWeights(*source, *destination);
    return true;
}

}  // namespace zemsdk_vq_infra
