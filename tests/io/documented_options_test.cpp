// Compares the tables of options in docs/formats.md with the options that the formats register.

#include <fstream>
#include <regex>
#include <set>
#include <sstream>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

namespace {

/// The path and the default value of each option, such as "Import|AdvOptGrp|Hrl|WeldVertices: on".
using Options = std::set<std::string>;

std::string TellDefault(const KZemProperty& option)
{
    const EZemType type = option.GetPropertyDataType().GetType();
    if (type == eZemBool) return KZemGet<bool>(option) ? "on" : "off";
    if (type == eZemEnum) return option.GetEnumValue(KZemGet<int>(option));
    if (type != eZemDouble) return KZemGet<KString>(option).Buffer();
    std::ostringstream number;
    number << KZemGet<double>(option);
    return number.str();
}

void ListOptions(const KZemProperty& group, const std::string& path, Options& options)
{
    for (KZemProperty child = group.GetChild(); child.IsValid(); child = child.GetSibling()) {
        const std::string childPath = path + "|" + child.GetName().Buffer();
        if (child.GetChild().IsValid())
            ListOptions(child, childPath, options);
        else
            options.insert(childPath + ": " + TellDefault(child));
    }
}

Options ListRegisteredOptions()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemIOSettings& settings = *KZemIOSettings::Create(manager, "");
    const char* const directions[] = {"Import", "Export"};
    for (const char* direction : directions) {
        KZemProperty group = settings.AddPropertyGroup(direction, DTString, "");
        for (const char* name : {"AdvOptGrp", "FileFormat"})
            group = settings.AddPropertyGroup(group, name, DTString, "");
    }
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    formats.FillIOSettingsForReadersRegistered(settings);
    formats.FillIOSettingsForWritersRegistered(settings);
    Options options;
    for (const char* direction : directions) ListOptions(settings.GetProperty(direction), direction, options);
    manager->Destroy();
    return options;
}

/// Reads the tables in docs/formats.md. The path of a group precedes each table. A row contains the names of
/// one or more options, followed by their default value.
Options ListDocumentedOptions()
{
    const std::regex groupLine("`((Import|Export)\\|[^`]*)`"), row("\\| (`[^|]*`) \\| ([^|]*)\\|.*"),
        name("`([^`]*)`");
    Options options;
    std::ifstream document(FORMATS_DOCUMENT);
    std::smatch found;
    std::string group;
    for (std::string line; std::getline(document, line);) {
        if (std::regex_match(line, found, groupLine)) group = found[1];
        if (group.empty() || !std::regex_match(line, found, row)) continue;
        const std::string names = found[1], value = found[2];
        for (std::sregex_iterator next(names.begin(), names.end(), name), end; next != end; ++next)
            options.insert(group + "|" + (*next)[1].str() + ": " +
                           value.substr(0, value.find_last_not_of(' ') + 1));
    }
    return options;
}

TEST(DocumentedOptions, AreTheRegisteredOptionsWithTheSameDefaults)
{
    // docs/formats.md must list all import and export options of the formats with their default values. An
    // entry is a string such as "Import|AdvOptGrp|Hrl|WeldVertices: on".
    const Options documented = ListDocumentedOptions(), registered = ListRegisteredOptions();
    for (const std::string& option : documented) EXPECT_TRUE(registered.count(option)) << option;
    for (const std::string& option : registered) EXPECT_TRUE(documented.count(option)) << option;
}

}  // namespace
