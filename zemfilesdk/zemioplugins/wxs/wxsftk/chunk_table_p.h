#pragma once

#include <cstddef>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_table.h"

namespace zemsdk_vq_infra::wxsftk {

// The table of known tags. It contains the name of each tag. It also specifies the rank of chunks with this
// tag among their siblings, the type of their record, and where their children start in the file.

constexpr int kRankCount = 36;
constexpr int kMaxFields = 6;

/// A field of a record, `offset` bytes after the start of the record in memory.
struct Field {
    enum Kind : ubytewxs {
        kPlain,         ///< `size` bytes that are the same in memory and in the file.
        kText,          ///< A `char*` to a text with at most `size` characters.
        kFixedText,     ///< Like `kText`, but the text always occupies `size` + 1 bytes in the file.
        kChunkText,     ///< A `char*` to a text that is limited only by the size of the chunk.
        kMemoryText,    ///< A `char*` to a text that isn't stored in files.
        kArray,         ///< An `arraydatawxs` with items of `size` bytes. The file contains their count.
        kFillingArray,  ///< Like `kArray`, but the file contains no count: the items fill the chunk.
        kContent,       ///< A `blockdatawxs` with all bytes after the header of the chunk.
        kTrack,         ///< A `trackdatawxs` with values of `size` bytes.
        kNameTrack,     ///< Like `kTrack`, but each value is a name, which the file stores as a text.
    };

    Kind kind;
    size_t offset;
    size_t size;
};

/// A type of record: its size in memory, and its fields in the order of the file. Unused elements of `fields`
/// are plain fields of 0 bytes.
struct Layout {
    enum Form : ubytewxs { kNone, kRawBytes, kFields };

    Form form;
    size_t size;
    Field fields[kMaxFields];

    /// Whether the record consists of all bytes after the header of the chunk, including those of any
    /// children.
    bool IsWholeContent() const
    {
        return form == kRawBytes || (form == kFields && fields[0].kind == Field::kContent);
    }
};

/// The position at which the children of a chunk start in the file. A `kLeaf` has no children.
enum SubChunks : ubytewxs { kLeaf, kAfterHeader, kAfterRecord, kAfterDword };

extern const Layout kRaw;

struct TagInfo {
    ulongwxs tag;
    const char* name;
    ubytewxs rank = 0;
    SubChunks subChunks = kLeaf;
    const Layout* layout = &kRaw;
};

/// Returns the description of a tag. Chunks with an unknown tag have a raw record and no children.
const TagInfo& GetTagInfo(ulongwxs tag);

inline const Layout& LayoutOf(ulongwxs tag)
{
    return *GetTagInfo(tag).layout;
}

}  // namespace zemsdk_vq_infra::wxsftk
