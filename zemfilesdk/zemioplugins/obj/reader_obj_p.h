#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/base/renaming_strategy.h"
#include "zemfilesdk/math/vector.h"
#include "zemfilesdk/zemioplugins/obj/reader_obj.h"
#include "zemfilesdk/zemioplugins/text_lines_p.h"
#include "zemfilesdk/zemioplugins/texture_file_search_p.h"

namespace zemsdk_vq_infra {

constexpr const char* kDefaultGroup = "default";

/// The indices of the vertex (`v`), UV (`vt`) and normal (`vn`) of a corner. `ParseVertexGroup` sets them to
/// the indices in the file, where 0 means none. `ParseObjFace` replaces them with zero-based indices in
/// `KState::vertices`, `uvs` and `normals`, where -1 means none.
struct KZemReaderObj::KIndexGroup {
    int v = 0;
    int vt = 0;
    int vn = 0;
};

/// A material from a library, and its diffuse texture if it has one.
struct KObjMaterial {
    KZemSurfaceMaterial* material = nullptr;
    KZemTexture* texture = nullptr;
    /// Whether a geometry in the scene uses the material.
    bool isUsed = false;
};

/// A face in a `KObjMesh`. `KObjMesh::corners` contains the corners of all faces, in the order of the faces.
struct KZemReaderObj::KObjFace {
    int cornerCount;
    /// Index in `KObjMesh::runs`.
    int run;
};

/// The faces of a group, from which a mesh is created.
struct KZemReaderObj::KObjMesh {
    /// Consecutive faces with the same smoothing group and the same material.
    struct KRun {
        int smoothingGroup;
        KObjMaterial* material;
        int firstFace;
        int firstCorner;
    };

    /// Sorts the faces by smoothing group. Faces in the same smoothing group keep their order.
    void SortBySmoothingGroup();
    void Append(const KObjMesh& other);

    /// The name of the group, as spelled when it first occurs in the file. Group names are case-insensitive.
    std::string name;
    std::vector<KRun> runs;
    std::deque<KObjFace> faces;
    std::deque<KIndexGroup> corners;
};

struct KZemReaderObj::KObjSurf {
    enum EType { eNone, eBasisMatrix, eBezier, eBSpline, eCardinal, eTaylor };

    EType type = eNone;
    bool isRational = false;
    int degreeU = 0;
    int degreeV = 0;
    KObjMaterial* material = nullptr;
    /// The indices of the control points in `KState::vertices`. They form a grid that is stored row by row.
    /// Along each row, u increases.
    std::vector<int> vertices;
    std::vector<double> knotsU;
    std::vector<double> knotsV;
};

struct KZemReaderObj::KState {
    struct KLibrary {
        KTextLines lines;
        KString folder;
    };

    /// Where a material is defined: the library, and the position after the "newmtl" line.
    struct KDefinition {
        KLibrary* library;
        KTextLines::KPosition position;
    };

    /// Returns the name in lower case, as a key for case-insensitive searches.
    static std::string MakeKey(std::string name)
    {
        std::transform(name.begin(), name.end(), name.begin(), KToLower);
        return name;
    }

    KTextLines lines;
    std::string joinedKeyword;
    std::string joinedLine;
    std::string message;
    std::unordered_set<std::string> reported;
    /// Whether `message` already mentions vertex colors.
    bool hasVertexColors = false;
    /// Whether `message` already mentions faces that refer to missing vertices, UVs or normals.
    bool hasMissingReferences = false;
    KNumberRenamingStrategy nodeNames;

    // The vertices, UVs and normals of the file. They are stored in deques, because a vector copies all items
    // whenever it needs more memory.
    std::deque<KZemVector4> vertices;
    std::deque<KZemVector2> uvs;
    std::deque<std::array<double, 3>> normals;

    struct KSurfaceNode {
        KZemNode* node;
        std::string group;
    };

    std::deque<KObjMesh> groups;
    std::unordered_map<std::string, KObjMesh*> groupsByKey;
    /// The nodes of surfaces. They are named after their groups, but only when the whole file has been read:
    /// `JoinObjects` can change the groups until then.
    std::vector<KSurfaceNode> surfaces;
    /// Whether each mesh gets only the vertices and UVs that its faces use, instead of all vertices and UVs
    /// of the file.
    bool isCompact = false;
    /// A buffer in which `CompactIndices` stores the new index of each vertex or UV. Between calls, all
    /// entries are -1.
    std::vector<int> newIndices;

    KZemTextureFileSearch files;
    std::deque<KLibrary> libraries;
    std::unordered_set<std::string> libraryPaths;
    /// The names of the material libraries that couldn't be opened, as spelled in the file. An entry can
    /// contain several names, because names can contain spaces.
    std::set<std::string> missingLibraries;
    std::unordered_map<std::string, KDefinition> definitions;
    /// Maps the first word of a material name to the whole name. If several names start with this word, the
    /// first one in the libraries counts.
    std::unordered_map<std::string, std::string> definitionsByWord;
    std::unordered_map<std::string, KObjMaterial> materials;
    /// The names of the materials that "usemtl" lines have selected so far. Maps each name in lower case
    /// (`MakeKey`) to its first spelling.
    std::unordered_map<std::string, std::string> usedNames;
    bool hasLibrary = false;
    bool hasTextures = false;

    // The current group, material and so on. Lines such as "g" and "usemtl" set them for the faces and
    // surfaces that follow in the file.

    std::string groupName = kDefaultGroup;
    /// The group that gets the next face. Null if no face has been read since `groupName` was set. `ReadFace`
    /// then finds or creates the group.
    KObjMesh* group = nullptr;
    /// Whether a "g" line has been read. If so, "o" lines are ignored. Otherwise each "o" line starts a
    /// group.
    bool hasGroups = false;
    /// The names of the objects ("o") that have been read, in lower case (`MakeKey`).
    std::unordered_set<std::string> objects;
    int smoothingGroup = 0;
    KObjMaterial* material = nullptr;
    /// The type and the degrees of the surfaces that follow in the file, and whether they are rational.
    /// "cstype" and "deg" lines set these members. The other members aren't used.
    KObjSurf freeForm;
};

}  // namespace zemsdk_vq_infra
