#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string>

#include "tests/zemioplugins/collada/notifications.h"
#include "tests/zemioplugins/collada/schema_check.h"
#include "tests/zemioplugins/export_fixture.h"
#include "zemfilesdk/zemioplugins/collada/writer_collada_p.h"

namespace zemsdk_vq_infra {

/// Lets tests call the internal functions of the Collada writer.
struct KColladaWriterSteps : KZemWriterColladaPrivate {
    KColladaWriterSteps(KZemSdkManager& manager, KZemScene* scene)
        : KZemWriterColladaPrivate(writer, manager), writer(manager, 0)
    {
        mScene = scene;
    }

    KZemWriterCollada writer;
};

/// Exports scenes to Collada files, and writes single elements with the internal functions of the writer.
class ColladaExport : public ExportFixture {
protected:
    ColladaExport() { KZemUserNotification::Create(manager, "", ""); }

    /// Exports the scene, and returns the written document.
    ColladaDocument Write(const std::string& name = "scene.dae")
    {
        EXPECT_TRUE(Export(name)) << message;
        return ColladaDocument(folder.Read(name));
    }

    /// Returns a document that contains only this element. Frees the element, which must not be part of a
    /// document.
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

    /// Returns the errors and warnings so far.
    std::vector<std::string> ListMessages() { return ListNotifications(*manager); }
};

}  // namespace zemsdk_vq_infra
