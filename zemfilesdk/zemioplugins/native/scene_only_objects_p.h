#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZemDocument;

namespace native {

/// If the document contains objects that will be missing when the written file is read, adds a warning with
/// their names to `message`. Files keep skins, poses, takes and some other objects only in scenes, so other
/// kinds of documents lose them.
void ReportSceneOnlyObjects(KZemDocument& document, KString& message);

}  // namespace native
}  // namespace zemsdk_vq_infra
