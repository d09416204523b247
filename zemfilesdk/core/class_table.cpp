#include "zemfilesdk/core/class_table_p.h"

#include <algorithm>
#include <string>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/core/modules.h"
#include "zemfilesdk/platform/notice.h"

namespace zemsdk_vq_infra {

namespace {

kZemClassId gRowClassIds[kZemClassTableSize];

const KZemClassBinding* FindBinding(const char* name, const KZemClassBinding* from)
{
    while (from && std::strcmp(from->GetRegisteredName(), name) != 0) from = from->GetNext();
    return from;
}

/// Checks that each `KZemClassBinding` has its own row in the class table, and shows a notice for each
/// binding that doesn't. Without this check, the library could create objects of the wrong class.
bool CheckBindings()
{
    bool sound = true;
    for (const KZemClassBinding* binding = KZemClassBinding::GetFirst(); binding;
         binding = binding->GetNext()) {
        const std::string name = binding->GetRegisteredName();
        int row = 0;
        while (row < kZemClassTableSize && name != kZemClassTable[row].mName) ++row;
        const char* fault = row == kZemClassTableSize                       ? " has no row in the class table"
                            : FindBinding(name.c_str(), binding->GetNext()) ? " is bound to two classes"
                                                                            : nullptr;
        if (fault) {
            platform::ShowNotice("zemfilesdk", (name + fault).c_str());
            sound = false;
        }
    }
    return sound;
}

/// Registers the classes in the rows from `first` to `last`, including `last`. Skips classes that are already
/// registered.
void RegisterRows(KZemSdkManager& manager, int first, int last)
{
    for (int i = first; i <= last; ++i) {
        if (gRowClassIds[i]) continue;
        const KZemClassRow& row = kZemClassTable[i];
        const KZemClassBinding* binding = FindBinding(row.mName, KZemClassBinding::GetFirst());
        kZemClassId& classId = gRowClassIds[i];
        classId = manager.Internal_RegisterZemClass(
            row.mName, row.mParent ? manager.FindClass(row.mParent) : kZemClassId(),
            binding ? binding->GetCreateFunction() : nullptr, row.mFileType, row.mFileSubType);
        if (row.mPrefix) classId.SetObjectTypePrefix(row.mPrefix);
        if (binding) *binding->GetClassId() = classId;
    }
}

// The index of the first row of each module in the class table. `core/modules.h` declares the functions that
// register the modules.
constexpr int k3DRow = KZemFindClassRow("KZemShadingObject");
constexpr int kFirstProcessorRow = KZemFindClassRow("KZemProcessor");
constexpr int kFirstImageRow = KZemFindClassRow("KZemImage");

}  // namespace

bool KZemCanBuildClass(const kZemClassId& classId)
{
    for (kZemClassId ancestor = classId; ancestor; ancestor = ancestor.GetParent()) {
        if (ancestor.GetClassIdInfo()->mCreate) return true;
        const auto row = std::find(gRowClassIds, gRowClassIds + kZemClassTableSize, ancestor) - gRowClassIds;
        if (row == kZemClassTableSize) continue;
        // A row with a subtype but no file type, such as that of a UI widget, has no C++ class of its own.
        // Its objects are created by the parent class.
        const bool isKindOfParent = kZemClassTable[row].mFileSubType && !kZemClassTable[row].mFileType;
        if (!isKindOfParent) return false;
    }
    return false;
}

void KZemUnbindClass(const kZemClassId& classId)
{
    for (kZemClassId& rowClassId : gRowClassIds) {
        if (rowClassId == classId) rowClassId = kZemClassId();
    }
    for (const KZemClassBinding* binding = KZemClassBinding::GetFirst(); binding;
         binding = binding->GetNext()) {
        if (*binding->GetClassId() == classId) *binding->GetClassId() = kZemClassId();
    }
}

void KZemAddTableFileClasses(KZemFileClassMap& map)
{
    for (int i = 0; i < kZemClassTableSize; ++i) {
        if (kZemClassTable[i].mFileType && gRowClassIds[i]) KZemAddFileClass(map, gRowClassIds[i]);
    }
}

bool KZemSdkManager::ClassInit()
{
    RegisterRows(*this, 0, k3DRow - 1);
    Module_3DInit(this);
    RegisterRows(*this, k3DRow + 1, kFirstProcessorRow - 1);
    Module_ProcessorsInit(this);
    Module_ImageInit(this);
    return CheckBindings();
}

bool KZemSdkManager::ClassRelease()
{
    Module_3DRelease(this);
    Module_ImageRelease(this);
    Module_ProcessorsRelease(this);
    KZemReleaseClasses();
    return true;
}

bool Module_3DInit(KZemSdkManager* manager)
{
    RegisterRows(*manager, k3DRow, k3DRow);
    return true;
}

bool Module_3DRelease(KZemSdkManager*)
{
    return true;
}

bool Module_ProcessorsInit(KZemSdkManager* manager)
{
    RegisterRows(*manager, kFirstProcessorRow, kFirstImageRow - 1);
    return true;
}

bool Module_ProcessorsRelease(KZemSdkManager*)
{
    return true;
}

bool Module_ImageInit(KZemSdkManager* manager)
{
    RegisterRows(*manager, kFirstImageRow, kZemClassTableSize - 1);
    return true;
}

bool Module_ImageRelease(KZemSdkManager*)
{
    return true;
}

}  // namespace zemsdk_vq_infra
