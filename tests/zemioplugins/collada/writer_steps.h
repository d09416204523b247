#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string>

#include "tests/zemioplugins/collada/notifications.h"
#include "tests/zemioplugins/collada/schema_check.h"
#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/zemioplugins/collada/writer_collada_p.h"

namespace zemsdk_vq_infra {

/// A writer in the middle of a document, whose steps a test calls itself.
struct KColladaWriterSteps {
    KColladaWriterSteps(KZemSdkManager& manager, KZemScene* scene) : writer(manager, 0)
    {
        writer.mPrivate = std::make_unique<KZemWriterColladaPrivate>();
        writer.mPrivate->mScene = scene;
    }

    KZemWriterColladaPrivate& GetDocument() { return *writer.mPrivate; }

    xmlNode* ExportNodeRecursive(xmlNode* parent, KZemNode* node)
    {
        return writer.ExportNodeRecursive(parent, node);
    }
    xmlNode* ExportCamera(KZemNode* node) { return writer.ExportCamera(node); }
    xmlNode* ExportLight(KZemNode* node) { return writer.ExportLight(node); }
    xmlNode* ExportMesh(KZemNode* node) { return writer.ExportMesh(node); }
    xmlNode* ExportGeometry(KZemNode* node) { return writer.ExportGeometry(node); }
    xmlNode* ExportMaterial(KZemSurfaceMaterial* material) { return writer.ExportMaterial(material); }
    bool ExportSkin(KZemNode* node, KZemMesh* mesh) { return writer.ExportSkin(node, mesh); }
    bool ExportMorph(KZemNode* node, KZemMesh* mesh) { return writer.ExportMorph(node, mesh); }
    bool ExportAnimation(KZemNode* node) { return writer.ExportAnimation(node); }

    KZemWriterCollada writer;
};

/// Writes scenes, and single elements with the steps of the Collada writer.
class ColladaExport : public ExportFixture {
protected:
    ColladaExport() { KZemUserNotification::Create(manager, "", ""); }

    /// The document as it is saved, by its elements and attributes.
    ColladaDocument Write(const std::string& name = "scene.dae")
    {
        EXPECT_TRUE(Export(name)) << message;
        return ColladaDocument(folder.Read(name));
    }

    /// Of an element that stands in no document. It is freed.
    static ColladaDocument Take(xmlNode* element)
    {
        if (!element) return ColladaDocument("");
        xmlBuffer* buffer = xmlBufferCreate();
        xmlNodeDump(buffer, nullptr, element, 0, 0);
        const std::string text(reinterpret_cast<const char*>(xmlBufferContent(buffer)));
        xmlBufferFree(buffer);
        xmlFreeNode(element);
        return ColladaDocument(text);
    }

    void SetOption(const char* name, bool value)
    {
        KZemIOSettings::IOSettingsRef().SetBoolProp((std::string("Export|AdvOptGrp|Collada|") + name).c_str(),
                                                    value);
    }

    /// The errors and warnings so far.
    std::vector<std::string> ListMessages() { return ListNotifications(*manager); }
};

}  // namespace zemsdk_vq_infra
