// The lists of a database, and functions that find, add, copy and delete the chunks in these lists.

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/keyframer.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

struct databaseindexwxs {
    struct Named {
        chunkwxs* first;
        bool hasNamesakes;
    };

    /// Tables that speed up searching a list.
    struct Lookup {
        /// Maps each name to the first chunk with this name. The function `Key` creates the keys. They also
        /// contain the lowest byte of the tag, since nodes with different tags can have the same name.
        std::unordered_map<std::string, Named> names;
        bool namesAreCurrent = false;
        /// Whether `names` has been updated for all changes that made the list stale. If not, `names` has to
        /// be rebuilt too.
        bool namesIncludeChanges = false;
        /// For each kind of chunk, such as camera nodes, the entries of this kind in the order of the list.
        /// With them, a chunk is found by its index among the chunks of its kind. The key is a tag or an
        /// `ObjectKind`. Each selection is created on first use.
        std::map<ulongwxs, std::vector<const chunklistentrywxs*>> selections;
        /// The target node for each camera or spotlight node that has one. Created on first use.
        std::optional<std::unordered_map<const chunkwxs*, chunkwxs*>> targets;
    };

    Lookup objects, materials, nodes;
};

namespace {

using Lookup = databaseindexwxs::Lookup;
using Selection = std::vector<const chunklistentrywxs*>;

struct ListKind {
    ulongwxs section;
    ulongwxs firstTag, lastTag;
    bool (*check)(const databasewxs*);
    bool databasewxs::*stale;
    chunklistwxs* databasewxs::*list;
    Lookup databaseindexwxs::*lookup;

    bool Lists(ulongwxs tag) const { return tag >= firstTag && tag <= lastTag; }
};

// clang-format off
constexpr ListKind kObjects   = {MDATA,  NAMED_OBJECT,     NAMED_OBJECT,       CheckDatabase,
                                 &databasewxs::objectliststale,   &databasewxs::objectlist,   &databaseindexwxs::objects};
constexpr ListKind kMaterials = {MDATA,  MAT_ENTRY,        MAT_ENTRY,          CheckMaterialDatabase,
                                 &databasewxs::materialliststale, &databasewxs::materiallist, &databaseindexwxs::materials};
constexpr ListKind kNodes     = {KFDATA, AMBIENT_NODE_TAG, SPOTLIGHT_NODE_TAG, CheckDatabase,
                                 &databasewxs::nodeliststale,     &databasewxs::nodelist,     &databaseindexwxs::nodes};
// clang-format on

const ListKind& KindOfList(ulongwxs tag)
{
    if (kObjects.Lists(tag)) return kObjects;
    return kMaterials.Lists(tag) ? kMaterials : kNodes;
}

std::string Key(ulongwxs tag, const std::string& name)
{
    return static_cast<char>(tag) + name;
}

/// Gives access to one of the lists of a database. Call `ListKind::check` for the database first.
class List {
public:
    List(databasewxs* database, const ListKind& kind)
        : mKind(kind), mTop(database->topchunk), mStale(database->*kind.stale), mList(database->*kind.list),
          mLookup(IndexOf(database).*kind.lookup)
    {
        if (mStale && !mLookup.namesIncludeChanges) mLookup.namesAreCurrent = false;
    }

    /// Returns the list, after rebuilding it if it is stale. Returns null after a failure. The list then
    /// stays marked as stale, so that an incomplete list is never used.
    const chunklistwxs* Entries()
    {
        if (mStale || mList == nullptr) Rebuild();
        return mStale ? nullptr : mList;
    }

    chunkwxs* Find(ulongwxs tag, const std::string& name)
    {
        if (!mLookup.namesAreCurrent && !HashNames()) return nullptr;
        const auto found = mLookup.names.find(Key(tag, name));
        return found != mLookup.names.end() && found->second.first->tag == tag ? found->second.first
                                                                               : nullptr;
    }

    /// Returns the entries whose chunk passes `test`. Stores them under `key`, so that later calls with this
    /// key are fast. Rebuilding the list deletes the stored entries.
    template <class Test>
    const Selection& Select(ulongwxs key, Test test)
    {
        static const auto& kNone = *new Selection;
        const chunklistwxs* entries = Entries();
        if (entries == nullptr) return kNone;
        const auto [selection, isNew] = mLookup.selections.try_emplace(key);
        for (ulongwxs i = 0; isNew && i < entries->count; ++i) {
            const chunklistentrywxs& entry = entries->list[i];
            if (entry.chunk != nullptr && test(entry.chunk)) selection->second.push_back(&entry);
        }
        return selection->second;
    }

    /// Returns the target node of a camera or spotlight node, or null. The two nodes have the same name. If
    /// several cameras have this name, the first one gets the first target with the name, the second one the
    /// second target, and so on. If there are too few targets, the remaining cameras share the last one.
    chunkwxs* FindTarget(const chunkwxs* node)
    {
        const chunklistwxs* entries = Entries();
        if (entries == nullptr) return nullptr;
        if (!mLookup.targets) HashTargets(*entries);
        const auto found = mLookup.targets->find(node);
        return found != mLookup.targets->end() ? found->second : nullptr;
    }

    /// Returns the parent for new chunks of this list. Creates it if it is missing.
    chunkwxs* Container() { return mTop->tag == MLIBMAGIC ? mTop : FindOrAddSection(mTop, mKind.section); }

    void Changed() { mStale = mLookup.namesIncludeChanges = true; }

    /// Updates `names` after `chunk` was added. If another chunk has the same name, `names` has to be
    /// rebuilt, since only the order in the tree shows which of them is the first.
    void Added(chunkwxs* chunk)
    {
        Changed();
        if (!mLookup.namesAreCurrent) return;
        mLookup.namesAreCurrent =
            !ftkerrwxs && mLookup.names.insert({Key(chunk->tag, ListName(chunk)), {chunk, false}}).second;
    }

    /// Updates `names` before `chunk` is deleted. If another chunk has the same name, `names` has to be
    /// rebuilt to find the chunk that is then the first.
    void Removing(chunkwxs* chunk)
    {
        Changed();
        if (!mLookup.namesAreCurrent) return;
        const auto found = mLookup.names.find(Key(chunk->tag, ListName(chunk)));
        mLookup.namesAreCurrent =
            found != mLookup.names.end() && found->second.first == chunk && !found->second.hasNamesakes;
        if (mLookup.namesAreCurrent) mLookup.names.erase(found);
    }

private:
    static databaseindexwxs& IndexOf(databasewxs* database)
    {
        if (database->index == nullptr) database->index = new databaseindexwxs;
        return *database->index;
    }

    /// Returns the chunks for the list, in the order of the tree. Leaves out chunks that are nested in
    /// another listed chunk: deleting the outer chunk would free them, and the list would still point to
    /// them.
    std::vector<chunkwxs*> Members() const
    {
        std::vector<chunkwxs*> members;
        for (chunkwxs* parent : {FindSection(mTop, mKind.section), mTop->tag == MLIBMAGIC ? mTop : nullptr}) {
            for (chunkwxs* child : Children(parent)) {
                if (mKind.Lists(child->tag)) members.push_back(child);
            }
        }
        return members;
    }

    void Rebuild()
    {
        const std::vector<chunkwxs*> members = Members();
        mLookup.selections.clear();
        mLookup.targets.reset();
        ReleaseChunkListwxs(&mList);
        InitChunkListwxs(&mList, static_cast<ulongwxs>(members.size()));
        for (size_t i = 0; i < members.size() && !ftkerrwxs; ++i) {
            chunkwxs* chunk = members[i];
            if (kNodes.Lists(chunk->tag) && FindInside(chunk, NODE_HDR) == nullptr) continue;
            if (chunk->tag == MAT_ENTRY && !Require(FindInside(chunk, MAT_NAME) != nullptr)) break;
            mList->list[i] = {DuplicateText(ListName(chunk).c_str()), chunk};
        }
        mStale = ftkerrwxs;
        mLookup.namesIncludeChanges = false;
    }

    bool HashNames()
    {
        const chunklistwxs* entries = Entries();
        if (entries == nullptr) return false;
        mLookup.names.clear();
        mLookup.names.reserve(entries->count);
        for (ulongwxs i = 0; i < entries->count; ++i) {
            const auto& [name, chunk] = entries->list[i];
            if (chunk == nullptr) continue;
            const auto [place, isNew] = mLookup.names.insert({Key(chunk->tag, name), {chunk, false}});
            place->second.hasNamesakes = !isNew;
        }
        return mLookup.namesAreCurrent = true;
    }

    void HashTargets(const chunklistwxs& entries)
    {
        std::unordered_map<std::string, std::vector<chunkwxs*>> targets;
        std::unordered_map<std::string, size_t> counts;
        const chunklistentrywxs* const end = entries.list + entries.count;
        for (const chunklistentrywxs* entry = entries.list; entry != end; ++entry) {
            if (entry->chunk != nullptr) targets[Key(entry->chunk->tag, entry->name)].push_back(entry->chunk);
        }
        mLookup.targets.emplace();
        for (const chunklistentrywxs* entry = entries.list; entry != end; ++entry) {
            const ulongwxs tag = entry->chunk != nullptr ? TargetTag(entry->chunk->tag) : NULL_CHUNK;
            const auto found = tag != NULL_CHUNK ? targets.find(Key(tag, entry->name)) : targets.end();
            if (found == targets.end()) continue;
            const size_t number = counts[found->first]++;
            (*mLookup.targets)[entry->chunk] = found->second[std::min(number, found->second.size() - 1)];
        }
    }

    const ListKind& mKind;
    chunkwxs* const mTop;
    bool& mStale;
    chunklistwxs*& mList;
    Lookup& mLookup;
};

const chunklistwxs* Update(databasewxs* database, const ListKind& kind)
{
    return kind.check(database) ? List(database, kind).Entries() : nullptr;
}

void MarkStale(databasewxs* database, const ListKind& kind)
{
    if (!Require(database != nullptr)) return;
    database->*kind.stale = true;
    if (database->index != nullptr) (database->index->*kind.lookup).namesIncludeChanges = false;
}

chunkwxs* FindByName(databasewxs* database, const ListKind& kind, ulongwxs tag, const char* name)
{
    return Require(name != nullptr) && kind.check(database) ? List(database, kind).Find(tag, name) : nullptr;
}

bool Holds(chunkwxs* object, ulongwxs tag)
{
    return FindInside(tag == DL_SPOTLIGHT ? FindInside(object, N_DIRECT_LIGHT) : object, tag) != nullptr;
}

/// For each `ObjectKind`, the tag of a chunk that objects of this kind contain.
constexpr ulongwxs kObjectTags[] = {N_TRI_OBJECT, N_CAMERA, N_DIRECT_LIGHT, DL_SPOTLIGHT};

/// Returns the objects of this kind, or null if `CheckDatabase` fails.
const Selection* SelectObjects(databasewxs* database, ObjectKind kind)
{
    if (!CheckDatabase(database)) return nullptr;
    const auto row = static_cast<ulongwxs>(kind);
    return &List(database, kObjects).Select(row, [=](chunkwxs* object) {
        return Holds(object, kObjectTags[row]) &&
               !(kind == ObjectKind::kOmnilight && Holds(object, DL_SPOTLIGHT));
    });
}

/// Returns the nodes with the tag, or null if `CheckDatabase` fails.
const Selection* SelectNodes(databasewxs* database, ulongwxs tag)
{
    if (!CheckDatabase(database)) return nullptr;
    return &List(database, kNodes).Select(tag, [=](const chunkwxs* node) { return node->tag == tag; });
}

ulongwxs CountOf(const Selection* selection)
{
    return selection != nullptr ? static_cast<ulongwxs>(selection->size()) : 0;
}

chunkwxs* ChunkAt(const Selection* selection, ulongwxs index)
{
    return index < CountOf(selection) ? (*selection)[index]->chunk : nullptr;
}

void CopyNames(const Selection* selection, namelistwxs** names)
{
    if (!Require(names != nullptr) || ftkerrwxs) return;
    InitNameListwxs(names, CountOf(selection));
    for (ulongwxs i = 0; i < CountOf(selection) && !ftkerrwxs; ++i) {
        (*names)->list[i] = DuplicateText((*selection)[i]->name);
    }
}

chunkwxs* Begin(databasewxs* database, ulongwxs tag, const std::string& name, Replace replace,
                ChunkPtr& extendedData)
{
    List list(database, KindOfList(tag));
    chunkwxs* chunk = list.Find(tag, name);
    extendedData = CopyOf(FindInside(chunk, XDATA_SECTION));
    if (ftkerrwxs) return nullptr;

    if (chunk != nullptr) list.Removing(chunk);
    if (chunk != nullptr && replace == Replace::kInPlace) {
        EmptyChunk(chunk);
    } else {
        if (chunk != nullptr) DeleteChunkwxs(chunk);
        chunk = AddChunk(list.Container(), tag);
        if (chunk == nullptr) return nullptr;
    }
    SetText(tag == MAT_ENTRY ? AddChunk(chunk, MAT_NAME) : chunk, name.c_str());
    list.Added(chunk);
    if (!ftkerrwxs) return chunk;
    // Delete the chunk if its name couldn't be set. Without a name, the list couldn't be rebuilt, and a saved
    // file couldn't be read.
    DeleteChunkwxs(chunk);
    return nullptr;
}

/// Returns the target node that belongs to a camera or spotlight node with this tag and name. Returns null if
/// there is none.
chunkwxs* FindTarget(databasewxs* database, ulongwxs nodeTag, const std::string& name)
{
    const ulongwxs tag = TargetTag(nodeTag);
    return tag != NULL_CHUNK && !ftkerrwxs ? FindKfNodeByNamewxs(database, name.c_str(), tag) : nullptr;
}

void DeleteNode(databasewxs* database, chunkwxs* node)
{
    if (node == nullptr) return;
    DeleteListed(database, FindTarget(database, node->tag, ListName(node)));
    if (!ftkerrwxs) DeleteListed(database, node);
}

void CopyNode(databasewxs* target, databasewxs* source, chunkwxs* node)
{
    if (node == nullptr) return;
    const ulongwxs tag = node->tag;
    const std::string name = ListName(node);
    CopyListed(target, node);
    if (chunkwxs* aim = FindTarget(source, tag, name)) {
        CopyListed(target, aim);
    } else {
        DeleteListed(target, FindTarget(target, tag, name));
    }
}

}  // namespace

std::string wxsftk::ListName(chunkwxs* chunk)
{
    if (chunk->tag == NAMED_OBJECT) return GetText(chunk);
    if (chunk->tag == MAT_ENTRY) return GetText(FindInside(chunk, MAT_NAME));

    const auto* header = Record<nodehdrdatawxs>(FindInside(chunk, NODE_HDR));
    std::string name = header != nullptr && header->name != nullptr ? header->name : "";
    if (chunkwxs* instance = chunk->tag == OBJECT_NODE_TAG ? FindInside(chunk, INSTANCE_NAME) : nullptr) {
        name.append(".").append(GetText(instance));
    }
    return name;
}

void wxsftk::ReleaseLists(databasewxs* database)
{
    delete database->index;
    database->index = nullptr;
    for (const ListKind* kind : {&kObjects, &kMaterials, &kNodes}) {
        if (database->*kind->list != nullptr) ReleaseChunkListwxs(&(database->*kind->list));
        MarkStale(database, *kind);
    }
}

ulongwxs wxsftk::CountObjects(databasewxs* database, ObjectKind kind)
{
    return CountOf(SelectObjects(database, kind));
}

chunkwxs* wxsftk::FindObject(databasewxs* database, ObjectKind kind, ulongwxs index)
{
    return ChunkAt(SelectObjects(database, kind), index);
}

void wxsftk::GetObjectNames(databasewxs* database, ObjectKind kind, namelistwxs** names)
{
    CopyNames(SelectObjects(database, kind), names);
}

chunkwxs* wxsftk::BeginObject(databasewxs* database, const char* name, Replace replace,
                              ChunkPtr& extendedData)
{
    return Begin(database, NAMED_OBJECT, name, replace, extendedData);
}

chunkwxs* wxsftk::BeginMaterial(databasewxs* database, const char* name, ChunkPtr& extendedData)
{
    return Begin(database, MAT_ENTRY, name, Replace::kInPlace, extendedData);
}

void wxsftk::AddNodeToIndex(databasewxs* database, chunkwxs* node)
{
    if (node != nullptr) List(database, kNodes).Added(node);
}

chunkwxs* wxsftk::FindTargetOf(databasewxs* database, const chunkwxs* node)
{
    return CheckDatabase(database) ? List(database, kNodes).FindTarget(node) : nullptr;
}

void wxsftk::DeleteListed(databasewxs* database, chunkwxs* chunk)
{
    if (chunk == nullptr) return;
    List(database, KindOfList(chunk->tag)).Removing(chunk);
    DeleteChunkwxs(chunk);
}

void wxsftk::CopyListed(databasewxs* target, chunkwxs* chunk)
{
    if (chunk == nullptr) return;
    // Copy first, since `chunk` can be the chunk that the copy replaces.
    ChunkPtr copy = CopyOf(chunk);
    if (ftkerrwxs) return;
    List list(target, KindOfList(copy->tag));
    chunkwxs* old = list.Find(copy->tag, ListName(copy.get()));
    chunkwxs* container = list.Container();
    if (ftkerrwxs) return;
    DeleteListed(target, old);
    list.Added(Attach(container, std::move(copy)));
}

void UpdateObjectListwxs(databasewxs* database)
{
    Update(database, kObjects);
}
void UpdateMaterialListwxs(databasewxs* database)
{
    Update(database, kMaterials);
}
void UpdateNodeListwxs(databasewxs* database)
{
    Update(database, kNodes);
}

void MarkObjectListStalewxs(databasewxs* database)
{
    MarkStale(database, kObjects);
}
void MarkMaterialListStalewxs(databasewxs* database)
{
    MarkStale(database, kMaterials);
}
void MarkNodeListStalewxs(databasewxs* database)
{
    MarkStale(database, kNodes);
}

void FindNamedObjectwxs(databasewxs* database, const char* name, chunkwxs** found)
{
    if (Require(found != nullptr)) *found = FindByName(database, kObjects, NAMED_OBJECT, name);
}

chunkwxs* FindNamedObjectByIndexwxs(databasewxs* database, ulongwxs tag, ulongwxs index)
{
    if (tag == N_TRI_OBJECT) return FindObject(database, ObjectKind::kMesh, index);
    if (tag == N_CAMERA) return FindObject(database, ObjectKind::kCamera, index);
    if (tag == DL_SPOTLIGHT) return FindObject(database, ObjectKind::kSpotlight, index);
    if (!CheckDatabase(database)) return nullptr;

    List list(database, kObjects);
    const auto holds = [=](chunkwxs* object) { return Holds(object, tag); };
    if (tag == N_DIRECT_LIGHT) return ChunkAt(&list.Select(tag, holds), index);

    // For other tags, search all objects instead of storing a selection. Chunks with these tags, such as
    // extended data, can be added and deleted without marking the list as stale, so a selection could be
    // outdated.
    const chunklistwxs* objects = list.Entries();
    for (ulongwxs i = 0; objects != nullptr && i < objects->count; ++i) {
        if (holds(objects->list[i].chunk) && index-- == 0) return objects->list[i].chunk;
    }
    return nullptr;
}

void FindMaterialByNamewxs(databasewxs* database, const char* name, chunkwxs** found)
{
    if (Require(found != nullptr)) *found = FindByName(database, kMaterials, MAT_ENTRY, name);
}

chunkwxs* GetMaterialChunkByIndexwxs(databasewxs* database, ulongwxs index)
{
    const chunklistwxs* materials = Update(database, kMaterials);
    return materials != nullptr && index < materials->count ? materials->list[index].chunk : nullptr;
}

chunkwxs* FindKfNodeByIndexwxs(databasewxs* database, ulongwxs index, ulongwxs tag)
{
    return ChunkAt(SelectNodes(database, tag), index);
}

chunkwxs* FindKfNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag)
{
    return FindByName(database, kNodes, tag, name);
}

ulongwxs CountNodesOfTagwxs(databasewxs* database, ulongwxs tag)
{
    return CountOf(SelectNodes(database, tag));
}

void GetNodeNameListwxs(databasewxs* database, ulongwxs tag, namelistwxs** names)
{
    CopyNames(SelectNodes(database, tag), names);
}

void DeleteObjectByIndexwxs(databasewxs* database, ulongwxs tag, ulongwxs index)
{
    DeleteListed(database, FindNamedObjectByIndexwxs(database, tag, index));
}

void DeleteObjectByNamewxs(databasewxs* database, const char* name)
{
    DeleteListed(database, FindByName(database, kObjects, NAMED_OBJECT, name));
}

void DeleteKfNodeByIndexwxs(databasewxs* database, ulongwxs index, ulongwxs tag)
{
    DeleteNode(database, FindKfNodeByIndexwxs(database, index, tag));
}

void DeleteKfNodeByNamewxs(databasewxs* database, const char* name, ulongwxs tag)
{
    DeleteNode(database, FindKfNodeByNamewxs(database, name, tag));
}

void CopyObjectByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs tag, ulongwxs index)
{
    if (CheckDatabase(target)) CopyListed(target, FindNamedObjectByIndexwxs(source, tag, index));
}

void CopyObjectByNamewxs(databasewxs* target, databasewxs* source, const char* name)
{
    if (CheckDatabase(target)) CopyListed(target, FindByName(source, kObjects, NAMED_OBJECT, name));
}

void CopyKfNodeByIndexwxs(databasewxs* target, databasewxs* source, ulongwxs index, ulongwxs tag)
{
    if (CheckDatabase(target)) CopyNode(target, source, FindKfNodeByIndexwxs(source, index, tag));
}

void CopyKfNodeByNamewxs(databasewxs* target, databasewxs* source, const char* name, ulongwxs tag)
{
    if (CheckDatabase(target)) CopyNode(target, source, FindKfNodeByNamewxs(source, name, tag));
}

}  // namespace zemsdk_vq_infra
