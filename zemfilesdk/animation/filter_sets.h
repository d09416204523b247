#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// What is known of the parameters that solve a character: their names, limits and defaults, and how one
/// follows another.
class ZEMSDK_API KFilterSetInfo {
public:
    static constexpr int kParamCount = 177;
    static constexpr uint32_t kNoParent = 0xFFFFFFFF;

    /// What the state of a parameter means.
    enum EMode : uint32_t {
        ePlain,
        eSwitch,      ///< The parameter is active unless its state is 0.
        eAutoWhenOn,  ///< The same, and its value follows its parent while its state is 1.
        eAutoWhenOff  ///< Its value follows its parent while its state is 0.
    };

    /// What the value is. Percentages and numbers serve as factors, in hundredths.
    enum EType : uint32_t { eNoValue, ePercentage, eDuration, eDistance, eAngle, eChoice, eNumber };

    /// The parent, type, limits and default of a parameter.
    struct Param {
        uint32_t mParent;
        EMode mMode;
        EType mType;
        uint32_t mReserved;
        float mMinimum;
        float mMaximum;
        bool mInvert;  ///< Follows one less the factor of the parent.
        bool mFlag;    ///< For the host; the library doesn't read it.
        int32_t mInitialState;
        float mDefault;
        const char* mName;
    };

    /// Case counts. -1 when there is none.
    int ParamIndexByName(const char* name) const;

    const Param& operator[](int index) const { return mParams[index]; }

    Param mParams[kParamCount];
};

/// The one table of the process.
ZEMSDK_API KFilterSetInfo& GetFilterSetInfo();

/// A state and a value for each parameter of `KFilterSetInfo`, at the same index. It starts with the
/// defaults.
///
/// The index -1, which an unknown name gives, stands for a parameter that is active, not automatic and no
/// factor.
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
    /// The value in hundredths, or what an automatic parameter takes from its parent; -1 without either.
    double GetParamFact(int index) const;

    /// Sets every automatic value: between its limits by its factor, or to its default when it has none.
    void AutomaticParamSetup();

    Param& operator[](int index) { return mParams[index]; }
    const Param& operator[](int index) const { return mParams[index]; }

    Param mParams[KFilterSetInfo::kParamCount];
};

}  // namespace zemsdk_vq_infra
