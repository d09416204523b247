#include "zemfilesdk/zemioplugins/native/object_creation_p.h"

#include <cstring>
#include <new>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/core/class_id_info.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/assets/asset_platform.h"
#include "zemfilesdk/zemioplugins/native/surface_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

/// If a host has registered the class `mClass`, the objects of all records with the type name `mTypeName`
/// belong to that class.
const struct {
    const char* mTypeName;
    const char* mClass;
} kHostDefinitions[] = {
    {"KZemProceduralGeometry", "QMARProceduralGeometryDefinition"},
    {"RPCGeometry", "QMARProceduralGeometryDefinition"},
    {"KZemEnvironment", "QMAREnvironmentDefinition"},
    {"KZemSwatchScene", "QMARSwatchSceneDefinition"},
};

KZemObject* Keep(KZemPlug* made, const kZemClassId& classId)
{
    if (made && made->Is(classId)) return KZemCheckedCast<KZemObject>(made);
    if (made) made->Destroy();
    return nullptr;
}

bool LoadContent(KZemObject& object)
{
    return object.ContentIsLoaded() || object.ContentLoad() != 0;
}

/// Removes what `Clone` has copied from the original, so that the clone only inherits property values. The
/// file contains everything else that belongs to the clone, such as its connections.
void KeepOnlyInherited(KZemNode& clone)
{
    clone.Reset();
    clone.SetTarget(nullptr);
    clone.mVisibility.SetValueInheritType(eInheritTypeInherit);
    clone.mShow.SetValueInheritType(eInheritTypeInherit);
}

void KeepOnlyInherited(KZemGeometry& clone)
{
    DestroyCopiedCurves(clone);
    clone.DisconnectAllSrcObject(KZemNurbsSurface::ClassId);
    while (clone.GetDeformerCount() > 0) {
        KZemDeformer* copy = clone.RemoveDeformer(0);
        if (!copy) return;
        copy->Destroy();
    }
}

/// Returns a reference clone of `reference` for a record of the class `classId`. If the content of
/// `reference` can't be loaded, the clone only inherits its properties. Returns null if the clone can't be
/// created, or if it doesn't belong to the class `kind`.
KZemObject* CloneAs(const kZemClassId& kind, const kZemClassId& classId, KZemObject& reference,
                    const char* name)
{
    const KZemMembershipHold hold;
    const bool canClone = LoadContent(reference) || IsAssetInstance(reference);
    KZemObject* clone =
        canClone ? Keep(reference.Clone(nullptr, KZemObject::eReferenceClone), kind) : nullptr;
    // `Clone` returns null if the class doesn't override it, and isn't called if the content of `reference`
    // can't be loaded. In both cases, create an object that inherits the properties of `reference`: the file
    // doesn't contain inherited values, so they would be lost otherwise.
    if (!clone && (reference.Is(classId) || reference.GetRuntimeClassId() == classId)) {
        clone = Keep(reference.GetZemSdkManager()->CreateClassFrom(reference.GetClassId(), name, &reference),
                     kind);
    }
    if (!clone) return nullptr;
    clone->SetInitialName(name);
    clone->SetObjectFlags(KZemObject::eObjectContentLoaded, true);
    // Remove the animation that was copied from the original.
    if (auto* animated = KZemCheckedCast<KZemTakeNodeContainer>(clone)) animated->Reset();
    if (auto* cluster = KZemCheckedCast<KZemCluster>(clone)) cluster->Reset();
    if (auto* node = KZemCheckedCast<KZemNode>(clone)) KeepOnlyInherited(*node);
    if (auto* geometry = KZemCheckedCast<KZemGeometry>(clone)) KeepOnlyInherited(*geometry);
    return clone;
}

KZemObject* WithTemplate(KZemObject* object, RecordReadForm& form)
{
    if (object) form.ApplyTemplate(*object);
    return object;
}

/// The number of `KRigBudget` objects that exist in this thread.
thread_local int sReadCount = 0;
/// How many characters, character poses and control sets can still be created.
thread_local int64_t sRoom = 0;

}  // namespace

KRigBudget::KRigBudget(uint64_t fileSize)
{
    constexpr int kFreeRigs = 4096;
    // In a saved file, a character takes up about 3 * `kBytesPerRig` bytes. So the limit never affects files
    // that were saved by a writer.
    constexpr uint64_t kBytesPerRig = 8192;
    if (sReadCount++ == 0) sRoom = kFreeRigs;
    sRoom += int64_t(fileSize / kBytesPerRig);
}

KRigBudget::~KRigBudget()
{
    --sReadCount;
}

void CountRig()
{
    if (sReadCount > 0 && --sRoom < 0) throw std::bad_alloc();
}

bool IsAssetInstance(const KZemObject& object)
{
    return dynamic_cast<const quillmar::platform::assets::IAssetInstance*>(&object) != nullptr;
}

kZemClassId FindClassId(const char* typeName, const char* subType, const KZemSdkManager& manager)
{
    kZemClassId definition;
    for (const auto& row : kHostDefinitions) {
        if (std::strcmp(typeName, row.mTypeName) == 0) definition = manager.FindClass(row.mClass);
    }
    for (const kZemClassId& classId :
         {definition, manager.FindZemFileClass(typeName, subType), manager.FindClass(subType),
          manager.FindClass(typeName), manager.FindClass(KString("KZem") + subType)}) {
        if (KZemCanBuildClass(classId)) return classId;
    }
    return kZemClassId();
}

kZemClassId ResolveClassId(const char* typeName, const char* subType, KZemSdkManager& manager,
                           const kZemClassId& base)
{
    if (const kZemClassId found = FindClassId(typeName, subType, manager)) return found;

    // An earlier call can have registered the class under this name. `FindClassId` doesn't find the class if
    // the call was for another SDK manager, or if an unusable class has the same type name and sub-type.
    const KString name = KString(typeName) + "_" + subType;
    const kZemClassId earlier = manager.FindClass(name);
    if (earlier.Is(base) && std::strcmp(earlier.GetZemFileTypeName(), typeName) == 0) return earlier;
    return manager.Internal_RegisterZemClass(name, base, base ? base.GetClassIdInfo()->mCreate : nullptr,
                                             typeName, subType);
}

KZemObject* CreateOrCloneObject(const kZemClassId& classId, const char* name, KZemObject* reference,
                                RecordReadForm& form, const char* classHint)
{
    KZemObject* object = nullptr;
    if (reference && reference->Is(classId)) object = CloneAs(classId, classId, *reference, name);
    if (!object) {
        KZemSdkManager& manager = form.GetManager();
        const kZemClassId hinted = *classHint ? manager.FindClass(classHint) : kZemClassId();
        object = Keep(manager.CreateClass(hinted ? hinted : classId, name), classId);
    }
    return WithTemplate(object, form);
}

KZemObject* Zem7CreateOrCloneByClassId(const kZemClassId& classId, const char* name, KZemObject* reference,
                                       RecordReadForm& form)
{
    KZemObject* object = nullptr;
    if (reference) object = CloneAs(KZemObject::ClassId, classId, *reference, name);
    if (!object) object = Keep(form.GetManager().CreateClass(classId, name), KZemObject::ClassId);
    return WithTemplate(object, form);
}

}  // namespace zemsdk_vq_infra::native
