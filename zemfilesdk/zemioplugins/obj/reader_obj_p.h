#pragma once

#include <algorithm>
#include <array>
#include <deque>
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

/// A corner: first with the numbers of the file, 0 for none, then with places in the pools, -1 for none.
struct KZemReaderObj::KIndexGroup {
    int v = 0;
    int vt = 0;
    int vn = 0;
};

/// A material that has been read.
struct KObjMaterial {
    KZemSurfaceMaterial* material = nullptr;
    KZemTexture* texture = nullptr;
    /// A geometry of the scene has it.
    bool isUsed = false;
};

/// Its corners follow those of the face before it.
struct KZemReaderObj::KObjFace {
    int cornerCount;
    /// Its place in the runs of the group.
    int run;
};

/// The faces of one group.
struct KZemReaderObj::KObjMesh {
    /// Faces that follow each other and share these.
    struct KRun {
        int smoothingGroup;
        KObjMaterial* material;
        int firstFace;
        int firstCorner;
    };

    /// Faces of one smoothing group keep their order.
    void SortBySmoothingGroup();
    /// Puts the faces of another group behind the own ones.
    void Append(const KObjMesh& other);

    /// As it was spelled first.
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
    /// Places in the vertex pool, with u running fastest.
    std::vector<int> vertices;
    std::vector<double> knotsU;
    std::vector<double> knotsV;
};

struct KZemReaderObj::KState {
    struct KLibrary {
        KTextLines lines;
        KString folder;
    };

    /// The place behind a "newmtl" line.
    struct KDefinition {
        KLibrary* library;
        KTextLines::KPosition position;
    };

    /// Names of groups match without regard to case, and so do those of used materials where a library has no
    /// other of that spelling.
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
    /// Whether the message text already mentions vertex colors.
    bool hasVertexColors = false;
    /// Whether the message text already mentions faces that refer to missing vertices, UVs or normals.
    bool hasMissingReferences = false;
    KNumberRenamingStrategy nodeNames;

    // The pools. Like faces and corners they grow in blocks: moving them would cost more than reading them.
    std::deque<KZemVector4> vertices;
    std::deque<KZemVector2> uvs;
    std::deque<std::array<double, 3>> normals;

    struct KSurfaceNode {
        KZemNode* node;
        std::string group;
    };

    std::deque<KObjMesh> groups;
    std::unordered_map<std::string, KObjMesh*> groupsByKey;
    /// They get their names at the end.
    std::vector<KSurfaceNode> surfaces;
    /// Meshes leave out the vertices and UVs that they don't use.
    bool isCompact = false;
    /// For that: an entry for each item of a pool, all -1 between two uses.
    std::vector<int> newIndices;

    KZemTextureFileSearch files;
    std::deque<KLibrary> libraries;
    std::unordered_set<std::string> libraryPaths;
    std::unordered_map<std::string, KDefinition> definitions;
    /// The first name that begins with each word.
    std::unordered_map<std::string, std::string> definitionsByWord;
    std::unordered_map<std::string, KObjMaterial> materials;
    /// The first one for each key.
    std::unordered_map<std::string, std::string> usedNames;
    bool isLibraryInUse = false;
    bool hasTextures = false;

    // What the statements so far have set for those that follow.

    std::string groupName = kDefaultGroup;
    /// Null until the first face behind the line that names it.
    KObjMesh* group = nullptr;
    /// A "g" line has come. Until then objects are groups.
    bool hasGroups = false;
    /// Their keys.
    std::unordered_set<std::string> objects;
    int smoothingGroup = 0;
    KObjMaterial* material = nullptr;
    /// Type and degrees only.
    KObjSurf freeForm;
};

}  // namespace zemsdk_vq_infra
