#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/binding/binding_operator.h"

namespace zemsdk_vq_infra {

// Helpers for the functions of binding operators. Hosts can use them in their own functions.

/// Evaluates the input `entryName` of the operator `op`, and converts the value to `type`. Returns false if
/// the input can't be evaluated. If the value can't be converted, returns true and leaves `value` unchanged.
ZEMSDK_API bool EvaluateEntryAs(const KZemBindingOperator* op, const KZemObject* object,
                                const char* entryName, void* value, EZemType type);

template <class T>
bool EvaluateEntryAs(const KZemBindingOperator* op, const KZemObject* object, const char* entryName, T& value)
{
    return EvaluateEntryAs(op, object, entryName, &value, KZemTypeOf<T>::value);
}

/// Converts a number, or a vector with three or four components, to three doubles. A single number is copied
/// to all three. The fourth component of a vector is ignored. Returns false and leaves `result` unchanged if
/// `value` has another type.
ZEMSDK_API bool ConvertToDouble3(EZemType type, const void* value, zemVectorTemplate3<double>& result);

/// Converts a value to a string in the format of `zemCopy`. Unsigned and 64-bit integers are first converted
/// to `int`, which truncates large values. Only the first row of a matrix is converted. Returns false for a
/// reference, or if `value` is null.
ZEMSDK_API bool ConvertToText(EZemType type, const void* value, KString& result);

/// Base class of the built-in functions. `Evaluate` and `ReverseEvaluate` return false if an argument is
/// null. `ReverseEvaluate` also returns false for functions that don't support it.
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

// Built-in functions. Names in double quotes are inputs. Numbers are of type `float`, unless the description
// mentions another type.

/// Returns the input "X" unchanged.
class ZEMSDK_API KZemAssignBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("AssignOp");
};

/// Returns the input "ifTrue" or "ifFalse", depending on the input "predicate".
///
/// `ReverseEvaluate` expects an `int` and returns it. If `setObject` is true, it also stores this value as
/// "predicate".
class ZEMSDK_API KZemConditionalBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("ConditionalOperator");
};

/// Returns the input "color" as four doubles. This input must be a property of the shaded object.
class ZEMSDK_API KZemExplicitColorAccessorBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("ExplicitColorAccessorOperator");
};

/// Returns the input "float" as a `float`. This input must be a property of the shaded object.
class ZEMSDK_API KZemExplicitFloatAccessorBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("ExplicitFloatAccessorOperator");
};

/// Returns the input "case_N" if the input "switch" has the value N, or "default" if there is no such case.
///
/// `ReverseEvaluate` expects a `float` or three doubles, depending on the type of "case_0". It returns the
/// index of the first case after "case_0" that has this value, or 0 if there is none. If `setObject` is true,
/// it also stores this index as "switch".
class ZEMSDK_API KZemSwitchBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("SwitchOperator");
};

/// Returns the matrix with the translation "T", the rotation "R" in degrees and the scaling "S".
class ZEMSDK_API KZemTRSToMatrixBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("TRSToMatrix");
};

/// Returns "X" + "Y".
class ZEMSDK_API KZemAddBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("AddOp");
};

/// Returns "X" - "Y".
class ZEMSDK_API KZemSubstractBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("SubstractOp");
};

/// Returns "X" * "Y".
class ZEMSDK_API KZemMultiplyBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("MultiplyOp");
};

/// Converts the distance "X" to meters, and multiplies it by "Y".
///
/// If `index` is 0, `ReverseEvaluate` expects a distance and returns it. If `index` is 1, it expects a
/// `float` in meters, and converts it to the unit of "X". If `setObject` is true, it also stores this
/// distance as "X", and 1 as "Y".
class ZEMSDK_API KZemMultiplyDistBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("MultiplyDistOp");
};

/// Returns "X", "Y" and "Z" as three doubles.
class ZEMSDK_API KZemFloatToVectorBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("FloatToVector");
};

/// Converts the distance "X" to meters, and adds "Y".
///
/// If `index` is 0, `ReverseEvaluate` expects a distance and returns it. If `index` is 1, it expects a
/// `float` in meters, and converts it to the unit of "X". If `setObject` is true, it also stores this
/// distance as "X", and 0 as "Y".
class ZEMSDK_API KZemAddDistBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("AddDistOp");
};

/// Returns 1 / "X". `ReverseEvaluate` calculates "X" from the result.
class ZEMSDK_API KZemOneOverXBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("OneOverXOp");
};

/// Returns "X" to the power of "Y". Returns NaN if "X" is negative, or if both are 0.
class ZEMSDK_API KZemPowerBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("PowerOp");
};

/// Converts "X" from degrees to radians. `ReverseEvaluate` converts radians to degrees.
class ZEMSDK_API KZemDegreeToRadian : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("DegreeToRadian");
};

/// Converts the three angles of "X" from degrees to radians. `ReverseEvaluate` converts radians to degrees.
class ZEMSDK_API KZemVectorDegreeToVectorRadian : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("VectorDegreeToVectorRadian");
};

/// Returns the point with the spherical coordinates "rho", "theta" and "phi", as three doubles. The angles
/// are in radians. The polar axis is Y if "YUp" is set, and Z otherwise.
///
/// `ReverseEvaluate` expects a point and returns its spherical coordinates. But it measures theta from the Y
/// axis and phi from the XY plane, so it isn't the inverse of `Evaluate`. It ignores `setObject`.
class ZEMSDK_API KZemSphericalToCartesianBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("SphericalToCartesian");
};

/// Returns false if the up axis of the object's scene is Z, and true for X or Y.
class ZEMSDK_API KZemIsYup : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("IsSceneYUp");
};

/// Returns the id of the UV map whose name is the input "StringEntry". The id is an `int`.
///
/// `ReverseEvaluate` expects an `int` N and returns the id of the UV map "UVChannel_N". If `setObject` is
/// true, it also stores a name as "StringEntry": "UVChannel_", followed by the returned id.
class ZEMSDK_API KZemSymbolIDBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_REVERSIBLE_FUNCTION("SymbolIDOp");
};

/// Converts the `int` "X", the distribution type of a spot light. Type 1 becomes type 4, and other types stay
/// the same.
class ZEMSDK_API KZemSpotDistributionChooserBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("SpotDistributionChooser");
};

/// Returns the global position of a node at time 0, as four doubles. The input "NodePosition" must be a
/// property of the shaded object. The node must be connected as a source of this property.
class ZEMSDK_API KZemNodePositionBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("NodePosition");
};

/// Returns the position of a node, although the class is named after its direction. Does the same as
/// `KZemNodePositionBOF`, but with the input "NodeDirection".
class ZEMSDK_API KZemNodeDirectionBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("NodeDirection");
};

/// Returns "round_corners_radius" if "round_corners_on" is set, and otherwise 0.
class ZEMSDK_API KZemRoundCornersRadiusSpiderBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("RoundCornerRadiusSpiderBOF");
};

/// Returns whether a light is linear: its "type" is 5, or "force" is set.
class ZEMSDK_API KZemLinearLightBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("LinearLightBOF");
};

/// Converts the `int` "type" of a light to its area type. Type 5, a linear light, becomes area type 1. Other
/// values stay the same.
class ZEMSDK_API KZemLightAreaTypeBOF : public KZemBuiltInFunction {
    KZEM_DECLARE_FUNCTION("LightAreaTypeBOF");
};

#undef KZEM_DECLARE_REVERSIBLE_FUNCTION
#undef KZEM_DECLARE_FUNCTION

}  // namespace zemsdk_vq_infra
