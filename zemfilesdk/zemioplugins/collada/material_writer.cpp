// Writes the materials and effects of Collada files.

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>
#include <utility>

#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/shading/materials/surface_phong.h"
#include "zemfilesdk/zemioplugins/collada/dae_reading_p.h"
#include "zemfilesdk/zemioplugins/collada/writer_collada_p.h"

namespace zemsdk_vq_infra {

namespace {

using KColor = zemVectorTemplate3<double>;

constexpr const char* kEffectSuffix = "-fx";

// Effects.

enum EModel { ePhong, eLambert, eConstant, eOther };

enum EUse { eNever, eIfPresent, eAlways };

struct KParameter {
    const char* name;
    const char* property;
    /// Name of the factor by which the color is multiplied. Null if there is none.
    const char* factor;
    bool isColor;
    /// When to write the parameter, for each `EModel`.
    EUse uses[4];
};

/// Returns a table of the effect parameters, in the order that the format requires. Sets `count` to its
/// length.
const KParameter* GetParameters(size_t& count)
{
    using Material = KZemSurfaceMaterial;
    // clang-format off
    static const KParameter kParameters[] = {
        {"emission",     Material::sEmissive,           Material::sEmissiveFactor, true,  {eAlways, eAlways, eAlways,    eAlways}},
        {"ambient",      Material::sAmbient,            Material::sAmbientFactor,  true,  {eAlways, eAlways, eNever,     eAlways}},
        {"diffuse",      Material::sDiffuse,            Material::sDiffuseFactor,  true,  {eAlways, eAlways, eNever,     eAlways}},
        {"specular",     Material::sSpecular,           Material::sSpecularFactor, true,  {eAlways, eNever,  eNever,     eAlways}},
        {"shininess",    Material::sShininess,          nullptr,                   false, {eAlways, eNever,  eNever,     eIfPresent}},
        {"reflective",   Material::sReflection,         nullptr,                   true,  {eAlways, eNever,  eNever,     eIfPresent}},
        {"reflectivity", Material::sReflectionFactor,   nullptr,                   false, {eAlways, eNever,  eIfPresent, eIfPresent}},
        {"transparent",  Material::sTransparentColor,   nullptr,                   true,  {eAlways, eAlways, eIfPresent, eIfPresent}},
        {"transparency", Material::sTransparencyFactor, nullptr,                   false, {eAlways, eAlways, eIfPresent, eIfPresent}},
    };
    // clang-format on
    count = std::size(kParameters);
    return kParameters;
}

/// Returns the shading model of the material, and the name of the element for this model.
std::pair<EModel, const char*> GetModel(const KZemSurfaceMaterial& material)
{
    if (KZemCheckedCast<KZemSurfacePhong>(&material)) return {ePhong, "phong"};
    if (KZemCheckedCast<KZemSurfaceLambert>(&material)) return {eLambert, "lambert"};
    const KString name = material.GetShadingModel().Get();
    if (name == "constant") return {eConstant, "constant"};
    return {eOther, name == "blinn" ? "blinn" : "phong"};
}

/// Returns the color multiplied by its factor. If the material doesn't have these properties, the color is
/// black and the factor is 1.
KColor ComputeColor(const KZemSurfaceMaterial& material, const KParameter& parameter)
{
    KColor color(0, 0, 0);
    double factor = 1;
    if (const KZemProperty property = material.FindProperty(parameter.property); property.IsValid())
        property.Get(&color, eZemVector3);
    const KZemProperty property = parameter.factor ? material.FindProperty(parameter.factor) : KZemProperty();
    if (property.IsValid()) property.Get(&factor, eZemDouble);
    return {color[0] * factor, color[1] * factor, color[2] * factor};
}

/// Sets the attribute `opaque`, which defines how programs calculate the opacity from the color and the
/// factor.
void SetOpaque(xmlNode* transparent, const char* mode)
{
    if (xmlAttr* opaque = xmlHasProp(transparent, reinterpret_cast<const xmlChar*>("opaque")))
        xmlRemoveProp(opaque);
    DaeAddAttribute(transparent, "opaque", mode);
}

/// If the element is `transparent`, specifies that black means opaque. Does nothing for other elements.
void MarkTransparent(xmlNode* parameter)
{
    if (DaeIsNamed(parameter, "transparent")) SetOpaque(parameter, "RGB_ZERO");
}

}  // namespace

xmlNode* KZemWriterColladaPrivate::AddParameter(xmlNode* shading, const char* name)
{
    size_t count = 0;
    const KParameter* parameters = GetParameters(count);
    const auto getPlace = [&](const char* parameter) {
        return std::find_if(parameters, parameters + count,
                            [&](const KParameter& known) { return std::string(parameter) == known.name; });
    };
    xmlNode* element = DaeAddElement(shading, name);
    MarkTransparent(element);
    for (xmlNode* other : DaeChildren(shading)) {
        if (getPlace(DaeGetName(other)) <= getPlace(name)) continue;
        xmlAddPrevSibling(other, element);
        break;
    }
    return element;
}

void KZemWriterColladaPrivate::MarkAlpha(xmlNode* shading)
{
    const KString factorText = DaeGetContent(DaeFindChild(shading, "transparency"));
    const char* factor = factorText;
    // If the factor is 0, the material is opaque. With "A_ONE", a factor of 0 would make it invisible, so
    // don't set this mode.
    if (!factorText.IsEmpty() && DaeParseDouble(factor) == 0) return;
    SetOpaque(DaeFindChild(shading, "transparent"), "A_ONE");
}

const char* KZemWriterColladaPrivate::GetProperty(const KColladaChannel& channel)
{
    size_t count = 0;
    const KParameter* parameters = GetParameters(count);
    return std::find_if(parameters, parameters + count,
                        [&](const KParameter& known) { return std::strcmp(known.name, channel.mName) == 0; })
        ->property;
}

// Materials.

xmlNode* KZemWriterColladaPrivate::ExportMaterial(KZemSurfaceMaterial* material)
{
    const std::string& id = mIds.Get(*material);
    xmlNode*& element = mShading[id];
    if (element) return element;
    const std::string& effectId = mIds.Get(*material, kEffectSuffix);
    element = DaeAddElement(mLibraryMaterials.Get(), "material");
    DaeAddAttribute(element, "id", id.c_str());
    DaeAddAttribute(element, "name", mIds.GetName(*material).c_str());
    DaeAddReference(DaeAddElement(element, "instance_effect"), "url", effectId.c_str());
    ExportEffect(material, effectId.c_str());
    return element;
}

void KZemWriterColladaPrivate::ExportEffect(KZemSurfaceMaterial* material, const KString& id)
{
    xmlNode*& effect = mShading[id.Buffer()];
    if (effect) return;
    effect = DaeAddElement(mLibraryEffects.Get(), "effect");
    DaeAddAttribute(effect, "id", id);
    DaeAddAttribute(effect, "name", mIds.GetName(*material).c_str());
    xmlNode* technique = DaeAddElement(DaeAddElement(effect, "profile_COMMON"), "technique");
    DaeAddAttribute(technique, "sid", "standard");

    const auto [model, name] = GetModel(*material);
    xmlNode* shading = DaeAddElement(technique, name);
    const auto has = [&](const char* property) { return material->FindProperty(property).IsValid(); };
    size_t count = 0;
    const KParameter* parameters = GetParameters(count);
    for (const KParameter* parameter = parameters; parameter != parameters + count; ++parameter) {
        const EUse use = parameter->uses[model];
        const bool isPresent = has(parameter->property);
        // A material with a transparency factor but no transparent color is transparent too. Write white as
        // its color.
        const bool isWhite = !isPresent && parameter->property == KZemSurfaceMaterial::sTransparentColor &&
                             has(KZemSurfaceMaterial::sTransparencyFactor);
        if (use == eNever || (use == eIfPresent && !isPresent && !isWhite)) continue;
        if (parameter->isColor) {
            const KColor color = isWhite ? KColor(1, 1, 1) : ComputeColor(*material, *parameter);
            const double rgb[] = {color[0], color[1], color[2]};
            MarkTransparent(DaeAddColor(shading, parameter->name, rgb));
        } else {
            DaeAddFloat(shading, parameter->name,
                        KZemGet<double>(material->FindProperty(parameter->property)));
        }
    }
}

void KZemWriterColladaPrivate::WriteOpacities()
{
    for (const auto& [id, element] : mShading) {
        xmlNode* technique = DaeFindChild(DaeFindChild(element, "profile_COMMON"), "technique");
        for (xmlNode* shading : DaeChildren(technique)) {
            xmlNode* transparent = DaeFindChild(shading, "transparent");
            xmlNode* transparency = DaeFindChild(shading, "transparency");
            xmlNode* color = DaeFindChild(transparent, "color");
            if (!transparency || !color) continue;
            const KString factorText = DaeGetContent(transparency), colorText = DaeGetContent(color);
            const char *factorStart = factorText, *next = colorText;
            const double factor = DaeParseDouble(factorStart);
            bool isWhite = true;
            for (int i = 0; i < 3; ++i) isWhite &= DaeParseDouble(next) == 1;
            if (!isWhite && factor != 0) continue;
            SetOpaque(transparent, "A_ONE");
            xmlUnlinkNode(transparency);
            xmlFreeNode(transparency);
            DaeAddFloat(shading, "transparency", 1 - factor);
        }
    }
}

bool KZemWriterColladaPrivate::ExportNodeMaterials(KZemNode* node, int count)
{
    if (!node) return false;
    for (int i = 0; i < count; ++i) {
        if (KZemSurfaceMaterial* material = node->GetMaterial(i)) ExportMaterial(material);
    }
    return true;
}

}  // namespace zemsdk_vq_infra
