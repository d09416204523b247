#include "zemfilesdk/shading/binding/binding_functions.h"

#include <cmath>
#include <cstring>
#include <initializer_list>

#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/math/color.h"
#include "zemfilesdk/property/string_symbol.h"
#include "zemfilesdk/property/value_copy.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/binding/entry_view.h"

namespace zemsdk_vq_infra {

namespace {

using KTriple = zemVectorTemplate3<double>;
using KQuadruple = zemVectorTemplate4<double>;

constexpr double kRadiansPerDegree = 0.017453292519943295;
constexpr double kDegreesPerRadian = 57.29577951308232;
constexpr int kLinearLightType = 5;

template <class T>
using KCreator = KZemBindingOperator::FunctionCreator<T>;

// clang-format off
const KZemBindingOperator::FunctionCreatorBase* const kCreators[] = {
    new KCreator<KZemAssignBOF>,
    new KCreator<KZemConditionalBOF>,
    new KCreator<KZemExplicitColorAccessorBOF>,
    new KCreator<KZemExplicitFloatAccessorBOF>,
    new KCreator<KZemSwitchBOF>,
    new KCreator<KZemTRSToMatrixBOF>,
    new KCreator<KZemAddBOF>,
    new KCreator<KZemSubstractBOF>,
    new KCreator<KZemMultiplyBOF>,
    new KCreator<KZemMultiplyDistBOF>,
    new KCreator<KZemFloatToVectorBOF>,
    new KCreator<KZemAddDistBOF>,
    new KCreator<KZemOneOverXBOF>,
    new KCreator<KZemPowerBOF>,
    new KCreator<KZemDegreeToRadian>,
    new KCreator<KZemVectorDegreeToVectorRadian>,
    new KCreator<KZemSphericalToCartesianBOF>,
    new KCreator<KZemIsYup>,
    new KCreator<KZemSymbolIDBOF>,
    new KCreator<KZemSpotDistributionChooserBOF>,
    new KCreator<KZemNodePositionBOF>,
    new KCreator<KZemNodeDirectionBOF>,
    new KCreator<KZemRoundCornersRadiusSpiderBOF>,
    new KCreator<KZemLinearLightBOF>,
    new KCreator<KZemLightAreaTypeBOF>,
};
// clang-format on

/// Owns the value of an input.
struct KInput {
    KInput() = default;
    ~KInput() { zemDestroy(mType, mValue); }
    KInput(const KInput&) = delete;
    KInput& operator=(const KInput&) = delete;

    EZemType mType = eZemNone;
    void* mValue = nullptr;
};

/// A new value for the property or constant to which an input refers. `value` must exist as long as this
/// object.
struct KAssignment {
    template <class T>
    KAssignment(const char* entryName, const T& value)
        : mEntryName(entryName), mValue(&value), mType(KZemTypeOf<T>::value)
    {
    }

    const char* mEntryName;
    const void* mValue;
    EZemType mType;
};

KTriple Scale(const KTriple& v, double factor)
{
    return {v[0] * factor, v[1] * factor, v[2] * factor};
}

double ToMeters(const zemDistance& distance)
{
    return distance.value() * distance.unit().GetConversionFactorTo(KZemSystemUnit::m);
}

KString GetCaseName(int number)
{
    return KString("case_") + KString(number);
}

KString GetChannelName(int number)
{
    return KString("UVChannel_") + KString(number);
}

int GetUVMapId(const KString& name)
{
    return int(KZemSymbol(name, "UVMapName").GetID());
}

}  // namespace

void KZemBindingOperator::RegisterFunctions()
{
    for (const FunctionCreatorBase* creator : kCreators) FunctionRegistry::RegisterFunctionCreator(*creator);
}

void KZemBindingOperator::UnregisterFunctions()
{
    for (const FunctionCreatorBase* creator : kCreators)
        FunctionRegistry::UnregisterFunctionCreator(*creator);
}

// Inputs and results.

bool EvaluateEntryAs(const KZemBindingOperator* op, const KZemObject* object, const char* entryName,
                     void* value, EZemType type)
{
    KInput input;
    if (!op || !op->EvaluateEntry(object, entryName, &input.mType, &input.mValue)) return false;
    if (input.mValue) zemCopy(value, type, input.mValue, input.mType);
    return true;
}

bool ConvertToDouble3(EZemType type, const void* value, zemVectorTemplate3<double>& result)
{
    return value && zemCopy(&result, eZemVector3, value, type);
}

bool ConvertToText(EZemType type, const void* value, KString& result)
{
    if (!value) return false;
    int cut = 0;
    if (type == eZemUInteger || type == eZemLongLong || type == eZemULongLong) {
        zemCopy(&cut, eZemInteger, value, type);
        value = &cut;
        type = eZemInteger;
    }
    KString text;
    if (!zemCopy(&text, eZemString, value, type == eZemMatrix ? eZemVector4 : type)) return false;
    result = text;
    return true;
}

/// Reads the inputs of a function. The `Give...` functions pass the function's result to the caller. Call
/// them last: if the function failed afterwards, the memory of the result would leak.
class KZemBuiltInFunction::KCall {
public:
    KCall(const KZemBindingOperator& op, const KZemObject& object, EZemType* resultType, void** result)
        : mOperator(op), mObject(object), mResultType(resultType), mResult(result)
    {
    }

    template <class T>
    bool Read(const char* entryName, T& value) const
    {
        return EvaluateEntryAs(&mOperator, &mObject, entryName, value);
    }

    bool Read(const char* entryName, KInput& input) const
    {
        return mOperator.EvaluateEntry(&mObject, entryName, &input.mType, &input.mValue);
    }

    /// Returns the property or constant to which an input refers, or an invalid property if there is none.
    KZemProperty Find(const char* entryName) const
    {
        KZemProperty property;
        mOperator.GetEntryProperty(&mObject, entryName, property);
        return property;
    }

    /// Returns the property of the shaded object to which an input refers. Returns an invalid property if the
    /// input refers to something else, such as a constant. Unlike `Find`, also returns properties of the type
    /// `DTReference`.
    KZemProperty FindOnObject(const char* entryName) const
    {
        const KZemBindingTableEntry* entry = mOperator.GetEntryForDestination(entryName);
        if (!entry || std::strcmp(entry->GetEntryType(true), KZemPropertyEntryView::sEntryType) != 0)
            return {};
        return mObject.FindPropertyHierarchical(entry->GetSource());
    }

    bool Give(const void* value, EZemType type) const
    {
        void* result = zemCreate(type);
        if (!result) return false;
        zemCopy(result, type, value, type);
        *mResultType = type;
        *mResult = result;
        return true;
    }

    template <class T>
    bool Give(const T& value) const
    {
        return Give(&value, KZemTypeOf<T>::value);
    }

    bool GiveInput(const char* entryName) const
    {
        return mOperator.EvaluateEntry(&mObject, entryName, mResultType, mResult);
    }

    /// Uses `formula` to compute the function's result from the inputs "X" and "Y". The template parameter
    /// `X` is the type of the input "X".
    template <class X = float, class Formula>
    bool GiveOfXAndY(Formula formula) const
    {
        X x{};
        float y = 0;
        return Read("X", x) && Read("Y", y) && Give(float(formula(x, y)));
    }

    bool GiveNodePosition(const char* entryName) const
    {
        const KZemProperty property = FindOnObject(entryName);
        if (!property.IsValid() || property.GetPropertyDataType() == DTReference) return false;
        KZemNode* node = KZemCheckedCast<KZemNode>(property.GetSrcObject(KZemNode::ClassId));
        if (!node) return false;
        const KZemVector4 t = node->GetGlobalFromCurrentTake(KTime(0), KZemNode::eSourceSet, true).GetT();
        return Give(KQuadruple(t[0], t[1], t[2], t[3]));
    }

    const KZemBindingOperator& mOperator;
    const KZemObject& mObject;

private:
    EZemType* mResultType;
    void** mResult;
};

class KZemBuiltInFunction::KReverseCall : public KCall {
public:
    KReverseCall(const KCall& call, const void* input, bool setObject, int index)
        : KCall(call), mInput(input), mSetObject(setObject), mIndex(index)
    {
    }

    template <class T>
    const T& GetInput() const
    {
        return *static_cast<const T*>(mInput);
    }

    /// Stores new values in the properties from which the function reads its inputs. If one of these
    /// properties doesn't exist, returns false and changes none of them. If `ReverseEvaluate` was called with
    /// `setObject` = false, returns true and changes nothing.
    bool Write(std::initializer_list<KAssignment> assignments) const
    {
        if (!mSetObject) return true;
        for (const KAssignment& assignment : assignments) {
            if (!Find(assignment.mEntryName).IsValid()) return false;
        }
        for (const KAssignment& assignment : assignments) {
            if (!Find(assignment.mEntryName).Set(assignment.mValue, assignment.mType, true)) return false;
        }
        return true;
    }

    template <class T>
    bool GiveAsX(const T& x) const
    {
        return Write({{"X", x}}) && Give(x);
    }

    /// Returns the distance that `ReverseEvaluate` has received, and stores it as the input "X". Also stores
    /// `neutral` as the input "Y", so that "Y" has no effect on the result of `Evaluate`.
    bool GiveDistance(float neutral) const
    {
        enum { eFromDistance = 0, eFromMeters = 1 };
        if (mIndex == eFromDistance) {
            const zemDistance& distance = GetInput<zemDistance>();
            return Write({{"X", distance}, {"Y", neutral}}) && Give(distance);
        }
        zemDistance x;
        if (mIndex != eFromMeters || !Read("X", x)) return false;
        const float value = float(GetInput<float>() * KZemSystemUnit::m.GetConversionFactorTo(x.unit()));
        return Write({{"X", zemDistance(value, x.unit())}, {"Y", neutral}}) && Give(value);
    }

    /// Returns the index of the first case after "case_0" whose value is the one that `ReverseEvaluate` has
    /// received. Returns 0 if there is no such case.
    template <class T>
    int FindCase() const
    {
        for (int number = 1; size_t(number) < mOperator.GetEntryCount(); ++number) {
            KInput input;
            T value{};
            if (Read(GetCaseName(number), input) &&
                zemCopy(&value, KZemTypeOf<T>::value, input.mValue, input.mType) && value == GetInput<T>()) {
                return number;
            }
        }
        return 0;
    }

private:
    const void* mInput;
    bool mSetObject;
    int mIndex;
};

bool KZemBuiltInFunction::Evaluate(const KZemBindingOperator* op, const KZemObject* object,
                                   EZemType* resultType, void** result) const
{
    return op && object && resultType && result && Run(KCall(*op, *object, resultType, result));
}

bool KZemBuiltInFunction::ReverseEvaluate(const KZemBindingOperator* op, const KZemObject* object,
                                          const void* input, void** output, EZemType* outputType,
                                          bool setObject, int index) const
{
    return op && object && input && output && outputType &&
           RunBack(KReverseCall(KCall(*op, *object, outputType, output), input, setObject, index));
}

bool KZemBuiltInFunction::RunBack(const KReverseCall&) const
{
    return false;
}

// Functions that return one of their inputs.

bool KZemAssignBOF::Run(const KCall& call) const
{
    return call.GiveInput("X");
}

bool KZemConditionalBOF::Run(const KCall& call) const
{
    bool predicate = false;
    return call.Read("predicate", predicate) && call.GiveInput(predicate ? "ifTrue" : "ifFalse");
}

bool KZemConditionalBOF::RunBack(const KReverseCall& call) const
{
    const int predicate = call.GetInput<int>();
    // Ignore the result of `Write`: if another operator computes the predicate, there is no property to
    // change.
    call.Write({{"predicate", predicate}});
    return call.Give(predicate);
}

bool KZemSwitchBOF::Run(const KCall& call) const
{
    int number = 0;
    return call.Read("switch", number) && (call.GiveInput(GetCaseName(number)) || call.GiveInput("default"));
}

bool KZemSwitchBOF::RunBack(const KReverseCall& call) const
{
    const KZemProperty first = call.Find(GetCaseName(0));
    const EZemType type = first.IsValid() ? first.GetPropertyDataType().GetType() : eZemNone;
    if (type != eZemVector3 && type != eZemFloat) return false;
    const int number = type == eZemVector3 ? call.FindCase<KTriple>() : call.FindCase<float>();
    return call.Write({{"switch", number}}) && call.Give(number);
}

bool KZemExplicitColorAccessorBOF::Run(const KCall& call) const
{
    const KZemProperty property = call.FindOnObject("color");
    if (!property.IsValid()) return false;
    KZemColor color;
    property.Get(&color, eZemVector4);
    return call.Give(&color, eZemVector4);
}

bool KZemExplicitFloatAccessorBOF::Run(const KCall& call) const
{
    const KZemProperty property = call.FindOnObject("float");
    return property.IsValid() && call.Give(KZemGet<float>(property));
}

// Arithmetic.

bool KZemAddBOF::Run(const KCall& call) const
{
    return call.GiveOfXAndY([](float x, float y) { return x + y; });
}

bool KZemSubstractBOF::Run(const KCall& call) const
{
    return call.GiveOfXAndY([](float x, float y) { return x - y; });
}

bool KZemMultiplyBOF::Run(const KCall& call) const
{
    return call.GiveOfXAndY([](float x, float y) { return x * y; });
}

bool KZemPowerBOF::Run(const KCall& call) const
{
    return call.GiveOfXAndY([](float x, float y) { return std::exp(std::log(x) * y); });
}

bool KZemMultiplyDistBOF::Run(const KCall& call) const
{
    return call.GiveOfXAndY<zemDistance>([](const zemDistance& x, float y) { return y * ToMeters(x); });
}

bool KZemMultiplyDistBOF::RunBack(const KReverseCall& call) const
{
    return call.GiveDistance(1);
}

bool KZemAddDistBOF::Run(const KCall& call) const
{
    return call.GiveOfXAndY<zemDistance>([](const zemDistance& x, float y) { return y + ToMeters(x); });
}

bool KZemAddDistBOF::RunBack(const KReverseCall& call) const
{
    return call.GiveDistance(0);
}

bool KZemOneOverXBOF::Run(const KCall& call) const
{
    float x = 0;
    return call.Read("X", x) && call.Give(float(1.0 / x));
}

bool KZemOneOverXBOF::RunBack(const KReverseCall& call) const
{
    return call.GiveAsX(1.0f / call.GetInput<float>());
}

// Angles, vectors and matrices.

bool KZemDegreeToRadian::Run(const KCall& call) const
{
    float x = 0;
    return call.Read("X", x) && call.Give(float(x * kRadiansPerDegree));
}

bool KZemDegreeToRadian::RunBack(const KReverseCall& call) const
{
    return call.GiveAsX(float(call.GetInput<float>() * kDegreesPerRadian));
}

bool KZemVectorDegreeToVectorRadian::Run(const KCall& call) const
{
    KTriple x(0, 0, 0);
    return call.Read("X", x) && call.Give(Scale(x, kRadiansPerDegree));
}

bool KZemVectorDegreeToVectorRadian::RunBack(const KReverseCall& call) const
{
    return call.GiveAsX(Scale(call.GetInput<KTriple>(), kDegreesPerRadian));
}

bool KZemFloatToVectorBOF::Run(const KCall& call) const
{
    float x = 0, y = 0, z = 0;
    return call.Read("X", x) && call.Read("Y", y) && call.Read("Z", z) && call.Give(KTriple(x, y, z));
}

bool KZemTRSToMatrixBOF::Run(const KCall& call) const
{
    KTriple t(0, 0, 0), r(0, 0, 0), s(0, 0, 0);
    if (!call.Read("T", t) || !call.Read("R", r) || !call.Read("S", s)) return false;
    const KZemXMatrix matrix{KZemVector4(t), KZemVector4(r), KZemVector4(s)};
    return call.Give(&matrix, eZemMatrix);
}

bool KZemSphericalToCartesianBOF::Run(const KCall& call) const
{
    float rho = 0, theta = 0, phi = 0;
    bool isYUp = false;
    if (!call.Read("rho", rho) || !call.Read("theta", theta) || !call.Read("phi", phi) ||
        !call.Read("YUp", isYUp)) {
        return false;
    }
    const float radius = std::sin(phi) * rho;
    const float x = std::cos(theta) * radius;
    const float depth = std::sin(theta) * radius;
    const float height = std::cos(phi) * rho;
    return call.Give(isYUp ? KTriple(x, height, -depth) : KTriple(x, depth, height));
}

bool KZemSphericalToCartesianBOF::RunBack(const KReverseCall& call) const
{
    const KTriple& point = call.GetInput<KTriple>();
    const float x = float(point[0]), y = float(point[1]), z = float(point[2]);
    const float inPlane = x * x + y * y;
    return call.Give(KTriple(std::sqrt(z * z + inPlane), std::atan2(point[0], point[1]),
                             std::atan2(point[2], double(std::sqrt(inPlane)))));
}

// Functions for scenes, nodes, UV maps and lights.

bool KZemIsYup::Run(const KCall& call) const
{
    const KZemScene* scene = KZemCheckedCast<KZemScene>(call.mObject.GetDstObject(KZemScene::ClassId));
    int sign = 0;
    return scene &&
           call.Give(scene->GetGlobalSettings().GetAxisSystem().GetUpVector(sign) != KZemAxisSystem::eUpZ);
}

bool KZemNodePositionBOF::Run(const KCall& call) const
{
    return call.GiveNodePosition(sFunctionName);
}

bool KZemNodeDirectionBOF::Run(const KCall& call) const
{
    return call.GiveNodePosition(sFunctionName);
}

bool KZemSymbolIDBOF::Run(const KCall& call) const
{
    KInput input;
    if (!call.Read("StringEntry", input)) return false;
    KString name;
    ConvertToText(input.mType, input.mValue, name);
    return call.Give(GetUVMapId(name));
}

bool KZemSymbolIDBOF::RunBack(const KReverseCall& call) const
{
    const int id = GetUVMapId(GetChannelName(call.GetInput<int>()));
    return call.Write({{"StringEntry", GetChannelName(id)}}) && call.Give(id);
}

bool KZemSpotDistributionChooserBOF::Run(const KCall& call) const
{
    int x = 0;
    return call.Read("X", x) && call.Give(x == 1 ? 4 : x);
}

bool KZemRoundCornersRadiusSpiderBOF::Run(const KCall& call) const
{
    bool isOn = false;
    float radius = 0;
    return call.Read("round_corners_on", isOn) && call.Read("round_corners_radius", radius) &&
           call.Give(isOn ? radius : 0.0f);
}

bool KZemLinearLightBOF::Run(const KCall& call) const
{
    const KZemProperty type = call.Find("type");
    const KZemProperty force = call.Find("force");
    return type.IsValid() && force.IsValid() &&
           call.Give(KZemGet<int>(type) == kLinearLightType || KZemGet<bool>(force));
}

bool KZemLightAreaTypeBOF::Run(const KCall& call) const
{
    const KZemProperty property = call.Find("type");
    const int type = KZemGet<int>(property);
    return property.IsValid() && call.Give(type == kLinearLightType ? 1 : type);
}

}  // namespace zemsdk_vq_infra
