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
/// The option can still contain a take that the host has chosen for the previous file. If so, the function
/// first stores that take in the string that it returned for the previous file.
ZEMSDK_API std::shared_ptr<KString> KZemShowOpeningTake(const KString& name);

/// Stores whether the host has chosen a take. Does nothing if `path` isn't the path of "Current_Take_Name".
///
/// Call this function only for options in the tree that all SDK managers share. Pass true whenever an option
/// is set, even to the value that it already has. Pass false when an option is added, since the host hasn't
/// chosen the initial value.
void KZemNoteTakeChoice(const char* path, bool isChosen);

/// Sets the opening take in `options` to the take that the host has chosen. Call this before you read a file.
/// Does nothing if the host hasn't made a new choice.
///
/// If "Current_Take_Name" contained the opening take of another file, the host might have chosen a take for
/// that file. So if `options` has no take with the chosen name, the function changes nothing, and the choice
/// still applies to the other file.
ZEMSDK_API void KZemApplyChosenTake(KZemStreamOptionsZemReader& options);

}  // namespace zemsdk_vq_infra
