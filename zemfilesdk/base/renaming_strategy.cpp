#include "zemfilesdk/base/renaming_strategy.h"

#include <cstring>
#include <string>

#include "zemfilesdk/base/thread_value_p.h"

namespace zemsdk_vq_infra {

char* KNoPrefixName(const char* name)
{
    auto& buffer = KThreadValue<std::string, struct KNoPrefix>();
    if (!name) name = "";
    const char* separator = std::strstr(name, "::");
    buffer = separator ? separator + 2 : name;
    return buffer.data();
}

KRenamingStrategy::~KRenamingStrategy() = default;

KNumberRenamingStrategy::KNumberRenamingStrategy() = default;

KNumberRenamingStrategy::~KNumberRenamingStrategy() = default;

void KNumberRenamingStrategy::Clear()
{
    mInstances.clear();
}

bool KNumberRenamingStrategy::Rename(KName& name)
{
    const auto [cell, isNew] = mInstances.try_emplace(name.GetCurrentName(), 0);
    if (isNew) return false;
    ++cell->second;
    name.SetCurrentName((cell->first + std::to_string(cell->second)).c_str());
    return true;
}

KRenamingStrategy* KNumberRenamingStrategy::Clone()
{
    return new KNumberRenamingStrategy;
}

}  // namespace zemsdk_vq_infra
