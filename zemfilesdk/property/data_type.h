#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property_handle.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// The data type of a property, such as "Bool", "Lcl Translation" or "Weight". It has a name and a value type
/// (`EZemType`). Several data types can have the same value type. For example, "Lcl Translation" and "Color"
/// are both vectors with three components.
///
/// A `KZemDataType` object only refers to a data type, and copies of the object refer to the same data type.
/// Two data types that were created separately are different, even if they have the same name.
class ZEMSDK_API KZemDataType {
public:
    KZemDataType() = default;
    explicit KZemDataType(const KZemPropertyHandle& typeInfo) : mTypeInfo(typeInfo) {}

    static KZemDataType Create(const char* name, EZemType type);
    /// Creates a data type with the same value type as `parent`. If `parent` defines child properties, the
    /// new data type gets copies of them.
    static KZemDataType Create(const char* name, const KZemDataType& parent);

    /// Destroys the data type. Afterwards, don't use copies of this object, nor properties with this data
    /// type.
    void Destroy();

    bool Valid() const { return mTypeInfo.Valid(); }
    bool Is(const KZemDataType& other) const { return mTypeInfo == other.mTypeInfo; }
    bool operator==(const KZemDataType& other) const { return Is(other); }
    bool operator!=(const KZemDataType& other) const { return !Is(other); }

    const char* GetName() const;
    EZemType GetType() const;
    const KZemPropertyHandle& GetTypeInfoHandle() const { return mTypeInfo; }

private:
    KZemPropertyHandle mTypeInfo;
};

/// The table of data types, in the order in which they were created. The whole process shares this table.
/// References to data types in the table stay valid when more are added.
class ZEMSDK_API KZemDataTypeTable {
public:
    /// Creates a data type and adds it to the table. If this fails, returns an invalid data type and adds
    /// nothing.
    static KZemDataType Create(const char* name, EZemType type);

    /// Returns the first data type with this name, or `DTNone` if there is none. The case of letters matters.
    /// Also finds "Uri" by the name "Url", and "XRefUri" by the name "XRefUrl".
    static const KZemDataType& Find(const char* name);

    static int GetCount();
    static const KZemDataType& Get(int index);
    /// Destroys all data types and removes them from the table.
    static void Clear();
};

/// Creates the predefined data types that are declared below. The first SDK manager calls this function when
/// it is created. `manager` is ignored.
ZEMSDK_API bool KZemTypesInit(KZemSdkManager* manager);
/// Destroys all data types. `DTBool` and the other variables below are then invalid. The last SDK manager
/// calls this function when it is destroyed. `manager` is ignored.
ZEMSDK_API void KZemTypesRelease(KZemSdkManager* manager);

/// Returns the basic data type for a value type, such as `DTBool` for `eZemBool`. Returns `DTNone` for
/// `eZemNone`, and if `type` isn't a valid value type.
ZEMSDK_API const KZemDataType& GetZemDataType(EZemType type);

/// Returns the name that native files use for a data type, such as "int" for `DTInteger`. If a data type has
/// no name of its own there, returns the name of another data type with the same value type, such as
/// "ColorRGB" for `DTLocalTranslation`. Returns "unknown" if there is no such data type either.
ZEMSDK_API const char* ZemDataTypeToFormatPropertyType(const KZemDataType& type);
/// Returns the data type that has this name in native files, or `DTNone` if there is none. The case of
/// letters matters.
ZEMSDK_API const KZemDataType& FormatPropertyTypeToZemDataType(const char* word);

/// Represents a missing data type. It is always invalid.
extern ZEMSDK_API KZemDataType DTNone;

// The predefined data types. They are valid as long as an SDK manager exists.
extern ZEMSDK_API KZemDataType DTByte;
extern ZEMSDK_API KZemDataType DTUByte;
extern ZEMSDK_API KZemDataType DTShort;
extern ZEMSDK_API KZemDataType DTUShort;
extern ZEMSDK_API KZemDataType DTUInteger;
extern ZEMSDK_API KZemDataType DTLongLong;
extern ZEMSDK_API KZemDataType DTULongLong;
extern ZEMSDK_API KZemDataType DTHalfFloat;
extern ZEMSDK_API KZemDataType DTBool;
extern ZEMSDK_API KZemDataType DTInteger;
extern ZEMSDK_API KZemDataType DTFloat;
extern ZEMSDK_API KZemDataType DTDouble;
extern ZEMSDK_API KZemDataType DTDouble2;
extern ZEMSDK_API KZemDataType DTDouble3;
extern ZEMSDK_API KZemDataType DTDouble4;
extern ZEMSDK_API KZemDataType DTDouble44;
extern ZEMSDK_API KZemDataType DTEnum;
extern ZEMSDK_API KZemDataType DTTime;
extern ZEMSDK_API KZemDataType DTReference;
extern ZEMSDK_API KZemDataType DTString;
extern ZEMSDK_API KZemDataType DTCharPtr;
extern ZEMSDK_API KZemDataType DTAction;
extern ZEMSDK_API KZemDataType DTEvent;
extern ZEMSDK_API KZemDataType DTCompound;
extern ZEMSDK_API KZemDataType DTBlob;
extern ZEMSDK_API KZemDataType DTDistance;
extern ZEMSDK_API KZemDataType DTDateTime;
extern ZEMSDK_API KZemDataType DTBaseURI;
extern ZEMSDK_API KZemDataType DTStringList;
extern ZEMSDK_API KZemDataType DTColor3List;
extern ZEMSDK_API KZemDataType DTColor4List;
extern ZEMSDK_API KZemDataType DTScalarList;
extern ZEMSDK_API KZemDataType DTIntegerList;
extern ZEMSDK_API KZemDataType DTColor3;
extern ZEMSDK_API KZemDataType DTColor4;
extern ZEMSDK_API KZemDataType DTReferenceObject;
extern ZEMSDK_API KZemDataType DTReferenceProperty;
extern ZEMSDK_API KZemDataType DTReal;
extern ZEMSDK_API KZemDataType DTVector3D;
extern ZEMSDK_API KZemDataType DTVector4D;
extern ZEMSDK_API KZemDataType DTTranslation;
extern ZEMSDK_API KZemDataType DTRotation;
extern ZEMSDK_API KZemDataType DTScaling;
extern ZEMSDK_API KZemDataType DTQuaternion;
extern ZEMSDK_API KZemDataType DTLocalTranslation;
extern ZEMSDK_API KZemDataType DTLocalRotation;
extern ZEMSDK_API KZemDataType DTLocalScaling;
extern ZEMSDK_API KZemDataType DTLocalQuaternion;
extern ZEMSDK_API KZemDataType DTTransformMatrix;
extern ZEMSDK_API KZemDataType DTTranslationMatrix;
extern ZEMSDK_API KZemDataType DTRotationMatrix;
extern ZEMSDK_API KZemDataType DTScalingMatrix;
extern ZEMSDK_API KZemDataType DTMaterialEmissive;
extern ZEMSDK_API KZemDataType DTMaterialEmissiveFactor;
extern ZEMSDK_API KZemDataType DTMaterialAmbient;
extern ZEMSDK_API KZemDataType DTMaterialAmbientFactor;
extern ZEMSDK_API KZemDataType DTMaterialDiffuse;
extern ZEMSDK_API KZemDataType DTMaterialDiffuseFactor;
extern ZEMSDK_API KZemDataType DTMaterialNormalMap;
extern ZEMSDK_API KZemDataType DTMaterialBump;
extern ZEMSDK_API KZemDataType DTMaterialTransparentColor;
extern ZEMSDK_API KZemDataType DTMaterialTransparencyFactor;
extern ZEMSDK_API KZemDataType DTMaterialSpecular;
extern ZEMSDK_API KZemDataType DTMaterialSpecularFactor;
extern ZEMSDK_API KZemDataType DTMaterialShininess;
extern ZEMSDK_API KZemDataType DTMaterialReflection;
extern ZEMSDK_API KZemDataType DTMaterialReflectionFactor;
extern ZEMSDK_API KZemDataType DTMaterialDisplacement;
extern ZEMSDK_API KZemDataType DTUri;
extern ZEMSDK_API KZemDataType DTXRefUri;
extern ZEMSDK_API KZemDataType DTLayerElementUndefined;
extern ZEMSDK_API KZemDataType DTLayerElementNormal;
extern ZEMSDK_API KZemDataType DTLayerElementBinormal;
extern ZEMSDK_API KZemDataType DTLayerElementTangent;
extern ZEMSDK_API KZemDataType DTLayerElementMaterial;
extern ZEMSDK_API KZemDataType DTLayerElementTexture;
extern ZEMSDK_API KZemDataType DTLayerElementPolygonGroup;
extern ZEMSDK_API KZemDataType DTLayerElementUV;
extern ZEMSDK_API KZemDataType DTLayerElementVertexColor;
extern ZEMSDK_API KZemDataType DTLayerElementSmoothing;
extern ZEMSDK_API KZemDataType DTLayerElementCrease;
extern ZEMSDK_API KZemDataType DTLayerElementUserData;
extern ZEMSDK_API KZemDataType DTLayerElementVisibility;
extern ZEMSDK_API KZemDataType DTIntensity;
extern ZEMSDK_API KZemDataType DTConeAngle;
extern ZEMSDK_API KZemDataType DTFog;
extern ZEMSDK_API KZemDataType DTShape;
extern ZEMSDK_API KZemDataType DTFieldOfView;
extern ZEMSDK_API KZemDataType DTFieldOfViewX;
extern ZEMSDK_API KZemDataType DTFieldOfViewY;
extern ZEMSDK_API KZemDataType DTOpticalCenterX;
extern ZEMSDK_API KZemDataType DTOpticalCenterY;
extern ZEMSDK_API KZemDataType DTRoll;
extern ZEMSDK_API KZemDataType DTCameraIndex;
extern ZEMSDK_API KZemDataType DTTimeWarp;
extern ZEMSDK_API KZemDataType DTVisibility;
extern ZEMSDK_API KZemDataType DTTranslationUV;
extern ZEMSDK_API KZemDataType DTScalingUV;
extern ZEMSDK_API KZemDataType DTHSB;
extern ZEMSDK_API KZemDataType DTOrientation;
extern ZEMSDK_API KZemDataType DTLookAt;
extern ZEMSDK_API KZemDataType DTOcclusion;
extern ZEMSDK_API KZemDataType DTWeight;
extern ZEMSDK_API KZemDataType DTIKReachTranslation;
extern ZEMSDK_API KZemDataType DTIKReachRotation;
extern ZEMSDK_API KZemDataType DTPresets;
extern ZEMSDK_API KZemDataType DTStatistics;
extern ZEMSDK_API KZemDataType DTUnits;
extern ZEMSDK_API KZemDataType DTWarning;

}  // namespace zemsdk_vq_infra
