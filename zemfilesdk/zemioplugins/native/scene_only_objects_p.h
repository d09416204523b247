#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZemDocument;

namespace native {

/// Adds a warning to `message` that lists the objects which will be missing when the file is read. Readers
/// create some kinds of objects only in scenes, such as skins and takes, so other documents lose them.
void ReportSceneOnlyObjects(KZemDocument& document, KString& message);

}  // namespace native
}  // namespace zemsdk_vq_infra
