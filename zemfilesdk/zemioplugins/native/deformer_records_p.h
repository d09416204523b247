#pragma once

// Reads and writes the records of skins, clusters and vertex cache deformers.

#include <vector>

#include "zemfilesdk/zemioplugins/native/nodes_by_name_p.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemCluster;
class KZemGeometry;
class KZemSkin;
class KZemVertexCacheDeformer;

namespace native {

/// The clusters that were created while a file was read. They can belong to different documents.
using KReadClusters = std::vector<KZemCluster*>;

ZEMSDK_API void WriteSkin(KZem& file, KZemSkin& skin, RecordWriteForm& form);
ZEMSDK_API void ReadSkin(KZem& file, KZemSkin& skin, RecordReadForm& form);

ZEMSDK_API void WriteCluster(KZem& file, KZemCluster& cluster, RecordWriteForm& form);
ZEMSDK_API void ReadCluster(KZem& file, KZemCluster& cluster, RecordReadForm& form);

ZEMSDK_API void WriteVertexCacheDeformer(KZem& file, KZemVertexCacheDeformer& deformer,
                                         RecordWriteForm& form);
ZEMSDK_API void ReadVertexCacheDeformer(KZem& file, KZemVertexCacheDeformer& deformer, RecordReadForm& form);

// Older versions of the format store clusters as "Link" records in the record of their geometry. `WriteLink`,
// `ReadLink` and `ReadLinks` write and read these records.

/// Writes the record "Link" of a cluster. Does nothing if the cluster isn't connected to a bone.
ZEMSDK_API void WriteLink(KZem& file, KZemCluster& cluster, RecordWriteForm& form);
/// Reads a cluster from the open record "Link".
ZEMSDK_API void ReadLink(KZem& file, KZemCluster& cluster);

/// Creates a cluster for each "Link" record in the open block of a geometry's record. Adds it to the skin of
/// the geometry and to `clusters`. Does nothing if the import option "Link" is off.
///
/// The clusters contain only the names of their bones and associate models. Pass `clusters` to
/// `FinishClusters` later, which finds these nodes.
ZEMSDK_API void ReadLinks(KZem& file, KZemGeometry& geometry, RecordReadForm& form, KReadClusters& clusters);

/// Connects the cluster to its bone and its associate model, unless it is already connected to them. Finds
/// them by their names among `nodes`.
ZEMSDK_API void LinkCluster(KZemCluster& cluster, const KNodesByName& nodes);
/// Completes the clusters. Call this after all connections have been read. If a cluster isn't connected to
/// its bone or its associate model, finds them by their names among the nodes of the cluster's document.
/// Removes the weights of control points that don't exist.
ZEMSDK_API void FinishClusters(const KReadClusters& clusters);

}  // namespace native
}  // namespace zemsdk_vq_infra
