#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "zemfilesdk/base/renaming_strategy.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KString;

/// Shortens names so that they fit into WXS files, and makes them unique.
///
/// Removes the name space, which ends with the first "::", and truncates the rest to the limit. If the result
/// has been used before, a truncated name loses three more characters. If the name still isn't unique, it
/// gets a number: the second "Box" becomes "Box1".
class ZEMSDK_API KRenamingStrategyWXS : public KNumberRenamingStrategy {
public:
    enum : int {
        eNodeNameLimit = 10,
        eMaterialNameLimit = 15,
    };

    KRenamingStrategyWXS();
    ~KRenamingStrategyWXS() override;

    void Clear() override;
    /// Shortens a name to at most `eNodeNameLimit` bytes, and makes it unique. Returns true if the name got a
    /// number.
    bool Rename(KName& name) override;
    KRenamingStrategy* Clone() override;

    /// Shortens a name to at most `limit` bytes, and makes it unique. Returns true if the name got a number.
    bool RenameToLength(KString& name, int limit);

private:
    std::unordered_set<std::string> mNames;
    /// The last number that was appended to each shortened name.
    std::unordered_map<std::string, int> mNumbers;
};

}  // namespace zemsdk_vq_infra
