#include "zemfilesdk/zemioplugins/wxs/wxsftk/extended_data.h"

#include <algorithm>
#include <optional>
#include <string>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/object_fields_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

chunkwxs* FirstEntry(chunkwxs* chunk)
{
    return FindInside(FindInside(chunk, XDATA_SECTION), XDATA_ENTRY);
}

chunkwxs* NextEntry(const chunkwxs* entry)
{
    return FindNextChunkwxs(entry->next, XDATA_ENTRY, nullptr);
}

ulongwxs CountEntries(chunkwxs* chunk)
{
    ulongwxs count = 0;
    for (const chunkwxs* entry = FirstEntry(chunk); entry != nullptr; entry = NextEntry(entry)) ++count;
    return count;
}

chunkwxs* EntryAt(chunkwxs* chunk, ulongwxs index)
{
    chunkwxs* entry = FirstEntry(chunk);
    for (; entry != nullptr && index > 0; --index) entry = NextEntry(entry);
    return entry;
}

/// Returns the name of the application from the data of an entry, or `std::nullopt` if the data doesn't start
/// with an XDATA_APPNAME chunk.
std::optional<std::string> AppNameIn(const blockdatawxs& block)
{
    if (block.data == nullptr || block.size < kChunkHeaderSize) return std::nullopt;
    ushortwxs tag = 0;
    ulongwxs length = 0;
    std::memcpy(&tag, block.data, sizeof tag);
    std::memcpy(&length, block.data + kChunkLengthOffset, sizeof length);
    if (tag != XDATA_APPNAME || length < kChunkHeaderSize || length > block.size) return std::nullopt;
    ubytewxs* text = block.data + kChunkHeaderSize;
    return std::string(text, std::find(text, block.data + length, 0));
}

std::optional<std::string> AppNameOf(chunkwxs* entry)
{
    if (chunkwxs* chunk = FindInside(entry, XDATA_APPNAME)) {
        std::string name = GetText(chunk);
        FreeFileChunkDatawxs(chunk);
        return name;
    }
    // An entry that was created from a block of bytes has no child chunks until it is saved and loaded again.
    // Before that, its name is only in the block.
    const auto* block = entry->readindex == WXS_NO_FILE ? Record<blockdatawxs>(entry) : nullptr;
    return block != nullptr ? AppNameIn(*block) : std::nullopt;
}

char* DuplicateAppName(chunkwxs* entry)
{
    return DuplicateText(AppNameOf(entry).value_or("").c_str());
}

chunkwxs* EntryOf(chunkwxs* chunk, const char* appName)
{
    for (chunkwxs* entry = FirstEntry(chunk); entry != nullptr && !ftkerrwxs; entry = NextEntry(entry)) {
        if (AppNameOf(entry) == appName && !ftkerrwxs) return entry;
    }
    return nullptr;
}

xdataentrywxs* NewContent(chunkwxs* entry)
{
    if (entry == nullptr || ftkerrwxs) return nullptr;
    const blockdatawxs block = GetChunkContent(entry);
    FreeFileChunkDatawxs(entry);
    xdataentrywxs* content = ftkerrwxs ? nullptr : Allocate<xdataentrywxs>();
    if (content != nullptr) {
        *content = {block.size, block.data};
    } else {
        Freewxs(block.data);
    }
    return content;
}

/// Checks the arguments of a search, and sets `*result` to null. Returns whether the search can start.
template <class T>
bool BeginSearch(T** result, bool hasArguments)
{
    if (result != nullptr) *result = nullptr;
    return Require(result != nullptr && hasArguments) && !ftkerrwxs;
}

chunkwxs* MeshOfName(databasewxs* database, const char* name)
{
    return FindChild(ObjectOfName(database, name), N_TRI_OBJECT);
}

/// Returns the XDATA_SECTION in the chunk. If there is none, adds one to the mesh in the chunk. Returns null
/// if there is no mesh either, or if adding fails.
chunkwxs* FindOrAddSection(chunkwxs* chunk)
{
    if (chunkwxs* section = FindInside(chunk, XDATA_SECTION)) return section;
    chunkwxs* mesh = FindInside(chunk, N_TRI_OBJECT);
    return Require(mesh != nullptr) ? AddChunk(mesh, XDATA_SECTION) : nullptr;
}

}  // namespace

ulongwxs CountXDataEntrieswxs(chunkwxs* chunk)
{
    return Require(chunk != nullptr) ? CountEntries(chunk) : 0;
}

void GetXDataEntryChunkByIndexwxs(chunkwxs* chunk, ulongwxs index, chunkwxs** entry)
{
    if (BeginSearch(entry, chunk != nullptr)) *entry = EntryAt(chunk, index);
}

void FindXDataEntryByAppNamewxs(chunkwxs* section, const char* appName, chunkwxs** entry)
{
    if (BeginSearch(entry, section != nullptr && appName != nullptr)) *entry = EntryOf(section, appName);
}

void GetXDataByIndexwxs(chunkwxs* chunk, ulongwxs index, xdataentrywxs** data)
{
    if (BeginSearch(data, chunk != nullptr)) *data = NewContent(EntryAt(chunk, index));
}

void GetXDataByAppNamewxs(chunkwxs* chunk, const char* appName, xdataentrywxs** data)
{
    if (BeginSearch(data, chunk != nullptr && appName != nullptr))
        *data = NewContent(EntryOf(chunk, appName));
}

void GetXDataAppNameListwxs(chunkwxs* chunk, namelistwxs** names)
{
    if (!Require(chunk != nullptr && names != nullptr) || ftkerrwxs) return;
    InitNameListwxs(names, CountEntries(chunk));
    ulongwxs index = 0;
    for (chunkwxs* entry = FirstEntry(chunk); entry != nullptr && !ftkerrwxs; entry = NextEntry(entry))
        (*names)->list[index++] = DuplicateAppName(entry);
}

void GetXDataAppChunkListwxs(chunkwxs* chunk, chunklistwxs** entries)
{
    if (!Require(chunk != nullptr && entries != nullptr) || ftkerrwxs) return;
    InitChunkListwxs(entries, CountEntries(chunk));
    ulongwxs index = 0;
    for (chunkwxs* entry = FirstEntry(chunk); entry != nullptr && !ftkerrwxs; entry = NextEntry(entry))
        (*entries)->list[index++] = {DuplicateAppName(entry), entry};
}

void PutXDataEntrywxs(chunkwxs* chunk, const char* appName, chunkwxs* entry)
{
    if (!Require(chunk != nullptr && appName != nullptr && entry != nullptr)) return;
    chunkwxs* section = FindOrAddSection(chunk);
    chunkwxs* old = EntryOf(section, appName);
    if (!Require(!ftkerrwxs, ERR_PUT_FAILED) || old == entry) return;
    if (old != nullptr) DeleteChunkwxs(old);
    AddChildOrderedwxs(section, entry);
}

ulongwxs GetObjectXDataCountwxs(databasewxs* database, const char* objectName)
{
    return CountEntries(MeshOfName(database, objectName));
}

void GetObjectXDataByIndexwxs(databasewxs* database, const char* objectName, ulongwxs index,
                              xdataentrywxs** data)
{
    if (BeginSearch(data, database != nullptr))
        *data = NewContent(EntryAt(MeshOfName(database, objectName), index));
}

void GetObjectXDataByAppNamewxs(databasewxs* database, const char* objectName, const char* appName,
                                xdataentrywxs** data)
{
    if (BeginSearch(data, database != nullptr && appName != nullptr))
        *data = NewContent(EntryOf(MeshOfName(database, objectName), appName));
}

}  // namespace zemsdk_vq_infra
