#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLocalization;

// Translations in XLIFF 1.2 files. The source language is "eng".

/// A new localisation with the texts that the file has for the locale; the caller deletes it. Null when the
/// file is missing or damaged.
ZEMSDK_API KZemLocalization* LoadXLIFF(const char* localeName, const char* fileName);
/// Adds the file's texts. A file that can't be read adds none and gives false.
ZEMSDK_API bool LoadXLIFF(KZemLocalization* localization, const char* fileName);
/// Replaces the file as a whole: whatever fails, the old one stays.
ZEMSDK_API bool SaveXLIFF(const KZemLocalization* localization, const char* fileName);

}  // namespace zemsdk_vq_infra
