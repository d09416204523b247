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

/// Collects texts that are shown to users, such as the names of objects and the labels of widgets, and writes
/// them to a file for translators:
///
/// ```
/// KZemLocalizationBuilder builder(*manager);
/// builder.buildLocalization(library);
/// builder.writeLocalization("wood-fra.xlf");
/// ```
///
/// `buildLocalization` also visits the sources of an object, such as the members of a document, and the
/// original of a reference clone. You can call it several times to collect more texts. It skips objects that
/// it has already visited, and keeps existing translations.
class ZEMSDK_API KZemLocalizationBuilder {
public:
    /// The builder owns `localization`, which can contain existing translations. If `localization` is null,
    /// the written file doesn't specify a language. Such a file can be loaded for any locale.
    explicit KZemLocalizationBuilder(KZemSdkManager& manager, KZemLocalization* localization = nullptr);
    ~KZemLocalizationBuilder();
    KZemLocalizationBuilder(const KZemLocalizationBuilder&) = delete;
    KZemLocalizationBuilder& operator=(const KZemLocalizationBuilder&) = delete;

    bool buildLocalization(const KZemProperty& property);
    bool buildLocalization(const KZemObject& object);
    /// Adds the texts of the plug-in's settings.
    bool buildLocalization(const KZemPlugin& plugin);

    bool writeLocalization(const char* fileName) const;

private:
    std::unique_ptr<KZemLocalizationBuilderPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
