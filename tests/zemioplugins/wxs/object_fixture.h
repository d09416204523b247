#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "tests/zemioplugins/wxs/database_fixture.h"
#include "tests/zemioplugins/wxs/short_heap.h"

namespace object_fixture {

using namespace chunk_test;

using database_fixture::Names;
using database_fixture::Object;
using database_fixture::Text;

template <class... T>
std::string Words(T... values)
{
    return Bytes(static_cast<uint16_t>(values)...);
}

template <class... T>
std::string Floats(T... values)
{
    return Bytes(static_cast<float>(values)...);
}

inline std::string ExtendedData()
{
    return Chunk(XDATA_SECTION, Chunk(XDATA_ENTRY, Chunk(XDATA_APPNAME, Text("other"))));
}

/// Returns the bytes of a saved scene. `content` follows the version in the MDATA section.
inline std::string Scene(const std::string& content)
{
    return Chunk(M3DMAGIC, Chunk(M3D_VERSION, Bytes(3)) +
                               Chunk(MDATA, Chunk(MESH_VERSION, Bytes(3)) + content) +
                               Chunk(KFDATA, Chunk(KFHDR, Words(5) + Text("") + Bytes(30))));
}

inline Names NamesOf(databasewxs* database, void (*getter)(databasewxs*, namelistwxs**))
{
    namelistwxs* list = nullptr;
    getter(database, &list);
    const Names names = list != nullptr ? Names(list->list, list->list + list->count) : Names{"no list"};
    ReleaseNameListwxs(&list);
    return names;
}

class ObjectTest : public database_fixture::DatabaseTest {
protected:
    /// Copies the only object of a scene to a new scene. Repeats this until there is enough memory, with one
    /// more available block each time. Expects that lack of memory is always reported, and that the first
    /// copy without an error is complete.
    template <class T>
    void ExpectLackOfMemoryIsReported(const std::string& scene, void (*get)(databasewxs*, ulongwxs, T**),
                                      void (*put)(databasewxs*, const T*), void (*release)(T**))
    {
        databasewxs* source = Load(scene);
        for (size_t blocks = 0; blocks < 10000; ++blocks) {
            databasewxs* target = Create();
            T* object = nullptr;
            {
                const ShortHeap heap(blocks);
                get(source, 0, &object);
                if (!ftkerrwxs) put(target, object);
                if (object != nullptr) release(&object);
            }
            const Codes errors = TakeErrors();
            if (errors.empty()) {
                EXPECT_EQ(Save(target), scene) << blocks;
                return;
            }
            ASSERT_EQ(errors.front(), ERR_NO_MEM) << blocks;
        }
        ADD_FAILURE() << "the copy fails even with 10000 available blocks";
    }
};

}  // namespace object_fixture
