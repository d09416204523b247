#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemStreamOptionsZemReader;

// The opening take is the take that becomes the current one when a scene is read. By default, it is the take
// that was current when the file was saved. The importer and the read options of a file both point to the
// same string, which contains the name of this take.
//
// Hosts can choose another take with the import option "Current_Take_Name". There is only one such option for
// all files. When the read options of a file are created, the option is set to the opening take of this file.

/// Sets the option "Current_Take_Name" to `name`, the opening take of a file. Returns a string with this
/// name, which the importer and the read options of the file share.
///
/// Until then, the option can contain a take that the host has chosen for the previous file. If so, this
/// choice is first stored in the string of the previous file.
ZEMSDK_API std::shared_ptr<KString> KZemShowOpeningTake(const KString& name);

/// Stores whether the host has chosen a take. Does nothing if `path` isn't the path of "Current_Take_Name".
///
/// Call this function with true whenever an option in `KZemIOSettings` is set, even to the value that it
/// already has. Call it with false when an option is added, since the host hasn't chosen the initial value.
void KZemNoteTakeChoice(const char* path, bool isChosen);

/// Sets the opening take in `options` to the take that the host has chosen. Call this before you read a file.
/// Does nothing if the host hasn't made a new choice.
///
/// The host might have made the choice while "Current_Take_Name" contained the take of another file. If
/// `options` then has no take with the chosen name, the choice is kept for the other file.
ZEMSDK_API void KZemApplyChosenTake(KZemStreamOptionsZemReader& options);

}  // namespace zemsdk_vq_infra
