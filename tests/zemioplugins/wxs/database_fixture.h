/*
 * Builds WXS files in memory as byte strings, from the inside out: small helpers encode single
 * fields, others wrap them in chunks, and `Scene` nests the results into a complete file. The
 * fixture turns such bytes into a database and a database back into bytes, so a test can compare
 * whole files as strings. It keeps each database it creates in one list, which is emptied of its
 * resources only at the end of the test.
 */
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "tests/zemioplugins/wxs/chunk_fixture.h"
#include "zemfilesdk/platform/temporary_file.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/keyframer.h"

/// Functions that return the bytes of WXS files, and a fixture that loads databases from them.
namespace database_fixture {

using namespace zemsdk_vq_infra;
using Bytes = std::string;
using chunk_test::Chunk;
using chunk_test::Codes;
using chunk_test::TakeErrors;
using Names = std::vector<std::string>;

template <class T>
Bytes Raw(T value)
{
    // The explicit length keeps zero bytes. The byte order is the host's: on a little-endian
    // machine, `Word(5)` gives 05 00.
    return {reinterpret_cast<const char*>(&value), sizeof value};
}
inline Bytes Word(int value)
{
    // The cast keeps the low 16 bits, so a parent of -1 becomes FF FF.
    return Raw(static_cast<uint16_t>(value));
}
inline Bytes Dword(size_t value)
{
    return Raw(static_cast<uint32_t>(value));
}
inline Bytes Text(const std::string& text)
{
    return text + '\0';
}
inline Bytes Floats(std::initializer_list<float> values)
{
    return {reinterpret_cast<const char*>(values.begin()), values.size() * sizeof(float)};
}

/// Returns what a function prints to its first argument.
template <class Print, class... Arguments>
std::string Printed(Print print, Arguments... arguments)
{
    // Calls with the same template arguments share this file. It isn't truncated, so older, longer
    // output may remain behind the new text.
    static const auto file = platform::TemporaryFile::Make("", "printed");
    FILE* const stream = file->GetStream();
    std::rewind(stream);
    print(stream, arguments...);
    // The position after printing is the length of the new text, which excludes such remains.
    std::string text(size_t(std::ftell(stream)), '\0');
    std::rewind(stream);
    text.resize(std::fread(text.data(), 1, text.size(), stream));
    return text;
}

inline Bytes Object(const std::string& name, const Bytes& content)
{
    return Chunk(NAMED_OBJECT, Text(name) + content);
}
inline Bytes Material(const std::string& name)
{
    return Chunk(MAT_ENTRY, Chunk(MAT_NAME, Text(name)));
}
// The parent comes last in the record, after both flags, unlike in the parameter list.
inline Bytes Header(const std::string& name, int parent, int flags1 = 0, int flags2 = 0)
{
    return Chunk(NODE_HDR, Text(name) + Word(flags1) + Word(flags2) + Word(parent));
}
inline Bytes Node(ulongwxs tag, int id, const std::string& name, int parent = -1, const Bytes& rest = "")
{
    return Chunk(tag, Chunk(NODE_ID, Word(id)) + Header(name, parent) + rest);
}
inline Bytes Instance(const std::string& name)
{
    return Chunk(INSTANCE_NAME, Text(name));
}

inline Bytes Scene(const Bytes& objects, const Bytes& keyframer, int length = 30)
{
    return Chunk(M3DMAGIC, Chunk(M3D_VERSION, Dword(3)) +
                               Chunk(MDATA, Chunk(MESH_VERSION, Dword(3)) + objects) +
                               Chunk(KFDATA, Chunk(KFHDR, Word(5) + Text("") + Dword(length)) + keyframer));
}

/// Creates databases, and releases them when the test ends.
class DatabaseTest : public chunk_test::ChunkFixture {
protected:
    void TearDown() override
    {
        for (databasewxs*& database : mDatabases) ReleaseDatabasewxs(&database);
        ChunkFixture::TearDown();
    }

    databasewxs* Empty()
    {
        // The new element starts as null. Callers get a copy of the pointer, which stays usable
        // when the vector grows.
        InitDatabasewxs(&mDatabases.emplace_back());
        return mDatabases.back();
    }

    databasewxs* Create(ulongwxs kind = WXS_SCENE_FILE)
    {
        // Listed before its type is set, so it's released even if the kind is rejected.
        databasewxs* database = Empty();
        CreateNewDatabasewxs(database, kind);
        return database;
    }

    databasewxs* Load(const Bytes& bytes)
    {
        databasewxs* database = Empty();
        ConnectDatabasewxs(Open(bytes), database);
        return database;
    }

    // Saving can modify the database, for example by setting its version numbers to release 2.
    Bytes Save(databasewxs* database)
    {
        return Written([&] { SaveDatabasewxs(GetCurrentFilewxs(), database); });
    }

private:
    std::vector<databasewxs*> mDatabases;
};

}  // namespace database_fixture
