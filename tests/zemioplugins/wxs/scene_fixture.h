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

/// Creates WXS files from listings, and imports them. The program walk_chunks.py converts the listings to
/// files, independently of the library. Its docstring describes the format of the listings.
class WxsSceneFixture : public ManagerFixture {
protected:
    /// Writes a WXS file, and returns its path. `objects` lists the chunks in the MDATA section, and `nodes`
    /// those in the KFDATA section. The top-level chunks in these lists aren't indented.
    std::string WriteScene(const std::string& objects, const std::string& nodes = "",
                           const std::string& name = "scene.wxs") const;

    /// Adds the content of a file to `scene`. Also sets `message` and `error`.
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

    /// Changes an import option for the rest of the test.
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

    /// Returns the names of a node and its descendants, such as "root(a(b c) d)".
    static std::string Tree(const KZemNode& node)
    {
        std::string text = node.GetName();
        for (int i = 0; i < node.GetChildCount(); ++i) text += (i == 0 ? "(" : " ") + Tree(*node.GetChild(i));
        return node.GetChildCount() > 0 ? text + ")" : text;
    }

    /// Returns the global position of a control point at time 0.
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
