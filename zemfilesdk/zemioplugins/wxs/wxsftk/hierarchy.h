#pragma once

#include <cstdio>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// The hierarchy of animated nodes. In a file, each node contains the id of its parent. Old programs write no
// ids, so the id of a node is then its index among all nodes. In memory, the NODE_HDR of a node has a
// PARENT_NAME chunk with the name of the parent. This chunk is never written to a file.
//
// `MakeParentNameswxs` and `AssignNodeIdswxs` convert between ids and names. They use the same list of nodes
// as `BuildHierarchywxs`, and leave this list empty.

/// The value of `hierentrywxs::id` if a node has no id yet, and of `hierentrywxs::parentid` if it has no
/// parent.
enum : ushortwxs { WXS_NO_NODE = 0xFFFF };

/// An entry in the list of nodes.
struct hierentrywxs {
    ushortwxs id;
    ulongwxs tag;
    char* name;
    char* instance;  ///< The name of the instance of a mesh, or null.
    ushortwxs parentid;
    hierentrywxs* next;
};

/// Adds a PARENT_NAME chunk with this name. Does nothing if `name` is null.
ZEMSDK_API void AddParentNamewxs(chunkwxs* chunk, const char* name);
/// Copies the name of the parent into `buffer`, which must have at least 23 bytes. The name is empty if there
/// is no PARENT_NAME chunk.
ZEMSDK_API void GetParentNamewxs(chunkwxs* chunk, char* buffer);

/// Converts the parent ids of all nodes to names. `ConnectDatabasewxs` calls this when it has loaded a file.
ZEMSDK_API void MakeParentNameswxs(databasewxs* database);
/// Assigns new ids to all nodes, and converts the names of their parents to these ids. `SaveDatabasewxs`
/// calls this before it writes a file.
ZEMSDK_API void AssignNodeIdswxs(databasewxs* database);

/// Whether nodes with this tag belong to the hierarchy. The node of the ambient light doesn't.
ZEMSDK_API int IsNodeTagwxs(ulongwxs tag);
ZEMSDK_API void AddHierarchyEntrywxs(chunkwxs* node);
ZEMSDK_API void BuildHierarchywxs(databasewxs* database);
ZEMSDK_API void ReleaseHierarchywxs();
ZEMSDK_API void FreeHierarchywxs();

ZEMSDK_API void PrintHierarchyListwxs(FILE* stream);
ZEMSDK_API void PrintHierarchyTreewxs(FILE* stream);
ZEMSDK_API void PrintHierarchyBranchwxs(FILE* stream, const hierentrywxs* entry, int depth);

}  // namespace zemsdk_vq_infra
