// Reads and writes the section "Connections", which refers to objects by their ids.

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/zemioplugins/native/connection_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

void WriteConnection(const KZemWriterZem7Impl& writer, const native::KConnection& connection)
{
    KZem& file = *writer.mFile;
    const auto writeEnd = [&](native::EConnectionEnd end, const KZemProperty& property) {
        if (end != native::eDocumentEnd) file.FieldWriteLL(writer.GetObjectId(property.GetZemObject()));
        if (end == native::ePropertyEnd) file.FieldWriteS(native::GetConnectedName(property));
    };
    const native::KWriteRecord record(file, "C");
    file.FieldWriteS(connection.mCode.mLetters);
    writeEnd(connection.mCode.mSource, connection.mSource);
    writeEnd(connection.mCode.mDestination, connection.mDestination);
}

using KDocuments = std::unordered_set<const KZemDocument*>;

/// Writes the connections that lead to `object`, which is a member of `document`. `documents` contains all
/// documents in the file. If `withAttributes` is false, leaves out the connections from node attributes to
/// nodes.
///
/// If `object` is a nested document, writes its connection to `document`, but not those from its own members.
/// The record of each member already refers to the nested document.
void WriteSourcesOf(const KZemWriterZem7Impl& writer, const KZemObject& object, const KZemDocument& document,
                    const KDocuments& documents, bool withAttributes)
{
    const auto write = [&](const native::KConnection& connection) { WriteConnection(writer, connection); };
    const bool onlyChildren = native::KeepsOnlyChildren(object);
    if (object.Is(KZemDocument::ClassId)) {
        write({native::kObjectToObject, object.GetRootProperty(), document.GetRootProperty()});
    } else {
        const bool skipsAttributes = !withAttributes && object.Is(KZemNode::ClassId);
        // Also write connections from objects of other documents in the same file, such as materials that
        // several documents use.
        const auto isWritten = [&](const KZemObject& source) {
            const KZemDocument* home = source.GetDocument();
            return (!onlyChildren || source.Is(KZemNode::ClassId)) &&
                   (home == &document || (documents.count(home) > 0 && !source.Is(KZemDocument::ClassId)));
        };
        native::ForEachSourceObject(object, isWritten, [&](const native::KConnection& connection) {
            if (!skipsAttributes || !connection.mSource.GetZemObject()->Is(KZemNodeAttribute::ClassId))
                write(connection);
        });
    }
    if (!onlyChildren) native::ForEachOtherSource(object, document, write);
}

/// Reads the source or the destination of a connection from the open record. Returns an invalid property if
/// the record is incomplete, or if the object or its property doesn't exist.
KZemProperty ReadEnd(const KZemReaderZem7Impl& reader, native::EConnectionEnd end,
                     const KZemDocument& document)
{
    if (end == native::eDocumentEnd) return document.GetRootProperty();
    KZem& file = *reader.mFile;
    if (file.FieldReadGetRemain() < (end == native::ePropertyEnd ? 2 : 1)) return KZemProperty();

    const KZemObject* object = reader.GetObjectFromId(file.FieldReadLL());
    const char* name = end == native::ePropertyEnd ? file.FieldReadS() : nullptr;
    if (!object) return KZemProperty();
    return name ? native::FindConnectedProperty(*object, name) : object->GetRootProperty();
}

/// Whether the connection leads from an object of one document to an object of another document. In this
/// case, call `ConnectDstProperty` on the source: `ConnectSrcProperty` would also move the source to the
/// other document.
bool LinksDocuments(const KZemProperty& source, const KZemProperty& destination)
{
    if (!source.IsRoot() || !destination.IsRoot()) return false;
    const KZemObject* user = destination.GetZemObject();
    if (user->Is(KZemDocument::ClassId)) return false;
    const KZemDocument* home = source.GetZemObject()->GetDocument();
    const KZemDocument* homeOfUser = home ? user->GetDocument() : nullptr;
    return homeOfUser && homeOfUser != home;
}

}  // namespace

std::vector<KZemObject*> KZemWriterZem7Impl::ListMembersByConnections(const KZemDocument& document)
{
    std::vector<KZemObject*> members;
    std::unordered_map<const KZemObject*, std::vector<KZemObject*>> predecessors;
    for (KZemObject* member : KZemSources(document)) {
        members.push_back(member);
        if (!member->Is(KZemNodeAttribute::ClassId)) continue;
        const KZemPropertyHandle attribute = member->GetPropertyHandle();
        KZemObject* previous = nullptr;
        for (int k = 0, count = attribute.GetDstCount(nullptr); k < count; ++k) {
            const KZemPropertyHandle end = attribute.GetDst(nullptr, k);
            KZemObject* user = end.IsRoot() ? KZemProperty(end).GetZemObject() : nullptr;
            if (!user || !user->Is(KZemNode::ClassId) || user->GetDocument() != &document) continue;
            if (previous) predecessors[user].push_back(previous);
            previous = user;
        }
    }
    if (predecessors.empty()) return members;

    // If an attribute is connected to several nodes, list these nodes in the order of the connections: each
    // node comes after its `predecessors`. This isn't always possible if nodes share several attributes,
    // because the connections of each attribute can be in a different order.
    std::vector<KZemObject*> ordered;
    std::unordered_set<const KZemObject*> isListed;
    for (KZemObject* member : members) {
        std::vector<KZemObject*> open = {member};
        while (!open.empty()) {
            KZemObject* next = open.back();
            const auto before = predecessors.find(next);
            if (isListed.count(next) == 0 && before != predecessors.end() && !before->second.empty()) {
                open.push_back(before->second.back());
                before->second.pop_back();
                continue;
            }
            open.pop_back();
            if (isListed.insert(next).second) ordered.push_back(next);
        }
    }
    return ordered;
}

void KZemWriterZem7Impl::WriteConnections(KZemDocument& document)
{
    WriteBanner(" Object connections");
    const native::KWriteBlock section(*mFile, "Connections");
    const bool withAttributes = mSettings.mAttributes;
    const std::vector<KZemDocument*> list = native::GetDocumentsWithin(document);
    const KDocuments documents(list.begin(), list.end());
    for (const KZemDocument* holder : list) {
        for (const KZemObject* object : ListMembersByConnections(*holder)) {
            if (!object->GetObjectFlags(KZemObject::eObjectNotSaved) || native::KeepsOnlyChildren(*object))
                WriteSourcesOf(*this, *object, *holder, documents, withAttributes);
        }
    }
    native::ReportLinksOutside(document, mWriter->GetMessage());
}

void KZemReaderZem7Impl::ReadConnections(KZemDocument& document)
{
    const native::KReadBlock section(*mFile, "Connections");
    if (!section) return;
    KZemDocument* const home = document.GetDocument();
    while (const native::KReadRecord record{*mFile, "C"}) {
        const native::KConnectionCode* code = native::FindConnectionCode(mFile->FieldReadS());
        if (!code) continue;
        KZemProperty source = ReadEnd(*this, code->mSource, document);
        KZemProperty destination = ReadEnd(*this, code->mDestination, document);
        if (!source.IsValid() || !destination.IsValid() || destination.IsConnectedSrcProperty(source))
            continue;
        if (LinksDocuments(source, destination)) {
            source.ConnectDstProperty(destination);
        } else {
            destination.ConnectSrcProperty(source);
        }
    }
    native::ReturnToOwner(document, home);
}

}  // namespace zemsdk_vq_infra
