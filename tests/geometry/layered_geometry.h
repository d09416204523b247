#pragma once

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <vector>

#include "tests/geometry/element_helpers.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/geometry/layer_element_user_data.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace layered_geometry {

using namespace zemsdk_vq_infra;
using Element = KZemLayerElement;
using Type = Element::ELayerElementType;

using element_helpers::ByteStream;
using element_helpers::ItemsOf;

/// Calls `action` for each slot, except the one for user data. The arguments are the type of the slot,
/// whether the slot contains UVs, and the element. The element is null if the slot is empty.
template <class Action>
void ForEachElement(KZemLayer& layer, Action action)
{
    action(1, false, layer.GetNormals());
    action(2, false, layer.GetBinormals());
    action(3, false, layer.GetTangents());
    action(4, false, layer.GetMaterials());
    action(5, false, layer.GetPolygonGroups());
    action(7, false, layer.GetVertexColors());
    action(8, false, layer.GetSmoothing());
    action(9, false, layer.GetVertexCrease());
    action(10, false, layer.GetEdgeCrease());
    action(12, false, layer.GetVisibility());
    for (int channel = 13; channel <= 28; ++channel) {
        action(channel, false, layer.GetTextures(Type(channel)));
        action(channel, true, layer.GetUVs(Type(channel)));
    }
}

/// Adds two layers to a geometry and fills all of their slots. All values are different, except those of type
/// bool. The first layer has elements with the reference mode `eDirect`, and the second `eIndexToDirect`.
class Tagger {
public:
    explicit Tagger(KZemGeometryBase& geometry) : mManager(geometry.GetZemSdkManager())
    {
        for (int i = 0; i < 3; ++i) geometry.SetControlPointAt(Next<KZemVector4>(), i);
        for (const auto mode : {Element::eDirect, Element::eIndexToDirect}) {
            KZemLayer& layer = *geometry.GetLayer(geometry.CreateLayer());
            ForEachElement(layer, [&](int type, bool isUV, auto* none) {
                auto* element = static_cast<decltype(none)>(layer.CreateLayerElementOfType(Type(type), isUV));
                Label(*element, mode);
                Fill(element->GetDirectArray());
            });
            layer.GetBumpTextures()->SetAlpha(Next<double>());
            layer.GetBumpTextures()->SetBlendMode(KZemLayerElementTexture::eModulate);

            KArrayTemplate<KZemDataType> types;
            KArrayTemplate<const char*> names;
            types.Add(DTDouble);
            names.Add("Heat");
            layer.SetUserData(KZemLayerElementUserData::Create(&geometry, "", Next<int>(), types, names));
            Label(*layer.GetUserData(), mode);
            Fill(HeatOf(*layer.GetUserData()));
        }
    }

    static KZemLayerElementArrayTemplate<double>& HeatOf(KZemLayerElementUserData& data)
    {
        return *reinterpret_cast<KZemLayerElementArrayTemplate<double>*>(data.GetDirectArrayVoid("Heat"));
    }

private:
    template <class T>
    T Next()
    {
        const int tag = ++mTag;
        if constexpr (std::is_pointer_v<T>) {
            return std::remove_pointer_t<T>::Create(mManager, "");
        } else if constexpr (std::is_arithmetic_v<T>) {
            return T(std::is_same_v<T, bool> ? tag % 2 : tag);
        } else if constexpr (std::is_same_v<T, KZemVector2>) {
            return T(tag, -tag);
        } else {
            return T(1.0 / tag, 0.5 / tag, 0.25, 0.125);
        }
    }

    template <class T>
    void Fill(KZemLayerElementArrayTemplate<T>& array)
    {
        for (int i = 0; i < 2; ++i) array.Add(Next<T>());
    }

    template <class T>
    void Label(KZemLayerElementTemplate<T>& element, Element::EReferenceMode mode)
    {
        element.SetName(std::to_string(Next<int>()).c_str());
        element.SetMappingMode(Element::EMappingMode(1 + mTag % 4));
        element.SetReferenceMode(mode);
        if (mode != Element::eDirect) Fill(element.GetIndexArray());
    }

    KZemSdkManager* mManager;
    int mTag = 0;
};

/// Returns a string that describes everything that `Tagger` sets, with a line for each element. Doesn't use
/// the content stream, so that tests can check the stream with this function.
inline std::string Describe(KZemGeometryBase& geometry)
{
    std::ostringstream text;
    const auto put = [&](const auto& value) {
        const auto* bytes = reinterpret_cast<const unsigned char*>(&value);
        for (size_t i = 0; i < sizeof(value); ++i) text << std::hex << int(bytes[i]) << '.';
    };
    const auto putAll = [&](const auto& array) {
        for (int i = 0; i < array.GetCount(); ++i) put(array.GetAt(i));
    };
    const auto putLabel = [&](const auto& element) {
        text << '\n' << element.GetName() << ' ' << element.GetMappingMode() << element.GetReferenceMode();
        putAll(element.GetIndexArray());
    };
    for (int i = 0; i < geometry.GetControlPointsCount(); ++i) put(geometry.GetControlPoints()[i]);
    for (int i = 0; i < geometry.GetLayerCount(); ++i) {
        KZemLayer& layer = *geometry.GetLayer(i);
        ForEachElement(layer, [&](int, bool, auto* element) {
            if (!element) return;
            EXPECT_EQ(element->GetOwner(), &geometry);
            putLabel(*element);
            putAll(element->GetDirectArray());
        });
        if (const auto* bump = layer.GetBumpTextures())
            text << bump->GetAlpha() << ' ' << bump->GetBlendMode();
        if (auto* data = layer.GetUserData()) {
            putLabel(*data);
            text << data->GetId();
            putAll(Tagger::HeatOf(*data));
        }
    }
    return text.str();
}

}  // namespace layered_geometry
