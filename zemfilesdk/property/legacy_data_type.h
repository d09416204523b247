#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The data type of a curve node, such as "Color" or "Lcl Translation". It determines how many numbers a
/// value has, and how a value is converted to a string and back.
///
/// A value is an array of doubles, or a single `KTime` for the type "Time".
///
/// Curve nodes find data types by name in a table. The table always contains the predefined types below, even
/// while static objects are constructed or destroyed. Add other types only while no other thread uses the
/// table, since no mutex protects it.
class ZEMSDK_API KDataType {
public:
    /// Creates a type. The name isn't copied, so it must exist as long as the type.
    ///
    /// If `add` is true, adds the type to the table that `KDataTypeGet` searches. The type must then exist as
    /// long as this table is used.
    constexpr KDataType(const char* name, bool add) : KDataType(name, eKindNone, add) {}
    KDataType(const KDataType&) = default;
    KDataType& operator=(const KDataType&) = default;
    virtual ~KDataType() = default;

    /// Sets a value to 0. `Init`, `Set` and `Get` return false if the type is a plain `KDataType`, which has
    /// no values. Derived classes such as `KDataTypeNumber` have values.
    virtual bool Init(void* value) const;
    /// Converts a string to a value. The string is a single number, a time, or a list such as "{1,2,3}" with
    /// a number for each component. Returns false if the list is incomplete or incorrect. In this case, some
    /// components can already have changed.
    virtual bool Set(const char* text, void* value) const;
    /// Converts a value to a string. Truncates the string if it doesn't fit into `size` bytes, including the
    /// terminating null.
    virtual bool Get(char* text, int size, const void* value) const;
    /// Returns the name of a component, such as "x", "r" or "U". Returns "?" if there is no such component.
    /// Returns null if the components of the type have no names, as in numbers and matrices.
    virtual const char* GetMemberName(int index) const;

    const char* GetName() const { return mName; }
    /// Returns the size of a value in bytes.
    int SizeOf() const;
    /// Returns the number of doubles in a value, or 0 for a time.
    int GetMemberCount() const;
    /// Returns the general type with the same kind of value: `KDataTypeNumber`, `KDataTypeVector`,
    /// `KDataTypeVector4`, `KDataTypeMatrix` or `KDataTypeTime`. For example, returns `KDataTypeVector` for
    /// "Color".
    KDataType* GetBaseDataType() const;
    KDataType* GetMemberDataType() const;
    /// Whether the type is for discrete values, such as integers, Booleans and enumeration values.
    bool IsOrdinal() const;
    /// Whether two values are equal. Each component may differ by up to `tolerance`, but times must be
    /// exactly equal.
    bool IsEqual(const void* a, const void* b, double tolerance) const;

protected:
    enum EKind { eKindNone, eKindNumber, eKindVector, eKindVector4, eKindMatrix, eKindTime };

    constexpr KDataType(const char* name, EKind kind, bool add) : mName(name), mKind(kind)
    {
        if (add) DataTypesAdd(this);
    }

private:
    friend ZEMSDK_API KDataType* KDataTypeGet(const char* name);
    friend ZEMSDK_API KDataType* KDataTypeGet(int index);
    friend ZEMSDK_API int KDataTypeGetCount();

    /// Adds a type to the table of data types, unless the table is full. Returns the previous type with this
    /// name, or null if there was none.
    static KDataType* DataTypesAdd(KDataType* type);

    /// Returns the number of decimals that `Get` writes. The default is 2. Users can change it in their
    /// settings.
    static int GetDecimals();

    static KDataType* smDataTypes[];
    static int smDataTypesCount;

    const char* mName;
    EKind mKind;
};

/// Returns the data type with this name, or null if there is none. Also finds "Action" by the name "Trigger".
ZEMSDK_API KDataType* KDataTypeGet(const char* name);
/// Returns the data type at `index` in the table of all types that `KDataTypeGet` can find. The table is
/// sorted by name. `index` must be less than `KDataTypeGetCount()`.
ZEMSDK_API KDataType* KDataTypeGet(int index);
ZEMSDK_API int KDataTypeGetCount();

/// The type of a single number.
class ZEMSDK_API KDataTypeNumber : public KDataType {
public:
    constexpr explicit KDataTypeNumber(const char* name, bool add = true) : KDataType(name, eKindNumber, add)
    {
    }
    static KDataType* const DataType;
};

/// The type of a vector of three numbers.
class ZEMSDK_API KDataTypeVector : public KDataType {
public:
    constexpr explicit KDataTypeVector(const char* name, bool add = true) : KDataType(name, eKindVector, add)
    {
    }
    const char* GetMemberName(int index) const override;
    static KDataType* const DataType;
};

/// The type of a vector of four numbers.
class ZEMSDK_API KDataTypeVector4 : public KDataType {
public:
    constexpr explicit KDataTypeVector4(const char* name, bool add = true)
        : KDataType(name, eKindVector4, add)
    {
    }
    const char* GetMemberName(int index) const override;
    static KDataType* const DataType;
};

/// The type of a 4 x 4 matrix.
class ZEMSDK_API KDataTypeMatrix : public KDataType {
public:
    constexpr explicit KDataTypeMatrix(const char* name, bool add = true) : KDataType(name, eKindMatrix, add)
    {
    }
    static KDataType* const DataType;
};

/// The type of a `KTime`.
class ZEMSDK_API KDataTypeTime : public KDataType {
public:
    constexpr explicit KDataTypeTime(const char* name, bool add = true) : KDataType(name, eKindTime, add) {}
    const char* GetMemberName(int index) const override;
    static KDataType* const DataType;
};

// `ZEMSDK_DATA_TYPE` declares a type that differs from `Base` only in its name.
// `ZEMSDK_DATA_TYPE_WITH_MEMBERS` declares a type that also has its own names for the components.
#define ZEMSDK_DATA_TYPE(Class, Base)                                                                        \
    class ZEMSDK_API Class : public Base {                                                                   \
    public:                                                                                                  \
        constexpr explicit Class(const char* name, bool add = true) : Base(name, add) {}                     \
        static KDataType* const DataType;                                                                    \
    }
#define ZEMSDK_DATA_TYPE_WITH_MEMBERS(Class, Base)                                                           \
    class ZEMSDK_API Class : public Base {                                                                   \
    public:                                                                                                  \
        constexpr explicit Class(const char* name, bool add = true) : Base(name, add) {}                     \
        const char* GetMemberName(int index) const override;                                                 \
        static KDataType* const DataType;                                                                    \
    }

ZEMSDK_DATA_TYPE(KDataTypeAction, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeBool, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeCameraIndex, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeConeAngle, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeEnum, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeFieldOfView, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeFieldOfViewX, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeFieldOfViewY, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeFloat, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeFog, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeIKReachRotation, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeIKReachTranslation, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeInteger, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeIntensity, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeOcclusion, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeOpticalCenterX, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeOpticalCenterY, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeReal, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeRoll, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeShape, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeTimeWarp, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeVisibility, KDataTypeNumber);
ZEMSDK_DATA_TYPE(KDataTypeWeight, KDataTypeNumber);

ZEMSDK_DATA_TYPE_WITH_MEMBERS(KDataTypeColor, KDataTypeVector);
ZEMSDK_DATA_TYPE_WITH_MEMBERS(KDataTypeColorHSB, KDataTypeVector);
ZEMSDK_DATA_TYPE_WITH_MEMBERS(KDataTypeScalingUV, KDataTypeVector);
ZEMSDK_DATA_TYPE_WITH_MEMBERS(KDataTypeTranslationUV, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeLclRotation, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeLclScaling, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeLclTranslation, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeLookAt, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeOrientation, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeRotation, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeScaling, KDataTypeVector);
ZEMSDK_DATA_TYPE(KDataTypeTranslation, KDataTypeVector);

ZEMSDK_DATA_TYPE_WITH_MEMBERS(KDataTypeColorAndAlpha, KDataTypeVector4);
ZEMSDK_DATA_TYPE(KDataTypeLclQuaternion, KDataTypeVector4);
ZEMSDK_DATA_TYPE(KDataTypeQuaternion, KDataTypeVector4);

ZEMSDK_DATA_TYPE(KDataTypeMatrixRotation, KDataTypeMatrix);
ZEMSDK_DATA_TYPE(KDataTypeMatrixScaling, KDataTypeMatrix);
ZEMSDK_DATA_TYPE(KDataTypeMatrixTransformation, KDataTypeMatrix);
ZEMSDK_DATA_TYPE(KDataTypeMatrixTranslation, KDataTypeMatrix);

#undef ZEMSDK_DATA_TYPE
#undef ZEMSDK_DATA_TYPE_WITH_MEMBERS

}  // namespace zemsdk_vq_infra
