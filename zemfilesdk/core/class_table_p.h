#pragma once

#include <stdexcept>
#include <string_view>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/core/class_registry_p.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// How a class is registered. The C++ class binds itself to its row by name (`core/class_binding.h`); the
/// nearest ancestor that has one builds the objects of a row without a class.
struct KZemClassRow {
    const char* mName;
    /// Not always the C++ base. Null for the root.
    const char* mParent;
    /// Under which native files hold the objects; null for a class that has no file key.
    const char* mFileType = nullptr;
    const char* mFileSubType = nullptr;
    /// What the files put before the names of the objects; null when the parent's serves.
    const char* mPrefix = nullptr;
};

/// Every class of the library in the order of registration, which decides between equal file keys: the first
/// keeps it. Files of every version rely on the texts, the odd ones ("KzemConstraintCustom",
/// "KZemRaweImage") included.
// clang-format off
inline constexpr KZemClassRow kZemClassTable[] = {
    {"KZemObject", nullptr, "Object"},
    {"KZemThumbnail", "KZemObject", "Thumbnail", nullptr, "Thumbnail::"},
    {"KZemDocumentInfo", "KZemObject", "SceneInfo"},
    {"KZemImageConverter", "KZemObject"},
    {"KZemGeometryWeightedMap", "KZemObject", "GeometryWeightedMap", nullptr, "GeometryWeightedMap::"},
    {"KZemPose", "KZemObject", "Pose", nullptr, "Pose::"},
    {"KZemControlSetPlug", "KZemObject", "ControlSetPlug", nullptr, "ControlSetPlug::"},
    {"KZemCharacterPose", "KZemObject", "Pose", nullptr, "Pose::"},
    {"KZemExposureControl", "KZemObject", "ExposureControl", nullptr, "ExposureControl::"},
    {"KZemIOSettings", "KZemObject"},
    {"KZemCache", "KZemObject", "Cache", nullptr, "Cache::"},
    {"KZemGlobalSettings", "KZemObject", "GlobalSettings"},
    {"KZemIO", "KZemObject"},
    {"KZemTakeNodeContainer", "KZemObject"},
    {"KZemShadingObject", "KZemTakeNodeContainer"},
    {"KZemShadingNode", "KZemShadingObject"},
    {"KZemStreamOptions", "KZemObject"},
    {"KZemKFCurveFilters", "KZemObject"},
    {"KZemEnvironment", "KZemObject", "KZemEnvironment", nullptr, "KZemEnvironment::"},
    {"KZemSwatchScene", "KZemObject", "KZemSwatchScene"},
    {"KZemObjectMetaData", "KZemObject", "ObjectMetaData", nullptr, "ObjectMetaData::"},
    {"KZemSceneEffect", "KZemObject"},
    {"KZemKFCurveFilterConstantKeyReducer", "KZemKFCurveFilters"},
    {"KZemKFCurveFilterMatrixConverter", "KZemKFCurveFilters"},
    {"KZemKFCurveFilterResample", "KZemKFCurveFilters"},
    {"KZemKFCurveFilterUnroll", "KZemKFCurveFilters"},
    {"KZemKFCurveFilterTSS", "KZemKFCurveFilters"},
    {"KZemStreamOptionsZemReader", "KZemStreamOptions"},
    {"KZemStreamOptionsZemWriter", "KZemStreamOptions"},
    {"KZemStreamOptionsMotionReader", "KZemStreamOptions"},
    {"KZemStreamOptionsMotionWriter", "KZemStreamOptions"},
    {"KZemStreamOptionswxsReader", "KZemStreamOptions"},
    {"KZemStreamOptionswxsWriter", "KZemStreamOptions"},
    {"KZemStreamOptionsHrlReader", "KZemStreamOptions"},
    {"KZemStreamOptionsHrlWriter", "KZemStreamOptions"},
    {"KZemStreamOptionsObjReader", "KZemStreamOptions"},
    {"KZemStreamOptionsObjWriter", "KZemStreamOptions"},
    {"KZemStreamOptionsColladaReader", "KZemStreamOptions"},
    {"KZemStreamOptionsColladaWriter", "KZemStreamOptions"},
    {"KZemStreamOptionsQVDDataReader", "KZemStreamOptions"},
    {"KZemStreamOptionsQVDDataWriter", "KZemStreamOptions"},
    {"KZemCollection", "KZemObject", "Collection", nullptr, "Collection::"},
    {"KZemDocument", "KZemCollection", "Document", nullptr, "Document::"},
    {"KZemScene", "KZemDocument", "Scene", nullptr, "Scene::"},
    {"KZemLibrary", "KZemDocument"},
    {"KZemContainer", "KZemObject", "Container", nullptr, "Container::"},
    {"KZemContainerTemplate", "KZemObject"},
    {"KZemAnimStack", "KZemCollection", "AnimationStack", nullptr, "AnimStack::"},
    {"KZemAnimLayer", "KZemCollection", "AnimationLayer", nullptr, "AnimLayer::"},
    {"KZemAnimCurveNode", "KZemObject", "AnimationCurveNode", nullptr, "AnimCurveNode::"},
    {"KZemAnimCurve", "KZemObject", nullptr, nullptr, "AnimCurve::"},
    {"KZemAnimCurveKFCurve", "KZemAnimCurve", "AnimationCurve"},
    {"KZemImporter", "KZemIO"},
    {"KZemExporter", "KZemIO"},
    {"KZemNode", "KZemTakeNodeContainer", "Model", nullptr, "Model::"},
    {"KZemGenericNode", "KZemTakeNodeContainer", "GenericNode"},
    {"KZemDeformer", "KZemTakeNodeContainer", "Deformer", nullptr, "Deformer::"},
    {"KZemSubDeformer", "KZemTakeNodeContainer", "SubDeformer", nullptr, "SubDeformer::"},
    {"KZemConstraint", "KZemTakeNodeContainer", "Constraint", nullptr, "Constraint::"},
    {"KZemTexture", "KZemShadingNode", "Texture", nullptr, "Texture::"},
    {"KZemVideo", "KZemTakeNodeContainer", "Video", nullptr, "Video::"},
    {"KZemSurfaceMaterial", "KZemShadingObject", "Material", nullptr, "Material::"},
    {"KZemNodeAttribute", "KZemTakeNodeContainer", "NodeAttribute", nullptr, "NodeAttribute::"},
    {"KZemSkin", "KZemDeformer"},
    {"KZemVertexCacheDeformer", "KZemDeformer"},
    {"KZemCluster", "KZemSubDeformer"},
    {"KZemConstraintAim", "KZemConstraint", "Constraint", "Aim"},
    {"KZemConstraintParent", "KZemConstraint", "Constraint", "Parent-Child"},
    {"KZemConstraintPosition", "KZemConstraint", "Constraint", "Position From Positions"},
    {"KZemConstraintRotation", "KZemConstraint", "Constraint", "Rotation From Rotations"},
    {"KZemConstraintScale", "KZemConstraint", "Constraint", "Scale From Scales"},
    {"KZemCharacter", "KZemConstraint", "Constraint", "Character"},
    {"KZemConstraintSingleChainIK", "KZemConstraint", "Constraint", "Single Chain IK"},
    {"KzemConstraintCustom", "KZemConstraint", "Constraint", "Custom"},
    {"KZemLodGroup", "KZemNodeAttribute"},
    {"KZemNull", "KZemNodeAttribute"},
    {"KZemMarker", "KZemNodeAttribute"},
    {"KZemCamera", "KZemNodeAttribute"},
    {"KZemCameraSwitcher", "KZemNodeAttribute"},
    {"KZemLight", "KZemNodeAttribute"},
    {"KZemSkeleton", "KZemNodeAttribute"},
    {"KZemOpticalReference", "KZemNodeAttribute"},
    {"KZemLayerContainer", "KZemNodeAttribute"},
    {"KZemGeometryBase", "KZemLayerContainer", "Geometry", nullptr, "Geometry::"},
    {"KZemShape", "KZemGeometryBase"},
    {"KZemGeometry", "KZemGeometryBase"},
    {"KZemMesh", "KZemGeometry"},
    {"KZemPatch", "KZemGeometry"},
    {"KZemNurb", "KZemGeometry"},
    {"KZemNurbsSurface", "KZemGeometry"},
    {"KZemNurbsCurve", "KZemGeometry"},
    {"KZemTrimNurbsSurface", "KZemGeometry"},
    {"KZemBoundary", "KZemGeometry"},
    {"KZemProceduralGeometry", "KZemGeometry"},
    {"KZemSubdiv", "KZemGeometry"},
    {"KZemPreviewGenerator", "KZemObject", "KZemPreviewGenerator", nullptr, "KZemPreviewGenerator::"},
    {"KZemThumbnailGenerator", "KZemPreviewGenerator"},
    {"KZemObjectThumbnailGenerator", "KZemThumbnailGenerator"},
    {"KZemUIObject", "KZemObject", "KZemUIObject", nullptr, "KZemUIObject::"},
    {"KZemUIDefinition", "KZemUIObject", "KZemUIDefinition", nullptr, "KZemUIDefinition::"},
    {"KZemUIWidgetDefinition", "KZemUIObject", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetDefinition::"},
    {"KZemUIImporter", "KZemImporter"},
    {"KZemImageWidgetPreviewGenerator", "KZemThumbnailGenerator", nullptr, nullptr, "KZemImageWidgetPreviewGenerator::"},
    {"KZemUIWidgetAngle", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAngle"},
    {"KZemUIWidgetBoolean", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetBoolean"},
    {"KZemUIWidgetChooseList", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetChooseList"},
    {"KZemUIWidgetColor", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetColor"},
    {"KZemUIWidgetMappableColor", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetMappableColor"},
    {"KZemUIWidgetDate", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetDate"},
    {"KZemUIWidgetFileReference", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetFileReference"},
    {"KZemUIWidgetFloat", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetFloat"},
    {"KZemUIWidgetFloatMenu", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetFloatMenu"},
    {"KZemUIWidgetFloatMenuChoice", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetFloatMenuChoice"},
    {"KZemUIWidgetMappableFloat", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetMappableFloat"},
    {"KZemUIWidgetStackPanel", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetStackPanel"},
    {"KZemUIWidgetImageFileReference", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetImageFileReference"},
    {"KZemUIWidgetInteger", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetInteger"},
    {"KZemUIWidgetIllustratedInteger", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetIllustratedInteger"},
    {"KZemUIWidgetName", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetName"},
    {"KZemUIWidgetPercent", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetPercent"},
    {"KZemUIWidgetSampleSize", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetSampleSize"},
    {"KZemUIWidgetSize", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetSize"},
    {"KZemUIWidgetString", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetString"},
    {"KZemUIWidgetTime", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetTime"},
    {"KZemUIWidgetChoice", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetChoice"},
    {"KZemUIWidgetChoiceDetail", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetChoiceDetail"},
    {"KZemUIWidgetDependency", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetDependency"},
    {"KZemUIWidgetVector2", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetVector2"},
    {"KZemUIWidgetVector3", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetVector3"},
    {"KZemUIWidgetVector4", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetVector4"},
    {"KZemUIWidgetReference", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetReference"},
    {"KZemUIWidgetButton", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetButton"},
    {"KZemUIWidgetLabel", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetLabel"},
    {"KZemUIWidgetTextureLabel", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetTextureLabel"},
    {"KZemUIWidgetParamLock", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetParamLock"},
    {"KZemUIWidgetMappableColorByObject", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetMappableColorByObject"},
    {"KZemUIWidgetMappableProcedureColor", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetMappableProcedureColor"},
    {"KZemUIWidgetBoolColorByObject", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetBoolColorByObject"},
    {"KZemUIWidgetMappableImageFade", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetMappableImageFade"},
    {"KZemUIWidgetGradientControl", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetGradientControl"},
    {"KZemUIWidgetAssetName", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetName"},
    {"KZemUIWidgetAssetDescription", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetDescription"},
    {"KZemUIWidgetAssetKeywords", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetKeywords"},
    {"KZemUIWidgetAssetType", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetType"},
    {"KZemUIWidgetAssetSource", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetSource"},
    {"KZemUIWidgetAssetVersion", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetVersion"},
    {"KZemUIWidgetAssetTexturePaths", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetAssetTexturePaths"},
    {"KZemUIWidgetPresets", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetPresets"},
    {"KZemUIWidgetStatistics", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetStatistics"},
    {"KZemUIWidgetUnits", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetUnits"},
    {"KZemUIWidgetWarning", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetWarning"},
    {"KZemUIWidgetFrameRate", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetFrameRate"},
    {"KZemUIWidgetCustomControl", "KZemUIWidgetDefinition", nullptr, "KZemUIWidgetCustomControl"},
    {"KZemImplementation", "KZemObject", "Implementation", nullptr, "Implementation::"},
    {"KZemBindingTableBase", "KZemObject"},
    {"KZemBindingTable", "KZemBindingTableBase", "BindingTable", nullptr, "BindingTable::"},
    {"KZemBindingOperator", "KZemBindingTableBase", "BindingOperator", nullptr, "BindingOperator::"},
    {"KZemLayeredTexture", "KZemTexture", "LayeredTexture", nullptr, "LayeredTexture::"},
    {"KZemSurfaceLambert", "KZemSurfaceMaterial"},
    {"KZemSurfacePhong", "KZemSurfaceMaterial"},
    {"KZemCameraManipulator", "KZemObject"},
    {"KZemProcessor", "KZemObject"},
    {"KZemProcessorXRefCopy", "KZemProcessor"},
    {"KZemProcessorXRefCopyUserLibrary", "KZemProcessorXRefCopy"},
    {"KZemProcessorShaderDependency", "KZemProcessor"},
    {"KZemImage", "KZemObject", "KZemImage"},
    {"KZemRawImage", "KZemImage", "KZemRaweImage"},
    {"KZemTiledImage", "KZemImage", "KZemTiledImage"},
    {"KZemImageProcess", "KZemObject", "KZemImageProcess"},
};
// clang-format on

inline constexpr int kZemClassTableSize = int(sizeof kZemClassTable / sizeof *kZemClassTable);

/// The index of a class in the table. A constant of a name that the table doesn't have doesn't compile.
constexpr int KZemFindClassRow(std::string_view name)
{
    for (int i = 0; i < kZemClassTableSize; ++i) {
        if (name == kZemClassTable[i].mName) return i;
    }
    throw std::invalid_argument("no such class");
}

/// Makes the static ids of a class whose record goes invalid.
void KZemUnbindClass(const kZemClassId& classId);

/// Gives a manager the file keys of the table. Each has a map of its own, while the classes are registered
/// by the first.
void KZemAddTableFileClasses(KZemFileClassMap& map);

}  // namespace zemsdk_vq_infra
