#pragma once

#include <stdexcept>
#include <string_view>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/core/class_registry_p.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Defines how a class of the library is registered. `KZEM_BIND_OBJECT` connects the C++ class with the row
/// that has its name. If a row has no C++ class, its objects are created by its nearest ancestor with a C++
/// class.
struct KZemClassRow {
    const char* mName;
    /// The registered name of the parent class, which isn't always the C++ base class. Null for `KZemObject`.
    const char* mParent;
    /// The type name that identifies the class in native files, together with `mFileSubType`. If this is
    /// null, `KZemSdkManager::FindZemFileClass` doesn't find the class.
    const char* mFileType = nullptr;
    const char* mFileSubType = nullptr;
    /// The prefix of object names in native files. If this is null, the class inherits the prefix of its
    /// parent.
    const char* mPrefix = nullptr;
};

/// All classes of the library, in the order of their registration. If several classes have the same file type
/// and subtype, readers find the first of them.
///
/// Native files contain these names, so don't correct the misspelled ones ("KzemConstraintCustom",
/// "KZemRaweImage").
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

/// Returns the index of a class in the table. If the result initializes a `constexpr` variable, a misspelled
/// name causes a compiler error.
constexpr int KZemFindClassRow(std::string_view name)
{
    for (int i = 0; i < kZemClassTableSize; ++i) {
        if (name == kZemClassTable[i].mName) return i;
    }
    throw std::invalid_argument("no such class");
}

/// Resets the static ids of a library class, such as `KZemMesh::ClassId`, before the class is destroyed.
void KZemUnbindClass(const kZemClassId& classId);

/// Adds to `map` each class in the table that has a file type. Every SDK manager has its own map of file
/// types, but all managers share the classes.
void KZemAddTableFileClasses(KZemFileClassMap& map);

}  // namespace zemsdk_vq_infra
