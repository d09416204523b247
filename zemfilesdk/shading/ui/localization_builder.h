#pragma once

#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLocalization;
class KZemObject;
class KZemPlugin;
class KZemProperty;
class KZemSdkManager;
struct KZemLocalizationBuilderPrivate;

/// Collects the texts that users see in objects and in all that these depend on, for a translator:
///
/// ```
/// KZemLocalizationBuilder builder(*manager);
/// builder.buildLocalization(library);
/// builder.writeLocalization("wood-fra.xlf");
/// ```
///
/// Texts that are translated already keep their translation. Several calls collect into one localisation, and
/// no object twice.
class ZEMSDK_API KZemLocalizationBuilder {
public:
    /// The builder deletes the localisation. Without one the file names no language, and serves the locale
    /// that its own name tells.
    explicit KZemLocalizationBuilder(KZemSdkManager& manager, KZemLocalization* localization = nullptr);
    ~KZemLocalizationBuilder();
    KZemLocalizationBuilder(const KZemLocalizationBuilder&) = delete;
    KZemLocalizationBuilder& operator=(const KZemLocalizationBuilder&) = delete;

    bool buildLocalization(const KZemProperty& property);
    bool buildLocalization(const KZemObject& object);
    /// The texts of the plug-in's settings.
    bool buildLocalization(const KZemPlugin& plugin);

    bool writeLocalization(const char* fileName) const;

private:
    std::unique_ptr<KZemLocalizationBuilderPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
