#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemStreamOptionsZemReader;

// The take in which a scene opens: the one that was current when it was saved, unless the host has chosen
// another. The importer and the options of a file share its name.
//
// Hosts choose in the import setting "Current_Take_Name", of which there is one for all files. It shows the
// take of the file that was asked last.

/// From now on the setting shows this file's take. A choice that the host has made there meanwhile goes to
/// the file that it was made for.
ZEMSDK_API std::shared_ptr<KString> KZemShowOpeningTake(const KString& name);

/// Notes that the host has chosen a take if `path` is that of "Current_Take_Name". Call this whenever a
/// shared option is set, even to the value that it has already.
///
/// When an option is added, pass false for `isChosen`: its initial value is no choice.
void KZemNoteTakeChoice(const char* path, bool isChosen);

/// Before a read: a choice that the host has made since becomes that of these options. It stays with the file
/// that the setting shows when the options have no such take.
ZEMSDK_API void KZemApplyChosenTake(KZemStreamOptionsZemReader& options);

}  // namespace zemsdk_vq_infra
