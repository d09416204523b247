#pragma once

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZemDocument;

namespace native {

/// Names what a reader gives to scenes alone, as skins and takes, where a document that is none has it.
void ReportSceneOnlyObjects(KZemDocument& document, KString& message);

}  // namespace native
}  // namespace zemsdk_vq_infra
