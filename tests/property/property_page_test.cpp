#include "zemfilesdk/property/property_page.h"

#include <cmath>
#include <memory>
#include <vector>

#include "tests/property/property_fixture.h"
#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

namespace {

using Flags = ZemPropertyFlags;

struct DestroyPage {
    void operator()(KZemPropertyPage* page) const { page->Destroy(); }
};
using Page = std::unique_ptr<KZemPropertyPage, DestroyPage>;

Page MakePage(KZemPropertyPage* instanceOf = nullptr)
{
    return Page(KZemPropertyPage::Create(instanceOf));
}

template <typename T>
T Read(const KZemPropertyPage& page, int id)
{
    T value{};
    EXPECT_TRUE(page.Get(id, &value, KZemTypeOf<T>::value)) << id;
    return value;
}

template <typename T>
bool Write(KZemPropertyPage& page, int id, const T& value, bool checkValueEquality = true)
{
    return page.Set(id, &value, KZemTypeOf<T>::value, checkValueEquality);
}

std::vector<int> Children(const KZemPropertyPage& page, int id)
{
    std::vector<int> children;
    for (int child = page.GetChild(id); child != -1; child = page.GetSibling(child)) {
        children.push_back(child);
    }
    return children;
}

/// A class page and the page of one of its objects.
class PropertyPage : public PropertyFixture {
protected:
    Page mClass = MakePage();
    Page mObject = MakePage(mClass.get());
};

TEST_F(PropertyPage, AddCopiesChildPropertiesAndValuesFromDataType)
{
    // The page `type` defines a data type. A new property of this type gets copies of the page's properties.
    Page inner(KZemPropertyPage::Create("Inner", eZemDouble));
    inner->Add(0, "Unit", eZemString);
    Page type(KZemPropertyPage::Create("Outer", eZemVector3));
    const int first = type->Add(0, "First", inner.get());
    type->Add(first, "Own", eZemInteger);
    const int second = type->Add(0, "Second", eZemInteger);
    Write(*type, second, 5);

    // The copies get the next ids, in the order "First", "Unit", "Own", "Second".
    const int id = mObject->Add(0, "x", type.get());
    EXPECT_EQ(mObject->GetType(id), eZemVector3);
    EXPECT_EQ(mObject->GetTypeInfo(id), type.get());
    // "x" has the children "First" and "Second".
    EXPECT_EQ(Children(*mObject, id), (std::vector<int>{id + 1, id + 4}));
    // "First" has the children "Unit", which comes from its type `inner`, and "Own".
    EXPECT_EQ(Children(*mObject, id + 1), (std::vector<int>{id + 2, id + 3}));
    EXPECT_STREQ(mObject->GetName(id + 3), "Own");
    EXPECT_EQ(mObject->GetTypeInfo(id + 1), inner.get());
    EXPECT_EQ(Read<int>(*mObject, id + 4), 5);
}

TEST_F(PropertyPage, DataTypeCanContainPropertyOfItsOwnType)
{
    // The page `type` defines a data type. Its property "Nested" has this type, too.
    Page type(KZemPropertyPage::Create("Pair", eZemDouble));
    type->Add(0, "a", eZemDouble);
    const int id = type->Add(0, "Nested", type.get());
    // "Nested" contains a copy of "a", but no further "Nested". Otherwise, the copies would never end.
    EXPECT_EQ(Children(*type, id).size(), 1u);
}

TEST_F(PropertyPage, FindSplitsPathsAtTheGivenSeparators)
{
    // With the separator `|`, "Group|Leaf" is the path of `leaf`. Otherwise, it is the name of `plain`.
    const int group = mClass->Add(0, "Group", eZemNone);
    const int leaf = mObject->Add(group, "Leaf", eZemDouble);
    const int plain = mObject->Add(0, "Group|Leaf", eZemDouble);
    // The path, the separators, and the id that `Find` returns. -1 means that there is no such property. Case
    // matters, so "group" isn't found. The last name isn't used by any property.
    const struct {
        const char* name;
        const char* separators;
        int id;
    } cases[] = {
        {"Group|Leaf", "|", leaf},   {"Group/Leaf", "|/", leaf}, {"Group|Leaf", nullptr, plain},
        {"Gone|Leaf", "|", -1},      {"Group||Leaf", "|", -1},   {"group", "|", -1},
        {"never interned", "|", -1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(mObject->Find(0, c.name, nullptr, true, c.separators), c.id) << c.name;
    }
}

TEST_F(PropertyPage, FastFindReturnsFirstOfTwoPropertiesWithTheSameName)
{
    const int first = mClass->Add(0, "Size", eZemDouble);
    const int second = mClass->Add(0, "Size", eZemDouble);
    // `mObject` inherits both properties. Giving the second one its own value doesn't make it the first.
    Write(*mObject, second, 1.0);
    EXPECT_EQ(mObject->FastFind(0, "Size", nullptr, true), first);
    EXPECT_TRUE(mClass->Remove(first));
    EXPECT_EQ(mObject->FastFind(0, "Size", nullptr, true), second);
}

TEST_F(PropertyPage, FastFindResultDoesNotDependOnEarlierSearches)
{
    // `FastFind` first checks the properties after the last result. This must not change what it finds.
    Page vector = MakePage();
    vector->Add(0, "X", eZemDouble);
    std::vector<std::pair<std::string, int>> names;
    for (const char* name : {"A", "B", "X", "C", "D"}) {
        names.emplace_back(name, mClass->Add(0, name, vector.get()));
    }
    // The child "X" of "A". The top-level "X" is another property.
    const int x = mClass->GetChild(names[0].second);
    const auto find = [this](const std::string& name, int parent = 0) {
        return mObject->FastFind(parent, name.c_str(), nullptr, true);
    };
    // Searches for the five names in different orders. `step` is the distance between one name and the next.
    for (const int step : {1, 1, 4, 3, 2}) {
        for (int i = 0; i < 5; ++i) {
            const auto& [name, id] = names[size_t(i * step % 5)];
            EXPECT_EQ(find(name), id) << name << " by " << step;
        }
        EXPECT_EQ(find("X", names[0].second), x);
    }

    // "B" is removed, and then added twice. Only the first new "B" is found.
    find("A");
    mClass->Remove(names[1].second);
    EXPECT_EQ(find("B"), -1);
    const int later = mClass->Add(0, "B", eZemInteger);
    mClass->Add(0, "B", eZemInteger);
    find("D");
    EXPECT_EQ(find("B"), later);
    EXPECT_EQ(find("B"), later);
    // The object's own "C" takes precedence over the inherited "C".
    const int own = mObject->Add(0, "C", eZemInteger);
    find("B");
    EXPECT_EQ(find("C"), own);
}

TEST_F(PropertyPage, ValuesEqualToInheritedValueAreNotStored)
{
    // `mObject` inherits "Size" from `mClass`. `eInheritTypeLocal` means that `mObject` has its own value.
    const int id = mClass->Add(0, "Size", eZemDouble);
    Write(*mClass, id, 1.5);

    Write(*mObject, id, 1.5);
    EXPECT_EQ(mObject->GetValueInherit(id, false), eInheritTypeInherit);
    Write(*mObject, id, 2.5);
    EXPECT_EQ(mObject->GetValueInherit(id, false), eInheritTypeLocal);
    Write(*mObject, id, 1.5);
    EXPECT_EQ(mObject->GetValueInherit(id, false), eInheritTypeInherit);
    // With `false`, the values aren't compared, so the page stores even an equal value.
    Write(*mObject, id, 1.5, false);
    EXPECT_EQ(mObject->GetValueInherit(id, false), eInheritTypeLocal);

    // The stored value hides the new value of the class until the object inherits again.
    Write(*mClass, id, 9.0);
    EXPECT_EQ(Read<double>(*mObject, id), 1.5);
    EXPECT_TRUE(mObject->SetValueInherit(id, eInheritTypeInherit));
    EXPECT_EQ(Read<double>(*mObject, id), 9.0);
}

TEST_F(PropertyPage, SetConvertsNewValueBeforeComparingItWithInheritedValue)
{
    // `mObject` inherits the properties from `mClass`. `Set` stores a value only if it differs from the
    // inherited one.
    const int number = mClass->Add(0, "Number", eZemDouble);
    const int vector = mClass->Add(0, "Vector", eZemVector3);
    const int uri = mClass->Add(0, "File", eZemURI);
    Write(*mClass, number, 0.5);
    Write(*mClass, vector, zemVectorTemplate3<double>(1, 2, 3));
    Write(*mClass, uri, zemURI("C:\\a.zem"));

    // The inherited value is 0.5. If it were converted to `int` or `bool`, it would equal 0 or true. But
    // setting 0 or true must change the value.
    EXPECT_TRUE(Write(*mObject, number, 0));
    EXPECT_EQ(Read<double>(*mObject, number), 0.0);
    mObject->SetValueInherit(number, eInheritTypeInherit);
    EXPECT_TRUE(Write(*mObject, number, true));
    EXPECT_EQ(Read<double>(*mObject, number), 1.0);
    mObject->SetValueInherit(number, eInheritTypeInherit);
    // 0.5f does equal the inherited value, so it isn't stored.
    EXPECT_TRUE(Write(*mObject, number, 0.5f));
    EXPECT_EQ(mObject->GetValueInherit(number, false), eInheritTypeInherit);

    // If the inherited vector were converted to `double`, only its first component, 1, would be compared. But
    // setting 1.0 must also change the other components.
    EXPECT_TRUE(Write(*mObject, vector, 1.0));
    EXPECT_EQ(Read<zemVectorTemplate3<double>>(*mObject, vector), zemVectorTemplate3<double>(1, 1, 1));

    // The new URI differs from the inherited one only in case. It must be stored anyway.
    EXPECT_TRUE(Write(*mObject, uri, zemURI("C:\\A.zem")));
    EXPECT_EQ(Read<zemURI>(*mObject, uri).GetURI(0), "file:///C:/A.zem");
}

TEST_F(PropertyPage, SetReplacesOldStringsAndLists)
{
    zemStringList list;
    list.Add("a");
    list.Add("b");
    const int text = mClass->Add(0, "Text", eZemString);
    const int texts = mClass->Add(0, "Texts", eZemStringList);
    Write(*mClass, text, KString("old"));
    Write(*mClass, texts, list);

    // Conversions between strings and string lists can append to the old value. `Set` has to replace it. In
    // the string, each item of the list follows a colon.
    for (KZemPropertyPage* page : {mObject.get(), mClass.get()}) {
        EXPECT_TRUE(Write(*page, text, list));
        EXPECT_EQ(Read<KString>(*page, text), ":a:b");
        EXPECT_TRUE(Write(*page, texts, KString("c")));
        EXPECT_EQ(Read<zemStringList>(*page, texts).Size(), 1u);
    }

    // A vector of three numbers changes only the first three components.
    const int color = mClass->Add(0, "Color", eZemVector4);
    Write(*mClass, color, zemVectorTemplate4<double>(9, 9, 9, 0.5));
    EXPECT_TRUE(Write(*mObject, color, zemVectorTemplate3<double>(1, 2, 3)));
    EXPECT_EQ(Read<zemVectorTemplate4<double>>(*mObject, color), zemVectorTemplate4<double>(1, 2, 3, 0.5));
}

TEST_F(PropertyPage, SettingThreeColorComponentsKeepsAlpha)
{
    using Color = zemVectorTemplate4<double>;
    const int id = mClass->Add(0, "Color", eZemVector4);
    Write(*mClass, id, Color(1, 2, 3, 1));
    for (const double alpha : {0.25, 1.0}) {
        Write(*mObject, id, Color(7, 8, 9, alpha));
        EXPECT_TRUE(Write(*mObject, id, zemVectorTemplate3<double>(1, 2, 3)));
        EXPECT_EQ(Read<Color>(*mObject, id), Color(1, 2, 3, alpha));
        // With the alpha 1, the color equals the inherited one, so `mObject` doesn't store it.
        EXPECT_EQ(mObject->GetValueInherit(id, false),
                  alpha == 1.0 ? eInheritTypeInherit : eInheritTypeLocal);
    }
}

TEST_F(PropertyPage, SetKeepsInheritedValueIfConversionFails)
{
    // "tomorrow" isn't a date, and properties of the types `eZemNone` and `eZemReference` have no value.
    const int date = mClass->Add(0, "Date", eZemDateTime);
    const int group = mClass->Add(0, "Group", eZemNone);
    const int reference = mClass->Add(0, "Reference", eZemReference);
    Write(*mClass, date, zemDateTime(1, 2, 2003, 4, 5, 6, 7));
    // `check`: whether `Set` compares the new value with the inherited one.
    for (bool check : {false, true}) {
        EXPECT_FALSE(Write(*mObject, date, KString("tomorrow"), check));
        EXPECT_FALSE(Write(*mObject, group, 0, check));
        EXPECT_FALSE(Write(*mObject, reference, 0, check));
        for (int id : {date, group, reference}) {
            EXPECT_EQ(mObject->GetValueInherit(id, false), eInheritTypeInherit) << id;
        }
    }
    EXPECT_EQ(Read<zemDateTime>(*mObject, date), zemDateTime(1, 2, 2003, 4, 5, 6, 7));
}

TEST_F(PropertyPage, EachFlagIsInheritedSeparately)
{
    // `mObject` inherits both flags from `mClass`, and then overrides only `eFlagAnimatable`.
    const int id = mClass->Add(0, "Size", eZemDouble);
    mClass->ModifyFlags(id, Flags::eFlagAnimatable | Flags::eFlagAnimated, true, true);

    mObject->ModifyFlags(id, Flags::eFlagAnimatable, false, true);
    EXPECT_EQ(mObject->GetFlags(id), Flags::eFlagAnimated);
    EXPECT_EQ(mObject->GetFlagsInheritType(Flags::eFlagAnimatable, false, id), eInheritTypeLocal);
    EXPECT_EQ(mObject->GetFlagsInheritType(Flags::eFlagAnimated, false, id), eInheritTypeInherit);

    // The object sets `eFlagP`, and then inherits it and `eFlagAnimatable` again. In the class, `eFlagP`
    // is clear and `eFlagAnimatable` is set.
    mObject->ModifyFlags(id, Flags::eFlagP, true, true);
    EXPECT_TRUE(
        mObject->SetFlagsInheritType(eInheritTypeInherit, Flags::eFlagP | Flags::eFlagAnimatable, id));
    EXPECT_EQ(mObject->GetFlags(id), Flags::eFlagAnimatable | Flags::eFlagAnimated);

    // The object gets its own copy of `eFlagAnimated`. So the flag stays set when the class clears it.
    EXPECT_TRUE(mObject->SetFlagsInheritType(eInheritTypeLocal, Flags::eFlagAnimated, id));
    mClass->ModifyFlags(id, Flags::eFlagAll, false, true);
    EXPECT_EQ(mObject->GetFlags(id), Flags::eFlagAnimated);
    // `SetFlagsInheritType` accepts only `eInheritTypeLocal` (0) and `eInheritTypeInherit` (1).
    for (const int type : {2, 3, -1}) {
        EXPECT_FALSE(mObject->SetFlagsInheritType(KZemInheritType(type), Flags::eFlagAnimated, id)) << type;
        EXPECT_EQ(mObject->GetFlags(id), Flags::eFlagAnimated) << type;
    }
}

TEST_F(PropertyPage, InheritingFlagClearsItIfClassDoesNotHaveTheProperty)
{
    // Only `mObject` has the property "Own", and not its class. So there is no flag that could be inherited.
    const int id = mObject->Add(0, "Own", eZemDouble);
    mObject->ModifyFlags(id, Flags::eFlagAnimatable | Flags::eFlagP, true, true);
    EXPECT_TRUE(mObject->SetFlagsInheritType(eInheritTypeInherit, Flags::eFlagP, id));
    EXPECT_EQ(mObject->GetFlagsInheritType(Flags::eFlagP, false, id), eInheritTypeInherit);
    EXPECT_EQ(mObject->GetFlags(id), Flags::eFlagAnimatable);

    // `eInheritTypeLocal` would copy the inherited flag, but there is none.
    EXPECT_FALSE(mObject->SetFlagsInheritType(eInheritTypeLocal, Flags::eFlagP, id));
    // There is no property with the id `id + 1`.
    EXPECT_FALSE(mObject->SetFlagsInheritType(eInheritTypeInherit, Flags::eFlagP, id + 1));
}

TEST_F(PropertyPage, PushPropertiesToParentInstanceMovesThemToClass)
{
    // `mObject` is an instance of `mClass`: it inherits the properties of `mClass`.
    const int plain = mObject->Add(0, "Plain", eZemDouble);
    const int connected = mObject->Add(0, "Connected", eZemDouble);
    Write(*mObject, plain, 2.0);
    mObject->ModifyFlags(plain, Flags::eFlagAnimatable, true, true);
    mObject->ConnectSrc(0, mObject.get(), connected, eZemConnectionUnset);

    mObject->PushPropertiesToParentInstance();
    // The properties now belong to `mClass`, so a new instance has them too.
    Page other = MakePage(mClass.get());
    for (const KZemPropertyPage* page : {mClass.get(), mObject.get(), other.get()}) {
        EXPECT_EQ(page->FastFind(0, "Plain", nullptr, true), plain);
        EXPECT_EQ(Read<double>(*page, plain), 2.0);
        EXPECT_EQ(page->GetFlags(plain), Flags::eFlagAnimatable);
        EXPECT_EQ(Children(*page, 0), (std::vector<int>{plain, connected}));
    }
    EXPECT_EQ(mObject->GetValueInherit(plain, false), eInheritTypeInherit);
    // `mObject` still has the connection, and `mClass` has none.
    EXPECT_TRUE(mObject->IsConnectedSrc(0, mObject.get(), connected));
    EXPECT_EQ(mClass->GetSrcCount(0, nullptr), 0);
}

TEST_F(PropertyPage, InstanceKeepsInheritedPropertiesAfterClassPageIsDestroyed)
{
    // `mObject` inherits "Order" from `mClass`.
    const int id = mClass->Add(0, "Order", eZemEnum);
    const int limit = 3;
    int data = 0;
    mClass->SetLabel(id, "The order");
    mClass->SetMinMax(id, KZemPropertyInfo::eValueMax, &limit, eZemInteger);
    mClass->AddEnumValue(id, "XYZ");
    mClass->SetUserTag(id, 7);
    mClass->SetUserData(id, &data);
    mClass->ModifyFlags(id, Flags::eFlagUserDefined, true, true);
    Write(*mClass, id, 1);
    // `FastFind` returns this property instead of the inherited "Order", even after the class page is
    // destroyed.
    const int own = mObject->Add(0, "Order", eZemDouble);

    mClass.reset();
    EXPECT_EQ(mObject->GetInstanceOf(), nullptr);
    EXPECT_STREQ(mObject->GetName(id), "Order");
    EXPECT_STREQ(mObject->GetLabel(id), "The order");
    int read = 0;
    EXPECT_TRUE(mObject->GetMinMax(id, KZemPropertyInfo::eValueMax, &read, eZemInteger));
    EXPECT_EQ(read, 3);
    EXPECT_STREQ(mObject->GetEnumValue(id, 0), "XYZ");
    EXPECT_EQ(mObject->GetUserTag(id), 7);
    EXPECT_EQ(mObject->GetUserData(id), &data);
    EXPECT_EQ(mObject->GetFlags(id), Flags::eFlagUserDefined);
    EXPECT_EQ(Read<int>(*mObject, id), 1);
    EXPECT_EQ(mObject->FastFind(0, "Order", nullptr, true), own);
}

TEST_F(PropertyPage, LargePageListsChildrenAfterPropertiesWereAddedAndRemoved)
{
    // A page with more than 128 properties uses an index to find children.
    std::vector<int> parents;
    for (int i = 0; i < 300; ++i) parents.push_back(mClass->Add(0, "parent", eZemDouble));
    // Each property gets the children "a", "b" and "c". Every second property then loses its child "b". "a"
    // belongs to `mClass`, but `mObject` stores a value for it. It must still be listed only once.
    std::vector<std::vector<int>> children;
    for (int parent : parents) {
        children.push_back({mClass->Add(parent, "a", eZemDouble), mObject->Add(parent, "b", eZemDouble),
                            mObject->Add(parent, "c", eZemDouble)});
        Write(*mObject, children.back()[0], 1.0);
    }
    for (size_t i = 0; i < children.size(); i += 2) {
        mObject->Remove(children[i][1]);
        children[i].erase(children[i].begin() + 1);
    }
    EXPECT_EQ(Children(*mObject, 0), parents);
    for (size_t i = 0; i < parents.size(); ++i) {
        ASSERT_EQ(Children(*mObject, parents[i]), children[i]) << i;
        ASSERT_EQ(mObject->GetChild(children[i][0]), -1) << i;
    }
}

TEST_F(PropertyPage, GetInstancesReturnsInstancesInOrderOfCreation)
{
    // `mObject` is the first instance of `mClass`. Eight more are created, and three of these are destroyed.
    // Then another instance is created.
    std::vector<Page> pages;
    for (int i = 0; i < 8; ++i) {
        pages.push_back(MakePage(mClass.get()));
    }
    for (int gone : {0, 3, 7}) {
        pages[gone].reset();
    }
    pages.push_back(MakePage(mClass.get()));

    std::vector<KZemPropertyPage*> expected = {mObject.get()};
    for (const Page& page : pages) {
        if (page) {
            expected.push_back(page.get());
        }
    }
    EXPECT_EQ(mClass->GetInstanceCount(), 7);
    const auto& instances = mClass->GetInstances();
    EXPECT_EQ(
        std::vector<KZemPropertyPage*>(instances.GetArray(), instances.GetArray() + instances.GetCount()),
        expected);
}

TEST_F(PropertyPage, RemovingPropertyOrPageRemovesItsConnections)
{
    Page source = MakePage();
    const int a = source->Add(0, "a", eZemReference);
    const int b = mClass->Add(0, "b", eZemReference);
    // Connects the property "a" of `source` to the property "b" of `mObject`.
    EXPECT_TRUE(mObject->ConnectSrc(b, source.get(), a, eZemConnectionUnset));
    // There is no property 99.
    EXPECT_FALSE(mObject->ConnectSrc(b, source.get(), 99, eZemConnectionUnset));
    // The class doesn't share the connections of its instances.
    EXPECT_FALSE(mClass->IsConnectedSrc(b, source.get(), a));

    // The property "a" has a single destination: the property "b" of `mObject`.
    KZemPropertyPage* page = nullptr;
    int id = -1;
    EXPECT_TRUE(source->GetDst(a, 0, nullptr, &page, &id));
    EXPECT_EQ(page, mObject.get());
    EXPECT_EQ(id, b);
    EXPECT_FALSE(source->GetDst(a, 1, nullptr, &page, &id));

    // Removes the connected property, and then a connected page.
    source->Remove(a);
    EXPECT_EQ(mObject->GetSrcCount(b, nullptr), 0);
    EXPECT_TRUE(mObject->ConnectDst(b, source.get(), 0, eZemConnectionUnset));
    mObject.reset();
    EXPECT_EQ(source->GetSrcCount(0, nullptr), 0);
}

}  // namespace
