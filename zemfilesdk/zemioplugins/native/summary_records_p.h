#pragma once

// Reads and writes the summary of a scene: the number of its objects, the scene information and a list of the
// takes.

#include <vector>

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocumentInfo;
class KZemScene;
class KZemStreamOptionsZemReader;
class KZemTakeInfo;

namespace native {

/// Writes the summary of the scene to a new extension section. No section may be open. Returns false if this
/// fails, as in ASCII files, which can't contain a summary.
///
/// The summary contains the scene information `info`, unless it is null. `takes` are the takes to list. If
/// `takes` is null, the function calls `ListWrittenTakes`.
ZEMSDK_API bool WriteSummary(KZem& file, KZemScene& scene, int mediaCount, RecordWriteForm& form,
                             KZemDocumentInfo* info = nullptr,
                             const std::vector<KZemTakeInfo*>* takes = nullptr);

/// Works like `WriteSummary`, but writes no property blocks, and counts only characters as constraints.
ZEMSDK_API bool WritePlainSummary(KZem& file, KZemScene& scene, int mediaCount,
                                  const KWriteSettings& settings, KZemDocumentInfo* info);

/// Writes a new summary to a file that is open for reading and already has a summary. The scene information
/// and the takes come from `options`, and everything else from the existing summary. If `overwriteLast` is
/// true, the last extension section is removed first. If no section can be created, returns false and clears
/// the error of the file.
ZEMSDK_API bool WriteSummary(KZem& file, const KZemStreamOptionsZemReader& options, bool overwriteLast);

/// Reads the summary of the file into the import settings and `options`. If several extension sections have a
/// summary, reads the last one. No section may be open.
///
/// Returns false if there is no summary. Otherwise stores the index of the extension section in `section`,
/// unless `section` is null.
ZEMSDK_API bool ReadSummary(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form,
                            int* section = nullptr);

/// Fills the import settings and `options` from the main section, for files without a summary. The main
/// section must be open. Afterwards, reading continues at the first record of this section.
ZEMSDK_API void ReadSummaryOfMainSection(KZem& file, KZemStreamOptionsZemReader& options,
                                         RecordReadForm& form);

/// Reads the list of takes from the next record "Takes" into `options`. Also sets the import option
/// "Current_Take_Name" to the current take.
ZEMSDK_API void ReadTakesSummary(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
