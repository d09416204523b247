#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A named kind of value that a curve node animates: how many numbers it has and how it reads as text.
///
/// Values are plain arrays of doubles, a time is one KTime. Curve nodes find types by name in a table that
/// holds the 47 below from before any static initialiser runs, and for good. One thread at a time may add to
/// it.
class ZEMSDK_API KDataType {
public:
    /// The name isn't copied. A type that is added must outlive every look-up.
    constexpr KDataType(const char* name, bool add) : KDataType(name, eKindNone, add) {}
    KDataType(const KDataType&) = default;
    KDataType& operator=(const KDataType&) = default;
    virtual ~KDataType() = default;

    /// Writes the zero of this type. This and the next two answer false for a type that is none of the kinds
    /// below.
    virtual bool Init(void* value) const;
    /// Reads a value from text: a number, or "{1,2,3}" with as many as the type has.
    virtual bool Set(const char* text, void* value) const;
    /// Writes a value as text, cut to `size` bytes with the final zero.
    virtual bool Get(char* text, int size, const void* value) const;
    /// "x", "r" or "U"; "?" for a member that has no name, null for types whose members have none.
    virtual const char* GetMemberName(int index) const;

    const char* GetName() const { return mName; }
    /// The bytes of a value.
    int SizeOf() const;
    /// The doubles of a value; 0 for a time.
    int GetMemberCount() const;
    /// The number, vector, vector of four, matrix or time that this type is a special kind of.
    KDataType* GetBaseDataType() const;
    KDataType* GetMemberDataType() const;
    /// Whether the values are whole things, between which nothing is interpolated.
    bool IsOrdinal() const;
    /// Whether no member differs by more than the tolerance. Times are equal or not.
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

    /// Gives the type that had the name before, or null. A full table takes no more types.
    static KDataType* DataTypesAdd(KDataType* type);

    /// How many decimals a value has as text: 2, unless the user's settings say otherwise.
    static int GetDecimals();

    static KDataType* smDataTypes[];
    static int smDataTypesCount;

    const char* mName;
    EKind mKind;
};

/// The type of that name, null when there is none. "Trigger" is another name of "Action".
ZEMSDK_API KDataType* KDataTypeGet(const char* name);
/// The table is sorted by name. The index must be below the count.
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

// The other kinds differ from these by name alone, or by the names of their members.
#define ZEMSDK_DATA_TYPE(Class, Base)                                                                        \
    class ZEMSDK_API Class : public Base {                                                                   \
    public:                                                                                                  \
        using Base::Base;                                                                                    \
        static KDataType* const DataType;                                                                    \
    }
#define ZEMSDK_DATA_TYPE_WITH_MEMBERS(Class, Base)                                                           \
    class ZEMSDK_API Class : public Base {                                                                   \
    public:                                                                                                  \
        using Base::Base;                                                                                    \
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
