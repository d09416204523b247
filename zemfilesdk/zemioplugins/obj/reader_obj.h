#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemMesh;
class KZemSurfaceMaterial;
class KZemTexture;

/// Reads OBJ files and their material libraries.
///
/// Each group ("g") becomes a node with a mesh. In a file without groups, each object ("o") becomes such a
/// node. Each rational B-spline surface becomes a node with a `KZemNurb`.
///
/// If the file contains only one mesh and no surfaces, the mesh has all vertices and UVs of the file, in
/// their order. Otherwise each mesh has only the vertices and UVs that its faces use. Faces without a
/// material have the material index -1, and corners without a UV have the UV index -1.
///
/// The message (`GetMessage`) names unsupported content that the reader has skipped, such as vertex colors.
///
/// The import option "Import|AdvOptGrp|FileFormat|Obj|ReferenceNode" is on by default. It adds a node that is
/// named after the file, and makes the nodes of all meshes its children.
class ZEMSDK_API KZemReaderObj : public KZemReader {
public:
    KZemReaderObj(KZemSdkManager& manager, int pluginID);
    ~KZemReaderObj() override;

    using KZemReader::FileOpen;
    bool FileOpen(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override;
    /// Returns null: the options are in the IO settings (`KZemIOSettings`).
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// Adds the meshes and surfaces of the file to the scene. If the file is corrupted, the function adds
    /// only the content before the damaged line, and returns false. `GetLastErrorString` then returns a text
    /// with the line number.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

private:
    struct KIndexGroup;
    struct KObjFace;
    struct KObjMesh;
    struct KObjSurf;
    struct KState;

    // Statements and error messages.

    bool ReadStatements(KZemScene& scene);
    /// Reads the next statement. `keyword` gets the first word, and `rest` the remaining text. Both are valid
    /// until the next call. If a line ends with a backslash, the statement continues on the next line.
    /// Returns false at the end of the file.
    bool ReadLine(std::string_view& keyword, std::string_view& rest);
    /// Records an error with the reason and the current line number. Always returns false.
    bool Fail(const std::string& reason);
    void ReportOnce(std::string_view keyword);

    // Faces and meshes.

    void ReadFace(std::string_view rest);
    bool ParseObjFace(KObjMesh& objMesh, std::string_view rest);
    static bool ParseVertexGroup(KIndexGroup& group, std::string_view word);
    /// Converts an index from the file to a zero-based index. In the file, 1 means the first item, and -1
    /// means the last of the `count` items that have been read so far. Returns -1 if there is no such item.
    static int ConvertIndex(int index, int count);
    bool LoadScene(KZemScene& scene);
    /// Replaces all groups with a single one, "default", which gets their faces and surfaces. Called if the
    /// objects ("o") of the file shouldn't become separate meshes.
    void JoinObjects();
    std::string MakeNodeName(const std::string& group);
    KZemMesh* CreateZemMeshFromObjMesh(KObjMesh* objMesh, KZemNode* node);
    void AssignMaterials(const KObjMesh& objMesh, KZemMesh& mesh, KZemNode& node);
    void DeleteObjMeshes();

    // Material libraries.

    bool OpenLibrary(std::string_view rest);
    bool OpenOneLibrary(const std::string& name);
    std::string FindMaterialName(const std::string& line);
    void UseMaterial(const std::string& line);
    bool ReadMaterial(const std::string& name, KZemSurfaceMaterial*& material, KZemTexture*& texture);
    void CloseMtlLibrary();
    void DestroyUnusedMaterials();

    // Free-form curves and surfaces.

    void ReadSurfaceType(std::string_view rest);
    void SkipCurve();
    bool ReadSurface(KZemScene& scene, std::string_view rest);
    bool ParseObjSurf(KObjSurf* surface, std::string_view rest);
    KZemGeometry* CreateZemGeometryFromObjSurf(KObjSurf* surface, KZemNode* node);
    /// Returns the new index of an item after transposing a grid with `a` rows of `b` items.
    static int SwapArrayIndex(int index, int a, int b);

    FILE* mFile = nullptr;
    KString mFileName;
    /// The state of the current call of `Read`. Null at other times.
    std::unique_ptr<KState> mState;
};

}  // namespace zemsdk_vq_infra
