#pragma once

// The bodies of skins and clusters.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemCluster;
class KZemGeometry;
class KZemScene;
class KZemSkin;

namespace native {

void WriteSkin(KZem& file, KZemSkin& skin, RecordWriteForm& form);
void ReadSkin(KZem& file, KZemSkin& skin, RecordReadForm& form);

void WriteCluster(KZem& file, KZemCluster& cluster, RecordWriteForm& form);
void ReadCluster(KZem& file, KZemCluster& cluster, RecordReadForm& form);

/// Turns the older "Link" records in the open block of a geometry into a skin with its clusters, unless the
/// import option "Link" is off. The clusters keep the names of their nodes for `FinishClusters`.
void ReadLinks(KZem& file, KZemGeometry& geometry, RecordReadForm& form);

/// Once the connections are read: clusters that know their link or associate model by name take that node,
/// and entries past the control points of their geometry go.
void FinishClusters(KZemScene& scene);

}  // namespace native
}  // namespace zemsdk_vq_infra
