// Reads and writes the section "Connections", which refers to objects by their full names.

#include <cstring>

#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/attributes/deformer.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/connection_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr const char* kConnection = "Connect";
constexpr const char* kRootMembers = "SourceObject";
/// Older files connect the background texture of a camera to this property of the camera's node. Nodes don't
/// have such a property, so readers connect the texture to the camera instead.
constexpr const char* kBackdrop = "Background Texture";

/// Whether `source` is an object that belongs to the attribute of the node, such as the skin of a mesh. Files
/// can connect such an object to the node. Readers then connect it to the attribute instead.
bool BelongsToAttribute(const KZemObject& source, const KZemNode& node)
{
    if (source.Is(KZemTexture::ClassId)) return node.GetLight() || node.GetCamera();
    return source.Is(KZemDeformer::ClassId) || source.Is(KZemGeometryWeightedMap::ClassId);
}

/// Returns the object that the file names as the destination of a connection. This is usually `destination`
/// itself. But if `destination` is an attribute in the record of a node, and `source` belongs to this
/// attribute, returns the node instead. Some readers can't find attributes by name.
const KZemObject& GetNamedDestination(const KZemObject& source, const KZemObject& destination)
{
    const KZemNode* carrier = KZemCheckedCast<KZemNode>(Zem6GetWrittenObject(destination));
    return carrier && BelongsToAttribute(source, *carrier) ? *carrier : destination;
}

/// Whether the record of the node contains the attribute. Readers then assign the attribute to the node, so
/// the file needs no connection between them.
bool IsInRecordOf(const KZemNode& node, const KZemObject& attribute)
{
    return node.GetNodeAttribute() == &attribute && !Zem6IsTopLevelObject(attribute);
}

void WriteConnection(KZem& file, const native::KConnection& connection)
{
    const native::KConnectionCode& code = connection.mCode;
    const KZemObject& source = *connection.mSource.GetZemObject();
    const KZemObject& destination = *connection.mDestination.GetZemObject();
    const native::KWriteRecord record(file, kConnection);
    file.FieldWriteC(code.mLetters);
    file.FieldWriteC(source.GetNameWithNameSpacePrefix());
    if (code.mSource == native::ePropertyEnd) file.FieldWriteC(native::GetConnectedName(connection.mSource));
    if (code.mDestination != native::ePropertyEnd) {
        file.FieldWriteC(GetNamedDestination(source, destination).GetNameWithNameSpacePrefix());
        return;
    }
    file.FieldWriteC(destination.GetNameWithNameSpacePrefix());
    file.FieldWriteC(native::GetConnectedName(connection.mDestination));
}

bool WriteIfComplete(KZem& file, const native::KConnection& connection)
{
    if (!connection.mSource.GetZemObject() || !connection.mDestination.GetZemObject()) return false;
    WriteConnection(file, connection);
    return true;
}

KZemProperty GetRoot(const KZemObject* object)
{
    return object ? object->GetRootProperty() : KZemProperty();
}

KZemProperty FindEnd(const KZemObject& object, const char* name)
{
    const KZemProperty property = native::FindConnectedProperty(object, name);
    // Usually, "|" separates the name of a property from that of its parent. But the name of a top-level
    // property can contain this character too, so also search for the whole name.
    return property.IsValid() ? property : object.FindProperty(name);
}

}  // namespace

// Writing.

void KZemWriterZem6Impl::WriteConnections(KZemDocument& document)
{
    WriteBanner(" Object connections");
    const native::KWriteBlock section(*mFile, "Connections");
    const bool isScene = document.Is(KZemScene::ClassId);
    // If an export option excludes characters or constraints from the file, leave out their connections too.
    // These options apply only to scenes.
    const bool withCharacters = !isScene || mSettings.mCharacter;
    const bool withOthers = !isScene || mSettings.mConstraint;

    // Write the connections of constraints after those of the objects that they constrain.
    std::vector<KZemObject*> plugs, constraints;
    for (KZemObject* object : KZemSources(document)) {
        if (object->Is(KZemControlSetPlug::ClassId)) {
            if (withCharacters) plugs.push_back(object);
        } else if (const auto* constraint = KZemCheckedCast<KZemConstraint>(object)) {
            const bool isCharacter = constraint->GetConstraintType() == KZemConstraint::eCharacter;
            if (isCharacter ? isScene && withCharacters : withOthers) constraints.push_back(object);
        } else if (!object->GetObjectFlags(KZemObject::eObjectNotSaved) ||
                   native::KeepsOnlyChildren(*object)) {
            WriteObjectConnections(document, *object);
        }
    }
    for (KZemObject* plug : plugs) WriteObjectConnections(document, *plug);
    for (KZemObject* constraint : constraints) WriteObjectConnections(document, *constraint);

    for (const auto& entry : mHierarchy.mEntries) {
        if (entry.mDocument == &document) continue;
        WriteConnectionOD(entry.mObject, entry.mDocument);
        if (!entry.mIsRootMember) continue;
        WriteConnectionOP(entry.mObject, entry.mDocument->FindProperty(kRootMembers));
    }
    native::ReportLinksOutside(document, mWriter->GetMessage());
}

void KZemWriterZem6Impl::WriteObjectConnections(KZemDocument& document, KZemObject& object)
{
    const auto write = [this](const native::KConnection& connection) { WriteConnection(*mFile, connection); };
    const KZemNode* node = KZemCheckedCast<KZemNode>(&object);
    const bool hasAttributeRecords = !mScene || mSettings.mAttributes;
    const bool onlyChildren = native::KeepsOnlyChildren(object);
    const auto isWritten = [&](const KZemObject& source) {
        return source.GetDocument() == &document && (!onlyChildren || source.Is(KZemNode::ClassId));
    };
    native::ForEachSourceObject(object, isWritten, [&](const native::KConnection& connection) {
        const KZemObject& source = *connection.mSource.GetZemObject();
        if (node && source.Is(KZemNodeAttribute::ClassId) &&
            (!hasAttributeRecords || (node != mRootNode && IsInRecordOf(*node, source))))
            return;
        write(connection);
    });
    if (onlyChildren) return;
    native::ForEachOtherSource(object, document, [&](const native::KConnection& connection) {
        // Leave out sources from other documents. Otherwise, readers could connect an object of this file
        // that has the same name as the source.
        const KZemObject& source = *connection.mSource.GetZemObject();
        if (&source == &document || source.GetDocument() == &document ||
            native::IsViewerCamera(source, document))
            write(connection);
    });
}

bool KZemWriterZem6Impl::WriteConnectionOP(const KZemObject* source, const KZemProperty& destination)
{
    const bool isDocument = source && source == mDocument;
    return WriteIfComplete(*mFile, {isDocument ? native::kDocumentToProperty : native::kObjectToProperty,
                                    GetRoot(source), destination});
}

bool KZemWriterZem6Impl::WriteConnectionOD(const KZemObject* object, const KZemDocument* document)
{
    if (document && document == mDocument) return true;
    return WriteIfComplete(*mFile, {native::kObjectToDocument, GetRoot(object), GetRoot(document)});
}

// Reading.

bool KZemReaderZem6Impl::ReadConnections(KZemDocument& document)
{
    const native::KReadBlock section(*mFile, "Connections");
    if (!section) return true;
    KZemDocument* const home = document.GetDocument();
    while (const native::KReadRecord record{*mFile, kConnection}) {
        const native::KConnectionCode* code = native::FindConnectionCode(mFile->FieldReadC());
        if (!code) continue;

        // Copy the name, because the string is valid only until the next value is read.
        const KString sourceName = mFile->FieldReadC();
        KZemObject* sourceObject = FindObject(sourceName.Buffer());
        // `FindObject` doesn't find the document, because it has no object record. But the source can be a
        // property of the document.
        const bool isOfDocument = code->mSource == native::ePropertyEnd && !sourceObject &&
                                  sourceName == document.GetNameWithNameSpacePrefix();
        if (code->mSource == native::eDocumentEnd || isOfDocument) sourceObject = &document;
        KZemProperty source = GetRoot(sourceObject);
        if (code->mSource == native::ePropertyEnd) {
            const char* name = mFile->FieldReadC();
            source = sourceObject ? FindEnd(*sourceObject, name) : KZemProperty();
        }

        KZemObject* destinationObject = FindObject(mFile->FieldReadC());
        KZemProperty destination;
        if (code->mDestination == native::ePropertyEnd) {
            const char* name = mFile->FieldReadC();
            if (destinationObject) destination = FindEnd(*destinationObject, name);
            if (!destination.IsValid() && std::strcmp(name, kBackdrop) == 0) {
                RedirectToNodeAttribute(sourceObject, destinationObject);
                destination = GetRoot(destinationObject);
            }
        } else {
            if (code->mSource == native::eObjectEnd) RedirectToNodeAttribute(sourceObject, destinationObject);
            destination = GetRoot(destinationObject);
        }
        if (!source.IsValid() || !destination.IsValid() || destination.IsConnectedSrcProperty(source))
            continue;
        // The first attribute that is connected to a node becomes its default attribute. Undo this if the
        // record of the node specifies that there is no default attribute. The root node has no record, so it
        // keeps the attribute.
        KZemNode* node = KZemCheckedCast<KZemNode>(destinationObject);
        const bool isRoot = mScene && mScene->GetRootNode() == node;
        const bool showsNone = node && !isRoot && node->GetDefaultNodeAttributeIndex() < 0;
        destination.ConnectSrcProperty(source);
        if (showsNone && node->GetDefaultNodeAttributeIndex() >= 0) node->mDefaultAttributeIndex.Set(-1);
    }
    native::ReturnToOwner(document, home);
    return true;
}

void KZemReaderZem6Impl::RedirectToNodeAttribute(KZemObject*& source, KZemObject*& destination)
{
    const KZemNode* node = source ? KZemCheckedCast<KZemNode>(destination) : nullptr;
    if (node && BelongsToAttribute(*source, *node))
        destination = node->GetSrcObject(KZemNodeAttribute::ClassId, 0);
}

}  // namespace zemsdk_vq_infra
