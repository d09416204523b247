#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The parameters of a solver, which calculates the poses of characters: their names, limits and default
/// values. The library only provides this table for hosts. It has no solver itself.
class ZEMSDK_API KFilterSetInfo {
public:
    static constexpr int kParamCount = 177;
    static constexpr uint32_t kNoParent = 0xFFFFFFFF;

    /// What `KFilterSetBase::Param::mState` means for a parameter. An automatic value is calculated from the
    /// parent parameter. Without a parent, it is the default value.
    enum EMode : uint32_t {
        ePlain,
        eSwitch,      ///< 0 switches the parameter off.
        eAutoWhenOn,  ///< 0 switches the parameter off, and 1 makes its value automatic.
        eAutoWhenOff  ///< 0 makes the value automatic.
    };

    /// The type of a value. Percentages and numbers are factors in hundredths: 50 means 0.5.
    enum EType : uint32_t { eNoValue, ePercentage, eDuration, eDistance, eAngle, eChoice, eNumber };

    /// The parent, type, limits and default of a parameter.
    struct Param {
        uint32_t mParent;
        EMode mMode;
        EType mType;
        uint32_t mReserved;
        float mMinimum;
        float mMaximum;
        bool mInvert;  ///< Whether an automatic value uses 1 minus the factor of the parent.
        bool mFlag;    ///< Only for hosts. The library doesn't use it.
        int32_t mInitialState;
        float mDefault;
        const char* mName;
    };

    /// Returns the index of the parameter with this name, or -1 if there is none. Names are case-sensitive.
    int ParamIndexByName(const char* name) const;

    const Param& operator[](int index) const { return mParams[index]; }

    Param mParams[kParamCount];
};

/// Returns the table of parameters, which the whole process shares.
ZEMSDK_API KFilterSetInfo& GetFilterSetInfo();

/// The states and values of all parameters in `KFilterSetInfo`, at the same indexes. A new set has the
/// default values.
///
/// `IsParamAuto`, `IsParamActive` and `GetParamFact` also accept -1, which `ParamIndexByName` returns for
/// unknown names. They treat it as an active parameter without an automatic value or a factor.
class ZEMSDK_API KFilterSetBase {
public:
    /// The state and the value of a parameter.
    struct Param {
        int32_t mState;
        double mValue;
    };

    KFilterSetBase();

    void Copy(const KFilterSetBase* from) { *this = *from; }

    bool IsParamAuto(int index) const;
    bool IsParamActive(int index) const;
    /// Returns the value of a parameter as a factor. For percentages and numbers, this is the value divided
    /// by 100. An automatic value has the factor of the parent parameter, or 1 minus this factor if
    /// `KFilterSetInfo::Param::mInvert` is true. Returns -1 if the parameter has no factor: its value has
    /// another type, or is automatic without a parent.
    double GetParamFact(int index) const;

    /// Calculates all automatic values. The factor from `GetParamFact` selects a value between the limits: 0
    /// means the minimum, and 1 the maximum. If there is no factor, the value becomes the default.
    void AutomaticParamSetup();

    Param& operator[](int index) { return mParams[index]; }
    const Param& operator[](int index) const { return mParams[index]; }

    Param mParams[KFilterSetInfo::kParamCount];
};

}  // namespace zemsdk_vq_infra
