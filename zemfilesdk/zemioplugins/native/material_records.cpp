#include <array>
#include <cstring>
#include <functional>
#include <vector>

#include "zemfilesdk/core/named_file_p.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/set_if_changed_p.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/material_records_p.h"
#include "zemfilesdk/zemioplugins/native/object_creation_p.h"
#include "zemfilesdk/zemioplugins/native/on_exit_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

// Materials.

using KTriple = zemVectorTemplate3<double>;

enum EMaterialVersion : int { eFirstMaterial = 100, eMaterialWithFactors = 102 };

/// An old material property, such as "Diffuse". Most of these properties combine a color with its factor.
/// Files still contain them for older readers, which ignore the factors.
struct KOldProperty {
    enum EKind { eColor, eOpacity, eShininess, eReflectivity };

    const char* mName;
    EKind mKind;
    /// The color that the factor scales. Invalid for the shininess, which has no color.
    KZemTypedProperty<KTriple> mColor;
    KZemTypedProperty<double> mFactor;
};

/// Returns the old properties of a Lambert or Phong material, and an empty list for other materials.
std::vector<KOldProperty> GetOldProperties(const KZemObject* material)
{
    const KZemSurfacePhong* phong = KZemCheckedCast<KZemSurfacePhong>(material);
    const KZemSurfaceLambert* lambert = phong ? phong : KZemCheckedCast<KZemSurfaceLambert>(material);
    if (!lambert) return {};
    std::vector<KOldProperty> oldProperties = {
        {"Emissive", KOldProperty::eColor, lambert->GetEmissiveColor(), lambert->GetEmissiveFactor()},
        {"Ambient", KOldProperty::eColor, lambert->GetAmbientColor(), lambert->GetAmbientFactor()},
        {"Diffuse", KOldProperty::eColor, lambert->GetDiffuseColor(), lambert->GetDiffuseFactor()},
        {"Opacity", KOldProperty::eOpacity, lambert->GetTransparentColor(), lambert->GetTransparencyFactor()},
    };
    if (!phong) return oldProperties;
    oldProperties.push_back(
        {"Specular", KOldProperty::eColor, phong->GetSpecularColor(), phong->GetSpecularFactor()});
    oldProperties.push_back({"Shininess", KOldProperty::eShininess, {}, phong->GetShininess()});
    oldProperties.push_back({"Reflectivity", KOldProperty::eReflectivity, phong->GetReflectionColor(),
                             phong->GetReflectionFactor()});
    return oldProperties;
}

const KZemDataType& GetDataType(const KOldProperty& old)
{
    return old.mKind == KOldProperty::eColor ? DTDouble3 : DTDouble;
}

bool HaveEqualInputs(const KOldProperty& a, const KOldProperty& b)
{
    return a.mFactor.Get() == b.mFactor.Get() && (!a.mColor.IsValid() || a.mColor.Get() == b.mColor.Get());
}

void Combine(const KOldProperty& old, KZemProperty& property)
{
    const double factor = old.mFactor.Get();
    const KTriple color = old.mColor.IsValid() ? old.mColor.Get() : KTriple(0, 0, 0);
    const KTriple scaled(color[0] * factor, color[1] * factor, color[2] * factor);
    double value = factor;
    switch (old.mKind) {
        case KOldProperty::eColor:
            KZemSetIfChanged(property, &scaled, eZemVector3);
            return;
        case KOldProperty::eOpacity:
            value = 1.0 - (color[0] + color[1] + color[2]) / 3.0 * factor;
            break;
        case KOldProperty::eReflectivity:
            // `scaled` already contains the factor, but existing files contain the reflectivity multiplied by
            // it twice.
            value = (scaled[0] + scaled[1] + scaled[2]) / 3.0 * factor;
            break;
        case KOldProperty::eShininess:
            break;
    }
    KZemSetIfChanged(property, &value, eZemDouble);
}

void Split(const KZemProperty& property, KOldProperty& old)
{
    if (old.mKind == KOldProperty::eColor) {
        if (KTriple color; property.Get(&color, eZemVector3)) {
            old.mColor.Set(color);
            old.mFactor.Set(1.0);
        }
    } else if (double value = 0; property.Get(&value, eZemDouble)) {
        old.mFactor.Set(old.mKind == KOldProperty::eOpacity ? 1.0 - value : value);
    }
}

/// Whether the property is unrelated to `old`, although it has the same name. Saving must not change such a
/// property.
bool IsUnrelated(const KZemProperty& property, const KOldProperty& old)
{
    return property.GetFlag(ZemPropertyFlags::eFlagUserDefined) ||
           property.GetPropertyDataType().GetType() != GetDataType(old).GetType() ||
           property.GetSrcObjectCount() > 0;
}

/// Sets the old properties of a material before it is written, and creates those that are missing. Adds the
/// new properties to `made`, so that the caller can remove them after the write.
///
/// If the material is a reference clone, `reference` is its original. The clone doesn't need old properties
/// that are equal in both materials, so the function removes them from the clone.
void AddOldProperties(KZemSurfaceMaterial& material, const KZemSurfaceMaterial* reference,
                      std::vector<KZemProperty>& made)
{
    const std::vector<KOldProperty> oldProperties = GetOldProperties(&material);
    const std::vector<KOldProperty> referenceProperties = GetOldProperties(reference);
    const bool isSameKind = referenceProperties.size() == oldProperties.size();

    made.reserve(oldProperties.size());
    for (size_t i = 0; i < oldProperties.size(); ++i) {
        const KOldProperty& old = oldProperties[i];
        // A material that was read from a file already has the old properties.
        KZemProperty property = material.FindProperty(old.mName);
        if (property.IsValid() && IsUnrelated(property, old)) continue;
        if (isSameKind && HaveEqualInputs(old, referenceProperties[i])) {
            if (property.IsValid() && property.GetValueInheritType() == eInheritTypeLocal) property.Destroy();
            continue;
        }
        if (!property.IsValid()) {
            property = KZemProperty::Create(&material, old.mName, GetDataType(old));
            made.push_back(property);
        }
        Combine(old, property);
    }
}

bool IsPhongModel(const KString& model)
{
    return model.CompareNoCase("Phong") == 0 || model.CompareNoCase("Blinn") == 0;
}

bool IsLambertModel(const KString& model)
{
    return model.CompareNoCase("Lambert") == 0;
}

/// If a material has only one of the properties for the transparent color and the transparency factor, adds
/// the other, and appends it to `made`. Otherwise, the material would be opaque after reading: readers create
/// a `KZemSurfaceLambert` or `KZemSurfacePhong`, whose default color and factor are 0. Does nothing for
/// shading models other than Lambert, Phong and Blinn.
void CompleteTransparency(KZemSurfaceMaterial& material, std::vector<KZemProperty>& made)
{
    const KString model = material.GetShadingModel().Get();
    const bool hasColor = material.FindProperty(KZemSurfaceMaterial::sTransparentColor).IsValid();
    const bool hasFactor = material.FindProperty(KZemSurfaceMaterial::sTransparencyFactor).IsValid();
    if (hasColor == hasFactor || !(IsPhongModel(model) || IsLambertModel(model))) return;
    KZemProperty& property = made.emplace_back();
    if (hasFactor) {
        const KTriple white(1, 1, 1);
        property = KZemProperty::Create(&material, KZemSurfaceMaterial::sTransparentColor, DTColor3);
        property.Set(&white, eZemVector3);
    } else {
        const double whole = 1;
        property = KZemProperty::Create(&material, KZemSurfaceMaterial::sTransparencyFactor, DTDouble);
        property.Set(&whole, eZemDouble);
    }
}

/// Adds missing colors as black, and appends the new properties to `made`. Otherwise, readers would use the
/// default colors of `KZemSurfaceLambert` or `KZemSurfacePhong`. Skips colors whose default is already black.
/// Does nothing for shading models other than Lambert, Phong and Blinn.
void CompleteColors(KZemSurfaceMaterial& material, std::vector<KZemProperty>& made)
{
    const struct {
        const char* mName;
        const KTriple& mOfClass;
        bool mIsOfPhong;
    } colors[] = {
        {KZemSurfaceMaterial::sEmissive, KZemSurfaceLambert::sEmissiveDefault, false},
        {KZemSurfaceMaterial::sAmbient, KZemSurfaceLambert::sAmbientDefault, false},
        {KZemSurfaceMaterial::sDiffuse, KZemSurfaceLambert::sDiffuseDefault, false},
        {KZemSurfaceMaterial::sSpecular, KZemSurfacePhong::sSpecularDefault, true},
        {KZemSurfaceMaterial::sReflection, KZemSurfacePhong::sReflectionDefault, true},
    };
    const KString model = material.GetShadingModel().Get();
    const bool isPhong = IsPhongModel(model);
    if (!isPhong && !IsLambertModel(model)) return;
    const KTriple black(0, 0, 0);
    for (const auto& color : colors) {
        if ((color.mIsOfPhong && !isPhong) || color.mOfClass == black ||
            material.FindProperty(color.mName).IsValid())
            continue;
        KZemProperty& property = made.emplace_back();
        property = KZemProperty::Create(&material, color.mName, DTColor3);
        property.Set(&black, eZemVector3);
    }
}

KZemSurfaceMaterial* CloneMaterial(const KZemSurfaceMaterial& reference, const char* name,
                                   RecordReadForm& form)
{
    KZemSurfaceMaterial* material = reference.TypedClone(nullptr, KZemObject::eReferenceClone);
    if (!material) return nullptr;
    material->SetInitialName(name);
    form.ApplyTemplate(*material);
    return material;
}

KZemSurfaceMaterial* CreateMaterial(const KString& model, const char* name, RecordReadForm& form)
{
    KZemSurfaceMaterial* material = nullptr;
    if (IsPhongModel(model)) {
        material = Zem7CreateOrCloneObject<KZemSurfacePhong>(name, nullptr, form);
    } else if (IsLambertModel(model)) {
        material = Zem7CreateOrCloneObject<KZemSurfaceLambert>(name, nullptr, form);
    } else {
        material = Zem7CreateOrCloneObject<KZemSurfaceMaterial>(name, nullptr, form,
                                                                "QMARSurfaceMaterialDefinition");
    }
    // Ignore the case, because files contain the shading model in lower case. The material should keep the
    // usual spelling, such as "Phong".
    if (material && model.CompareNoCase(material->GetShadingModel().Get()) != 0)
        material->GetShadingModel().Set(model);
    return material;
}

// Textures.

constexpr int kTextureVersion = 202;

constexpr KWordRecord<3> kAlphaSource = {
    "Texture_Alpha_Source", KZemTexture::eAlphaNone, {"None", "RGB_Intensity", "Alpha_Black"}};
constexpr KWordRecord<8> kMappingType = {
    "Texture_Mapping_Type",
    KZemTexture::eMappingUV,
    {"None", "Planar", "Spherical", "Cylindrical", "Box", "Face", "UV", "Environment"}};
constexpr KWordRecord<3> kPlanarNormal = {
    "Texture_Planar_Mapping_Normal", KZemTexture::eNormalX, {"X", "Y", "Z"}};

// The `Get...` functions return the values of a texture in the order in which its records contain them.

std::array<double, 2> GetUVTranslation(const KZemTexture& texture)
{
    return {texture.GetUVTranslation()[0], texture.GetUVTranslation()[1]};
}

std::array<double, 2> GetUVScaling(const KZemTexture& texture)
{
    return {texture.GetUVScaling()[0], texture.GetUVScaling()[1]};
}

std::array<int, 4> GetCropping(const KZemTexture& texture)
{
    return {texture.GetCroppingLeft(), texture.GetCroppingRight(), texture.GetCroppingTop(),
            texture.GetCroppingBottom()};
}

KZemVector2 ReadUV(KZem& file)
{
    double uv[2];
    ReadFixedArray(file, 2, uv);
    return {uv[0], uv[1]};
}

}  // namespace

void WriteMaterial(KZem& file, KZemSurfaceMaterial& material, RecordWriteForm& form)
{
    const auto* reference = KZemCheckedCast<KZemSurfaceMaterial>(form.GetWrittenReference(material));
    file.FieldWriteI("Version", eMaterialWithFactors);
    if (!reference || !material.GetShadingModel().CompareValue(reference->GetShadingModel()))
        file.FieldWriteS("ShadingModel", material.GetShadingModel().Get().Lower());
    if (!reference || !material.GetMultiLayer().CompareValue(reference->GetMultiLayer()))
        file.FieldWriteI("MultiLayer", material.GetMultiLayer().Get());

    std::vector<KZemProperty> temporary;
    const KOnExit takeBack([&temporary] {
        for (KZemProperty& property : temporary) property.Destroy();
    });
    AddOldProperties(material, reference, temporary);
    CompleteTransparency(material, temporary);
    // A reference clone doesn't need the missing colors, because it gets them from its original.
    if (!reference) CompleteColors(material, temporary);
    form.WriteProperties(material);
}

KZemSurfaceMaterial* ReadMaterial(KZem& file, const char* name, const char* subType,
                                  KZemSurfaceMaterial* reference, RecordReadForm& form)
{
    const int version = file.FieldReadI("Version", eFirstMaterial);
    const KString model = subType && *subType ? subType : file.FieldReadS("ShadingModel", "Phong");
    KZemSurfaceMaterial* material =
        reference ? CloneMaterial(*reference, name, form) : CreateMaterial(model, name, form);
    if (!material) return nullptr;

    ReadMaterialValues(file, *material, version, form);
    return material;
}

void ReadMaterialValues(KZem& file, KZemSurfaceMaterial& material, int version, RecordReadForm& form)
{
    // Set the property only if the value differs. Otherwise, the material would store the value itself
    // instead of inheriting it, and the next save would write it.
    const bool wasMultiLayer = material.GetMultiLayer().Get();
    if ((file.FieldReadI("MultiLayer", wasMultiLayer) != 0) != wasMultiLayer)
        material.GetMultiLayer().Set(!wasMultiLayer);
    form.ReadProperties(material);

    if (version < eMaterialWithFactors) {
        for (KOldProperty& old : GetOldProperties(&material)) {
            const KZemProperty property = material.FindProperty(old.mName);
            if (property.IsValid()) Split(property, old);
        }
    }
}

void WriteTexture(KZem& file, KZemTexture& texture, RecordWriteForm& form)
{
    const auto* reference = KZemCheckedCast<KZemTexture>(form.GetWrittenReference(texture));
    const auto differs = [&](auto get) {
        return !reference || std::invoke(get, texture) != std::invoke(get, *reference);
    };

    if (differs(&KZemTexture::GetTextureType)) file.FieldWriteS("Type", texture.GetTextureType());
    file.FieldWriteI("Version", kTextureVersion);
    if (differs(&KZemTexture::GetNameWithNameSpacePrefix))
        file.FieldWriteS("TextureName", texture.GetNameWithNameSpacePrefix());
    form.WriteProperties(texture);

    if (differs(&KZemTexture::GetMediaName))
        file.FieldWriteS("Media", KZemSdkManager::PrefixName("Video::", texture.GetMediaName()));
    if (differs(&KZemTexture::GetFileName))
        file.FieldWriteS("FileName", KZemGetPathsForFiles(texture.GetFileName()));
    if (differs(&KZemTexture::GetRelativeFileName))
        file.FieldWriteS("RelativeFilename", KZemGetPathsForFiles(texture.GetRelativeFileName()));
    if (differs(GetUVTranslation))
        file.FieldWriteDn("ModelUVTranslation", GetUVTranslation(texture).data(), 2);
    if (differs(GetUVScaling)) file.FieldWriteDn("ModelUVScaling", GetUVScaling(texture).data(), 2);
    if (differs(&KZemTexture::GetAlphaSource)) WriteTextureAlphaSource(file, texture);
    if (differs(GetCropping)) WriteTextureCropping(file, texture);
    const auto type = reference ? reference->GetMappingType() : KZemTexture::eMappingUV;
    const auto normal = reference ? reference->GetPlanarMappingNormal() : KZemTexture::eNormalX;
    if (texture.GetMappingType() != type || texture.GetPlanarMappingNormal() != normal)
        WriteTextureMapping(file, texture);
}

void WriteTextureAlphaSource(KZem& file, const KZemTexture& texture)
{
    kAlphaSource.Write(file, texture.GetAlphaSource());
}

void WriteTextureCropping(KZem& file, const KZemTexture& texture)
{
    const KWriteRecord record(file, "Cropping");
    for (const int side : GetCropping(texture)) file.FieldWriteI(side);
}

void WriteTextureMapping(KZem& file, const KZemTexture& texture)
{
    kMappingType.Write(file, texture.GetMappingType());
    kPlanarNormal.Write(file, texture.GetPlanarMappingNormal());
}

void ReadTexture(KZem& file, KZemTexture& texture, RecordReadForm& form)
{
    if (const KReadRecord record{file, "TextureName"})
        texture.SetName(KZemObject::StripPrefix(file.FieldReadS()));
    if (const KReadRecord record{file, "FileName"}) texture.SetFileName(file.FieldReadS());
    if (const KReadRecord record{file, "RelativeFilename"}) texture.SetRelativeFileName(file.FieldReadS());
    if (const KReadRecord record{file, "Media"})
        texture.SetMediaName(KZemObject::StripPrefix(file.FieldReadS()));
    // `ReadTextureMapping` also sets the property "CurrentMappingType". Call it before `ReadProperties`, so
    // that the value of this property in the file takes precedence.
    ReadTextureMapping(file, texture);
    form.ReadProperties(texture);
    ReadTextureTransform(file, texture);
}

void ReadTextureMapping(KZem& file, KZemTexture& texture)
{
    if (KZemTexture::EPlanarMappingNormal normal{}; kPlanarNormal.Read(file, normal))
        texture.SetPlanarMappingNormal(normal);
    if (KZemTexture::EMappingType type{}; kMappingType.Read(file, type)) texture.SetMappingType(type);
}

void ReadTextureTransform(KZem& file, KZemTexture& texture)
{
    if (const KReadRecord record{file, "ModelUVTranslation"}) texture.SetUVTranslation(ReadUV(file));
    if (const KReadRecord record{file, "ModelUVScaling"}) texture.SetUVScaling(ReadUV(file));
    if (KZemTexture::EAlphaSource source{}; kAlphaSource.Read(file, source)) texture.SetAlphaSource(source);
    if (const KReadRecord record{file, "Cropping"}) {
        int sides[4];
        ReadFixedArray(file, 4, sides);
        const auto [left, right, top, bottom] = sides;
        texture.SetCropping(left, top, right, bottom);
    }
}

}  // namespace zemsdk_vq_infra::native
