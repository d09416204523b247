#pragma once

#include <string>
#include <unordered_map>
#include <unordered_set>

#include "zemfilesdk/base/renaming_strategy.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KString;

/// Makes names short enough for the records of a WXS file, all different from each other.
///
/// A name loses its name space, up to the first "::", and what is beyond the limit. One that was given out
/// before gets a number: "Box", "Box" become "Box", "Box1".
class ZEMSDK_API KRenamingStrategyWXS : public KNumberRenamingStrategy {
public:
    enum : int {
        eNodeNameLimit = 10,
        eMaterialNameLimit = 15,
    };

    KRenamingStrategyWXS();
    ~KRenamingStrategyWXS() override;

    void Clear() override;
    /// To the limit of nodes. True when the name got a number.
    bool Rename(KName& name) override;
    KRenamingStrategy* Clone() override;

    /// True when the name got a number.
    bool RenameToLength(KString& name, int limit);

private:
    std::unordered_set<std::string> mNames;
    /// For each text that numbers were put behind, the last one.
    std::unordered_map<std::string, int> mNumbers;
};

}  // namespace zemsdk_vq_infra
