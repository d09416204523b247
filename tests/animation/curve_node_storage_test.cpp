#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"
#include "tests/animation/stored_records.h"
#include "zemfilesdk/base/set.h"

using namespace zemsdk_vq_infra;

namespace {

NodePtr ReadNode(const std::string& bytes)
{
    NodePtr node;
    ReadRecords(bytes, [&](KZem& file) { node.reset(KFCurveNodeCreate(&file)); });
    return node;
}

/// Reads the curve node "Root" from a "Channel" record with this block.
NodePtr ReadText(const std::string& block)
{
    return ReadNode(MakeAsciiFile("Channel: \"Root\" {\n" + block + "\n}\n"));
}

void AddKeys(KFCurveNode& node, CurveMaker& maker)
{
    if (node.FCurveGet()) {
        for (int i = 0; i < 4; ++i) maker.AddAnyKey(*node.FCurveGet());
    }
    for (int i = 0; i < node.GetCount(); ++i) AddKeys(*node.Get(i), maker);
}

/// Creates the animation of an object: its local transform, a matrix and a number, all with random keys. The
/// transform also has the layers 1 and 3.
NodePtr MakeObject(CurveMaker& maker)
{
    NodePtr root(KFCurveNodeCreate("Object", static_cast<KDataType*>(nullptr)));
    for (KDataType* type :
         {KDataTypeLclTranslation::DataType, KDataTypeLclRotation::DataType, KDataTypeLclScaling::DataType,
          KDataTypeMatrix::DataType, KDataTypeNumber::DataType}) {
        root->Add(MakeNode(type).release());
    }
    for (int i = 0; i < 3; ++i) {
        for (const int id : {3, 1}) {
            root->Get(i)->CreateLayerAt(id);
            AddKeys(*root->Get(i)->LayerGet(id), maker);
        }
    }
    AddKeys(*root, maker);
    return root;
}

std::vector<int> GetLayerIDs(KFCurveNode& node)
{
    std::vector<int> ids;
    for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) ids.push_back(layer->GetLayerID());
    return ids;
}

class CurveNodeStorage : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Form, CurveNodeStorage, testing::Bool(),
                         [](const auto& info) { return info.param ? "Binary" : "Ascii"; });

}  // namespace

TEST(CurveNodeSiblings, ReadingFindsChannelByNameAfterChannelsHaveChanged)
{
    // A node with many channels stores an index of their names. Each change of the channels must update it.
    std::string records;
    for (int i = 0; i < 40; ++i) records += "Channel: \"c" + std::to_string(i) + "\" {\n}\n";
    const NodePtr root = ReadText(records);
    // Reads a record with this name, and returns the index of the channel that the record belongs to.
    const auto find = [&](const std::string& name) {
        KFCurveNode* channel = nullptr;
        ReadRecords(MakeAsciiFile("Channel: \"" + name + "\" {\n}\n"),
                    [&](KZem& file) { channel = KFCurveNodeCreate(&file, root.get(), false, false, false); });
        return root->Find(channel);
    };
    // The search ignores case. Deleting an earlier channel decreases the result by 1.
    EXPECT_EQ(find("C30"), 30);
    root->Delete(0);
    EXPECT_EQ(find("c30"), 29);
    root->Get(0)->Destroy();
    EXPECT_EQ(find("c30"), 28);
    // Rename the channel: it now shares the name of `model`, "Lcl Scaling". Files can contain "S" instead.
    const NodePtr model = MakeNode(KDataTypeLclScaling::DataType);
    root->Get(28)->TemplateSet(model.get());
    EXPECT_EQ(find("c30"), -1);
    EXPECT_EQ(find("S"), 28);
    root->Add(KFCurveNodeCreate("c30", KDataTypeNumber::DataType));
    EXPECT_EQ(find("c30"), 38);
}

TEST_P(CurveNodeStorage, AnimationHasSameValuesAfterStoringAndReading)
{
    CurveMaker maker(3);
    for (int i = 0; i < 20; ++i) {
        const NodePtr object = MakeObject(maker);
        const bool shortNames = i % 2 == 0, legacy = i % 3 == 0;
        // `GetParam` selects a binary or an ASCII file. With `shortNames`, the file contains names such as
        // "R" instead of "Lcl Rotation". With `legacy`, the keys are written in an older form.
        const std::string bytes = StoreRecords(GetParam(), [&](KZem& file) {
            object->ZemStore(&file, false, shortNames, true, "Channel", true, legacy);
        });

        // Read the file into new curve nodes, and into the existing curve nodes of another object.
        const NodePtr made = ReadNode(bytes), existing = MakeObject(maker);
        ReadRecords(bytes, [&](KZem& file) { EXPECT_TRUE(existing->ZemRetrieve(&file)); });
        for (KFCurveNode* again : {made.get(), existing.get()}) {
            ASSERT_NE(again, nullptr);
            ASSERT_EQ(again->GetCount(), object->GetCount());
            for (double seconds = -0.5; seconds < 8; seconds += 0.25) {
                for (int k = 0; k < object->GetCount(); ++k)
                    EXPECT_EQ(Evaluate(*again->Get(k), seconds), Evaluate(*object->Get(k), seconds))
                        << i << ' ' << k;
            }
            KFCurveNode& rotation = *again->Get(1);
            EXPECT_THAT(GetLayerIDs(rotation), testing::ElementsAre(0, 1, 3));
            for (const int id : {1, 3}) {
                EXPECT_EQ(rotation.LayerGet(id)->ObjectLayerGet(), &rotation);
                EXPECT_EQ(rotation.LayerGet(id)->Get(2)->ObjectLayerGet(), rotation.Get(2));
                EXPECT_EQ(rotation.LayerGet(id)->Get(2)->GetLayerID(), id);
            }
        }
        EXPECT_STREQ(made->Get(1)->GetName(), shortNames ? "R" : "Lcl Rotation");
        EXPECT_STREQ(existing->Get(1)->GetName(), "Lcl Rotation");
    }
}

TEST_P(CurveNodeStorage, ReadingQuaternionIntoRotationAddsFourthChannel)
{
    // A quaternion has four channels. The existing rotation has only three, one for each angle.
    CurveMaker maker(6);
    const NodePtr node = MakeQuaternionNode(), existing = MakeNode(KDataTypeLclRotation::DataType);
    AddKeys(*node, maker);
    const std::string bytes = StoreRecords(GetParam(), [&](KZem& file) { node->ZemStore(&file); });
    const NodePtr made = ReadNode(bytes);
    ReadRecords(bytes, [&](KZem& file) { existing->ZemRetrieve(&file); });
    for (KFCurveNode* again : {made.get(), existing.get()}) {
        EXPECT_EQ(again->GetCount(), 4);
        EXPECT_EQ(Evaluate(*again, 1.5), Evaluate(*node, 1.5));
    }
}

TEST_P(CurveNodeStorage, StoringOnlyConstantValuesOmitsKeysAndLayers)
{
    // With `true`, `ZemStore` writes only the values that the curves have without keys.
    CurveMaker maker(4);
    const NodePtr object = MakeObject(maker);
    object->Get(0)->Get(1)->FCurveGet()->SetValue(2.5f);
    const NodePtr again =
        ReadNode(StoreRecords(GetParam(), [&](KZem& file) { object->ZemStore(&file, true); }));
    EXPECT_EQ(again->KeyGetCount(true), 0);
    EXPECT_EQ(again->Get(0)->LayerGet(), nullptr);
    EXPECT_EQ(Evaluate(*again->Get(0), 1)[1], 2.5);
}

TEST_P(CurveNodeStorage, TimeWarpIsStoredAsNumberAndFoundInTableWhenReading)
{
    // Files contain only the number of a time warp. A table maps the numbers to the time warps.
    KSet warps;
    const NodePtr warp = MakeNode(KDataTypeTimeWarp::DataType, {2.0});
    warp->IncReferenceCount();
    warps.Add(17, size_t(warp.get()));

    CurveMaker maker(5);
    const NodePtr node = MakeNode(KDataTypeLclTranslation::DataType);
    AddKeys(*node, maker);
    const auto store = [&] { return StoreRecords(GetParam(), [&](KZem& file) { node->ZemStore(&file); }); };
    // If only Y has a time warp, the file is read as if the whole node had this time warp.
    node->Get(1)->TimeWarpSet(warp.get());
    KFCurve_SetTWSet(&warps);
    const std::string onChannel = store();
    NodePtr again = ReadNode(onChannel);
    EXPECT_EQ(again->TimeWarpGet(), warp.get()) << "the time warp of Y must apply to the whole node";
    EXPECT_EQ(again->Get(1)->TimeWarpGet(), nullptr);

    node->Get(1)->TimeWarpSet(nullptr);
    node->TimeWarpSet(warp.get());
    again = ReadNode(store());
    EXPECT_EQ(Evaluate(*again, 7), Evaluate(*node, 7));
    // The time warp has the constant value 2, so the node is always evaluated at 2 s.
    EXPECT_EQ(Evaluate(*again, 7), Collect([&](double* out) { return node->Evaluate(out, Seconds(2)); }));

    // Without the table, the number of the time warp is unknown.
    KFCurve_SetTWSet(nullptr);
    EXPECT_EQ(ReadNode(onChannel)->TimeWarpGet(), nullptr);
    again.reset();
    node->TimeWarpSet(nullptr);
    EXPECT_EQ(warp->GetReferenceCount(), 1);
}

TEST_P(CurveNodeStorage, TimeWarpNameIsStoredUnlessSkipped)
{
    // The node is called "Name", and its time warp name is "People's name". If a file contains no time warp
    // name, the name of the node is used.
    const NodePtr node(KFCurveNodeCreate("Name", "People's name", "", 0, 0));
    for (const bool skipped : {false, true}) {
        const std::string bytes =
            StoreRecords(GetParam(), [&](KZem& file) { node->ZemStore(&file, false, false, skipped); });
        const NodePtr again = ReadNode(bytes);
        EXPECT_STREQ(again->GetName(), "Name");
        EXPECT_STREQ(again->GetTimeWarpName(), skipped ? "Name" : "People's name");
    }
}

TEST(CurveNodeRecords, RecordIsReadIntoChannelWithMatchingName)
{
    // The channels are "Lcl Translation", "Lcl Rotation" and "Number". If none of them matches, the record is
    // skipped, or read into a new channel if `createMissing` is true.
    // Case is ignored, except in "R", the short name of "Lcl Rotation". Suffixes such as " (2)" are ignored
    // too, unless they start with more than two spaces.
    const struct {
        const char* record;
        bool createMissing;
        int index;  // -1 if the record is skipped.
    } cases[] = {
        {"Lcl Rotation", false, 1}, {"lcl rotation", false, 1},    {"R", false, 1},
        {"Number (2)", false, 2},   {"Number  (a) (b)", false, 2}, {"Number   (2)", false, -1},
        {"r", false, -1},           {"Other", false, -1},          {"Other", true, 3},
    };
    for (const auto& c : cases) {
        const NodePtr parent(KFCurveNodeCreate("Object", static_cast<KDataType*>(nullptr)));
        for (KDataType* type :
             {KDataTypeLclTranslation::DataType, KDataTypeLclRotation::DataType, KDataTypeNumber::DataType})
            parent->Add(FCurveNodeCreateFromDataType(type, type->GetName()));
        ReadRecords(
            MakeAsciiFile("Channel: \"" + std::string(c.record) + "\" {\n Default: 4\n}\n"), [&](KZem& file) {
                KFCurveNode* channel = KFCurveNodeCreate(&file, parent.get(), false, c.createMissing, false);
                EXPECT_EQ(parent->Find(channel), c.index) << c.record;
                EXPECT_EQ(channel != nullptr, c.index >= 0);
            });
    }
}

TEST(CurveNodeRecords, RepeatedNameIsReadIntoSameChannelOnlyIfCaseMatches)
{
    // The file contains four records with the values 1 to 4. The third record replaces the value of the
    // first, "X", if it has exactly the same name.
    // The second and the fourth record are both called " ". This name is an exception: each record gets its
    // own channel, because a matrix has several channels called " ".
    const struct {
        const char* second;
        std::vector<double> values;
    } cases[] = {{"X", {3, 2, 4}}, {"x", {1, 2, 3, 4}}};
    for (const auto& c : cases) {
        const NodePtr node =
            ReadText("Channel: \"X\" { Default: 1 }\nChannel: \" \" { Default: 2 }\nChannel: \"" +
                     std::string(c.second) + "\" { Default: 3 }\nChannel: \" \" { Default: 4 }");
        EXPECT_THAT(Evaluate(*node, 0), testing::ElementsAreArray(c.values)) << c.second;
    }
}

TEST(CurveNodeRecords, ReadingDerivesLayerTypeFromNameAndDataType)
{
    // The layer type defines how layers are combined. It is 3 if the name or the data type is that of a
    // scaling. Otherwise it is 1 if one of them is that of a translation. The "LayerType" in the file has no
    // effect here. In files of version 4.0.0, translations with a long name have the layer type 0.
    const struct {
        const char* name;
        KDataType* dataType;
        const char* version;
        int type;
    } cases[] = {
        {"Translation", KDataTypeLclRotation::DataType, "6.1.0", 1},
        {"R", KDataTypeLclTranslation::DataType, "6.1.0", 1},
        {"Translation Scaling", KDataTypeLclTranslation::DataType, "6.1.0", 3},
        {"Translation Scaling", KDataTypeLclTranslation::DataType, "4.0.0", 0},
    };
    for (const auto& c : cases) {
        std::string bytes = MakeAsciiFile("Channel: \"" + std::string(c.name) + "\" {\nLayerType: 2\n}\n");
        bytes.replace(bytes.find("6.1.0"), 5, c.version);
        const NodePtr node = MakeNode(c.dataType);
        ReadRecords(bytes, [&](KZem& file) { node->ZemRetrieve(&file); });
        EXPECT_EQ(node->GetLayerType(), c.type) << c.name << " " << c.version;
    }
}

TEST(CurveNodeRecords, RootChannelWithEmptyNameIsReadButReportedAsError)
{
    const std::string error = ReadRecords(MakeAsciiFile("Channel: \"\" {\n Default: 4\n}\n"), [](KZem& file) {
        const NodePtr node(KFCurveNodeCreate(&file));
        EXPECT_EQ(node->FCurveGet()->GetValue(), 4.0f);
        // There is no other record.
        EXPECT_EQ(KFCurveNodeCreate(&file), nullptr);
    });
    EXPECT_EQ(error, "Incomplete Animation data.");
}

TEST(CurveNodeRecords, NestedChannelWithEmptyNameIsSkippedAndReportedAsError)
{
    const std::string error = ReadRecords(
        MakeAsciiFile("Channel: \"T\" {\n Channel: \"\" {\n Default: 4\n}\n Channel: \"X\" {\n}\n}\n"),
        [](KZem& file) {
            const NodePtr node(KFCurveNodeCreate(&file));
            ASSERT_EQ(node->GetCount(), 1);
            EXPECT_STREQ(node->Get(0)->GetName(), "X");
        });
    EXPECT_EQ(error, "Incomplete Animation data.");
}

TEST(CurveNodeRecords, LayersGetAscendingIdsEvenIfFileContainsInvalidOnes)
{
    // Each layer must have a greater id than the previous layer. If its id in the file is too small, it gets
    // the next greater one. A channel gets the id of its layer, so the id 4 is ignored.
    const std::string channel =
        " Channel: \"X\" { Default: 1\n LayerID: 4 }\n Channel: \"New\" { Default: 1 }\n";
    const struct {
        const char *first, *second;  // The layer ids in the file.
        std::vector<int> ids;        // The ids of the base layer and the layers that were read.
    } cases[] = {
        {"3", "5", {0, 3, 5}},
        {"3", "3", {0, 3, 4}},
        {"0", "1", {0, 1, 2}},
        {"-7", "-8", {0, 1, 2}},
        {"2147483647", "2", {0, 2147483647}},  // No greater id is left for the second layer.
    };
    for (const auto& c : cases) {
        const NodePtr node = ReadText("Channel: \"X\" { Default: 1 }\nLayerChannel: \"Root\" {\n" + channel +
                                      "LayerID: " + c.first + "\nLayerChannel: \"Root\" {\n" + channel +
                                      "LayerID: " + c.second + "\n}\n}");
        ASSERT_EQ(GetLayerIDs(*node), c.ids);
        for (KFCurveNode* layer = node->LayerGet(); layer; layer = layer->LayerGet()) {
            EXPECT_EQ(layer->Get(0)->GetLayerID(), layer->GetLayerID());
            EXPECT_EQ(layer->Get(0)->ObjectLayerGet(), node->Get(0));
            // The base layer has no channel "New".
            EXPECT_EQ(layer->Get(1)->ObjectLayerGet(), layer->Get(1));
            EXPECT_STREQ(layer->Get(1)->GetName(), "New");
        }
        EXPECT_EQ(Evaluate(*node, 0)[0], double(c.ids.size()));  // Each layer adds 1.
    }
    // A base layer with a negative id gets the id 0.
    EXPECT_EQ(GetLayerIDs(*ReadText("Default: 1\nLayerID: -1")), std::vector<int>{0});
}

TEST(CurveNodeRecords, DamagedRecordsAreReadWithoutCrashing)
{
    CurveMaker maker(7);
    const NodePtr object = MakeObject(maker);
    const std::string text = StoreRecords(false, [&](KZem& file) { object->ZemStore(&file); });
    // Replace up to 29 random characters, but none before the first "Channel" record.
    const size_t start = text.find("Channel");
    const std::string pieces = "0123456789-:{}\"CXYZ\n";
    for (int i = 0; i < 500; ++i) {
        std::string damaged = text;
        for (int changes = int(maker.Get(1, 30)); changes > 0; --changes) {
            damaged[size_t(maker.Get(double(start), double(text.size())))] =
                pieces[size_t(maker.Get(0, double(pieces.size())))];
        }
        const NodePtr node = ReadNode(damaged), existing = MakeNode(KDataTypeLclTranslation::DataType);
        ReadRecords(damaged, [&](KZem& file) { existing->ZemRetrieve(&file, false, i % 2 == 0); });
        for (KFCurveNode* again : {node.get(), existing.get()}) {
            if (!again) continue;
            std::vector<double> values(size_t(again->GetValueCount()) + 4);
            for (double seconds = 0; seconds < 4; ++seconds)
                again->GeneralEvaluate(values.data(), Seconds(seconds), nullptr, false);
            StoreRecords(true, [&](KZem& file) { again->ZemStore(&file); });
        }
    }
}

TEST(CurveNodeRecords, ReadingCorrectsLayerTypeOfTranslationsRotationsAndScalings)
{
    const std::string axes =
        "Channel: \"X\" { Default: 1 }\nChannel: \"Y\" { Default: 1 }\nChannel: \"Z\" { Default: 1 }\n";
    // The layer types 0 and 1 add values, 2 multiplies rotations, and 3 multiplies scalings.
    // `stored` is the layer type in the file. `type` and `typeInVersion4000` are the expected types after
    // reading, for current files and for files of version 4.0.0. In that version, the layers of "Lcl
    // Translation", "Lcl Rotation" and "Lcl Scaling" were simply added.
    const struct {
        const char* name;
        bool hasAxes;
        int stored, type, typeInVersion4000;
    } cases[] = {
        {"T", true, 0, 1, 1},
        {"R", true, 0, 2, 2},
        {"R", false, 2, 0, 0},  // Rotations need three channels.
        {"S", true, 0, 3, 3},
        {"Lcl Translation", true, 0, 1, 0},
        {"Lcl Rotation", true, 2, 2, 0},
        {"Lcl Scaling", true, 3, 3, 0},
        {"Geometric Scaling", true, 0, 3, 3},
        {"Color", true, 1, 1, 1},
    };
    for (const auto& c : cases) {
        for (const bool isVersion4000 : {false, true}) {
            std::string bytes =
                MakeAsciiFile("Channel: \"" + std::string(c.name) + "\" {\n" + (c.hasAxes ? axes : "") +
                              "LayerType: " + std::to_string(c.stored) + "\n}\n");
            if (isVersion4000) bytes.replace(bytes.find("6.1.0"), 5, "4.0.0");
            NodePtr parent(KFCurveNodeCreate("Object", static_cast<KDataType*>(nullptr)));
            for (KDataType* type : {KDataTypeLclTranslation::DataType, KDataTypeLclRotation::DataType,
                                    KDataTypeLclScaling::DataType}) {
                if (std::string(c.name) == type->GetName()) parent->Add(KFCurveNodeCreate(c.name, type));
            }
            ReadRecords(bytes, [&](KZem& file) {
                KFCurveNode* node = KFCurveNodeCreate(&file, parent.get(), false, true, false);
                ASSERT_NE(node, nullptr);
                EXPECT_EQ(node->GetLayerType(), isVersion4000 ? c.typeInVersion4000 : c.type) << c.name;
            });
        }
    }
}
