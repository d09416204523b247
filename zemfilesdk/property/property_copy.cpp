// Copies and compares the values of properties, and creates copies of properties.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <vector>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/property/property.h"
#include "zemfilesdk/property/value_copy.h"

namespace zemsdk_vq_infra {

namespace {

/// The value of a property, converted to `type`. If the owner of the property refuses to return the value,
/// contains zero or an empty value.
class KReadValue {
public:
    KReadValue(const KZemProperty& property, EZemType type) : mType(type), mData(zemCreate(type))
    {
        if (!mData && zemGetSize(type) > 0) throw std::bad_alloc();
        property.Get(mData, type);
    }
    ~KReadValue() { zemDestroy(mType, mData); }
    KReadValue(const KReadValue&) = delete;
    KReadValue& operator=(const KReadValue&) = delete;

    const void* GetData() const { return mData; }

private:
    EZemType mType;
    void* mData;
};

bool HasValue(EZemType type)
{
    return type > eZemNone && type < eZemTypeCount && type != eZemReference;
}

/// Returns the type that is used to copy and compare values of `type`. Enumerations are copied and compared
/// as integers.
EZemType GetTransferType(EZemType type)
{
    return type == eZemEnum ? eZemInteger : type;
}

bool IsCopiedBetween(EZemType from, EZemType to)
{
    return (from == eZemVector3 && to == eZemVector4) || (from == eZemVector4 && to == eZemVector3) ||
           (from == eZemFloat && to == eZemDouble);
}

/// Converts a float to a double. Keeps only the first six digits, since further digits aren't exact. For
/// example, 0.1f becomes 0.1 instead of 0.10000000149.
double Widen(float value)
{
    return std::isfinite(value) ? ParseDouble(FormatGeneral(value, 6).c_str()) : value;
}

bool IsCompound(const KZemProperty& property)
{
    const KZemDataType type = property.GetPropertyDataType();
    return type.GetType() == eZemNone && std::strcmp(type.GetName(), "Compound") == 0;
}

/// Copies the values of the members of a compound. The members are connected properties: the value of each
/// source of `from` is copied to the destination of `to` with the same index. Members can be compounds too,
/// and their connections can form cycles. So a pair of compounds that is already being copied is skipped.
bool CopyCompound(const KZemProperty& to, const KZemProperty& from)
{
    struct KPairOfCompounds {
        KZemProperty mTo;
        KZemProperty mFrom;
        int mCount;
        int mNext;
    };
    std::vector<KPairOfCompounds> open;
    const auto enter = [&](const KZemProperty& target, const KZemProperty& source) {
        const int count = target.GetDstPropertyCount();
        if (target.GetPropertyDataType() != source.GetPropertyDataType() ||
            count != source.GetSrcPropertyCount()) {
            return false;
        }
        const auto isThis = [&](const KPairOfCompounds& pair) {
            return pair.mTo == target && pair.mFrom == source;
        };
        if (std::none_of(open.begin(), open.end(), isThis)) {
            open.push_back({target, source, count, 0});
        }
        return true;
    };

    bool copied = IsCompound(from) && enter(to, from);
    while (!open.empty()) {
        KPairOfCompounds& pair = open.back();
        if (pair.mNext == pair.mCount) {
            open.pop_back();
            continue;
        }
        KZemProperty target = pair.mTo.GetDstProperty(pair.mNext);
        const KZemProperty source = pair.mFrom.GetSrcProperty(pair.mNext++);
        copied = (IsCompound(source) ? enter(target, source) : target.CopyValue(source)) && copied;
    }
    return copied;
}

}  // namespace

bool KZemProperty::CopyValue(const KZemProperty& from)
{
    const KZemDataType toDataType = GetPropertyDataType();
    const KZemDataType fromDataType = from.GetPropertyDataType();
    const EZemType type = toDataType.GetType();
    if (toDataType != fromDataType && !IsCopiedBetween(fromDataType.GetType(), type)) {
        return false;
    }

    if (type == eZemNone) {
        return CopyCompound(*this, from);
    }
    if (!HasValue(type)) {
        return false;
    }
    if (type == eZemDouble && fromDataType.GetType() == eZemFloat) {
        float value = 0;
        from.Get(&value, eZemFloat);
        const double wide = Widen(value);
        return Set(&wide, eZemDouble);
    }
    const EZemType transferType = GetTransferType(type);
    return Set(KReadValue(from, transferType).GetData(), transferType);
}

bool KZemProperty::CompareValue(const KZemProperty& other) const
{
    const EZemType type = GetTransferType(GetPropertyDataType().GetType());
    return HasValue(type) &&
           zemIsEqual(KReadValue(*this, type).GetData(), KReadValue(other, type).GetData(), type);
}

KZemProperty KZemProperty::Create(const KZemProperty& parent, KZemProperty& from, bool checkForDuplicate)
{
    if (!parent.IsValid()) {
        return KZemProperty();
    }
    const KString name = from.GetName();
    const KZemDataType type = from.GetPropertyDataType();
    KZemProperty made = checkForDuplicate ? parent.Find(name) : KZemProperty();
    if (!made.IsValid()) {
        made = KZemProperty(parent, name, type, "");
    } else if (made.GetPropertyDataType().GetType() != type.GetType()) {
        return made;
    }

    made.SetLabel(from.GetLabel(false));
    if (from.HasMinLimit()) {
        made.SetMinLimit(from.GetMinLimit());
    }
    if (from.HasMaxLimit()) {
        made.SetMaxLimit(from.GetMaxLimit());
    }
    for (const ZemPropertyFlags::eZemPropertyFlags flag :
         {ZemPropertyFlags::eFlagAnimatable, ZemPropertyFlags::eFlagUserDefined,
          ZemPropertyFlags::eFlagSpare4, ZemPropertyFlags::eFlagAnimated, ZemPropertyFlags::eFlagSpare10,
          ZemPropertyFlags::eFlagP, ZemPropertyFlags::eFlagL}) {
        made.ModifyFlag(flag, from.GetFlag(flag));
    }
    for (int i = 0; i < from.GetEnumCount(); ++i) {
        made.AddEnumValue(from.GetEnumValue(i));
    }
    made.SetUserTag(from.GetUserTag());
    if (type.GetType() != eZemReference) {
        made.CopyValue(from);
    }
    return made;
}

KZemProperty KZemProperty::Create(KZemObject* object, KZemProperty& from, bool checkForDuplicate)
{
    return Create(object ? object->GetRootProperty() : KZemProperty(), from, checkForDuplicate);
}

}  // namespace zemsdk_vq_infra
