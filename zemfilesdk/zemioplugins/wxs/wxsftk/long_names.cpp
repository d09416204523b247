#include "zemfilesdk/zemioplugins/wxs/wxsftk/long_names_p.h"

namespace zemsdk_vq_infra::wxsftk {

namespace {

/// The first character of each placeholder. The index of the name follows, with 9 digits.
constexpr char kMark = '\1';
/// The sum of this number and an index has 10 digits. `kMark` replaces the first one.
constexpr size_t kFirstNumber = 1'000'000'000;
constexpr size_t kPlaceholderLength = 10;

}  // namespace

std::string KLongNames::Shorten(const std::string& name, size_t limit)
{
    // Also replace short names that contain `kMark`, because `Expand` could confuse them with placeholders.
    if (name.size() <= limit && name.find(kMark) == std::string::npos) return name;
    std::string& placeholder = mPlaceholdersByName[name];
    if (placeholder.empty()) {
        placeholder = std::to_string(kFirstNumber + mNamesByPlaceholder.size());
        placeholder[0] = kMark;
        mNamesByPlaceholder[placeholder] = name;
    }
    return placeholder;
}

std::string KLongNames::Expand(std::string text) const
{
    for (size_t start = 0; (start = text.find(kMark, start)) != std::string::npos;) {
        const auto found = mNamesByPlaceholder.find(text.substr(start, kPlaceholderLength));
        if (found == mNamesByPlaceholder.end()) {
            ++start;
        } else {
            text.replace(start, kPlaceholderLength, found->second);
            start += found->second.size();
        }
    }
    return text;
}

}  // namespace zemsdk_vq_infra::wxsftk
