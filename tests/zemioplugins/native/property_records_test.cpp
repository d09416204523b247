#include <random>

#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

using namespace zemsdk_vq_infra;
using Flags = ZemPropertyFlags;
using testing::ElementsAre;

namespace {

constexpr Flags::eZemPropertyFlags kAnimatableByUser = Flags::eFlagAnimatable | Flags::eFlagUserDefined;

template <class T>
void Set(KZemProperty property, EZemType type, const T& value)
{
    EXPECT_TRUE(property.Set(&value, type)) << property.GetName().Buffer();
}

template <class T>
T Get(const KZemProperty& property, EZemType type)
{
    T value{};
    EXPECT_TRUE(property.Get(&value, type)) << property.GetName().Buffer();
    return value;
}

/// Tests properties of animation layers, as an example of a class with its own default values.
class PropertyRecords : public RecordFixture {
protected:
    PropertyRecords() { writer.mDefinitions.AddType("AnimationLayer", KZemAnimLayer::ClassId); }

    KZemObject* New() { return KZemAnimLayer::Create(manager, ""); }

    KZemObject* CloneOf(KZemObject* original, bool listed = true)
    {
        if (listed) writer.mReferences[original] = "Reference_1";
        return KZemAnimLayer::CreateForClone(manager, "", KZemCheckedCast<KZemAnimLayer>(original));
    }

    KZemObject* WriteAndRead(KZemObject* from, KZemObject* to, bool binary = true)
    {
        const std::string bytes = Store(binary, [&](KZem&) { writer.WriteProperties(*from); });
        EXPECT_EQ(Load(bytes, [&](KZem&) { reader.ReadProperties(*to); }), KZem::eNoError);
        return to;
    }

    /// Writes the properties of an object and returns their records, each as a string with "," between the
    /// values.
    std::vector<std::string> Records(KZemObject* object)
    {
        std::vector<std::string> records;
        Load(Store(false, [&](KZem&) { writer.WriteProperties(*object); }), [&](KZem& file) {
            const native::KReadBlock block(file, "Properties70");
            while (const native::KReadRecord record{file, "P"}) {
                records.emplace_back(file.FieldReadS());
                while (file.FieldReadGetRemain() > 0) records.back() += std::string(",") + file.FieldReadS();
            }
            EXPECT_EQ(bool(block), !records.empty());
        });
        return records;
    }

    KZemObject* Read(const std::string& records)
    {
        KZemObject* object = New();
        LoadText("Properties70: {\n" + records + "\n}", [&](KZem&) { reader.ReadProperties(*object); });
        return object;
    }
};

TEST_F(PropertyRecords, WritePropertiesStoresNameTypeFlagsValueAndLimits)
{
    KZemObject* object = New();
    // `Records` writes the properties of an object and returns their records. Properties with default values
    // have none.
    EXPECT_THAT(Records(object), ElementsAre());

    const auto add = [&](const char* name, const KZemDataType& type, Flags::eZemPropertyFlags flags) {
        KZemProperty property = KZemProperty::Create(object, name, type);
        property.ModifyFlag(flags, true);
        return property;
    };
    Set(add("number", DTDouble, Flags::eFlagAnimated | Flags::eFlagL), eZemDouble, 0.5);
    add("moved", DTLocalTranslation, Flags::eFlagAnimatable | Flags::eFlagAnimated | Flags::eFlagP);
    Set(add("free", DTInteger, kAnimatableByUser), eZemInteger, 7);
    add("above", DTInteger, kAnimatableByUser).SetMinLimit(-3);
    add("below", DTULongLong, kAnimatableByUser).SetMaxLimit(9);
    KZemProperty choice = add("choice", DTEnum, Flags::eFlagUserDefined);
    for (const char* text : {"a", "b"}) choice.AddEnumValue(text);
    Set(add("files", DTBaseURI, Flags::eFlagNone), eZemURI, zemURI("a.png|b.png"));
    Set(add("far", DTDistance, Flags::eFlagNone), eZemDistance, zemDistance(2, KZemSystemUnit(7)));
    add("secret", DTInteger, Flags::eFlagNotSaved);

    // Each record: name, type, data type, flags and value. The flags are A (animatable), + (animated, only
    // together with A), U (user-defined), L and P.
    //
    // Animatable user properties (AU) also have a minimum and a maximum, and user-defined enumerations their
    // texts. The distance of 2 units of 7 cm is written as 14 cm. "secret" has no record.
    const std::string integer = DTInteger.GetName();
    EXPECT_THAT(Records(object),
                ElementsAre("number,double,Number,L,0.5", "moved,Lcl Translation,,A+P,0,0,0",
                            "free," + integer + ",,AU,7,7,7", "above," + integer + ",,AU,0,-3,2147483647",
                            "below,ULongLong,,AU,0,0,9", testing::EndsWith(",U,0,a~b"),
                            "files,BaseURI,,,2,a.png,b.png", "far,Distance,,,14,cm"));
    // Without limits, the value is written as both limits, and the property gets them too.
    EXPECT_EQ(object->FindProperty("free").GetMaxLimit(), 7);
}

TEST_F(PropertyRecords, EnumValuesWithTildeAreKeptAfterWriteAndRead)
{
    KZemObject* object = New();
    KZemProperty width = KZemProperty::Create(object, "width", DTEnum);
    width.ModifyFlag(Flags::eFlagUserDefined, true);
    // In files, "~" separates the texts of an enumeration. So writers replace each "~" in a text, and readers
    // restore it.
    const char* const texts[] = {"0~10 cm", "~", "20~30 cm"};
    for (const char* text : texts) width.AddEnumValue(text);
    const KZemProperty read = WriteAndRead(object, New())->FindProperty("width");
    ASSERT_EQ(read.GetEnumCount(), 3);
    for (int i = 0; i < 3; ++i) EXPECT_STREQ(read.GetEnumValue(i), texts[i]);

    // The replacement starts with the similar character U+FF5E. Alone, this character is read unchanged.
    const KZemProperty stored =
        Read("P: \"span\", \"enum\", \"\", \"U\", 0, \"1\uFF5E2~3\"")->FindProperty("span");
    ASSERT_EQ(stored.GetEnumCount(), 2);
    EXPECT_STREQ(stored.GetEnumValue(0), "1\uFF5E2");
}

TEST_F(PropertyRecords, PropertyIsWrittenIfOnlyItsFlagsDifferFromClassOrOriginal)
{
    // `Records` writes the properties of an object and returns their records.
    KZemObject* original = New();
    original->FindProperty("Mute").ModifyFlag(Flags::eFlagL, true);
    // The flags differ from those of the class.
    EXPECT_THAT(Records(original), ElementsAre(testing::StartsWith("Mute,")));

    KZemObject* clone = CloneOf(original);
    EXPECT_THAT(Records(clone), ElementsAre());
    // Now the flags of the clone differ from those of the original.
    clone->FindProperty("Mute").ModifyFlag(Flags::eFlagL, false);
    EXPECT_THAT(Records(clone), ElementsAre(testing::StartsWith("Mute,")));
}

TEST_F(PropertyRecords, NestedPropertyOfCloneIsComparedWithOriginalByFullName)
{
    KZemObject* original = New();
    for (const char* group : {"A", "B"}) {
        KZemProperty size =
            KZemProperty::Create(KZemProperty::Create(original, group, DTCompound), "Size", DTInteger);
        // The value of "A|Size" is 'A', and that of "B|Size" is 'B'.
        Set(size, eZemInteger, int(*group));
    }
    KZemObject* clone = CloneOf(original);
    // The original has this value in "B|Size", but not in "A|Size". So "A|Size" must be written.
    Set(clone->FindPropertyHierarchical("A|Size"), eZemInteger, int('B'));
    // `Records` returns the written properties.
    EXPECT_THAT(Records(clone), ElementsAre("A,Compound,,", testing::StartsWith("A|Size,"), "B,Compound,,"));
}

TEST_F(PropertyRecords, CloneKeepsOwnPropertyIfOriginalGetsOneOfSameName)
{
    // Creates an original, its clone, and a clone of that clone. If `isFilled` is true, adds properties to
    // the first clone and then to the original.
    const auto makeChain = [this](bool isFilled) {
        std::vector<KZemObject*> chain = {New()};
        for (int i = 0; i < 2; ++i) chain.push_back(CloneOf(chain.back()));
        if (!isFilled) return chain;
        KZemObject* middle = chain[1];
        Set(KZemProperty::Create(middle, "note", DTString), eZemString, KString("fragile"));
        Set(KZemProperty::Create(middle, "mass", DTDouble), eZemDouble, 2.5);
        Set(KZemProperty::Create(KZemProperty::Create(middle, "box", DTCompound), "size", DTDouble),
            eZemDouble, 0.5);
        // Later, the original gets properties with the same names, but with other types.
        Set(KZemProperty::Create(chain[0], "note", DTInteger), eZemInteger, 7);
        Set(KZemProperty::Create(chain[0], "mass", DTInteger), eZemInteger, 3);
        Set(KZemProperty::Create(KZemProperty::Create(chain[0], "box", DTCompound), "size", DTInteger),
            eZemInteger, 9);
        return chain;
    };
    const std::vector<KZemObject*> from = makeChain(true);
    const std::vector<KZemObject*> to = makeChain(false);
    // Write the properties of each object in `from`, and read them into the object in `to`.
    for (size_t i = 0; i < from.size(); ++i) WriteAndRead(from[i], to[i]);
    for (const auto& chain : {from, to}) {
        EXPECT_EQ(Get<int>(chain[0]->FindProperty("note"), eZemInteger), 7);
        for (size_t i = 1; i < chain.size(); ++i) {
            EXPECT_EQ(Get<KString>(chain[i]->FindProperty("note"), eZemString), "fragile");
            EXPECT_EQ(Get<double>(chain[i]->FindProperty("mass"), eZemDouble), 2.5);
            EXPECT_EQ(Get<double>(chain[i]->FindPropertyHierarchical("box|size"), eZemDouble), 0.5);
        }
    }
}

TEST_F(PropertyRecords, URIOfCloneIsWrittenEvenIfOnlyUpperAndLowerCaseDiffer)
{
    // "Wood.png" and "wood.png" can be different files. `Records` returns the written properties.
    KZemObject* original = New();
    Set(KZemProperty::Create(original, "file", DTBaseURI), eZemURI, zemURI("Wood.png"));
    KZemObject* clone = CloneOf(original);
    EXPECT_THAT(Records(clone), ElementsAre());
    Set(clone->FindProperty("file"), eZemURI, zemURI("wood.png"));
    EXPECT_THAT(Records(clone), ElementsAre(testing::EndsWith(",wood.png")));
}

TEST_F(PropertyRecords, BothDataTypesCalledVisibilityAreKeptAfterWriteAndRead)
{
    // In files, the number type `DTVisibility` and the bool type `DTLayerElementVisibility` have the same
    // name.
    for (const KZemDataType& type : {DTVisibility, DTLayerElementVisibility}) {
        for (const bool animatable : {false, true}) {
            KZemObject* object = New();
            KZemProperty::Create(object, "seen", type).ModifyFlag(Flags::eFlagAnimatable, animatable);
            // In ASCII files, an animatable bool looks like a number. So test animatable properties only in
            // binary files.
            for (const bool binary : {true, animatable})
                EXPECT_EQ(WriteAndRead(object, New(), binary)->FindProperty("seen").GetPropertyDataType(),
                          type);
        }
    }
}

TEST_F(PropertyRecords, InvalidBlobDoesNotReplaceEarlierErrorOfFile)
{
    // The size -1 of the blob is invalid. The reader gets an error for it, but the file keeps its earlier
    // one.
    const int error = LoadText("Properties70: {\nP: \"b\", \"Blob\", \"\", \"\", -1\n}", [&](KZem& file) {
        file.GetError().SetLastErrorID(KZem::eFileCorrupted);
        reader.ReadProperties(*New());
    });
    // `LoadText` returns the last error of the file.
    EXPECT_EQ(error, KZem::eFileCorrupted);
    EXPECT_NE(readerError.GetLastErrorID(), -1);
}

TEST_F(PropertyRecords, OriginalsAndClonesKeepTheirObjectFlagsAfterWriteAndRead)
{
    KZemObject* original = New();
    // Set two flags that files contain.
    original->SetObjectFlags(original->GetObjectFlags() | 0x30);
    // `WriteAndRead` writes the first object, and reads the file into the second.
    KZemObject* read = WriteAndRead(original, New());
    EXPECT_EQ(read->GetObjectFlags(), original->GetObjectFlags());

    KZemObject* clone = CloneOf(original);
    clone->SetObjectFlags(KZemObject::eObjectContentLoaded);
    // `read` still has the flags of the original, as a clone would. The file must clear them.
    EXPECT_EQ(WriteAndRead(clone, read)->GetObjectFlags(), KZemObject::eObjectContentLoaded);
}

TEST_F(PropertyRecords, ReadPropertiesSkipsRecordsWithUnknownTypeOrMissingParent)
{
    // Each record: name, type, data type, flags and value. Only the first two records are skipped. The others
    // are incomplete or have the wrong type, but can be used. The object already has the properties "Weight"
    // and "Mute".
    KZemObject* object = Read(R"(P: "odd", "nonsense", "", "", 1
                                 P: "absent|child", "int", "", "", 1
                                 P: "Weight", "Compound", "", "L"
                                 P: "Mute", "double", "Unheard of", "", 1
                                 P: "open", "double", "", "AU", 5)");
    EXPECT_FALSE(object->FindProperty("odd").IsValid());
    EXPECT_FALSE(object->FindProperty("absent").IsValid());
    // A record without a value only sets the flags.
    EXPECT_EQ(Get<double>(object->FindProperty("Weight"), eZemDouble), 1);
    EXPECT_TRUE(object->FindProperty("Weight").GetFlag(Flags::eFlagL));
    // Existing properties keep their type.
    EXPECT_TRUE(Get<bool>(object->FindProperty("Mute"), eZemBool));
    // A record without limits sets none.
    EXPECT_FALSE(object->FindProperty("open").HasMaxLimit());
}

TEST_F(PropertyRecords, ReadPropertiesAcceptsURIsWithOrWithoutTheirCount)
{
    // `names` contains the expected URIs, separated by "|".
    const struct {
        const char* values;
        const char* names;
    } cases[] = {
        // Older files contain only a file name.
        {R"("3dwood.png")", "3dwood.png"},
        {R"("wood.png")", "wood.png"},
        // Newer files contain the number of URIs first. This number can be wrong.
        {R"("0")", ""},
        {R"("-1", "a")", ""},
        {R"(" +2", "a", "b", "c")", "a|b"},
        {R"("2000000000", "a")", "a"},
    };
    for (const auto& c : cases) {
        KZemObject* object = Read(std::string(R"(P: "uri", "BaseURI", "", "", )") + c.values);
        EXPECT_TRUE(Get<zemURI>(object->FindProperty("uri"), eZemURI) == zemURI(c.names)) << c.values;
    }
}

TEST_F(PropertyRecords, ReadPropertiesAcceptsListsWhoseCountIsTooHigh)
{
    // The first value of a list is its count.
    KZemObject* object = Read(R"(P: "colors", "Color3List", "", "", 4000000000, 1, 2, 3, 4
                                 P: "texts", "StringList", "", "", 3, "a")");
    // Four numbers are one complete color.
    EXPECT_EQ(Get<zemColor3List>(object->FindProperty("colors"), eZemColor3List).Size(), 1u);
    EXPECT_EQ(Get<zemStringList>(object->FindProperty("texts"), eZemStringList).Size(), 1u);
}

/// Adds random properties of nearly every data type to objects. Files can store their values exactly.
class Dice {
public:
    explicit Dice(unsigned seed) : mRandom(seed) {}

    int Below(int bound) { return int(mRandom() % unsigned(bound)); }

    void AddProperties(KZemObject* object, const std::string& prefix)
    {
        std::vector<KZemProperty> parents = {object->GetRootProperty()};
        for (int i = 0; i < KZemDataTypeTable::GetCount(); ++i) {
            const KZemDataType& type = KZemDataTypeTable::Get(i);
            const KZemProperty parent = parents[size_t(Below(int(parents.size())))];
            const std::string name = prefix + std::to_string(i);
            if (Below(10) == 0)
                parents.push_back(KZemProperty::Create(parent, (name + "s").c_str(), DTCompound));
            // `DTVisibility` has the same name, and readers can't always distinguish the two types.
            if (type == DTLayerElementVisibility) continue;

            KZemProperty property = KZemProperty::Create(parent, name.c_str(), type);
            ChangeFlags(property);
            ChangeValue(property);
            if (property.GetFlag(Flags::eFlagUserDefined)) {
                for (int k = Below(4); k > 0; --k) property.AddEnumValue(Text().Buffer());
            }
            if (Below(2)) property.SetMinLimit(Below(50));
            if (Below(2)) property.SetMaxLimit(50 + Below(50));
        }
    }

    /// Changes some values and flags. Doesn't change whether a property is user-defined: records would then
    /// have other limits and enumeration texts, but these belong to the class or to the original.
    void ChangeSome(KZemObject* object)
    {
        for (KZemProperty p = object->GetFirstProperty(); p.IsValid(); p = object->GetNextProperty(p)) {
            if (Below(3) == 0) ChangeValue(p);
            if (Below(5) == 0) p.ModifyFlag(Flags::eFlagL, Below(2));
        }
    }

private:
    void ChangeFlags(KZemProperty& property)
    {
        for (const auto flag :
             {Flags::eFlagAnimatable, Flags::eFlagUserDefined, Flags::eFlagP, Flags::eFlagL})
            property.ModifyFlag(flag, Below(2));
        property.ModifyFlag(Flags::eFlagAnimated, property.GetFlag(Flags::eFlagAnimatable) && Below(2));
    }

    double Number() { return (Below(2001) - 1000) / 8.0; }

    KString Text()
    {
        const char* const words[] = {"plain",    "two words", "a, b", "say \"hi\"",
                                     "Model::x", "\xc3\xa9",  "12"};
        return words[Below(int(std::size(words)))];
    }

    template <class List, class Make>
    void SetList(KZemProperty& property, EZemType type, Make make)
    {
        List list;
        for (int k = Below(4); k > 0; --k) list.Add(make());
        Set(property, type, list);
    }

    void ChangeValue(KZemProperty& property)
    {
        using V3 = zemVectorTemplate3<double>;
        using V4 = zemVectorTemplate4<double>;
        const auto v3 = [&] { return V3(Number(), Number(), Number()); };
        const auto v4 = [&] { return V4(Number(), Number(), Number(), Number()); };
        const EZemType type = property.GetPropertyDataType().GetType();
        if (property.GetPropertyDataType() == DTAction || property.GetPropertyDataType() == DTEvent) return;
        switch (type) {
            case eZemNone:
            case eZemReference:
                return;
            case eZemBool:
                return Set(property, type, Below(2) == 1);
            case eZemEnum:
                return Set(property, eZemInteger, Below(3));
            case eZemHalfFloat:
            case eZemFloat:
            case eZemDouble:
                return Set(property, eZemDouble, Number());
            case eZemVector2:
                return Set(property, type, zemVectorTemplate2<double>(Number(), Number()));
            case eZemVector3:
                return Set(property, type, v3());
            case eZemVector4:
                return Set(property, type, v4());
            case eZemMatrix:
                return Set(property, type, zemVectorTemplate4<V4>(v4(), v4(), v4(), v4()));
            case eZemString:
                return Set(property, type, Below(4) ? Text() : KString());
            case eZemTime:
                return Set(property, type, KTime(int64_t(mRandom())));
            case eZemBlob: {
                const uint64_t bytes[] = {mRandom(), mRandom()};
                return Set(property, type, zemBlob(bytes, Below(sizeof bytes + 1)));
            }
            case eZemDistance:
                return Set(property, type, zemDistance(Number(), KZemSystemUnit::sPredefinedUnits[Below(9)]));
            case eZemDateTime:
                return Set(property, type, zemDateTime(1 + Below(28), 5, 2001, Below(24), 4, 5, Below(1000)));
            case eZemURI:
                return Set(property, type, zemURI(Below(2) ? "/a/3.png|b c.png" : "7"));
            case eZemStringList:
                return SetList<zemStringList>(property, type, [&] { return Text(); });
            case eZemColor3List:
                return SetList<zemColor3List>(property, type, v3);
            case eZemColor4List:
                return SetList<zemColor4List>(property, type, v4);
            case eZemScalarList:
                return SetList<zemScalarList>(property, type, [&] { return Number(); });
            case eZemIntegerList:
                return SetList<zemIntegerList>(property, type, [&] { return int(mRandom()); });
            default:  // Integers of every size can have any value.
                return Set(property, type, uint64_t(mRandom()));
        }
    }

    std::mt19937_64 mRandom;
};

void ExpectSameLimits(const KZemProperty& written, const KZemProperty& read)
{
    const EZemType type = written.GetPropertyDataType().GetType();
    if (type > eZemDouble || type == eZemBool || type == eZemFloat) return;
    // A missing limit is read as the lowest or highest value of the type, or is still missing.
    if (written.HasMinLimit())
        EXPECT_EQ(read.GetMinLimit(), written.GetMinLimit());
    else
        EXPECT_LE(read.GetMinLimit(), 0);
    if (written.HasMaxLimit())
        EXPECT_EQ(read.GetMaxLimit(), written.GetMaxLimit());
    else
        EXPECT_GE(read.GetMaxLimit(), 127);
}

void ExpectSameProperties(KZemObject* written, KZemObject* read)
{
    KZemProperty b = read->GetFirstProperty();
    for (KZemProperty a = written->GetFirstProperty(); a.IsValid();
         a = written->GetNextProperty(a), b = read->GetNextProperty(b)) {
        const KZemDataType type = a.GetPropertyDataType();
        SCOPED_TRACE(std::string(a.GetHierarchicalName().Buffer()) + " " + type.GetName());
        ASSERT_STREQ(b.GetHierarchicalName().Buffer(), a.GetHierarchicalName().Buffer());
        EXPECT_STREQ(b.GetPropertyDataType().GetName(), type.GetName());
        EXPECT_EQ(b.GetPropertyDataType().GetType(), type.GetType());
        EXPECT_TRUE(type.GetType() == eZemNone || type.GetType() == eZemReference || a.CompareValue(b));
        for (const auto flag : {Flags::eFlagAnimatable, Flags::eFlagAnimated, Flags::eFlagUserDefined,
                                Flags::eFlagP, Flags::eFlagL})
            EXPECT_EQ(b.GetFlag(flag), a.GetFlag(flag)) << flag;
        ASSERT_EQ(b.GetEnumCount(), a.GetEnumCount());
        for (int i = 0; i < a.GetEnumCount(); ++i) EXPECT_STREQ(b.GetEnumValue(i), a.GetEnumValue(i));
        if (a.GetFlag(Flags::eFlagAnimatable) && a.GetFlag(Flags::eFlagUserDefined)) ExpectSameLimits(a, b);
    }
    EXPECT_FALSE(b.IsValid());
}

TEST_F(PropertyRecords, OriginalsAndClonesKeepRandomPropertiesAfterWriteAndRead)
{
    for (unsigned seed = 0; seed < 40 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        const bool binary = seed % 2;
        // `Dice` changes and adds random properties.
        Dice dice(seed);
        KZemObject* original = New();
        dice.ChangeSome(original);
        dice.AddProperties(original, "p");
        KZemObject* clone = CloneOf(original);
        dice.ChangeSome(clone);
        dice.AddProperties(clone, "q");

        // `WriteAndRead` writes the first object, and reads the file into the second.
        KZemObject* readOriginal = WriteAndRead(original, New(), binary);
        ExpectSameProperties(original, readOriginal);
        ExpectSameProperties(clone, WriteAndRead(clone, CloneOf(readOriginal, false), binary));
        // If the original isn't in the file, the properties that the clone inherits from it are written too.
        writer.mReferences.clear();
        ExpectSameProperties(clone, WriteAndRead(clone, New(), binary));
    }
}

}  // namespace
