#pragma once

#include <gmock/gmock.h>

#include <stdexcept>
#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "tests/zemioplugins/import_file.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// Imports WXS scenes from listings, as walk_chunks.py writes them into files: without the library.
class WxsSceneFixture : public ManagerFixture {
protected:
    /// The file of a scene with these chunks in its MDATA, which begin at the margin, and in its KFDATA.
    std::string WriteScene(const std::string& objects, const std::string& nodes = "",
                           const std::string& name = "scene.wxs") const;

    /// Into `scene`, beside what it holds.
    bool Import(const std::string& path)
    {
        return ImportFile(scene, path, manager, [this](KZemImporter& importer) {
            KString text;
            importer.GetMessage(text);
            message = text.Buffer();
            error = importer.GetLastErrorID();
        });
    }

    bool Read(const std::string& objects, const std::string& nodes = "")
    {
        return Import(WriteScene(objects, nodes));
    }

    /// For the imports to come. The settings go with the manager.
    static void SetOption(const char* name, bool value)
    {
        const std::string path = std::string("Import|AdvOptGrp|FileFormat|Brix_wxs|") + name;
        KZemIOSettings::IOSettingsRef().SetBoolProp(path.c_str(), value);
    }

    KZemNode& Node(const char* name) const
    {
        KZemNode* node = scene->GetRootNode()->FindChild(name, true);
        if (!node) throw std::runtime_error(std::string("no node ") + name);
        return *node;
    }

    /// A node with all below it: "root(a(b c) d)".
    static std::string Tree(const KZemNode& node)
    {
        std::string text = node.GetName();
        for (int i = 0; i < node.GetChildCount(); ++i) text += (i == 0 ? "(" : " ") + Tree(*node.GetChild(i));
        return node.GetChildCount() > 0 ? text + ")" : text;
    }

    /// Where the scene shows a control point.
    static KZemVector4 WorldPoint(KZemNode& node, int point)
    {
        return node.GetGlobalFromCurrentTake(KTime(0)).MultT(node.GetMesh()->GetControlPoints()[point]);
    }

    TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    std::string message;
    int error = KZemIO::eNoError;
};

}  // namespace zemsdk_vq_infra
