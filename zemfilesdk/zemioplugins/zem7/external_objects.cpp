// Temporarily moves the originals of reference clones from other documents to the document that is being
// written. The file then contains the originals too, and doesn't depend on other files.

#include <utility>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/object_p.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/layer.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Whether `inner` is the same document as `outer` or is nested in it at any depth.
bool IsWithin(const KZemDocument* inner, KZemDocument& outer)
{
    if (!inner || inner == &outer) return inner != nullptr;
    KArrayTemplate<KZemDocument*> path;
    inner->GetDocumentPathToRootDocument(path);
    return path.Find(&outer) >= 0;
}

/// Calls `visit` for the shapes of the geometry and the textures in its layers. They must be moved together
/// with the geometry, but aren't connected to it.
template <class Visit>
void VisitParts(KZemGeometry& geometry, Visit visit)
{
    for (int i = 0; i < geometry.GetShapeCount(); ++i) visit(geometry.GetShape(i));
    for (int i = 0; i < geometry.GetLayerCount(); ++i) {
        for (int type = KZemLayerElement::eDiffuseTextures; type <= KZemLayerElement::eDisplacementTextures;
             ++type) {
            const KZemLayerElementTexture* element =
                geometry.GetLayer(i)->GetTextures(KZemLayerElement::ELayerElementType(type));
            if (!element) continue;
            for (int j = 0; j < element->GetDirectArray().GetCount(); ++j)
                visit(element->GetDirectArray().GetAt(j));
        }
    }
}

/// Sets the file names in `mirror` to those in `written`, because both documents will be in the same file.
/// `mirror` describes a temporary document in "Externals", and `written` the document that is being written.
/// Keeps the previous file names in new properties of `mirror`, such as "Original_DocumentUrl".
void Relocate(KZemDocumentInfo& mirror, const KZemDocumentInfo& written)
{
    for (const auto member : {&KZemDocumentInfo::mSrcDocumentUrl, &KZemDocumentInfo::mDocumentUrl}) {
        KZemProperty& url = mirror.*member;
        KZemProperty::Create(&mirror, KString("Original_") + url.GetName(), url.GetPropertyDataType())
            .CopyValue(url);
        url.CopyValue(written.*member);
    }
}

}  // namespace

bool KZemWriterZem7Impl::CollapseExternalObjects(KZemDocument& document)
{
    std::vector<KZemObject*> referenced;
    for (const KZemDocument* inner : native::GetDocumentsWithin(document)) {
        for (const KZemObject* member : KZemSources(*inner)) {
            KZemObject* reference = member->GetReferenceTo();
            if (reference && !IsWithin(reference->GetDocument(), document)) referenced.push_back(reference);
        }
    }
    if (referenced.empty()) return true;

    const auto fail = [this] {
        mError.SetLastErrorID(KZemWriter::eUnidentifiedError);
        return false;
    };
    if (mExternals) return fail();
    mExternals = KZemDocument::Create(&document, "Externals");
    if (!mExternals) return fail();
    for (KZemObject* object : referenced) {
        if (!MoveIntoExternals(*object, document)) return fail();
    }

    // Also move the shading implementations of the objects. `MoveIntoExternals` hasn't moved them yet,
    // because an implementation is a destination of its object, not a source.
    const kZemClassId implementationClass = mManager.FindClass("KZemImplementation");
    std::vector<KZemObject*> implementations;
    for (const native::KMovedObject& moved : mMovedObjects) {
        for (int i = 0, count = moved.mObject->GetDstObjectCount(implementationClass); i < count; ++i) {
            implementations.push_back(moved.mObject->GetDstObject(implementationClass, i));
        }
    }
    for (KZemObject* implementation : implementations) {
        if (!MoveIntoExternals(*implementation, document)) return fail();
    }

    // `mMovedObjects` also lists objects of `document` and of its nested documents, if external objects use
    // them. These objects must not leave their documents, so move them back if necessary.
    for (const native::KMovedObject& moved : mMovedObjects) {
        if (IsWithin(moved.mOwner, document)) native::MoveObject(*moved.mObject, moved.mOwner);
    }
    return true;
}

bool KZemWriterZem7Impl::MoveIntoExternals(KZemObject& object, KZemDocument& written)
{
    if (IsWithin(object.GetDocument(), written)) return true;
    KZemDocument* target = GetMirror(object.GetDocument(), written);
    if (!target) return false;

    // Collect all objects before moving the first one, because `RestoreExternalObjects` needs the documents
    // to which they belong now.
    const size_t first = mMovedObjects.size();
    const auto note = [this](KZemObject* found) {
        if (!found || !mIsMoved.insert(found).second) return;
        KZemDocument* home = found->GetDocument();
        mMovedObjects.push_back({found, home, home && home->IsRootMember(found)});
    };
    note(&object);
    for (size_t next = first; next < mMovedObjects.size(); ++next) {
        KZemObject* found = mMovedObjects[next].mObject;
        if (found == &written) continue;
        note(found->GetReferenceTo());
        if (auto* geometry = KZemCheckedCast<KZemGeometry>(found)) VisitParts(*geometry, note);
        for (KZemPropertyHandle property = found->GetPropertyHandle(); property.Valid();
             property = property.GetNextConnected()) {
            for (int i = 0, count = property.GetSrcCount(nullptr); i < count; ++i) {
                note(KZemGetObject(property.GetSrc(nullptr, i)));
            }
        }
    }
    for (size_t next = first; next < mMovedObjects.size(); ++next) {
        const native::KMovedObject& moved = mMovedObjects[next];
        if (moved.mObject != &written && !IsWithin(moved.mOwner, written))
            native::MoveObject(*moved.mObject, target);
    }
    return true;
}

KZemDocument* KZemWriterZem7Impl::GetMirror(const KZemDocument* external, const KZemDocument& written)
{
    KArrayTemplate<KZemDocument*> path;
    if (external) external->GetDocumentPathToRootDocument(path);
    KZemDocument* parent = mExternals;
    for (int i = 0; i < path.GetCount(); ++i) {
        KZemDocument*& mirror = mMirrors[path[i]];
        if (!mirror) {
            mirror = KZemDocument::Create(parent, path[i]->GetName());
            if (!mirror) return nullptr;
            if (mirror->GetDocumentInfo() && written.GetDocumentInfo()) {
                Relocate(*mirror->GetDocumentInfo(), *written.GetDocumentInfo());
            }
        }
        parent = mirror;
    }
    return parent;
}

void KZemWriterZem7Impl::RestoreExternalObjects()
{
    native::ReturnObjects(mMovedObjects);
    mMovedObjects.clear();
    mIsMoved.clear();
    mMirrors.clear();
    if (mExternals) std::exchange(mExternals, nullptr)->Destroy();
}

}  // namespace zemsdk_vq_infra
