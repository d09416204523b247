#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "tests/zemioplugins/export_fixture.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/zemioplugins/wxs/records_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"

namespace zemsdk_vq_infra {

/// Exports the scene to a WXS file, and reads the records of the file or imports it.
class WxsExportFixture : public ExportFixture {
protected:
    /// Clears the errors of earlier tests, because the toolkit fails while an error is pending.
    WxsExportFixture() { ClearErrListwxs(); }

    static void SetOption(const std::string& name, bool value)
    {
        KZemIOSettings::IOSettingsRef().SetBoolProp(("Export|AdvOptGrp|FileFormat|Brix_wxs|" + name).c_str(),
                                                    value);
    }

    /// Exports the scene, and loads the file into `database`.
    void Write()
    {
        if (!Export("scene.wxs")) throw std::runtime_error("the export failed: " + message);
        databasewxs* newDatabase = nullptr;
        InitDatabasewxs(&newDatabase);
        database.reset(newDatabase);
        file.reset(OpenFilewxs((folder / "scene.wxs").c_str(), "rb"));
        ConnectDatabasewxs(file.get(), newDatabase);
    }

    /// Exports the scene, and imports the file into a new scene.
    KZemScene* ExportAndImport()
    {
        Write();
        KZemScene* copy = KZemScene::Create(manager, "");
        if (!ImportFile(copy, folder / "scene.wxs", manager))
            throw std::runtime_error("the exported file can't be imported");
        return copy;
    }

    wxs::KMeshRecord Mesh(const char* name) const
    {
        meshwxs* mesh = nullptr;
        GetMeshByNamewxs(database.get(), name, &mesh);
        if (!mesh) throw std::runtime_error(std::string("no mesh ") + name);
        return wxs::KMeshRecord(mesh);
    }

    wxs::KMaterialRecord Material(const char* name) const
    {
        materialwxs* material = nullptr;
        GetMaterialByNamewxs(database.get(), name, &material);
        if (!material) throw std::runtime_error(std::string("no material ") + name);
        return wxs::KMaterialRecord(material);
    }

    /// Describes the material and the textures of each face, such as "red 0.3, wood.png, dirt.png". The
    /// number is the red component of the diffuse color.
    std::vector<std::string> DescribeFaces(const char* mesh) const
    {
        const wxs::KMeshRecord record = Mesh(mesh);
        std::vector<std::string> faces(record->nfaces);
        for (const objmatwxs* group = record->matarray; group != record->matarray + record->nmats; ++group) {
            const wxs::KMaterialRecord material = Material(group->name);
            std::string text = "red 0." + std::to_string(int(material->diffuse.r * 10 + 0.5));
            for (const texmapwxs* map : {&material->texture, &material->tex2}) {
                if (*map->name) text += std::string(", ") + map->name;
            }
            for (int i = 0; i < group->nfaces; ++i) faces.at(group->faceindex[i]) += text;
        }
        return faces;
    }

    /// Creates a material whose diffuse color has the red component `red`, from 0 to 0.9 in steps of 0.1.
    /// `DescribeFaces` identifies the material by this number.
    KZemSurfacePhong* MakeMaterial(const std::string& name, double red, KZemObject* texture = nullptr)
    {
        KZemSurfacePhong* material = builder.Material(name);
        material->GetDiffuseColor().Set(zemVectorTemplate3<double>(red, 0, 0));
        material->GetDiffuseFactor().Set(1.0);
        if (texture) material->GetDiffuseColor().ConnectSrcObject(texture);
        return material;
    }

    wxs::KFileRecord file;
    wxs::KDatabaseRecord database;
};

}  // namespace zemsdk_vq_infra
