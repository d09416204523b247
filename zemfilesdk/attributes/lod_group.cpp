#include "zemfilesdk/attributes/lod_group.h"

#include <string>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/property_table.h"

namespace zemsdk_vq_infra {

namespace {

std::string GetLevelName(int index)
{
    return "Level" + std::to_string(index);
}

int CountLevels(const KZemProperty& levels, int& count)
{
    if (count == 0) {
        for (KZemProperty level = levels.GetChild(); level.IsValid(); level = level.GetSibling()) ++count;
    }
    return count;
}

/// Sets the value of a level, and returns whether the level exists. Creates a missing level if `type` isn't
/// null.
template <class T>
bool StoreLevel(const KZemProperty& levels, int& count, int index, const T& value, const KZemDataType* type)
{
    if (!levels.IsValid()) return false;
    const std::string name = GetLevelName(index);
    KZemTypedProperty<T> level = levels.Find(name.c_str());
    if (!level.IsValid() && type) {
        level = KZemProperty::Create(levels, name.c_str(), *type);
        if (level.IsValid()) ++count;
    }
    if (!level.IsValid()) return false;
    level.Set(value);
    return true;
}

template <class T>
bool FetchLevel(const KZemProperty& levels, int count, int index, T& value)
{
    // Allow `index == count`: `count` is 0 until the levels have been counted, and the first level should be
    // found even then.
    if (index < 0 || index > count || !levels.IsValid()) return false;
    const KZemProperty level = levels.Find(GetLevelName(index).c_str());
    if (level.IsValid()) value = KZemGet<T>(level);
    return level.IsValid();
}

}  // namespace

KZEM_BIND_OBJECT(KZemLodGroup);

KZemLodGroup::KZemLodGroup(KZemSdkManager& manager, const char* name) : KZemNodeAttribute(manager, name) {}

KZemLodGroup::~KZemLodGroup() = default;

bool KZemLodGroup::ConstructProperties(bool forceSet)
{
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&KZemLodGroup::MinMaxDistance>, "MinMaxDistance", DTBool, false},
        {KZemMember<&KZemLodGroup::MinDistance>, "MinDistance", DTDouble, -100.0},
        {KZemMember<&KZemLodGroup::MaxDistance>, "MaxDistance", DTDouble, 100.0},
        {KZemMember<&KZemLodGroup::WorldSpace>, "WorldSpace", DTBool, false},
        {KZemMember<&KZemLodGroup::Thresholds>, "Thresholds", DTCompound},
        {KZemMember<&KZemLodGroup::DisplayLevels>, "DisplayLevels", DTCompound},
    };
    KZemNodeAttribute::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemLodGroup::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemLodGroup>::Clone(*this, container, type);
}

KZemLodGroup& KZemLodGroup::operator=(const KZemLodGroup& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    MinMaxDistance.Set(other.MinMaxDistance.Get());
    MinDistance.Set(other.MinDistance.Get());
    MaxDistance.Set(other.MaxDistance.Get());
    const int count = other.GetNumThresholds();
    for (int i = 0; i < count; ++i) {
        zemDistance distance;
        other.GetThreshold(i, distance);
        Threshold(i, distance, true);
    }
    mThresholdCount = count;
    return *this;
}

KZemNodeAttribute::EAttributeType KZemLodGroup::GetAttributeType() const
{
    return eLodGroup;
}

KString KZemLodGroup::GetTypeName() const
{
    return "LodGroup";
}

KStringList KZemLodGroup::GetTypeFlags() const
{
    KStringList flags;
    flags.Add("LodGroup");
    return flags;
}

// Thresholds.

int KZemLodGroup::GetNumThresholds() const
{
    return CountLevels(Thresholds, mThresholdCount);
}

bool KZemLodGroup::AddThreshold(zemDistance distance)
{
    return Threshold(GetNumThresholds(), distance, true);
}

bool KZemLodGroup::SetThreshold(int index, zemDistance distance)
{
    return index >= 0 && index < mThresholdCount && Threshold(index, distance, false);
}

bool KZemLodGroup::GetThreshold(int index, zemDistance& distance) const
{
    return FetchLevel(Thresholds, mThresholdCount, index, distance);
}

bool KZemLodGroup::Threshold(int index, const zemDistance& distance, bool create)
{
    return StoreLevel(Thresholds, mThresholdCount, index, distance, create ? &DTDistance : nullptr);
}

// Display levels.

int KZemLodGroup::GetNumDisplayLevels() const
{
    return CountLevels(DisplayLevels, mDisplayLevelCount);
}

bool KZemLodGroup::AddDisplayLevel(EDisplayLevel level)
{
    return DisplayLevel(GetNumDisplayLevels(), level, true);
}

bool KZemLodGroup::SetDisplayLevel(int index, EDisplayLevel level)
{
    return index >= 0 && index < mDisplayLevelCount && DisplayLevel(index, level, false);
}

bool KZemLodGroup::GetDisplayLevel(int index, EDisplayLevel& level) const
{
    return FetchLevel(DisplayLevels, mDisplayLevelCount, index, level);
}

bool KZemLodGroup::DisplayLevel(int index, EDisplayLevel level, bool create)
{
    return StoreLevel(DisplayLevels, mDisplayLevelCount, index, level, create ? &DTEnum : nullptr);
}

}  // namespace zemsdk_vq_infra
