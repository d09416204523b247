#include "zemfilesdk/zemioplugins/wxs/renaming_strategy_wxs.h"

#include <algorithm>

#include "zemfilesdk/base/name.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kRoomForNumbers = 3;

}  // namespace

KRenamingStrategyWXS::KRenamingStrategyWXS() = default;

KRenamingStrategyWXS::~KRenamingStrategyWXS() = default;

void KRenamingStrategyWXS::Clear()
{
    mNames.clear();
    mNumbers.clear();
}

bool KRenamingStrategyWXS::Rename(KName& name)
{
    KString current = name.GetCurrentName();
    const bool isNumbered = RenameToLength(current, eNodeNameLimit);
    name.SetCurrentName(current.Buffer());
    return isNumbered;
}

KRenamingStrategy* KRenamingStrategyWXS::Clone()
{
    return new KRenamingStrategyWXS;
}

bool KRenamingStrategyWXS::RenameToLength(KString& name, int limit)
{
    const size_t longest = size_t(std::max(limit, 0));
    std::string stem = name.Buffer();
    if (const size_t colons = stem.find("::"); colons != std::string::npos) stem.erase(0, colons + 2);
    if (stem.size() > longest) {
        stem.resize(longest);
        if (mNames.count(stem)) stem.resize(longest - std::min<size_t>(longest, kRoomForNumbers));
    }

    std::string result = stem;
    const bool isNumbered = mNames.count(result) > 0;
    while (mNames.count(result)) {
        const std::string number = std::to_string(++mNumbers[stem]);
        if (stem.empty() || stem.size() + number.size() <= longest) {
            result = stem + number;
            continue;
        }
        // The name leaves no space for the next number. Shorten the name, and continue with the same number:
        // after "Machine999" comes "Machin1000".
        const int tried = --mNumbers[stem];
        stem.pop_back();
        int& last = mNumbers[stem];
        last = std::max(last, tried);
    }
    mNames.insert(result);
    name = result.c_str();
    return isNumbered;
}

}  // namespace zemsdk_vq_infra
