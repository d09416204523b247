#include "zemfilesdk/zemioplugins/native/property_block_p.h"

#include <cstring>
#include <string>

#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/zemioplugins/native/missing_originals_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

bool IsOfAttribute(const native::KPropertyHead& head)
{
    return head.mLetters.find(kAttributeLetter) != head.mLetters.npos;
}

/// Reads the records in an open property block. Each record contains a property of the object or, if the
/// object is a node, of its attribute.
class KBlockReader {
public:
    KBlockReader(KZem& file, const KPropertyLayout& layout, RecordReadForm& form, KZemObject& object)
        : mFile(file), mLayout(layout), mForm(form), mObject(object),
          mLacksOriginal(KZemFindMissingOriginal(object) != nullptr)
    {
        // Find the attribute before reading the block. The block can change the index of the default
        // attribute to one that hasn't been read yet, and `GetNodeAttribute` then returns null.
        if (KZemNode* node = KZemCheckedCast<KZemNode>(&object)) mAttribute = node->GetNodeAttribute();
        if (mAttribute) FindAttributeRecords();
    }

    void Read(bool acceptsAttributeProperties)
    {
        mObject.GetRootProperty().BeginCreateOrFindProperty();
        if (mAttribute) mAttribute->GetRootProperty().BeginCreateOrFindProperty();
        while (const KReadRecord record{mFile, mLayout.mRecordName}) {
            const KPropertyHead head(mFile, mLayout, mForm.GetManager());
            if (!head.mType.Valid()) continue;
            if (!IsOfAttribute(head))
                ReadOwn(head);
            else if (acceptsAttributeProperties)
                ReadInto(mAttribute ? *mAttribute : mObject, head);
        }
        if (mAttribute) mAttribute->GetRootProperty().EndCreateOrFindProperty();
        mObject.GetRootProperty().EndCreateOrFindProperty();
    }

private:
    void FindAttributeRecords()
    {
        while (const KReadRecord record{mFile, mLayout.mRecordName}) {
            const KPropertyHead head(mFile, mLayout, mForm.GetManager());
            mHasAttributeProperties |= IsOfAttribute(head);
        }
        mFile.FieldReadResetPosition();
    }

    /// Reads a property that isn't marked with `kAttributeLetter`. Older files never use this letter. So if
    /// no property in the block has it, the property can belong to the object, to its attribute or to both.
    void ReadOwn(const KPropertyHead& head)
    {
        const char* name = head.mName.c_str();
        KZemProperty ofAttribute;
        if (mAttribute && !mHasAttributeProperties) ofAttribute = mAttribute->FindPropertyHierarchical(name);

        KZemProperty own = mObject.FindPropertyHierarchical(name);
        if (!own.IsValid() && ofAttribute.IsValid()) {
            ReadPropertyRecord(mFile, head, ofAttribute, mForm.GetError());
            return;
        }
        ReadInto(mObject, head);
        if (own.IsValid() && ofAttribute.IsValid() &&
            own.GetPropertyDataType() == ofAttribute.GetPropertyDataType())
            ofAttribute.CopyValue(own);
    }

    void ReadInto(KZemObject& object, const KPropertyHead& head)
    {
        KZemProperty property = FindPropertyFor(mFile, head, object);
        if (!property.IsValid()) property = CreatePropertyFor(mFile, head, object);
        // If the name contains a parent property that doesn't exist, create a top-level property with the
        // complete name.
        if (!property.IsValid())
            property = KZemProperty::Create(&object, head.mName.c_str(), head.mType, "", true);
        if (!property.IsValid()) return;
        ReadPropertyRecord(mFile, head, property, mForm.GetError());
        // If the original of a clone is missing, it might have a different value. Store the value from the
        // file in the clone, even if it is the default. Otherwise, the clone would inherit the value of the
        // original as soon as the original is available again.
        if (mLacksOriginal && &object == &mObject) property.SetValueInheritType(eInheritTypeLocal);
    }

    KZem& mFile;
    const KPropertyLayout& mLayout;
    RecordReadForm& mForm;
    KZemObject& mObject;
    const bool mLacksOriginal;
    KZemNodeAttribute* mAttribute = nullptr;
    /// Whether the block contains properties that are marked with `kAttributeLetter`.
    bool mHasAttributeProperties = false;
};

}  // namespace

bool ReadPropertyBlock(KZem& file, KZemObject& object, bool acceptsAttributeProperties, RecordReadForm& form)
{
    for (const KPropertyBlockForm& blockForm : {kProperties70, kProperties60}) {
        const KReadRecord record(file, blockForm.mName);
        if (!record) continue;
        if (const KReadBlock block{file})
            KBlockReader(file, blockForm.mLayout, form, object).Read(acceptsAttributeProperties);
        return true;
    }
    return false;
}

bool IsOfNodeWithoutAttribute(KZem& file)
{
    bool hasIndex = false, hasAttribute = false;
    for (const KPropertyBlockForm& blockForm : {kProperties70, kProperties60}) {
        const KReadBlock block(file, blockForm.mName);
        if (!block) continue;
        while (const KReadRecord record{file, blockForm.mLayout.mRecordName}) {
            hasIndex |= std::strcmp(file.FieldReadS(), "DefaultAttributeIndex") == 0;
            for (int i = blockForm.mLayout.mCompareTypeNames ? 2 : 1; i > 0; --i) file.FieldReadS();
            hasAttribute |= std::strstr(file.FieldReadS(), kAttributeLetter) != nullptr;
        }
        file.FieldReadResetPosition();
    }
    file.FieldReadResetPosition();
    return hasIndex && !hasAttribute;
}

}  // namespace zemsdk_vq_infra::native
