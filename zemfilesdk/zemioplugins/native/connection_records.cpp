#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemioplugins/native/connection_records_p.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_walk_p.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/constraint_records_p.h"
#include "zemfilesdk/zemioplugins/native/object_groups_p.h"

namespace zemsdk_vq_infra::native {

const KConnectionCode* FindConnectionCode(const char* letters)
{
    for (const KConnectionCode* code : {&kObjectToObject, &kObjectToProperty, &kPropertyToObject,
                                        &kPropertyToProperty, &kDocumentToProperty, &kObjectToDocument}) {
        if (std::strcmp(code->mLetters, letters) == 0) return code;
    }
    return nullptr;
}

// `ForEachSourceObject` and `ForEachOtherSource` first check whether there are any sources at all, which is
// fast. Most objects and properties have none. Selecting sources by class is slower, because it creates a
// list.

void ForEachSourceObject(const KZemObject& object, const std::function<bool(const KZemObject&)>& isWritten,
                         const KConnectionVisitor& visit)
{
    if (object.GetPropertyHandle().GetSrcCount(nullptr) == 0) return;
    for (const KZemObject* source : KZemSources(object)) {
        if (source != &object && isWritten(*source))
            visit({kObjectToObject, source->GetRootProperty(), object.GetRootProperty()});
    }
}

void ForEachOtherSource(const KZemObject& object, const KZemDocument& document,
                        const KConnectionVisitor& visit)
{
    // Skip properties without an object, because readers couldn't find them.
    const auto visitProperties = [&](const KConnectionCode& code, const KZemProperty& destination) {
        for (int i = 0, count = destination.GetSrcPropertyCount(); i < count; ++i) {
            const KZemProperty source = destination.GetSrcProperty(i);
            if (source.GetZemObject()) visit({code, source, destination});
        }
    };
    for (KZemPropertyHandle handle = object.GetPropertyHandle().GetNextConnected(); handle.Valid();
         handle = handle.GetNextConnected()) {
        if (handle.GetSrcCount(nullptr) == 0) continue;
        const KZemProperty property = handle;
        visitProperties(kPropertyToProperty, property);
        for (const KZemObject* source : KZemSources(property)) {
            visit({source == &document ? kDocumentToProperty : kObjectToProperty, source->GetRootProperty(),
                   property});
        }
    }
    if (object.GetPropertyHandle().GetSrcCount(nullptr) > 0)
        visitProperties(kPropertyToObject, object.GetRootProperty());
}

KString GetConnectedName(const KZemProperty& property)
{
    const KZemObject& object = *property.GetZemObject();
    const KString hierarchical = property.GetHierarchicalName();
    // Create `KPropertyNames` only if necessary, because it lists the names of all sources. Doing this for
    // each connection would be slow for a constraint with many sources.
    if (!IsSourcePropertyName(object, hierarchical.Buffer())) return hierarchical;
    const KPropertyNames names(object);
    const char* name = names.Find(property);
    return name ? KString(name) : hierarchical;
}

bool KeepsOnlyChildren(const KZemObject& object)
{
    return object.GetObjectFlags(KZemObject::eObjectNotSaved) && object.Is(KZemNode::ClassId);
}

bool IsViewerCamera(const KZemObject& object, const KZemDocument& document)
{
    const KZemScene* scene = object.GetDocument() ? nullptr : KZemCheckedCast<KZemScene>(&document);
    if (!scene) return false;
    const KZemNodeAttribute* attribute = KZemCheckedCast<KZemNodeAttribute>(&object);
    const KZemObject* node = attribute ? attribute->GetNode() : &object;
    const std::vector<KZemNode*> cameras = GetProducerCameraNodes(*scene);
    return std::find(cameras.begin(), cameras.end(), node) != cameras.end();
}

static KString GetNameOrType(const KZemObject& object)
{
    return *object.GetName() ? KString(object.GetName()) : object.GetTypeName();
}

void ReportLinksOutside(const KZemDocument& document, KString& message)
{
    struct KLink {
        const KZemObject* mSource;
        const KZemDocument* mOwner;
        const KZemObject* mUser;
    };
    // Walk through the objects only once, because this is slow in large scenes. Check the links after the
    // walk, when all documents nested in `document` are known.
    std::vector<KLink> links;
    std::unordered_set<const KZemObject*> inside = {&document};
    const auto check = [&](const KZemObject* source, const KZemObject& user) {
        const KZemDocument* home = source ? source->GetDocument() : nullptr;
        if (source && home != &document && inside.count(home) == 0) links.push_back({source, home, &user});
    };
    ForMembersWithin(document, [&](const KZemObject* member) {
        if (member->Is(KZemDocument::ClassId)) inside.insert(member);
        if (member->GetObjectFlags(KZemObject::eObjectNotSaved)) return;
        for (KZemPropertyHandle property = member->GetPropertyHandle(); property.Valid();
             property = property.GetNextConnected()) {
            for (int i = 0, count = property.GetSrcCount(nullptr); i < count; ++i)
                check(KZemProperty(property.GetSrc(nullptr, i)).GetZemObject(), *member);
        }
        const KZemPose* pose = KZemCheckedCast<KZemPose>(member);
        for (int i = 0; const KZemNode* node = pose ? pose->GetNode(i) : nullptr; ++i) check(node, *pose);
    });

    std::string ofOthers, ofNone;
    std::set<std::pair<const KZemObject*, const KZemObject*>> named;
    for (const auto& [source, home, user] : links) {
        if (inside.count(home) || inside.count(source) || !named.insert({source, user}).second) continue;
        if (!home && source->GetObjectFlags(KZemObject::eObjectNotSaved)) continue;
        if (IsViewerCamera(*source, document)) continue;
        std::string& lines = home ? ofOthers : ofNone;
        lines.append("\n    ")
            .append(GetNameOrType(*source))
            .append(" (used by ")
            .append(GetNameOrType(*user))
            .append(")");
    }
    const auto tell = [&message](const char* where, const std::string& lines) {
        if (lines.empty()) return;
        message += (std::string("Connections to these objects are not in the file, because they ") + where +
                    ":" + lines + "\n")
                       .c_str();
    };
    tell("belong to another scene", ofOthers);
    tell("don't belong to a scene", ofNone);
}

KZemProperty FindConnectedProperty(const KZemObject& object, const char* name)
{
    const KZemProperty property = object.FindPropertyHierarchical(name);
    return !property.IsValid() && IsSourcePropertyName(object, name) ? object.FindProperty(name) : property;
}

void ReturnToOwner(KZemDocument& document, KZemDocument* home)
{
    for (int i = document.GetDstObjectCount(KZemDocument::ClassId) - 1; i >= 0; --i) {
        KZemObject* holder = document.GetDstObject(KZemDocument::ClassId, i);
        if (holder != home) document.DisconnectDstObject(holder);
    }
    document.SetDocument(home);
}

}  // namespace zemsdk_vq_infra::native
