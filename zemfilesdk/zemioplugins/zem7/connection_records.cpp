// The section "Connections": every link between objects and properties, by the ids of their records.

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

/// The object is a member of `document`, one of those that are written.
void WriteSourcesOf(const KZemWriterZem7Impl& writer, const KZemObject& object, const KZemDocument& document,
                    const KDocuments& documents, bool withAttributes)
{
    const auto write = [&](const native::KConnection& connection) { WriteConnection(writer, connection); };
    const bool onlyChildren = native::KeepsOnlyChildren(object);
    if (object.Is(KZemDocument::ClassId)) {
        write({native::kObjectToObject, object.GetRootProperty(), document.GetRootProperty()});
    } else {
        const bool skipsAttributes = !withAttributes && object.Is(KZemNode::ClassId);
        // A node's child or material may have moved to another document of the scene since.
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

/// Invalid when the record ends before it, or names what isn't there.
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

/// Whether an object becomes a source of one in another document. It would join that one, were the connection
/// asked of the destination.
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

    // Nodes that share several attributes in contrary orders follow as they come.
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
    const bool withAttributes = mSettings.mModel;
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
