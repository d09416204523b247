#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemUINode;

/// The base class of the host's views. A view draws the widget of a `KZemUINode`. This class provides the
/// translated texts of the widget.
class ZEMSDK_API KZemUIView : public kzemevents::KZemEmitter {
public:
    explicit KZemUIView(KZemUINode* parent);
    KZemUIView(const KZemUIView&) = delete;
    KZemUIView& operator=(const KZemUIView&) = delete;
    virtual ~KZemUIView() = 0;

    /// Deletes the view. Only hosts call this function: nodes delete their views with `delete`.
    virtual void Destroy() = 0;

private:
    virtual bool SpecificIsVisible() const;
    virtual void SpecificSetVisible(bool visible);
    virtual bool SpecificIsEnabled() const;
    virtual void SpecificSetEnabled(bool enabled);
    /// Called when the value of the node's property has changed.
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

    /// Returns the "id" of the widget. It isn't translated.
    KString GetName() const;

    // Translated texts of the widget. Without a translation, they are the texts in the description.

    KString GetLabel() const;
    KString GetCaption() const;
    KString GetToolTip() const;
    KString GetMinLabel() const;
    KString GetMaxLabel() const;

private:
    KZemUINode* mParent;
};

}  // namespace zemsdk_vq_infra
