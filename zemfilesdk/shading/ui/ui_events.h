#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemUINode;
class KZemUIWidgetDefinition;

// Events of user interfaces. Nodes send `KZemScriptEvent` and `KZemUIUpdateEvent` to their `KZemUIInstance`,
// which passes them on to the host.

/// Asks the host to run a script of a widget. A widget can have a script for painting, for example.
class ZEMSDK_API KZemScriptEvent : public kzemevents::KZemEvent<KZemScriptEvent> {
public:
    /// The event stores only a reference to `script`, which has to exist as long as the event.
    KZemScriptEvent(const KString& script, KZemUINode* node) : mScript(script), mNode(node) {}
    static const char* ZemEventName() { return "KZemScriptEvent"; }

    const KString& mScript;
    KZemUINode* mNode;
};

/// Reports that a widget has been changed. Hosts send this event from their nodes, and can derive a class
/// from it to add data.
class ZEMSDK_API KZemUIUpdateEvent : public kzemevents::KZemEvent<KZemUIUpdateEvent> {
public:
    static const char* ZemEventName() { return "KZemUIUpdateEvent"; }
};

/// Reports that a button has been clicked. The library doesn't send this event, but hosts can.
class ZEMSDK_API KZemEventButtonWidgetClick : public kzemevents::KZemEvent<KZemEventButtonWidgetClick> {
public:
    KZemEventButtonWidgetClick(const KZemObject* object, const KZemUIWidgetDefinition* widget)
        : mObject(object), mWidget(widget)
    {
    }
    static const char* ZemEventName() { return "KZemEventButtonWidgetClick"; }

    /// The object whose properties the interface shows.
    const KZemObject* mObject;
    const KZemUIWidgetDefinition* mWidget;
};

// Functors that connect nodes to a `KZemUIInstance`. Their constructors expect the instance as a reference to
// its base class `KZemListener`.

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
