#pragma once

#include <algorithm>
#include <optional>
#include <utility>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/database_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/primitives.h"

namespace zemsdk_vq_infra::wxsftk {

/// What meshes, cameras, lights and materials share on the way between their fields and their chunks.

/// A row of a table that ties a field of a structure to the chunk that holds it.
template <class Owner, class T>
struct TaggedField {
    ulongwxs tag;
    T Owner::*member;
};

/// The field that the table has for the tag; null when it has none.
template <class Owner, class T, size_t N>
T* FindField(const TaggedField<Owner, T> (&table)[N], ulongwxs tag, Owner& owner)
{
    for (const auto& row : table) {
        if (row.tag == tag) return &(owner.*row.member);
    }
    return nullptr;
}

/// An empty chunk for each flag of the table that isn't 0.
template <class Owner, size_t N>
void AddFlags(chunkwxs* parent, const TaggedField<Owner, ubytewxs> (&table)[N], const Owner& owner)
{
    for (const auto& row : table) {
        if (owner.*row.member != 0) AddChunk(parent, row.tag);
    }
}

/// The text of a caller's field, which may have been filled to its last byte.
template <size_t N>
struct Terminated {
    explicit Terminated(const char (&field)[N]) { CopyText(text, field); }
    char text[N];
};

/// Records ERR_STRING_TOO_LONG for a text that a chunk of that tag would take into a file and never give
/// back. Null fits.
inline bool CheckTextFits(ulongwxs tag, const char* text)
{
    const auto limit = static_cast<ulongwxs>(LayoutOf(tag).fields.begin()->size);
    if (text != nullptr && !ftkerrwxs) CheckStringLengthwxs(text, limit);
    return !ftkerrwxs;
}

/// Moves the bytes out of a chunk that is a private copy, in place of the ones held before.
inline void MoveBlock(chunkwxs* chunk, ulongwxs& size, ubytewxs*& data)
{
    blockdatawxs* block = Record<blockdatawxs>(chunk);
    if (block == nullptr) return;
    Release(data);
    data = std::exchange(block->data, nullptr);
    size = data != nullptr ? block->size : 0;
}

/// Reads a chunk whose record is three bytes; the colour stays when there is none.
inline void GetColor24(chunkwxs* chunk, fcolorwxs& color)
{
    if (const color24wxs* bytes = Record<color24wxs>(chunk))
        color = {bytes->r / 255.0f, bytes->g / 255.0f, bytes->b / 255.0f};
}

/// The box around a mesh's vertices. None are ERR_INVALID_DATA.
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

/// As `FindNamedObjectwxs`.
inline chunkwxs* ObjectOfName(databasewxs* database, const char* name)
{
    chunkwxs* object = nullptr;
    FindNamedObjectwxs(database, name, &object);
    return object;
}

/// The end of a put: what was attached before a failure stays in the database.
inline void FinishPut(chunkwxs* parent, ChunkPtr extendedData)
{
    Attach(parent, std::move(extendedData));
    if (ftkerrwxs) PushErrListwxs(ERR_PUT_FAILED);
}

}  // namespace zemsdk_vq_infra::wxsftk
