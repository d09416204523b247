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

/// Reads OBJ files with their material libraries: a mesh node for each group, and a NURBS node for each
/// rational B-spline surface.
///
/// A mesh has the vertices and UVs that its faces use, in the order of the file. The only one of a file has
/// them all, under their numbers there. A face without a material, and a corner without a UV, have the index
/// -1. What is passed over is told in the message text.
///
/// The one option is "Import|AdvOptGrp|FileFormat|Obj|ReferenceNode" of the IO settings: the meshes go under
/// a node named after the file.
class ZEMSDK_API KZemReaderObj : public KZemReader {
public:
    KZemReaderObj(KZemSdkManager& manager, int pluginID);
    ~KZemReaderObj() override;

    using KZemReader::FileOpen;
    bool FileOpen(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override;
    /// Null: the format has no stream options.
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// The error of a file that can't be read names the line; the message text ends with it.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

private:
    struct KIndexGroup;
    struct KObjFace;
    struct KObjMesh;
    struct KObjSurf;
    struct KState;

    // Lines.

    bool ReadStatements(KZemScene& scene);
    /// The next statement, with the lines that continue it. The texts hold until the next call.
    bool ReadLine(std::string_view& keyword, std::string_view& rest);
    /// Records the error with the current line, and answers false.
    bool Fail(const std::string& reason);
    void ReportOnce(std::string_view keyword);

    // Faces and their meshes.

    void ReadFace(std::string_view rest);
    bool ParseObjFace(KObjMesh& objMesh, std::string_view rest);
    static bool ParseVertexGroup(KIndexGroup& group, std::string_view word);
    /// From a number of the file to a place in a pool of `count` items, or -1.
    static int ConvertIndex(int index, int count);
    bool LoadScene(KZemScene& scene);
    /// Makes one group of those that objects have been, where they don't tell the parts of the file.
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
    /// From a grid in rows of `b` items to the same one in columns of `a`.
    static int SwapArrayIndex(int index, int a, int b);

    FILE* mFile = nullptr;
    KString mFileName;
    /// There only while `Read` runs.
    std::unique_ptr<KState> mState;
};

}  // namespace zemsdk_vq_infra
