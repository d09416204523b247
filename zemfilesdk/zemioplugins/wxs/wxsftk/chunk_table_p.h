#pragma once

#include <cstddef>
#include <initializer_list>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table.h"

namespace zemsdk_vq_infra::wxsftk {

/// All that the toolkit knows of a tag.

constexpr int kRankCount = 36;

/// A part of a record, at `offset` in it.
struct Field {
    enum Kind : ubytewxs {
        kPlain,         ///< `size` bytes that lie in memory as in the file.
        kText,          ///< A `char*` of at most `size` characters.
        kFixedText,     ///< The same, in `size` + 1 bytes of the file.
        kChunkText,     ///< A `char*` that is no longer than the chunk.
        kMemoryText,    ///< A `char*` that is in no file.
        kArray,         ///< An `arraydatawxs` whose items have `size` bytes.
        kFillingArray,  ///< The same, of as many items as the chunk has room for; the file holds no count.
        kContent,       ///< A `blockdatawxs` of all that follows the chunk's header.
        kTrack,         ///< A `trackdatawxs` whose values have `size` bytes.
        kNameTrack,     ///< The same, with values that the file holds as texts.
    };

    Kind kind;
    size_t offset;
    size_t size;
};

/// A record: its size in memory, and its fields in the order of the file.
struct Layout {
    enum Form : ubytewxs { kNone, kRawBytes, kFields };

    Form form;
    size_t size;
    std::initializer_list<Field> fields;

    /// Whether the record is all that follows the header, any sub-chunks included.
    bool IsWholeContent() const
    {
        return form == kRawBytes || (form == kFields && fields.begin()->kind == Field::kContent);
    }
};

/// Where the sub-chunks start.
enum SubChunks : ubytewxs { kLeaf, kAfterHeader, kAfterRecord, kAfterDword };

extern const Layout kRaw;

struct TagInfo {
    ulongwxs tag;
    const char* name;
    ubytewxs rank = 0;
    SubChunks subChunks = kLeaf;
    const Layout* layout = &kRaw;
};

/// A tag that isn't known is a leaf with a raw record.
const TagInfo& GetTagInfo(ulongwxs tag);

inline const Layout& LayoutOf(ulongwxs tag)
{
    return *GetTagInfo(tag).layout;
}

}  // namespace zemsdk_vq_infra::wxsftk
