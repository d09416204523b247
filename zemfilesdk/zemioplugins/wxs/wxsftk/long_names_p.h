#pragma once

#include <string>
#include <unordered_map>

namespace zemsdk_vq_infra::wxsftk {

/// The names in a file that are too long for the records of the toolkit, such as `meshwxs::name`.
///
/// Other programs write such names. During an import, each long name gets a short placeholder, and the chunks
/// and records contain this placeholder instead of the name. Equal names have the same placeholder, so
/// placeholders can be compared and searched for like names.
class KLongNames {
public:
    /// Returns `name` if it has at most `limit` characters, and otherwise its placeholder. Short names that
    /// could be confused with a placeholder get one too. Placeholders have 10 characters, so they fit into
    /// every record.
    std::string Shorten(const std::string& name, size_t limit);
    /// Replaces each placeholder in `text` by its name.
    std::string Expand(std::string text) const;

private:
    std::unordered_map<std::string, std::string> mPlaceholdersByName;
    std::unordered_map<std::string, std::string> mNamesByPlaceholder;
};

}  // namespace zemsdk_vq_infra::wxsftk
