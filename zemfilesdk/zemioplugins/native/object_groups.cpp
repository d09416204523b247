#include "zemfilesdk/zemioplugins/native/object_groups_p.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_curve_node.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/attributes/cache.h"
#include "zemfilesdk/attributes/character_pose.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/attributes/generic_node.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/producer_cameras_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/binding/binding_operator.h"
#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/shading/binding/implementation.h"
#include "zemfilesdk/shading/images/thumbnail.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/layered_texture.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/animation_records_p.h"
#include "zemfilesdk/zemioplugins/native/binding_records_p.h"
#include "zemfilesdk/zemioplugins/native/character_pose_records_p.h"
#include "zemfilesdk/zemioplugins/native/constraint_records_p.h"
#include "zemfilesdk/zemioplugins/native/deformer_records_p.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"
#include "zemfilesdk/zemioplugins/native/material_records_p.h"
#include "zemfilesdk/zemioplugins/native/pose_records_p.h"
#include "zemfilesdk/zemioplugins/native/thumbnail_records_p.h"
#include "zemfilesdk/zemioplugins/native/video_records_p.h"
#include "zemfilesdk/zemioplugins/native/weighted_map_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

/// Writes a record for each object of the class `Class`, and calls `writeBody` to write its content. If
/// `Class` is void, uses the class that `writeBody` expects. If `subType` is null, the sub-type of each
/// record is the type name of its object.
template <class Class = void, class Base>
void WriteRecordsOfClass(KZem& file, const KObjectList& objects, ObjectWriteForm& form, const char* typeName,
                         void (*writeBody)(KZem&, Base&, RecordWriteForm&), const char* subType = nullptr)
{
    using T = std::conditional_t<std::is_void_v<Class>, Base, Class>;
    WriteObjectsOfClass<T>(objects, [&](T& object) {
        form.WriteRecord(object, typeName, subType ? KString(subType) : object.GetTypeName(),
                         [&] { writeBody(file, object, form); });
    });
}

template <class T>
void WritePlainBody(KZem&, T& object, RecordWriteForm& form)
{
    form.WriteProperties(object);
}

}  // namespace

void SortByReferenceDepth(KObjectList& objects)
{
    std::stable_sort(objects.begin(), objects.end(),
                     [](const auto& a, const auto& b) { return a.mDepth < b.mDepth; });
}

bool CanBeReadBack(KZemObject& object, const KTypeDefinitions& types)
{
    const kZemClassId classId = object.GetRuntimeClassId();
    const char* recordName = types.GetRecordName(classId);
    if (!recordName && object.GetObjectFlags(KZemObject::eObjectNotSaved)) return false;
    if (std::strcmp(recordName ? recordName : classId.GetZemFileTypeName(true), "Deformer") == 0)
        return KZemCheckedCast<KZemScene>(object.GetDocument()) != nullptr;
    if (const auto* thumbnail = KZemCheckedCast<KZemThumbnail>(&object))
        return thumbnail->GetSize() != KZemThumbnail::eSizeNone;
    KZemAnimCurve* curve = KZemCheckedCast<KZemAnimCurve>(&object);
    return !curve || curve->KeyGetCount() > 0;
}

bool IsCloned(const KZemObject& object)
{
    return !object.Is(KZemPose::ClassId) && !object.Is(KZemCharacterPose::ClassId) &&
           !object.Is(KZemGenericNode::ClassId) && !object.Is(KZemConstraint::ClassId) &&
           !object.Is(KZemControlSetPlug::ClassId) && !object.Is(KZemGlobalSettings::ClassId);
}

bool HasCollectionRecord(const kZemClassId& classId)
{
    return classId.Is(KZemCollection::ClassId) && !classId.Is(KZemDocument::ClassId) &&
           !classId.Is(KZemAnimStack::ClassId) && !classId.Is(KZemAnimLayer::ClassId);
}

std::vector<KZemNode*> GetProducerCameraNodes(const KZemScene& scene)
{
    std::vector<KZemNode*> nodes = KZemListProducerNodes(scene.GetGlobalCameraSettings());
    nodes.erase(std::remove_if(nodes.begin(), nodes.end(),
                               [&](const KZemNode* node) { return node->GetDocument() == &scene; }),
                nodes.end());
    return nodes;
}

void WriteMaterialRecord(KZem& file, KZemSurfaceMaterial& material, ObjectWriteForm& form)
{
    form.WriteRecord(material, "Material", material.GetTypeName(),
                     [&] { WriteMaterial(file, material, form); });
}

void WriteTextureRecord(KZem& file, KZemTexture& texture, ObjectWriteForm& form)
{
    form.WriteRecord(texture, "Texture", texture.GetTypeName(), [&] { WriteTexture(file, texture, form); });
}

void WriteConstraintRecord(KZem& file, KZemConstraint& constraint, const KZemScene& scene,
                           ObjectWriteForm& form)
{
    form.WriteRecord(constraint, "Constraint", constraint.GetTypeName(),
                     [&] { WriteConstraint(file, constraint, scene, form); });
}

void WriteGeometryWeightedMaps(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "GeometryWeightedMap", WriteGeometryWeightedMap);
}

void WriteGenericNodes(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass<KZemGenericNode>(file, objects, form, "GenericNode", WriteSimpleObject);
}

void WritePoses(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "Pose", WritePose);
}

void WriteMaterials(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteObjectsOfClass<KZemSurfaceMaterial>(
        objects, [&](KZemSurfaceMaterial& material) { WriteMaterialRecord(file, material, form); });
}

void WriteDeformers(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "Deformer", WriteSkin, "Skin");
    WriteRecordsOfClass(file, objects, form, "Deformer", WriteCluster, "Cluster");
    WriteRecordsOfClass(file, objects, form, "Deformer", WriteVertexCacheDeformer);
}

void WriteVideos(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    KVideoContents contents;
    const bool embeds = form.GetSettings().mEmbedded && file.IsBinary();
    WriteObjectsOfClass<KZemVideo>(objects, [&](KZemVideo& video) {
        form.WriteRecord(video, "Video", video.GetTypeName(),
                         [&] { WriteVideo(file, video, form, embeds ? &contents : nullptr); });
    });
}

void WriteTextures(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteObjectsOfClass<KZemTexture>(objects, [&](KZemTexture& texture) {
        if (!texture.GetRuntimeClassId().Is(KZemLayeredTexture::ClassId))
            WriteTextureRecord(file, texture, form);
    });
}

void WriteLayeredTextures(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "LayeredTexture", WriteLayeredTexture);
}

void WriteCaches(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass<KZemCache>(file, objects, form, "Cache", WriteSimpleObject);
}

void WriteImplementations(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass<KZemImplementation>(file, objects, form, "Implementation", WriteSimpleObject);
}

void WriteBindingTables(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass<KZemBindingTable>(file, objects, form, "BindingTable", WriteBindingTable);
}

void WriteBindingOperators(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass<KZemBindingOperator>(file, objects, form, "BindingOperator", WriteBindingTable);
}

void WriteCollections(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    for (const KListedObject& entry : objects) {
        if (!HasCollectionRecord(entry.mClassId)) continue;
        form.WriteRecord(*entry.mObject, "Collection", entry.mObject->GetTypeName(),
                         [&] { WriteSimpleObject(file, *entry.mObject, form); });
    }
}

void WriteThumbnails(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteObjectsOfClass<KZemThumbnail>(objects, [&](KZemThumbnail& thumbnail) {
        if (thumbnail.GetSize() == KZemThumbnail::eSizeNone) return;
        form.WriteRecord(thumbnail, "Thumbnail", thumbnail.GetTypeName(),
                         [&] { WriteThumbnail(file, thumbnail, form); });
    });
}

void WriteCharacterPoses(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "Pose", WriteCharacterPose);
}

void WriteControlSetPlugs(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "ControlSetPlug", WriteControlSetPlug);
}

void WriteConstraints(KZem& file, const KZemScene& scene, const KObjectList& objects, ObjectWriteForm& form)
{
    const KWriteSettings& settings = form.GetSettings();
    WriteObjectsOfClass<KZemConstraint>(objects, [&](KZemConstraint& constraint) {
        const bool isCharacter = constraint.GetConstraintType() == KZemConstraint::eCharacter;
        // Characters are constraints too, and refer to nodes of the scene to which they belong. This can be a
        // scene that is nested in `scene`.
        const KZemScene* own = constraint.GetScene();
        if (isCharacter ? settings.mCharacter : settings.mConstraint)
            WriteConstraintRecord(file, constraint, own ? *own : scene, form);
    });
}

void WriteRigs(KZem& file, const KZemScene& scene, const KObjectList& objects, ObjectWriteForm& form)
{
    if (form.GetSettings().mCharacter) {
        WriteCharacterPoses(file, objects, form);
        WriteControlSetPlugs(file, objects, form);
    }
    WriteConstraints(file, scene, objects, form);
}

void WriteSceneParts(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteGeometryWeightedMaps(file, objects, form);
    WriteGenericNodes(file, objects, form);
    WriteCaches(file, objects, form);
    WriteControlSetPlugs(file, objects, form);
    WriteObjectsOfClass<KZemConstraint>(objects, [&](KZemConstraint& constraint) {
        if (constraint.GetConstraintType() == KZemConstraint::eCharacter) return;
        form.WriteRecord(constraint, "Constraint", constraint.GetTypeName(),
                         [&] { form.WriteProperties(constraint); });
    });
}

void WriteAnimationStacksAndLayers(KZem& file, const KObjectList& objects, ObjectWriteForm& form)
{
    WriteRecordsOfClass(file, objects, form, "AnimationStack", WriteAnimStack);
    WriteRecordsOfClass(file, objects, form, "AnimationLayer", WritePlainBody<KZemAnimLayer>);
    WriteRecordsOfClass(file, objects, form, "AnimationCurveNode", WritePlainBody<KZemAnimCurveNode>);
    WriteObjectsOfClass<KZemAnimCurve>(objects, [&](KZemAnimCurve& curve) {
        if (curve.KeyGetCount() == 0) return;
        form.WriteRecord(curve, "AnimationCurve", curve.GetTypeName(),
                         [&] { WriteAnimCurve(file, curve, form); });
    });
}

void WriteGenericObjects(const KObjectList& objects, const KTypeDefinitions& types, ObjectWriteForm& form)
{
    for (const KListedObject& entry : objects) {
        KZemObject& object = *entry.mObject;
        if (!types.IsGeneric(object)) continue;
        form.WriteRecord(object, entry.mClassId.GetZemFileTypeName(true), object.GetTypeName(),
                         [&] { form.WriteProperties(object); });
    }
}

}  // namespace zemsdk_vq_infra::native
