#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"

namespace zemsdk_vq_infra::wxsftk {

// Helpers for the functions that convert meshes, cameras, lights and materials to chunks and back.

/// A table row with the tag of a chunk, and the member of a structure that stores the chunk's value.
template <class Owner, class T>
struct TaggedField {
    ulongwxs tag;
    T Owner::*member;
};

/// Returns the member of `owner` that the table contains for this tag, or null if there is none.
template <class Owner, class T, size_t N>
T* FindField(const TaggedField<Owner, T> (&table)[N], ulongwxs tag, Owner& owner)
{
    for (const auto& row : table) {
        if (row.tag == tag) return &(owner.*row.member);
    }
    return nullptr;
}

/// Adds an empty chunk for each flag of the table that is set in `owner`.
template <class Owner, size_t N>
void AddFlags(chunkwxs* parent, const TaggedField<Owner, ubytewxs> (&table)[N], const Owner& owner)
{
    for (const auto& row : table) {
        if (owner.*row.member != 0) AddChunk(parent, row.tag);
    }
}

/// A copy of a string that always ends with a terminator. The original can lack one, because callers can fill
/// a field such as `meshwxs::name` completely.
template <size_t N>
struct Terminated {
    explicit Terminated(const char (&field)[N]) { CopyText(text, field); }
    char text[N];
};

/// Whether a chunk with this tag can store the string. If the string is too long, records
/// ERR_STRING_TOO_LONG: it could be written to a file, but not read again. Null is valid.
inline bool CheckTextFits(ulongwxs tag, const char* text)
{
    const auto limit = static_cast<ulongwxs>(LayoutOf(tag).fields[0].size);
    if (text != nullptr && !ftkerrwxs) CheckStringLengthwxs(text, limit);
    return !ftkerrwxs;
}

/// Moves the data of a chunk to `data`, and frees the old data there. The chunk has to be a temporary copy,
/// because it loses its data.
inline void MoveBlock(chunkwxs* chunk, ulongwxs& size, ubytewxs*& data)
{
    blockdatawxs* block = Record<blockdatawxs>(chunk);
    if (block == nullptr) return;
    Release(data);
    data = std::exchange(block->data, nullptr);
    size = data != nullptr ? block->size : 0;
}

/// Reads a color with 8 bits per channel. If the chunk is null or contains no color, `color` doesn't change.
inline void GetColor24(chunkwxs* chunk, fcolorwxs& color)
{
    if (const color24wxs* bytes = Record<color24wxs>(chunk))
        color = {bytes->r / 255.0f, bytes->g / 255.0f, bytes->b / 255.0f};
}

/// Returns the bounding box of the vertices. If there are no vertices, returns `std::nullopt` and records
/// ERR_INVALID_DATA.
inline std::optional<boundboxdatawxs> BoxAround(const pointwxs* vertices, size_t count)
{
    if (!Require(count > 0 && vertices != nullptr, ERR_INVALID_DATA)) return std::nullopt;
    boundboxdatawxs box = {vertices[0], vertices[0]};
    for (size_t i = 1; i < count; ++i) {
        for (float pointwxs::*axis : {&pointwxs::x, &pointwxs::y, &pointwxs::z}) {
            box.min.*axis = std::min(box.min.*axis, vertices[i].*axis);
            box.max.*axis = std::max(box.max.*axis, vertices[i].*axis);
        }
    }
    return box;
}

/// Returns the object with this name, or null if there is none.
inline chunkwxs* ObjectOfName(databasewxs* database, const char* name)
{
    chunkwxs* object = nullptr;
    FindNamedObjectwxs(database, name, &object);
    return object;
}

/// Completes functions such as `PutMeshwxs`: attaches the extended data of the replaced object to `parent`.
/// If an error has occurred, also records ERR_PUT_FAILED. Chunks that were added before the error stay in the
/// database.
inline void FinishPut(chunkwxs* parent, ChunkPtr extendedData)
{
    Attach(parent, std::move(extendedData));
    if (ftkerrwxs) PushErrListwxs(ERR_PUT_FAILED);
}

}  // namespace zemsdk_vq_infra::wxsftk
