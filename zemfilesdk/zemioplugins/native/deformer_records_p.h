#pragma once

// The bodies of skins, clusters and vertex caches.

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

/// The clusters that a read has made, in whatever document.
using KReadClusters = std::vector<KZemCluster*>;

ZEMSDK_API void WriteSkin(KZem& file, KZemSkin& skin, RecordWriteForm& form);
ZEMSDK_API void ReadSkin(KZem& file, KZemSkin& skin, RecordReadForm& form);

ZEMSDK_API void WriteCluster(KZem& file, KZemCluster& cluster, RecordWriteForm& form);
ZEMSDK_API void ReadCluster(KZem& file, KZemCluster& cluster, RecordReadForm& form);

ZEMSDK_API void WriteVertexCacheDeformer(KZem& file, KZemVertexCacheDeformer& deformer,
                                         RecordWriteForm& form);
ZEMSDK_API void ReadVertexCacheDeformer(KZem& file, KZemVertexCacheDeformer& deformer, RecordReadForm& form);

// Old files have a record "Link" in each geometry for each of its clusters, which names the node.

/// The whole record; nothing for a cluster without a node. The names are those that the nodes have now.
ZEMSDK_API void WriteLink(KZem& file, KZemCluster& cluster, RecordWriteForm& form);
/// From the open record.
ZEMSDK_API void ReadLink(KZem& file, KZemCluster& cluster);

/// Turns the "Link" records in the open block of a geometry into a skin with its clusters, unless the
/// import option "Link" is off. The clusters are appended, and keep the names of their nodes for
/// `FinishClusters`.
ZEMSDK_API void ReadLinks(KZem& file, KZemGeometry& geometry, RecordReadForm& form, KReadClusters& clusters);

/// A cluster that knows its link or associate model by name alone takes that node.
ZEMSDK_API void LinkCluster(KZemCluster& cluster, const KNodesByName& nodes);
/// Once the connections are read: clusters that know their link or associate model by name take that node
/// of their document, and entries past the control points of their geometry go.
ZEMSDK_API void FinishClusters(const KReadClusters& clusters);

}  // namespace native
}  // namespace zemsdk_vq_infra
