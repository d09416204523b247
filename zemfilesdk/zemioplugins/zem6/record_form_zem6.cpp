// The form in which version 6 writes and reads the bodies of records.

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
    // That of another document may be missing when the file is read, so its clones bring all their values.
    // When it is missing now, they have only their own to bring: the rest would hide those of the original
    // for good.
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
    // A clone has the template through an original of this file. Applied again, it would hide each value that
    // the original's record has set back to the default of the class.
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
