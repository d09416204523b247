#include <cmath>
#include <optional>

#include <Eigen/Geometry>
#include <gtest/gtest.h>

#include "tests/shading/shading_fixture.h"
#include "zemfilesdk/property/string_symbol.h"
#include "zemfilesdk/property/value_copy.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/binding/binding_functions.h"
#include "zemfilesdk/shading/binding/entry_view.h"
#include "zemfilesdk/shading/binding/implementation.h"

using namespace zemsdk_vq_infra;

namespace {

using Quadruple = zemVectorTemplate4<double>;
using Registry = KZemBindingOperator::FunctionRegistry;

struct Value {
    Value() = default;
    Value(EZemType t, void* v) : type(t), data(v, [t](void* p) { zemDestroy(t, p); }) {}
    template <class T, EZemType t = KZemTypeOf<T>::value>
    Value(const T& value) : Value(t, zemCreate(t))
    {
        zemCopy(data.get(), t, &value, t);
    }
    Value(const char* text) : Value(KString(text)) {}

    /// Returns the type and the value as a string, or "failed" if there is no value.
    std::string Describe() const
    {
        KString text;
        return data && zemCopy(&text, eZemString, data.get(), type) ? std::to_string(type) + ":" + Text(text)
                                                                    : "failed";
    }

    EZemType type = eZemNone;
    std::shared_ptr<void> data;
};

struct Input {
    const char* name;
    Value value;
};

class BindingOperator : public ManagerFixture {
protected:
    static void Bind(KZemBindingOperator* op, const char* destination, const char* type, const char* source)
    {
        KZemBindingTableEntry& entry = op->AddNewEntry();
        entry.SetDestination(destination);
        entry.SetEntryType(type, true);
        entry.SetSource(source);
    }

    /// Creates an operator. Its inputs are children of a new compound property of the object.
    KZemBindingOperator* Make(const char* function, const std::vector<Input>& inputs = {})
    {
        const KString name = KString("op") + KString(count++);
        KZemBindingOperator* op = implementation->AddNewBindingOperator(name, function);
        const KZemProperty group = KZemProperty::Create(object, name, DTCompound);
        for (const Input& input : inputs) {
            KZemProperty property = KZemProperty::Create(group, input.name, GetZemDataType(input.value.type));
            property.Set(input.value.data.get(), input.value.type);
            Bind(op, input.name, KZemPropertyEntryView::sEntryType, property.GetHierarchicalName());
        }
        return op;
    }

    static void ConnectInput(KZemBindingOperator* op, const char* input, KZemBindingOperator* source)
    {
        Bind(op, input, KZemOperatorEntryView::sEntryType, source->mTargetName.Get());
    }

    Value Entry(KZemBindingOperator* op, const char* name)
    {
        EZemType type = eZemNone;
        void* value = nullptr;
        const bool isDone = op->EvaluateEntry(object, name, &type, &value);
        EXPECT_EQ(isDone, value != nullptr);
        return {type, value};
    }

    Value Result(KZemBindingOperator* op)
    {
        KZemBindingOperator* reader = Make("");
        ConnectInput(reader, "result", op);
        return Entry(reader, "result");
    }

    Value Reverse(KZemBindingOperator* op, const Value& input, bool setObject, int index)
    {
        const std::unique_ptr<KZemBindingOperator::Function> function(
            Registry::FindCreator(op->mFunctionName.Get())->CreateFunction());
        EZemType type = eZemNone;
        void* value = nullptr;
        const bool isDone =
            function->ReverseEvaluate(op, object, input.data.get(), &value, &type, setObject, index);
        EXPECT_EQ(isDone, value != nullptr);
        return {type, value};
    }

    KZemImplementation* implementation = KZemImplementation::Create(manager, "");
    KZemObject* object = KZemObject::Create(manager, "");
    int count = 0;
};

int UVMapId(const char* name)
{
    return int(KZemSymbol(name, "UVMapName").GetID());
}

TEST_F(BindingOperator, BuiltInFunctionsReturnResultAndFailIfInputIsMissing)
{
    const zemDistance length(250, KZemSystemUnit::cm);
    const float quarter = float(M_PI / 2);
    // The name of each function, its inputs, and the expected result.
    const struct {
        const char* function;
        std::vector<Input> inputs;
        Value result;
    } cases[] = {
        {"AssignOp", {{"X", "text"}}, "text"},
        {"ConditionalOperator", {{"predicate", "true"}, {"ifTrue", 3}}, 3},
        {"ConditionalOperator", {{"predicate", 0.0}, {"ifFalse", "no"}}, "no"},
        {"ExplicitColorAccessorOperator", {{"color", Triple(2, 0.5, 0)}}, Quadruple(2, 0.5, 0, 1)},
        {"ExplicitFloatAccessorOperator", {{"float", 1.5}}, 1.5f},
        {"SwitchOperator", {{"switch", "-1"}, {"case_-1", 8.0}}, 8.0},
        {"SwitchOperator", {{"switch", 3}, {"default", 9}}, 9},
        {"AddOp", {{"X", 2.5f}, {"Y", 4}}, 6.5f},
        // 0 + 12: strings aren't converted to `float`, and a foot is converted to inches.
        {"AddOp", {{"X", "7"}, {"Y", zemDistance(1, KZemSystemUnit::Foot)}}, 12.0f},
        {"SubstractOp", {{"X", 2.5}, {"Y", true}}, 1.5f},
        {"MultiplyOp", {{"X", 2.5}, {"Y", 4}}, 10.0f},
        // Distances are converted to meters: 2.5 * 2 = 5, and 2.5 + 2 = 4.5.
        {"MultiplyDistOp", {{"X", length}, {"Y", 2}}, 5.0f},
        {"AddDistOp", {{"X", length}, {"Y", 2}}, 4.5f},
        // 0 + 2: "X" isn't a distance.
        {"AddDistOp", {{"X", 3.0f}, {"Y", 2}}, 2.0f},
        {"FloatToVector", {{"X", 1}, {"Y", 2}, {"Z", 3}}, Triple(1, 2, 3)},
        {"OneOverXOp", {{"X", 4}}, 0.25f},
        {"OneOverXOp", {{"X", 0}}, INFINITY},
        {"PowerOp", {{"X", 0.25}, {"Y", 1.5}}, 0.125f},
        {"DegreeToRadian", {{"X", 90}}, quarter},
        {"VectorDegreeToVectorRadian", {{"X", Quadruple(90, 180, 0, 1)}}, Triple(M_PI / 2, M_PI, 0)},
        // "theta" is the angle around the up axis, and "phi" the angle between this axis and the vector.
        {"SphericalToCartesian",
         {{"rho", 2}, {"theta", M_PI / 3}, {"phi", M_PI / 6}, {"YUp", true}},
         Triple(0.5, std::sqrt(3), -std::sqrt(0.75))},
        {"SphericalToCartesian",
         {{"rho", 2}, {"theta", M_PI / 3}, {"phi", M_PI / 6}, {"YUp", false}},
         Triple(0.5, std::sqrt(0.75), std::sqrt(3))},
        {"SymbolIDOp", {{"StringEntry", "map"}}, UVMapId("map")},
        // Unsigned numbers are converted to `int` first.
        {"SymbolIDOp", {{"StringEntry", 0xFFFFFFFFu}}, UVMapId("-1")},
        // 1 becomes 4. Other numbers are only truncated.
        {"SpotDistributionChooser", {{"X", 1}}, 4},
        {"SpotDistributionChooser", {{"X", 2.9}}, 2},
        {"RoundCornerRadiusSpiderBOF", {{"round_corners_on", true}, {"round_corners_radius", 3}}, 3.0f},
        {"RoundCornerRadiusSpiderBOF", {{"round_corners_on", false}, {"round_corners_radius", 3}}, 0.0f},
        // 5 is the type of linear lights.
        {"LinearLightBOF", {{"type", 5}, {"force", false}}, true},
        {"LinearLightBOF", {{"type", 4}, {"force", true}}, true},
        {"LinearLightBOF", {{"type", 4}, {"force", false}}, false},
        {"LightAreaTypeBOF", {{"type", 5}}, 1},
        {"LightAreaTypeBOF", {{"type", 3}}, 3},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Result(Make(c.function, c.inputs)).Describe(), c.result.Describe()) << c.function;
        // If any of its inputs is missing, the function fails.
        for (size_t i = 0; i < c.inputs.size(); ++i) {
            std::vector<Input> fewer = c.inputs;
            fewer.erase(fewer.begin() + ptrdiff_t(i));
            EXPECT_EQ(Result(Make(c.function, fewer)).Describe(), "failed")
                << c.function << ' ' << c.inputs[i].name;
        }
    }
}

TEST_F(BindingOperator, TRSToMatrixCombinesTranslationRotationAndScaling)
{
    // A single number is used for all three components, so "T" is the translation (5, 5, 5).
    const Value result =
        Result(Make("TRSToMatrix", {{"T", 5.0}, {"R", Triple(10, 20, 30)}, {"S", Triple(2, 3, 4)}}));
    ASSERT_EQ(result.type, eZemMatrix);
    const auto turn = [](double degrees, int axis) {
        return Eigen::AngleAxisd(degrees * M_PI / 180, Eigen::Vector3d::Unit(axis));
    };
    const Eigen::Affine3d expected = Eigen::Translation3d(5, 5, 5) * turn(30, 2) * turn(20, 1) * turn(10, 0) *
                                     Eigen::Scaling(2.0, 3.0, 4.0);
    EXPECT_TRUE(
        Eigen::Map<Eigen::Matrix4d>(static_cast<double*>(result.data.get())).isApprox(expected.matrix()));
    // The function fails because the input "S" is missing.
    EXPECT_EQ(Result(Make("TRSToMatrix", {{"T", 5.0}, {"R", "text"}})).Describe(), "failed");
}

TEST_F(BindingOperator, FunctionsReadUpAxisOfSceneAndPositionOfNode)
{
    KZemBindingOperator* isYUp = Make("IsSceneYUp");
    // The object isn't in a scene yet.
    EXPECT_EQ(Result(isYUp).Describe(), "failed");
    KZemScene* scene = KZemScene::Create(manager, "");
    scene->ConnectSrcObject(object);
    // The up axes X, Y, Z and -Z. The function returns false only for Z and -Z.
    for (const int up : {1, 2, 3, -3}) {
        scene->GetGlobalSettings().SetAxisSystem(
            {KZemAxisSystem::eUpVector(up), KZemAxisSystem::eFrontSecond, KZemAxisSystem::eRightHanded});
        EXPECT_EQ(Result(isYUp).Describe(), Value(std::abs(up) != 3).Describe());
    }

    KZemNode* nodes[] = {KZemNode::Create(scene, ""), KZemNode::Create(scene, "")};
    scene->GetRootNode()->AddChild(nodes[0]);
    nodes[0]->AddChild(nodes[1]);
    for (KZemNode* node : nodes)
        KZemTypedProperty<Triple>(node->FindProperty("Lcl Translation")).Set({1, 2, 3});
    // In spite of its name, "NodeDirection" returns the global position too. This is the sum of the
    // translations of both nodes.
    for (const char* function : {"NodePosition", "NodeDirection"}) {
        KZemBindingOperator* op = Make(function, {{function, 0}});
        // No node is connected to the input yet.
        EXPECT_EQ(Result(op).Describe(), "failed");
        KZemProperty property;
        ASSERT_TRUE(op->GetEntryProperty(object, function, property));
        property.ConnectSrcObject(nodes[1]);
        EXPECT_EQ(Result(op).Describe(), Value(Quadruple(2, 4, 6, 0)).Describe());
    }
}

TEST_F(BindingOperator, ReverseEvaluateCalculatesInputFromResult)
{
    const zemDistance feet(2, KZemSystemUnit::Foot);
    const zemDistance cm(1, KZemSystemUnit::cm);
    const int id = UVMapId("UVChannel_3");
    const std::vector<Input> floats = {
        {"switch", 9}, {"case_0", 1.0f}, {"case_1", 2.0f}, {"case_2", 3.0f}, {"case_3", 3.0f}};
    // `ReverseEvaluate` calculates an input of the function from a result. If its argument `setObject` is
    // true, most functions also store this input.
    //
    // `before` contains the inputs before the call, and `after` those after a call with `setObject`. `input`
    // is the result that is passed to `ReverseEvaluate`, and `output` the value that it returns. An empty
    // `output` means that the call fails. If a function has several reverse calculations, `index` selects
    // one.
    const struct {
        const char* function;
        std::vector<Input> before;
        Value input;
        int index;
        Value output;
        std::vector<Input> after;
    } cases[] = {
        // The input is a Boolean property, which stores 2 as true.
        {"ConditionalOperator", {{"predicate", false}}, 2, 0, 2, {{"predicate", true}}},
        // There is no input in which the value could be stored.
        {"ConditionalOperator", {}, 2, 0, 2, {}},
        {"DegreeToRadian", {{"X", 0.0}}, 3.1415927f, 0, 180.0f, {{"X", 180.0}}},
        {"VectorDegreeToVectorRadian",
         {{"X", Triple(0, 0, 0)}},
         Triple(M_PI, 0, -M_PI),
         0,
         Triple(180, 0, -180),
         {{"X", Triple(180, 0, -180)}}},
        {"OneOverXOp", {{"X", 0.0f}}, 4.0f, 0, 0.25f, {{"X", 0.25f}}},
        // This function never stores its inputs.
        {"SphericalToCartesian",
         {{"rho", 1}},
         Triple(3, 4, 12),
         0,
         Triple(13, std::atan2(3, 4), std::atan2(12, 5)),
         {{"rho", 1}}},
        {"SymbolIDOp",
         {{"StringEntry", ""}},
         3,
         0,
         id,
         {{"StringEntry", KString("UVChannel_") + KString(id)}}},
        // The functions for distances store "X", and set "Y" to a value that has no effect.
        {"MultiplyDistOp", {{"X", cm}, {"Y", 5}}, feet, 0, feet, {{"X", feet}, {"Y", 1}}},
        // With the index 1, the result is a number of meters: 2 m are 200 cm.
        {"AddDistOp",
         {{"X", cm}, {"Y", 5}},
         2.0f,
         1,
         200.0f,
         {{"X", zemDistance(200, KZemSystemUnit::cm)}, {"Y", 0}}},
        // There is no reverse calculation with the index 2.
        {"AddDistOp", {{"X", cm}, {"Y", 5}}, 2.0f, 2, {}, {{"X", cm}}},
        // "case_2" is the first input with this value.
        {"SwitchOperator", floats, 3.0f, 0, 2, {{"switch", 2}}},
        // No input has this value, so the result is 0.
        {"SwitchOperator", floats, 7.0f, 0, 0, {{"switch", 0}}},
        {"SwitchOperator",
         {{"switch", 0}, {"case_0", Triple(1, 2, 3)}, {"case_1", Triple(1, 2, 4)}},
         Triple(1, 2, 4),
         0,
         1,
         {{"switch", 1}}},
        // Without "case_0", the type of the value is unknown.
        {"SwitchOperator", {{"switch", 0}, {"case_1", 1.0f}}, 1.0f, 0, {}, {}},
        // This function can't be reversed.
        {"AddOp", {{"X", 1}, {"Y", 1}}, 1.0f, 0, {}, {}},
    };
    for (const auto& c : cases) {
        KZemBindingOperator* op = Make(c.function, c.before);
        for (const bool setObject : {false, true}) {
            EXPECT_EQ(Reverse(op, c.input, setObject, c.index).Describe(), c.output.Describe()) << c.function;
            for (const Input& input : setObject ? c.after : c.before) {
                EXPECT_EQ(Entry(op, input.name).Describe(), input.value.Describe()) << c.function;
            }
        }
    }
    // This function has to store "X" and "Y". Without "Y", the call fails and doesn't change "X".
    KZemBindingOperator* withoutY = Make("MultiplyDistOp", {{"X", cm}});
    EXPECT_EQ(Reverse(withoutY, feet, true, 0).Describe(), "failed");
    EXPECT_EQ(Entry(withoutY, "X").Describe(), Value(cm).Describe());
}

TEST_F(BindingOperator, EvaluateEntryReadsConstantAndFailsForInvalidSources)
{
    KZemTypedProperty<int>(KZemProperty::Create(implementation->GetConstants(), "n", DTInteger)).Set(7);
    KZemProperty::Create(object, "link", DTReference);
    KZemProperty::Create(object, "group", DTCompound);
    // `EvaluateEntry` returns the value of an input. Here, "float" is the constant "n", and "computed" is the
    // result of another operator. The other inputs are invalid: a binding table, a reference, a compound
    // property, and a property that doesn't exist.
    KZemBindingOperator* op = Make("ExplicitFloatAccessorOperator");
    Bind(op, "float", KZemConstantEntryView::sEntryType, "n");
    Bind(op, "table", KZemBindingsEntryView::sEntryType, "n");
    for (const char* name : {"link", "group", "n"}) Bind(op, name, KZemPropertyEntryView::sEntryType, name);
    ConnectInput(op, "computed", Make("AssignOp", {{"X", 1}}));

    EXPECT_EQ(Entry(op, "float").Describe(), Value(7).Describe());
    // The function accepts only properties of the object, but "float" is a constant.
    EXPECT_EQ(Result(op).Describe(), "failed");
    for (const char* name : {"table", "link", "group", "n", "unbound"})
        EXPECT_EQ(Entry(op, name).Describe(), "failed") << name;
    // `GetEntryProperty` fails for references and for the results of other operators.
    KZemProperty property;
    for (const char* name : {"link", "computed"}) EXPECT_FALSE(op->GetEntryProperty(object, name, property));
    // Constants and other operators belong to the implementation, so an operator outside of it doesn't find
    // them.
    implementation->DisconnectSrcObject(op);
    for (const char* name : {"float", "computed"}) EXPECT_EQ(Entry(op, name).Describe(), "failed") << name;
}

TEST_F(BindingOperator, ChangingFunctionNameHasNoEffectAfterSuccessfulEvaluation)
{
    // Names of functions are case-sensitive.
    KZemBindingOperator* op = Make("addop", {{"X", 2}, {"Y", 3}});
    EXPECT_EQ(Result(op).Describe(), "failed");
    // The first successful evaluation adds 2 and 3. The operator keeps this function when its name changes.
    for (const char* function : {"AddOp", "MultiplyOp"}) {
        op->mFunctionName.Set(function);
        EXPECT_EQ(Result(op).Describe(), Value(5.0f).Describe());
    }
    // The clone hasn't been evaluated yet, so it uses the new name.
    KZemBindingOperator* clone = op->TypedClone(implementation, KZemObject::eDeepClone);
    op->Destroy();
    EXPECT_EQ(Result(clone).Describe(), Value(6.0f).Describe());
}

TEST_F(BindingOperator, FunctionCreatorsAreRegisteredByNameWhileManagerExists)
{
    // A second creator for functions with the name "AddOp". Only one creator per name can be registered.
    const KZemBindingOperator::FunctionCreator<KZemAddBOF> mine;
    const auto* first = Registry::FindCreator("AddOp");
    // This doesn't replace the first creator.
    Registry::RegisterFunctionCreator(mine);
    EXPECT_EQ(Registry::FindCreator("AddOp"), first);
    // This removes the first creator, because it has the same name as `mine`.
    Registry::UnregisterFunctionCreator(mine);
    EXPECT_EQ(Registry::FindCreator("AddOp"), nullptr);

    // The built-in functions are registered as long as there is an SDK manager.
    manager->Destroy();
    EXPECT_EQ(Registry::FindCreator("PowerOp"), nullptr);
    manager = KZemSdkManager::Create();
    EXPECT_EQ(Registry::FindCreator("AddOp"), first);
}

TEST_F(BindingOperator, EvaluationFailsForCyclicOrTooManyOperators)
{
    // The operator returns its input "case_1", which is its own result.
    KZemBindingOperator* cyclic = Make("SwitchOperator", {{"switch", 1}, {"default", 2}});
    ConnectInput(cyclic, "case_1", cyclic);
    EXPECT_EQ(Result(cyclic).Describe(), "failed");
    // Rename the input to "case_2", which the operator doesn't use. So there is no longer a cycle.
    cyclic->GetEntryForDestination("case_1")->SetDestination("case_2");
    EXPECT_EQ(Result(cyclic).Describe(), Value(2).Describe());

    // Returns the result of nested operators. Both inputs of an operator are the result of the previous one,
    // and the first operator returns 1.
    const auto stack = [&](const char* function, int height) {
        KZemBindingOperator* top = Make("AssignOp", {{"X", 1.0f}});
        while (--height > 0) {
            KZemBindingOperator* next = Make(function);
            ConnectInput(next, "X", top);
            ConnectInput(next, "Y", top);
            top = next;
        }
        return Result(top).Describe();
    };
    // "AddOp" evaluates both of its inputs, so each operator doubles the number of evaluations. This would
    // take too long for 60 nested operators.
    EXPECT_EQ(stack("AddOp", 60), "failed");
    EXPECT_EQ(stack("AddOp", 11), Value(1024.0f).Describe());
    // Up to 200 operators can be nested.
    EXPECT_EQ(stack("AssignOp", 201), "failed");
    EXPECT_EQ(stack("AssignOp", 200), Value(1.0f).Describe());
}

}  // namespace
