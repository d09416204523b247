#pragma once

// The summary of a scene and the list of its takes. Each of these opens and closes what it needs.

#include <vector>

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocumentInfo;
class KZemScene;
class KZemStreamOptionsZemReader;
class KZemTakeInfo;

namespace native {

/// A new extension section with "Summary", and the scene information in it when it is given; no section may
/// be open. False when it can't be written, as in any ASCII file. `takes` is the answer of
/// `ListWrittenTakes`, where it is known already.
ZEMSDK_API bool WriteSummary(KZem& file, KZemScene& scene, int mediaCount, RecordWriteForm& form,
                             KZemDocumentInfo* info = nullptr,
                             const std::vector<KZemTakeInfo*>* takes = nullptr);

/// The same without property blocks, for files whose only constraints are characters.
ZEMSDK_API bool WritePlainSummary(KZem& file, KZemScene& scene, int mediaCount,
                                  const KWriteSettings& settings, KZemDocumentInfo* info);

/// Writes a new summary for a file that has one and is open for reading: the scene information and the takes
/// come from the options, everything else from the present summary. `overwriteLast` removes the last
/// extension section first. If the summary can't be written, the function returns false and leaves the file
/// without an error.
ZEMSDK_API bool WriteSummary(KZem& file, const KZemStreamOptionsZemReader& options, bool overwriteLast);

/// Fills the import settings and the options from the last extension section that holds a "Summary"; no
/// section may be open. False when none does; else `section`, when given, is the index of that one.
ZEMSDK_API bool ReadSummary(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form,
                            int* section = nullptr);

/// The same from the main section, which is open and is left at its start.
ZEMSDK_API void ReadSummaryOfMainSection(KZem& file, KZemStreamOptionsZemReader& options,
                                         RecordReadForm& form);

/// The takes alone, from the next record "Takes": those of the options, and the import setting for the
/// current one.
ZEMSDK_API void ReadTakesSummary(KZem& file, KZemStreamOptionsZemReader& options, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
