#include "zemfilesdk/zemioplugins/wxs/wxsftk/long_names_p.h"

namespace zemsdk_vq_infra::wxsftk {

namespace {

/// The first character of each placeholder.
constexpr char kMark = '\1';
/// A placeholder consists of `kMark` and the last 9 digits of this number plus an index.
constexpr size_t kFirstNumber = 1'000'000'000;
constexpr size_t kPlaceholderLength = 10;

}  // namespace

std::string KLongNames::Shorten(const std::string& name, size_t limit)
{
    // Also replace short names that contain `kMark`, so that `Expand` can't confuse them with placeholders.
    if (name.size() <= limit && name.find(kMark) == std::string::npos) return name;
    std::string& placeholder = mPlaceholders[name];
    if (placeholder.empty()) {
        placeholder = std::to_string(kFirstNumber + mNames.size());
        placeholder[0] = kMark;
        mNames[placeholder] = name;
    }
    return placeholder;
}

std::string KLongNames::Expand(std::string text) const
{
    for (size_t start = 0; (start = text.find(kMark, start)) != std::string::npos;) {
        const auto found = mNames.find(text.substr(start, kPlaceholderLength));
        if (found == mNames.end()) {
            ++start;
        } else {
            text.replace(start, kPlaceholderLength, found->second);
            start += found->second.size();
        }
    }
    return text;
}

}  // namespace zemsdk_vq_infra::wxsftk
