// Implements `RecordWriteForm` and `RecordReadForm` for version 7.

#include <utility>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

// Writing.

void KZemWriterZem7Impl::WriteNumbers(const unsigned char* data, int count, int components, int stride)
{
    if (count > 0) mFile->FieldWriteArrayBytes(count, data, components, stride);
}

void KZemWriterZem7Impl::WriteNumbers(const bool* data, int count, int components, int stride)
{
    if (count > 0) mFile->FieldWriteArrayB(count, data, components, stride);
}

void KZemWriterZem7Impl::WriteNumbers(const int* data, int count, int components, int stride)
{
    if (count > 0) mFile->FieldWriteArrayI(count, data, components, stride);
}

void KZemWriterZem7Impl::WriteNumbers(const float* data, int count, int components, int stride)
{
    if (count > 0) mFile->FieldWriteArrayF(count, data, components, stride);
}

void KZemWriterZem7Impl::WriteNumbers(const double* data, int count, int components, int stride)
{
    if (count > 0) mFile->FieldWriteArrayD(count, data, components, stride);
}

void KZemWriterZem7Impl::WriteProperties(KZemObject& object)
{
    WriteObjectProperties(object);
    WriteObjectFlags(object);
}

void KZemWriterZem7Impl::WriteObjectKey(const char* name, const KZemObject& object)
{
    mFile->FieldWriteLL(name, GetObjectId(&object));
}

void KZemWriterZem7Impl::WriteObjectKey(const KZemObject& object)
{
    mFile->FieldWriteLL(GetObjectId(&object));
}

KZemObject* KZemWriterZem7Impl::GetWrittenReference(const KZemObject& object) const
{
    KZemObject* reference = GetOriginal(object);
    return reference && mReferences.count(reference) && native::IsCloned(object) ? reference : nullptr;
}

KZemNode* KZemWriterZem7Impl::GetIndexedNode(const KZemNodeAttribute& geometry) const
{
    // In the file, a geometry refers to the textures of its node by their indices. If several nodes share the
    // geometry, readers look up these indices in the node that they connect to the geometry last. So return
    // this node.
    KZemNode* last = geometry.GetNode();
    const KZemDocument* document = geometry.GetDocument();
    if (!document || geometry.GetDstObjectCount(KZemNode::ClassId) < 2) return last;
    if (mNodeIndices.count(&geometry) == 0) {
        for (const KZemObject* member : ListMembersByConnections(*document))
            mNodeIndices.emplace(member, int(mNodeIndices.size()));
    }
    int lastPlace = -1;
    for (KZemNode* node : KZemDestinations<KZemNode>(geometry)) {
        if (node->GetDocument() != document || node->GetObjectFlags(KZemObject::eObjectNotSaved)) continue;
        if (mNodeIndices[node] > lastPlace) {
            lastPlace = mNodeIndices[node];
            last = node;
        }
    }
    return last;
}

// Reading.

void KZemReaderZem7Impl::ReadProperties(KZemObject& object)
{
    ReadProperties70(object);
    ReadObjectFlags(object);
}

void KZemReaderZem7Impl::ApplyTemplate(KZemObject& object)
{
    if (mMissingOriginal) KZemNoteMissingOriginal(object, *std::exchange(mMissingOriginal, nullptr));
    // Don't apply the template to a clone whose original is in the same file. The clone must inherit the
    // values of its original, and the template would override them.
    if (!mIdsByObject.count(object.GetReferenceTo())) mTemplates.ApplyTo(&object);
}

KZemObject* KZemReaderZem7Impl::ReadObjectKey(const char* name)
{
    // A missing record means the root node, which has the id 0.
    constexpr int64_t kNoObject = -1;
    const int64_t id = mFile->FieldReadLL(name, 0);
    return id != kNoObject ? GetObjectFromId(id) : nullptr;
}

KZemObject* KZemReaderZem7Impl::ReadObjectKey()
{
    if (mFile->FieldReadGetRemain() < 1) return nullptr;
    // Other programs can write a name instead of an id, as in older versions of the format. Don't convert a
    // name to a number: the result would be 0, the id of the root node.
    if (mFile->IsBinary())
        return mFile->FieldReadGetType() == 'L' ? GetObjectFromId(mFile->FieldReadLL()) : nullptr;
    const KString text = mFile->FieldReadS();
    const char* end = nullptr;
    const int64_t id = ParseInt64(text.Buffer(), 10, &end);
    return end != text.Buffer() && *end == '\0' ? GetObjectFromId(id) : nullptr;
}

}  // namespace zemsdk_vq_infra
