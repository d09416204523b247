// The section "Connections": every link between objects and properties, by the ids of their records.

#include <cstring>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/zemioplugins/native/constraint_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

/// What a record holds for one end of its connection.
enum EEnd {
    /// An id.
    eObject,
    /// An id and a hierarchical name.
    eProperty,
    /// Nothing: the end is the document.
    eDocument,
};

struct KCode {
    const char* mLetters;
    EEnd mSource;
    EEnd mDestination;
};

constexpr KCode kObjectToObject = {"OO", eObject, eObject};
constexpr KCode kObjectToProperty = {"OP", eObject, eProperty};
constexpr KCode kPropertyToObject = {"PO", eProperty, eObject};
constexpr KCode kPropertyToProperty = {"PP", eProperty, eProperty};
constexpr KCode kDocumentToProperty = {"EP", eDocument, eProperty};
constexpr KCode kCodes[] = {kObjectToObject,     kObjectToProperty,   kPropertyToObject,
                            kPropertyToProperty, kDocumentToProperty, {"OD", eObject, eObject}};

/// An object is given by its root property. An alias stands for the name of the destination.
void WriteConnection(const KZemWriterZem7Impl& writer, const KCode& code, const KZemProperty& source,
                     const KZemProperty& destination, const char* alias = nullptr)
{
    // A property without an object would get the id of the root node.
    if (!source.GetZemObject()) return;

    KZem& file = *writer.mFile;
    const auto writeEnd = [&](EEnd end, const KZemProperty& property, const char* name) {
        if (end != eDocument) file.FieldWriteLL(writer.GetObjectId(property.GetZemObject()));
        if (end == eProperty) file.FieldWriteS(name ? KString(name) : property.GetHierarchicalName());
    };
    const native::KWriteRecord record(file, "C");
    file.FieldWriteS(code.mLetters);
    writeEnd(code.mSource, source, nullptr);
    writeEnd(code.mDestination, destination, alias);
}

void WriteSourcesOf(const KZemWriterZem7Impl& writer, const KZemObject& object, const KZemDocument& document,
                    bool withAttributes)
{
    const KZemProperty& root = object.GetRootProperty();
    // Asking by kind makes filtered lists, which most objects and properties can do without.
    const bool hasSources = object.GetPropertyHandle().GetSrcCount(nullptr) > 0;
    if (object.Is(KZemDocument::ClassId)) {
        WriteConnection(writer, kObjectToObject, root, document.GetRootProperty());
    } else if (hasSources) {
        const bool skipsAttributes = !withAttributes && object.Is(KZemNode::ClassId);
        for (int i = 0; const KZemObject* source = object.GetSrcObject(i); ++i) {
            if (source == &object || source->GetDocument() != &document) continue;
            if (skipsAttributes && source->Is(KZemNodeAttribute::ClassId)) continue;
            WriteConnection(writer, kObjectToObject, source->GetRootProperty(), root);
        }
    }

    const auto writeSources = [&](const KZemProperty& property, const char* alias) {
        for (int i = 0, count = property.GetSrcPropertyCount(); i < count; ++i)
            WriteConnection(writer, kPropertyToProperty, property.GetSrcProperty(i), property, alias);
        for (int i = 0; const KZemObject* source = property.GetSrcObject(i); ++i) {
            WriteConnection(writer, source == &document ? kDocumentToProperty : kObjectToProperty,
                            source->GetRootProperty(), property, alias);
        }
    };
    for (KZemPropertyHandle handle = object.GetPropertyHandle().GetNextConnected(); handle.Valid();
         handle = handle.GetNextConnected()) {
        if (handle.GetSrcCount(nullptr) > 0) writeSources(handle, nullptr);
    }
    for (const native::KSourceAlias& alias : native::FindSourceAliases(object))
        writeSources(alias.mProperty, alias.mName);

    for (int i = 0, count = hasSources ? root.GetSrcPropertyCount() : 0; i < count; ++i)
        WriteConnection(writer, kPropertyToObject, root.GetSrcProperty(i), root);
}

const KCode* FindCode(const char* letters)
{
    for (const KCode& code : kCodes) {
        if (std::strcmp(code.mLetters, letters) == 0) return &code;
    }
    return nullptr;
}

/// Invalid when the record ends before it, or names what isn't there.
KZemProperty ReadEnd(const KZemReaderZem7Impl& reader, EEnd end, const KZemDocument& document)
{
    if (end == eDocument) return document.GetRootProperty();
    KZem& file = *reader.mFile;
    if (file.FieldReadGetRemain() < (end == eProperty ? 2 : 1)) return KZemProperty();

    const KZemObject* object = reader.GetObjectFromId(file.FieldReadLL());
    const char* name = end == eProperty ? file.FieldReadS() : nullptr;
    if (!object) return KZemProperty();
    if (!name) return object->GetRootProperty();
    const KZemProperty property = object->FindPropertyHierarchical(name);
    return !property.IsValid() && native::IsSourcePropertyName(*object, name) ? object->FindProperty(name)
                                                                              : property;
}

}  // namespace

void KZemWriterZem7Impl::WriteConnections(KZemDocument& document)
{
    WriteBanner(" Object connections");
    const native::KWriteBlock section(*mFile, "Connections");
    const bool withAttributes = WritesAttributes();
    for (const KZemDocument* holder : GetDocumentList(document)) {
        for (int i = 0; const KZemObject* object = holder->GetSrcObject(i); ++i) {
            if (!object->GetObjectFlags(KZemObject::eObjectNotSaved))
                WriteSourcesOf(*this, *object, *holder, withAttributes);
        }
    }
}

void KZemReaderZem7Impl::ReadConnections(KZemDocument& document)
{
    const native::KReadBlock section(*mFile, "Connections");
    if (!section) return;
    KZemDocument* const home = document.GetDocument();
    while (const native::KReadRecord record{*mFile, "C"}) {
        const KCode* code = FindCode(mFile->FieldReadS());
        if (!code) continue;
        const KZemProperty source = ReadEnd(*this, code->mSource, document);
        KZemProperty destination = ReadEnd(*this, code->mDestination, document);
        if (source.IsValid() && destination.IsValid() && !destination.IsConnectedSrcProperty(source))
            destination.ConnectSrcProperty(source);
    }

    // A connection into a nested document makes the one that is read its member, and it would be destroyed
    // with what it holds.
    for (int i = document.GetDstObjectCount(KZemDocument::ClassId) - 1; i >= 0; --i) {
        KZemObject* holder = document.GetDstObject(KZemDocument::ClassId, i);
        if (holder != home) document.DisconnectDstObject(holder);
    }
    document.SetDocument(home);
}

}  // namespace zemsdk_vq_infra
