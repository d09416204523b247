#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/ui/ui_builder.h"
#include "zemfilesdk/shading/ui/ui_definition.h"
#include "zemfilesdk/shading/ui/ui_view.h"

/// A view that draws nothing, and counts the calls of its functions.
class RecordingView : public zemsdk_vq_infra::KZemUIView {
public:
    using KZemUIView::KZemUIView;
    ~RecordingView() override { ++deleted; }
    void Destroy() override { delete this; }

    int updates = 0;
    int switched = 0;
    static inline int deleted = 0;
    /// Called once, by the next view that is shown or hidden.
    static inline std::function<void()> whenSwitched;

private:
    bool SpecificIsVisible() const override { return mVisible; }
    void SpecificSetVisible(bool visible) override
    {
        mVisible = visible;
        ++switched;
        // Call the function last, because it may destroy the view.
        if (const auto react = std::exchange(whenSwitched, nullptr)) react();
    }
    bool SpecificIsEnabled() const override { return mEnabled; }
    void SpecificSetEnabled(bool enabled) override { mEnabled = enabled, ++switched; }
    void SpecificUpdateProperty() override { ++updates; }

    bool mVisible = true;
    bool mEnabled = true;
};

class RecordingNode : public zemsdk_vq_infra::KZemUINode {
public:
    explicit RecordingNode(KZemUINode* parent = nullptr) : KZemUINode(parent) {}

    KZemUINode* CreateNode(KZemUINode* parent) override { return new RecordingNode(parent); }
    void Destroy() override
    {
        destroyed.emplace_back(GetName().Buffer());
        delete this;
    }

    RecordingView& View() { return *static_cast<RecordingView*>(GetView()); }

    /// The names of the destroyed nodes, in order.
    static inline std::vector<std::string> destroyed;

private:
    void SpecificBuild(KZemUINode*) override { AdoptView(new RecordingView(this)); }
};

/// Builds a user interface for `object` from the description `page`. Tests first add properties with `Set`,
/// and widgets with `Widget`.
class RecordingHost {
public:
    using Attributes = std::vector<std::pair<const char*, std::string>>;

    explicit RecordingHost(zemsdk_vq_infra::KZemSdkManager* sdkManager)
        : object(zemsdk_vq_infra::KZemObject::Create(sdkManager, "Object")),
          page(zemsdk_vq_infra::KZemUIDefinition::Create(sdkManager, "Page"))
    {
        RecordingNode::destroyed.clear();
        RecordingView::deleted = 0;
    }

    ~RecordingHost() { builder.Destroy(ui); }
    RecordingHost(const RecordingHost&) = delete;
    RecordingHost& operator=(const RecordingHost&) = delete;

    /// Creates a widget as a child of a description or another widget. `kind` is the name of its class
    /// without "KZemUIWidget".
    static zemsdk_vq_infra::KZemUIWidgetDefinition*
    Widget(zemsdk_vq_infra::KZemObject* parent, const std::string& kind, const Attributes& attributes)
    {
        using namespace zemsdk_vq_infra;
        KZemSdkManager* sdkManager = parent->GetZemSdkManager();
        const kZemClassId classId = sdkManager->FindClass(("KZemUIWidget" + kind).c_str());
        auto* widget = KZemCheckedCast<KZemUIWidgetDefinition>(sdkManager->CreateClass(classId, ""));
        parent->ConnectSrcObject(widget);
        for (const auto& [name, value] : attributes) {
            KZemTypedProperty<KString> property = KZemProperty::Create(widget, name, DTString);
            property.Set(value.c_str());
        }
        return widget;
    }

    /// Sets a property of `object`, and creates the property if it doesn't exist.
    template <typename T>
    void Set(const std::string& name, const T& value)
    {
        using namespace zemsdk_vq_infra;
        const KZemDataType type = GetZemDataType(KZemTypeOf<T>::value);
        KZemTypedProperty<T>(KZemProperty::Create(object, name.c_str(), type)).Set(value);
    }

    void Build() { ui = builder.Build(*page, *object, root); }
    RecordingNode& Node(const std::string& name)
    {
        return *static_cast<RecordingNode*>(ui->FindNode(name.c_str()));
    }

    zemsdk_vq_infra::KZemObject* object;
    zemsdk_vq_infra::KZemUIDefinition* page;
    RecordingNode root;
    zemsdk_vq_infra::KZemUIBuilder builder;
    zemsdk_vq_infra::KZemUIInstance* ui = nullptr;
};
