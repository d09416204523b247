// Implements `RecordWriteForm` and `RecordReadForm` for version 6.

#include <string>
#include <utility>

#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

// Writing.

void KZemWriterZem6Impl::WriteObjectKey(const char* name, const KZemObject& object)
{
    mFile->FieldWriteC(name, object.GetNameWithNameSpacePrefix());
}

void KZemWriterZem6Impl::WriteObjectKey(const KZemObject& object)
{
    mFile->FieldWriteC(object.GetNameWithNameSpacePrefix());
}

KZemObject* KZemWriterZem6Impl::GetListedReference(const KZemObject& object) const
{
    KZemObject* reference = GetOriginal(object);
    return reference && mReferences.Contains(reference) && native::IsCloned(object) ? reference : nullptr;
}

KZemObject* KZemWriterZem6Impl::GetWrittenReference(const KZemObject& object) const
{
    // If this function returns an original, the file contains only the clone's own values, and readers get
    // the other values from the original. If it returns null, the file contains all values of the clone.
    //
    // Return null if the original is in another document, because readers might not find that document.
    //
    // If the original wasn't found when the clone was read, the values that the clone inherits are unknown,
    // so the file can't contain them. `reference` is then a placeholder for the original. Return the
    // placeholder, so that only the clone's own values are written.
    KZemObject* reference = GetListedReference(object);
    const bool isMissing = reference && !object.GetReferenceTo();
    return reference && (isMissing || reference->GetDocument() == mDocument) ? reference : nullptr;
}

KZemNode* KZemWriterZem6Impl::GetIndexedNode(const KZemNodeAttribute& geometry) const
{
    return mCurrentNode ? mCurrentNode : geometry.GetNode();
}

// Reading.

void KZemReaderZem6Impl::ApplyTemplate(KZemObject& object)
{
    if (mMissingOriginal) KZemNoteMissingOriginal(object, *std::exchange(mMissingOriginal, nullptr));
    // Don't apply the template to a clone whose original is in the same file. The clone must inherit the
    // values of its original, and the template would override them.
    if (!mObjectsByName.Contains(object.GetReferenceTo())) mTemplates.ApplyTo(&object);
}

KZemObject* KZemReaderZem6Impl::ReadObjectKey(const char* name)
{
    return FindObject(mFile->FieldReadC(name, ""));
}

KZemObject* KZemReaderZem6Impl::ReadObjectKey()
{
    const std::string name = mFile->FieldReadC();
    KZemObject* object = FindObject(name);
    return native::FindCameraSwitcher(mScene, name, object).value_or(object);
}

}  // namespace zemsdk_vq_infra
