#include "zemfilesdk/base/renaming_strategy.h"

namespace zemsdk_vq_infra {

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
