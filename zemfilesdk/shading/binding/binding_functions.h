#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/binding/binding_operator.h"

namespace zemsdk_vq_infra {

// Inputs, for the functions below and for those of a host.

/// Converts the input of that name to the type. False only when the input can't be evaluated: one that
/// doesn't convert leaves `value` as it was.
ZEMSDK_API bool EvaluateEntryAs(const KZemBindingOperator* op, const KZemObject* object,
                                const char* entryName, void* value, EZemType type);

template <class T>
bool EvaluateEntryAs(const KZemBindingOperator* op, const KZemObject* object, const char* entryName, T& value)
{
    return EvaluateEntryAs(op, object, entryName, &value, KZemTypeOf<T>::value);
}

/// A number three times, or the first three of three or four. False, with the result unchanged, for all else.
ZEMSDK_API bool ConvertToDouble3(EZemType type, const void* value, zemVectorTemplate3<double>& result);

/// As `zemCopy` writes it, but whole numbers are cut to a signed 32 bits and a matrix to its first row. False
/// for a reference.
ZEMSDK_API bool ConvertToText(EZemType type, const void* value, KString& result);

/// What the functions of the library share: null arguments fail, and so does the way back unless the class
/// has one.
class ZEMSDK_API KZemBuiltInFunction : public KZemBindingOperator::Function {
public:
    bool Evaluate(const KZemBindingOperator* op, const KZemObject* object, EZemType* resultType,
                  void** result) const override;
    bool ReverseEvaluate(const KZemBindingOperator* op, const KZemObject* object, const void* input,
                         void** output, EZemType* outputType, bool setObject, int index) const override;

protected:
    class KCall;
    class KReverseCall;

private:
    virtual bool Run(const KCall& call) const = 0;
    virtual bool RunBack(const KReverseCall& call) const;
};

#define KZEM_DECLARE_FUNCTION(name)                                                                          \
public:                                                                                                      \
    static constexpr const char* sFunctionName = name;                                                       \
                                                                                                             \
private:                                                                                                     \
    bool Run(const KCall& call) const override

#define KZEM_DECLARE_REVERSIBLE_FUNCTION(name)                                                               \
    KZEM_DECLARE_FUNCTION(name);                                                                             \
    bool RunBack(const KReverseCall& call) const override

// The functions. Texts in quotes are the names of inputs; numbers are floats unless something else is said.

/// "X" as it is.
class ZEMSDK_API KZemAssignBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("AssignOp");
};

/// "ifTrue" or "ifFalse", by "predicate". Back: an int, which becomes the predicate.
class ZEMSDK_API KZemConditionalBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("ConditionalOperator");
};

/// The object's property "color" as four doubles.
class ZEMSDK_API KZemExplicitColorAccessorBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("ExplicitColorAccessorOperator");
};

/// The object's property "float" as a float.
class ZEMSDK_API KZemExplicitFloatAccessorBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("ExplicitFloatAccessorOperator");
};

/// "case_N" for the "switch" N, else "default". Back: from a float or three doubles, whichever the property
/// behind "case_0" holds, to the first case from 1 on that equals it, else 0.
class ZEMSDK_API KZemSwitchBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("SwitchOperator");
};

/// The matrix of "T", "R" in degrees and "S".
class ZEMSDK_API KZemTRSToMatrixBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("TRSToMatrix");
};

/// "X" + "Y".
class ZEMSDK_API KZemAddBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("AddOp");
};

/// "X" - "Y".
class ZEMSDK_API KZemSubstractBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("SubstractOp");
};

/// "X" * "Y".
class ZEMSDK_API KZemMultiplyBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("MultiplyOp");
};

/// The distance "X" in metres * "Y". Back: from a distance (index 0) or a float in metres (index 1); "Y"
/// becomes 1.
class ZEMSDK_API KZemMultiplyDistBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("MultiplyDistOp");
};

/// "X", "Y" and "Z" as three doubles.
class ZEMSDK_API KZemFloatToVectorBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("FloatToVector");
};

/// The distance "X" in metres + "Y". Back: from a distance (index 0) or a float in metres (index 1); "Y"
/// becomes 0.
class ZEMSDK_API KZemAddDistBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("AddDistOp");
};

/// 1 / "X", both ways.
class ZEMSDK_API KZemOneOverXBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("OneOverXOp");
};

/// "X" to the power of "Y"; not a number for a negative "X".
class ZEMSDK_API KZemPowerBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("PowerOp");
};

/// "X" in radians, and back.
class ZEMSDK_API KZemDegreeToRadian : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("DegreeToRadian");
};

/// The three angles "X" in radians, and back.
class ZEMSDK_API KZemVectorDegreeToVectorRadian : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("VectorDegreeToVectorRadian");
};

/// The point at "rho", "theta" and "phi", with the pole on Y or Z by "YUp". The way back is no inverse: it
/// counts theta from Y and phi from the XY plane, and writes nothing.
class ZEMSDK_API KZemSphericalToCartesianBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("SphericalToCartesian");
};

/// True unless the up axis of the object's scene is Z.
class ZEMSDK_API KZemIsYup : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("IsSceneYUp");
};

/// The id of the UV map name "StringEntry". Back: from an int N to the id of "UVChannel_N".
class ZEMSDK_API KZemSymbolIDBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("SymbolIDOp");
};

/// The int "X", with 4 for 1.
class ZEMSDK_API KZemSpotDistributionChooserBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("SpotDistributionChooser");
};

/// Where the node that is connected to the property "NodePosition" stands at time 0, as four doubles.
class ZEMSDK_API KZemNodePositionBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("NodePosition");
};

/// The same for "NodeDirection": a position too.
class ZEMSDK_API KZemNodeDirectionBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("NodeDirection");
};

/// "round_corners_radius" with "round_corners_on", else 0.
class ZEMSDK_API KZemRoundCornersRadiusSpiderBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("RoundCornerRadiusSpiderBOF");
};

/// Whether "type" is 5 or "force" is set.
class ZEMSDK_API KZemLinearLightBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("LinearLightBOF");
};

/// The int "type", with 1 for 5.
class ZEMSDK_API KZemLightAreaTypeBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("LightAreaTypeBOF");
};

#undef KZEM_DECLARE_REVERSIBLE_FUNCTION
#undef KZEM_DECLARE_FUNCTION

}  // namespace zemsdk_vq_infra
