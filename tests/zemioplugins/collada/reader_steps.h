#pragma once

#include <libxml/parser.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "tests/zemioplugins/collada/notifications.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/zemioplugins/collada/reader_collada_p.h"

namespace zemsdk_vq_infra {

/// Lets tests call the internal functions of the Collada reader.
struct KColladaReaderSteps : KZemReaderColladaPrivate {
    explicit KColladaReaderSteps(KZemSdkManager& manager)
        : KZemReaderColladaPrivate(reader, manager, ""), reader(manager, 0)
    {
    }

    bool ImportLibrary(xmlNode* library) { return KZemReaderColladaPrivate::ImportLibrary(nullptr, library); }

    KZemReaderCollada reader;
};

}  // namespace zemsdk_vq_infra

/// Reads single elements with the internal functions of the Collada reader.
class ColladaSteps : public ManagerFixture {
protected:
    using KZemMesh = zemsdk_vq_infra::KZemMesh;
    using KZemUserNotification = zemsdk_vq_infra::KZemUserNotification;

    ColladaSteps() { KZemUserNotification::Create(manager, "", ""); }
    ~ColladaSteps() override
    {
        for (xmlDoc* document : documents) xmlFreeDoc(document);
    }

    xmlNode* Parse(const std::string& text)
    {
        xmlDoc* document = xmlReadMemory(text.data(), int(text.size()), "", nullptr, XML_PARSE_NONET);
        if (!document) throw std::invalid_argument(text);
        documents.push_back(document);
        return xmlDocGetRootElement(document);
    }

    /// Returns a `source` element with `count` values. Each value consists of `stride` numbers.
    static std::string Source(const std::string& id, int count, int stride, const std::string& numbers)
    {
        return "<source id='" + id + "' name='" + id + " name'><float_array>" + numbers +
               "</float_array><technique_common><accessor count='" + std::to_string(count) + "' stride='" +
               std::to_string(stride) + "'/></technique_common></source>";
    }

    static std::string Input(const std::string& semantic, const std::string& source, int offset, int set = 0)
    {
        return "<input semantic='" + semantic + "' source='#" + source + "' offset='" +
               std::to_string(offset) + "' set='" + std::to_string(set) + "'/>";
    }

    /// Reads a `geometry` element with a mesh. Returns null if the reader rejects the element.
    KZemMesh* ReadMesh(const std::string& content, const std::string& id = "mesh")
    {
        const std::string text = "<geometry id='" + id + "'><mesh>" + content + "</mesh></geometry>";
        if (!steps.ImportGeometry(Parse(text))) return nullptr;
        return static_cast<KZemMesh*>(*steps.mAttributeList.Find(id.c_str()));
    }

    /// Returns the errors and warnings since the last call.
    std::vector<std::string> TakeMessages()
    {
        std::vector<std::string> messages = zemsdk_vq_infra::ListNotifications(*manager);
        manager->GetUserNotification()->ClearAccumulator();
        manager->GetUserNotification()->InitAccumulator();
        return messages;
    }

    zemsdk_vq_infra::KColladaReaderSteps steps{*manager};
    std::vector<xmlDoc*> documents;
};

/// Returns the items in an array of a layer element.
template <class T>
std::vector<T> Items(zemsdk_vq_infra::KZemLayerElementArrayTemplate<T>& array)
{
    std::vector<T> items;
    for (int i = 0; i < array.GetCount(); ++i) items.push_back(array.GetAt(i));
    return items;
}
