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
struct KColladaWriterSteps : KZemWriterColladaPrivate {
    KColladaWriterSteps(KZemSdkManager& manager, KZemScene* scene)
        : KZemWriterColladaPrivate(writer, manager), writer(manager, 0)
    {
        mScene = scene;
    }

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
