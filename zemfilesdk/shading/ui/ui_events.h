#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemUINode;
class KZemUIWidgetDefinition;

// Nodes send the first two, and their `KZemUIInstance` passes them on to the host.

/// A widget has a script for something that happened. The host runs it.
class ZEMSDK_API KZemScriptEvent : public kzemevents::KZemEvent<KZemScriptEvent> {
public:
    /// The text outlives the event.
    KZemScriptEvent(const KString& script, KZemUINode* node) : mScript(script), mNode(node) {}
    static const char* ZemEventName() { return "KZemScriptEvent"; }

    const KString& mScript;
    KZemUINode* mNode;
};

/// A widget was changed. Hosts derive from it what they want to tell, and their nodes send it.
class ZEMSDK_API KZemUIUpdateEvent : public kzemevents::KZemEvent<KZemUIUpdateEvent> {
public:
    static const char* ZemEventName() { return "KZemUIUpdateEvent"; }
};

/// For hosts: a button was pressed.
class ZEMSDK_API KZemEventButtonWidgetClick : public kzemevents::KZemEvent<KZemEventButtonWidgetClick> {
public:
    KZemEventButtonWidgetClick(const KZemObject* object, const KZemUIWidgetDefinition* widget)
        : mObject(object), mWidget(widget)
    {
    }
    static const char* ZemEventName() { return "KZemEventButtonWidgetClick"; }

    /// The object that the interface shows.
    const KZemObject* mObject;
    const KZemUIWidgetDefinition* mWidget;
};

// Each connects a node to an instance, given as the listener that it is.

/// Connects a `KZemUIInstance` to the script events of a node.
class ZEMSDK_API KZemScriptBindFunctor {
public:
    explicit KZemScriptBindFunctor(kzemevents::KZemListener& instance) : mInstance(instance) {}
    void operator()(KZemUINode& node) const;

private:
    kzemevents::KZemListener& mInstance;
};

/// Connects a `KZemUIInstance` to the update events of a node.
class ZEMSDK_API KZemUIUpdateFunctor {
public:
    explicit KZemUIUpdateFunctor(kzemevents::KZemListener& instance) : mInstance(instance) {}
    void operator()(KZemUINode& node) const;

private:
    kzemevents::KZemListener& mInstance;
};

}  // namespace zemsdk_vq_infra
