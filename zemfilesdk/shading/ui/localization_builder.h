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
/// `buildLocalization` also visits all objects on which an object depends. You can call it several times to
/// collect more texts. It skips objects that it has already visited, and keeps existing translations.
class ZEMSDK_API KZemLocalizationBuilder {
public:
    /// `localization` can contain existing translations. The builder deletes it. If it is null, the written
    /// file doesn't specify a language, so it can be loaded for any locale.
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
