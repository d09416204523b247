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

// In older files, the record of a geometry contains a record "Link" for each of its clusters. `WriteLink`,
// `ReadLink` and `ReadLinks` write and read these records.

/// Writes a record "Link". Does nothing if the cluster has no link.
ZEMSDK_API void WriteLink(KZem& file, KZemCluster& cluster, RecordWriteForm& form);
/// Reads a cluster from the open record "Link".
ZEMSDK_API void ReadLink(KZem& file, KZemCluster& cluster);

/// Reads the "Link" records in the open block of a geometry's record. Adds a cluster for each of them to the
/// skin of the geometry, and appends it to `clusters`. Does nothing if the import option "Link" is off.
///
/// The clusters contain only the names of their links and associate models. Pass them to `FinishClusters`
/// later, which finds these nodes.
ZEMSDK_API void ReadLinks(KZem& file, KZemGeometry& geometry, RecordReadForm& form, KReadClusters& clusters);

/// Finds the link and the associate model of the cluster by their names, unless the cluster is already
/// connected to them.
ZEMSDK_API void LinkCluster(KZemCluster& cluster, const KNodesByName& nodes);
/// Completes the clusters after all connections have been read. Finds missing links and associate models by
/// their names, among the nodes of each cluster's document. Removes the weights of control points that don't
/// exist.
ZEMSDK_API void FinishClusters(const KReadClusters& clusters);

}  // namespace native
}  // namespace zemsdk_vq_infra
