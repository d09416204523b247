#pragma once

#include <string>
#include <unordered_map>

namespace zemsdk_vq_infra::wxsftk {

/// Replaces names that are too long for the toolkit's records with short placeholders.
///
/// `meshwxs::name`, for example, only has room for 10 characters, but other programs write longer names.
/// During an import, chunks and records contain the placeholder instead of the name. Equal names have the
/// same placeholder, so placeholders can be compared and searched for like names.
class KLongNames {
public:
    /// Returns `name` if it has at most `limit` characters, and otherwise its placeholder. Short names that
    /// could be confused with a placeholder get one too. Placeholders have 10 characters, so they fit into
    /// every record.
    std::string Shorten(const std::string& name, size_t limit);
    /// Returns `text` with the names instead of their placeholders.
    std::string Expand(std::string text) const;

private:
    std::unordered_map<std::string, std::string> mPlaceholdersByName;
    std::unordered_map<std::string, std::string> mNamesByPlaceholder;
};

}  // namespace zemsdk_vq_infra::wxsftk
