#pragma once

#include <cstdio>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// In a file a node names its parent by id; in memory by a PARENT_NAME under its NODE_HDR, which is never
// written. These translate between the two through one process-wide list.

/// The id of a node that has none, and the parent id of one without a parent.
enum : ushortwxs { WXS_NO_NODE = 0xFFFF };

/// A node in the list of the hierarchy.
struct hierentrywxs {
    ushortwxs id;
    ulongwxs tag;
    char* name;
    char* instance;  ///< May be null.
    ushortwxs parentid;
    hierentrywxs* next;
};

/// A null name adds nothing.
ZEMSDK_API void AddParentNamewxs(chunkwxs* chunk, const char* name);
/// The buffer has 23 bytes.
ZEMSDK_API void GetParentNamewxs(chunkwxs* chunk, char* buffer);

/// From ids to names, after loading.
ZEMSDK_API void MakeParentNameswxs(databasewxs* database);
/// From names to ids, before saving.
ZEMSDK_API void AssignNodeIdswxs(databasewxs* database);

/// The ambient node has no part in the hierarchy.
ZEMSDK_API int IsNodeTagwxs(ulongwxs tag);
ZEMSDK_API void AddHierarchyEntrywxs(chunkwxs* node);
ZEMSDK_API void BuildHierarchywxs(databasewxs* database);
ZEMSDK_API void ReleaseHierarchywxs();
ZEMSDK_API void FreeHierarchywxs();

ZEMSDK_API void PrintHierarchyListwxs(FILE* stream);
ZEMSDK_API void PrintHierarchyTreewxs(FILE* stream);
ZEMSDK_API void PrintHierarchyBranchwxs(FILE* stream, const hierentrywxs* entry, int depth);

}  // namespace zemsdk_vq_infra
