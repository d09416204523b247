#include "tests/core/registered_object.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

/// Options for a host's format. In the tree of runtime classes, the parent of this class is
/// `KZemStreamOptions`, and not its C++ base class.
class PackOptions : public KZemStreamOptionsZemReader {
    KZEM_DECLARE_OBJECT(PackOptions);

protected:
    bool ConstructProperties(bool forceSet) override
    {
        KZemProperty::Create(this, "Level", DTInteger);
        KZemProperty::Create(this, "Packed", DTBool);
        return KZemStreamOptionsZemReader::ConstructProperties(forceSet);
    }
};

PackOptions::PackOptions(KZemSdkManager& manager, const char* name)
    : KZemStreamOptionsZemReader(manager, name)
{
}
PackOptions::~PackOptions() = default;
KZEM_DEFINE_OBJECT(PackOptions);

namespace {

template <typename T>
KZemProperty Add(const KZemProperty& parent, const char* name, const KZemDataType& type, const T& value)
{
    KZemProperty option = KZemProperty::Create(parent, name, type);
    option.Set(&value, KZemTypeOf<T>::value);
    return option;
}

template <typename T>
T Get(const KZemObject* options, const char* name)
{
    T value{};
    const KZemProperty option = static_cast<const KZemStreamOptions*>(options)->GetOption(name);
    EXPECT_TRUE(option.Get(&value, KZemTypeOf<T>::value)) << name;
    return value;
}

class StreamOptions : public RegisteredObjectFixture {
protected:
    /// Creates options with an integer for each letter in `names`. The values start at `first`.
    KZemStreamOptions* Make(const std::string& names, int first)
    {
        KZemStreamOptions* options = KZemStreamOptions::Create(manager, "");
        for (const char name : names)
            Add(options->GetRootProperty(), std::string(1, name).c_str(), DTInteger, first++);
        return options;
    }
};

}  // namespace

TEST_F(StreamOptions, GetOptionFindsNestedOptionsButSetOptionDoesNot)
{
    // The option "b" is nested in "a", which has the value 1.
    KZemStreamOptions* options = Make("a", 1);
    Add(options->GetOption("a"), "b", DTInteger, 2);
    // `other` contains "a" and "b" next to each other, with the values 7 and 8.
    const KZemStreamOptions* other = Make("ab", 7);
    EXPECT_TRUE(options->SetOption(other->GetOption("a")));
    EXPECT_FALSE(options->SetOption(other->GetOption("b")));
    EXPECT_FALSE(options->SetOption(KZemProperty()));
    EXPECT_EQ(Get<int>(options, "a"), 7);
    EXPECT_EQ(Get<int>(options, "b"), 2);
    // Names are case-sensitive.
    EXPECT_FALSE(options->GetOption("B").IsValid());
    EXPECT_FALSE(options->GetOption(nullptr).IsValid());
}

TEST_F(StreamOptions, CopyFromStopsAtFirstDifferentOption)
{
    // Each case: the names of the options in the source, the result of `CopyFrom`, and the values of the
    // options "a", "b" and "c" in the destination after the call.
    const struct {
        const char* source;
        bool result;
        std::vector<int> values;
    } cases[] = {
        {"abc", true, {7, 8, 9}},
        {"abcd", true, {7, 8, 9}},
        {"acb", false, {7, 2, 3}},
        {"ab", false, {7, 8, 3}},
    };
    for (const auto& c : cases) {
        // The destination has the values 1, 2 and 3. The values of the source start at 7.
        KZemStreamOptions* options = Make("abc", 1);
        EXPECT_EQ(options->CopyFrom(Make(c.source, 7)), c.result) << c.source;
        EXPECT_THAT(c.values, testing::ElementsAre(Get<int>(options, "a"), Get<int>(options, "b"),
                                                   Get<int>(options, "c")));
    }
    // Options of another type are different too. If the destination has no options, there is no difference.
    KZemStreamOptions* otherType = Make("", 0);
    Add(otherType->GetRootProperty(), "a", DTDouble, 1.0);
    EXPECT_FALSE(Make("a", 1)->CopyFrom(otherType));
    EXPECT_TRUE(Make("", 0)->CopyFrom(otherType));
    EXPECT_FALSE(otherType->CopyFrom(nullptr));
}

TEST_F(StreamOptions, ResetClearsValuesButSetsBooleansOfNativeOptionsToTrue)
{
    // Test options of the base class, and those for native files.
    for (const bool isNative : {false, true}) {
        KZemStreamOptions* options = isNative ? KZemStreamOptionsZemWriter::Create(manager, "") : Make("", 0);
        const KZemProperty group = Add(options->GetRootProperty(), "text", DTString, KString("x"));
        Add(group, "bool", DTBool, !isNative);
        Add(group, "int", DTInteger, 1);
        Add(group, "double", DTDouble, 1.0);
        Add(group, "float", DTFloat, 1.0f);
        Add(group, "time", DTTime, KTime(1));
        Add(group, "other", DTIntensity, 5.0);
        options->Reset();
        EXPECT_EQ(Get<bool>(options, "bool"), isNative);
        EXPECT_STREQ(Get<KString>(options, "text"), "");
        for (const char* name : {"int", "double", "float"}) EXPECT_EQ(Get<double>(options, name), 0) << name;
        EXPECT_EQ(Get<KTime>(options, "time"), KTime(0));
        // Options of other types don't change.
        EXPECT_EQ(Get<double>(options, "other"), 5);
    }
}

TEST_F(StreamOptions, ReferenceCloneReadsValuesOfOriginal)
{
    KZemStreamOptions* options = Make("a", 4);
    KZemObject* container = KZemObject::Create(manager, "");
    KZemObject* clone = options->Clone(container, KZemObject::eReferenceClone);
    ASSERT_NE(clone, nullptr);
    EXPECT_EQ(Get<int>(clone, "a"), 4);
    // The clone is connected to the object that was passed to `Clone`.
    EXPECT_TRUE(container->IsConnectedSrcObject(clone));
    EXPECT_EQ(options->Clone(nullptr, KZemObject::eNoClone), nullptr);
}

TEST_F(StreamOptions, DeepCloneOfNativeOptionsOutlivesOriginal)
{
    // `PackOptions` is a class of the host. It derives from the options for reading native files, and adds
    // the options "Level" and "Packed".
    PackOptions::ClassId = manager->Internal_RegisterZemClass(
        "PackOptions", KZemStreamOptions::ClassId, &KZemObjectBinding<PackOptions>::CreateFunction);
    PackOptions* options = PackOptions::Create(manager, "pack");
    // In new options of native formats, all booleans are true.
    EXPECT_TRUE(Get<bool>(options, "Packed"));
    Add(options->GetRootProperty(), "Level", DTInteger, 9);
    for (const char* name : {"walk", "run"}) {
        options->mTakeInfo.Add(new KZemTakeInfo);
        options->mTakeInfo.GetLast()->mName = name;
    }
    options->SetDocumentInfo(KZemDocumentInfo::Create(manager, ""));
    options->GetDocumentInfo()->mTitle = "Title";

    // Options of native formats have no reference clones.
    EXPECT_EQ(options->Clone(nullptr, KZemObject::eReferenceClone), nullptr);
    options->mOpeningTake = std::make_shared<KString>("Walk");
    PackOptions* clone = options->TypedClone(nullptr, KZemObject::eDeepClone);
    ASSERT_NE(clone, nullptr);
    options->Destroy();
    EXPECT_STREQ(*clone->mOpeningTake, "Walk");
    EXPECT_STREQ(clone->GetName(), "pack");
    EXPECT_EQ(Get<int>(clone, "Level"), 9);
    ASSERT_EQ(clone->mTakeInfo.GetCount(), 2);
    EXPECT_STREQ(clone->mTakeInfo[1]->mName, "run");
    ASSERT_NE(clone->GetDocumentInfo(), nullptr);
    EXPECT_STREQ(clone->GetDocumentInfo()->mTitle, "Title");
}

TEST_F(StreamOptions, OptionsDestroyTheirDocumentInfoUnlessTheyWereReset)
{
    // `Reset` removes the document info from the options, but doesn't destroy it.
    // `before` is what happens before the options are destroyed: nothing, the document info is destroyed, or
    // the options are reset.
    for (const std::string before : {"nothing", "destroy", "reset"}) {
        KZemDocumentInfo* info = KZemDocumentInfo::Create(manager, "");
        // As long as `info` exists, it is a source of this object.
        KZemObject* user = KZemObject::Create(manager, "");
        user->ConnectSrcObject(info);
        auto* options = KZemStreamOptionsZemReader::Create(manager, "");
        options->SetDocumentInfo(info);
        if (before == "destroy") info->Destroy();
        if (before == "reset") options->Reset();
        EXPECT_EQ(options->GetDocumentInfo(), before == "nothing" ? info : nullptr);
        options->Destroy();
        EXPECT_EQ(user->GetSrcObjectCount(), before == "reset" ? 1 : 0) << before;
    }
}
