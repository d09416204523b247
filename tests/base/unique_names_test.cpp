#include "zemfilesdk/base/unique_names.h"

#include <set>
#include <string>
#include <vector>

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

TEST(UniqueNames, AddObjectNumbersDuplicateNames)
{
    // `AddObject` returns the unique name that the object gets. `last` is the result for the last of the
    // names. If a duplicate name already ends in a number, this number is increased.
    const struct {
        std::vector<const char*> names;
        const char* last;
    } cases[] = {
        {{"  Box  "}, "Box"},  // Spaces at both ends are removed.
        {{"   "}, "Default"},  // A name of spaces is replaced.
        {{"Box", "Box", "Box"}, "Box 2"},
        {{"Box", "BOX"}, "BOX"},                 // Usually, names that differ in case are unique.
        {{"Ab", "aB"}, "aB 1"},                  // Case is ignored if the names have the same hash.
        {{"Shot2", "Shot3", "Shot2"}, "Shot4"},  // "Shot3" is already in use.
        {{"Box007", "Box007"}, "Box8"},          // The new number has no leading zeros.
        {{"12", "12"}, "13"},
        {{"music.mp3", "music.mp3"}, "music.mp3 1"},   // The 3 belongs to the extension.
        {{"music.mp34", "music.mp34"}, "music.mp35"},  // The extension ".mp3" is followed by the number 4.
        {{"a.mpg4", "a.mpg4"}, "a.mpg4 1"},
        {{"a9999999999", "a9999999999"}, "a10000000000"},
    };
    for (const auto& c : cases) {
        KUniqueNameObjectList list;
        std::string last;
        for (const char* const& name : c.names) last = list.AddObject(name, &name);
        EXPECT_EQ(last, c.last);
        EXPECT_EQ(list.GetObjectByName(c.last), &c.names.back());
        EXPECT_STREQ(list.GetNameByObject(&c.names.back()), c.last);
    }
    KUniqueNameObjectList list;
    EXPECT_EQ(list.AddObject("", &list), nullptr);  // Empty names are rejected.
}

TEST(UniqueNames, AddObjectUsesLowestFreeNumber)
{
    // The objects get the names "Box", "Box 1", "Box 2" and so on.
    KUniqueNameObjectList list;
    const int object = 0;
    for (int i = 0; i < 5000; ++i) list.AddObject("Box", &object);
    EXPECT_STREQ(list.AddObject("Box", &object), "Box 5000");
    // After an object is removed, its name is free again.
    list.RemoveObject("Box 7", &object);
    EXPECT_STREQ(list.AddObject("Box", &object), "Box 7");
    EXPECT_STREQ(list.AddObject("Box", &object), "Box 5001");
    list.ClearObject();
    list.AddObject("Box", &object);
    EXPECT_STREQ(list.AddObject("Box", &object), "Box 1");
}

TEST(UniqueNames, AddObjectDoesNotTruncateLongNames)
{
    KUniqueNameObjectList list;
    const std::string name(5000, 'n');
    EXPECT_EQ(list.AddObject(name.c_str(), &list), name);
    // The second object has the same name, so it gets a number.
    EXPECT_EQ(list.AddObject(name.c_str(), &name), name + " 1");
}

TEST(UniqueNames, RemoveObjectFreesIndexAndName)
{
    KUniqueNameObjectList list;
    const int objects[4] = {};
    list.AddObject("a", &objects[0]);
    list.AddObject("b", &objects[1]);
    list.AddObject("c", &objects[2]);

    // `RemoveObject` finds the object by its name, and ignores the second argument. Removing "b" leaves a gap
    // at index 1.
    list.RemoveObject("missing", nullptr);
    list.RemoveObject("b", nullptr);
    EXPECT_STREQ(list.GetObjectNameByIndex(1), "Empty Space");
    EXPECT_EQ(list.GetObjectByName("b"), nullptr);
    EXPECT_EQ(list.GetNameByObject(&objects[1]), nullptr);

    // Free positions at the end of the list are removed.
    list.RemoveObject("c", nullptr);
    EXPECT_EQ(list.GetObjectNameByIndex(1), nullptr);
    EXPECT_STREQ(list.GetObjectNameByIndex(0), "a");

    // The name "b" and index 1 can be used again.
    EXPECT_STREQ(list.AddObject("b", &objects[3]), "b");
    EXPECT_STREQ(list.GetObjectNameByIndex(1), "b");
    EXPECT_STREQ(list.GetObjectNameByIndex(0), "a");

    list.ClearObject();
    EXPECT_EQ(list.GetObjectByName("a"), nullptr);
    EXPECT_STREQ(list.AddObject("a", &objects[0]), "a");
}

TEST(UniqueNames, NamesStayUniqueAfterManyAdditionsAndRemovals)
{
    // Add objects with random names from "node0" to "node511", so that there are many duplicates. After every
    // third addition, remove a random object if it is still in the list. The list has only 16 hash buckets,
    // so many names share one.
    KUniqueNameObjectList list(4, 3);
    std::vector<int> objects(1000);
    std::vector<std::string> names(objects.size());
    unsigned random = 1;
    for (size_t i = 0; i < objects.size(); ++i) {
        random = random * 1103515245 + 12345;
        names[i] = list.AddObject(("node" + std::to_string(random >> 16 & 511)).c_str(), &objects[i]);
        const size_t victim = (random >> 8) % (i + 1);
        if (i % 3 == 0 && !names[victim].empty()) {
            list.RemoveObject(names[victim].c_str(), nullptr);
            names[victim].clear();
        }
    }
    // Each remaining object must have a name of its own.
    std::set<std::string> seen;
    for (size_t i = 0; i < objects.size(); ++i) {
        if (names[i].empty()) {
            EXPECT_EQ(list.GetNameByObject(&objects[i]), nullptr);
        } else {
            EXPECT_EQ(list.GetObjectByName(names[i].c_str()), &objects[i]);
            EXPECT_TRUE(seen.insert(names[i]).second) << names[i];
        }
    }
}
