#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLocalization;

// XLIFF 1.2 files, which contain translations. The source language is "eng".

/// Creates a localization with the texts that the file contains for this locale. The caller has to delete it.
/// Returns null if the file is missing or damaged.
ZEMSDK_API KZemLocalization* LoadXLIFF(const char* localeName, const char* fileName);
/// Adds the texts that the file contains for the locale of `localization`. Returns false without adding any
/// text if the file is missing or damaged.
ZEMSDK_API bool LoadXLIFF(KZemLocalization* localization, const char* fileName);
/// Writes all texts to a file. If this fails, returns false and keeps the previous file unchanged.
ZEMSDK_API bool SaveXLIFF(const KZemLocalization* localization, const char* fileName);

}  // namespace zemsdk_vq_infra
