#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemUINode;

/// What a host shows for a node. Its class draws the widget; this one has the texts, in the language of the
/// manager.
class ZEMSDK_API KZemUIView : public kzemevents::KZemEmitter {
public:
    explicit KZemUIView(KZemUINode* parent);
    KZemUIView(const KZemUIView&) = delete;
    KZemUIView& operator=(const KZemUIView&) = delete;
    virtual ~KZemUIView() = 0;

    /// Deletes the view, for the host's own use: the node deletes its view itself.
    virtual void Destroy() = 0;

private:
    virtual bool SpecificIsVisible() const;
    virtual void SpecificSetVisible(bool visible);
    virtual bool SpecificIsEnabled() const;
    virtual void SpecificSetEnabled(bool enabled);
    /// The property of the node has another value.
    virtual void SpecificUpdateProperty();

public:
    KZemUINode* GetParentUINode() { return mParent; }
    const KZemUINode* GetParentUINode() const { return mParent; }
    bool HasParentUINode() const { return mParent != nullptr; }

    bool IsVisible() const { return SpecificIsVisible(); }
    void SetVisible(bool visible) { SpecificSetVisible(visible); }
    bool IsEnabled() const { return SpecificIsEnabled(); }
    void SetEnabled(bool enabled) { SpecificSetEnabled(enabled); }
    void UpdateProperty() { SpecificUpdateProperty(); }

    /// The "id" of the widget, which isn't translated.
    KString GetName() const;

    // Without a translation, the text of the description.

    KString GetLabel() const;
    KString GetCaption() const;
    KString GetToolTip() const;
    KString GetMinLabel() const;
    KString GetMaxLabel() const;

private:
    KZemUINode* mParent;
};

}  // namespace zemsdk_vq_infra
