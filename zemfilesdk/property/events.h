#pragma once

#include <atomic>
#include <cstdint>

#include "zemfilesdk/base/intrusive_list.h"
#include "zemfilesdk/base/mutex.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNotificationBatch;

/// Events and their listeners. A listener binds a function to an emitter, for one class of events. The
/// emitter calls this function whenever it sends an event of this class.
///
/// ```
/// class Saved : public kzemevents::KZemEvent<Saved> {
/// public:
///     static const char* ZemEventName() { return "Saved"; }
/// };
///
/// class Log : public kzemevents::KZemListener {
/// public:
///     explicit Log(kzemevents::KZemEmitter& emitter) { BindHandler(emitter, &Log::OnSaved); }
///     void OnSaved(const Saved& event);
/// };
/// ```
///
/// While one thread sends an event, other threads that use the same emitter have to wait, for example in
/// `BindHandler` or `Unbind`.
namespace kzemevents {

struct KZemEmitterBlock;
class KZemEventBase;
class KZemListener;

/// A result that the handlers of an event can return to its sender. The library itself uses only the code
/// `eNone`. Hosts can define other codes for their handlers and senders.
class ZEMSDK_API KZemEventStatus {
public:
    enum tKZemEventStatusCode : int32_t { eNone = 0 };

    tKZemEventStatusCode GetStatusCode() const { return mCode; }
    KString GetStatusMessage() const { return mMessage; }
    void SetStatus(tKZemEventStatusCode code, KString message);
    void Reset();

private:
    tKZemEventStatusCode mCode = eNone;
    KString mMessage;
};

/// The base class of all events. An event has a status, and the id of its class. Derive your own events from
/// `KZemEvent`.
class ZEMSDK_API KZemEventBase {
public:
    KZemEventBase() = default;
    KZemEventBase(const KZemEventBase&) = default;
    KZemEventBase& operator=(const KZemEventBase&) = default;
    virtual ~KZemEventBase();

    virtual int GetTypeId() const = 0;
    virtual const char* GetEventName() const = 0;

    /// Returns the status of the event. Handlers can change it, although they receive the event as a `const`
    /// object.
    KZemEventStatus& GetStatus() const { return mStatus; }

protected:
    /// Returns the id of the event class with this name. The id is the same in all libraries of the process.
    /// Ids start at 2, and are assigned in the order in which this function is first called for each name.
    static int GetStaticTypeId(const char* name);

private:
    mutable KZemEventStatus mStatus;
};

/// The base class of an event class `T`. `T` needs a static function `ZemEventName`, which returns its name.
/// If this function is private, `T` has to declare `KZemEvent<T>` as a friend.
template <typename T>
class ZEMSDK_TEMPLATE_API KZemEvent : public KZemEventBase {
public:
    static int GetStaticTypeId()
    {
        int id = smTypeId.load(std::memory_order_acquire);
        if (id != 0) return id;
        const int own = KZemEventBase::GetStaticTypeId(T::ZemEventName());
        // If another thread has already stored an id, `compare_exchange_strong` copies that id to `id`.
        return smTypeId.compare_exchange_strong(id, own, std::memory_order_acq_rel) ? own : id;
    }

    /// Replaces the id. On Windows, this affects only the program or library that calls the function.
    static void ForceTypeId(int id) { smTypeId.store(id, std::memory_order_release); }

    int GetTypeId() const override { return GetStaticTypeId(); }
    const char* GetEventName() const override { return T::ZemEventName(); }

private:
    static std::atomic<int> smTypeId;
};

template <typename T>
std::atomic<int> KZemEvent<T>::smTypeId{0};

/// Connects a listener to an emitter for one class of events. The handler is deleted as soon as its listener
/// or its emitter is destroyed.
class ZEMSDK_API KZemEventHandler {
public:
    /// Selects one of the two lists that contain a handler: the list of its listener or that of its emitter.
    enum EList { eListenerList = 0, eEmitterList = 1 };

    KZemEventHandler();
    KZemEventHandler(const KZemEventHandler&) = delete;
    KZemEventHandler& operator=(const KZemEventHandler&) = delete;
    virtual ~KZemEventHandler();

    virtual int GetHandledEventTypeId() const = 0;
    virtual void Invoke(const KZemEventBase& event) = 0;
    virtual KZemListener* GetOwnerListener() = 0;

    KListNode<KZemEventHandler>& GetListNode(int index)
    {
        return index == eListenerList ? mListenerNode : mEmitterNode;
    }

private:
    friend class KZemEmitter;
    friend class KZemListener;

    /// Removes the handler from its emitter. Call this before `delete`. Otherwise another thread could call
    /// the handler while it is being destroyed.
    void LeaveEmitter();

    KListNode<KZemEventHandler> mListenerNode;
    KListNode<KZemEventHandler> mEmitterNode;
    KZemEmitterBlock* mEmitter = nullptr;
};

/// Sends events to listeners. Every `KZemObject` is an emitter.
///
/// `EmitEvent` calls the handlers in the order in which they were bound. Other threads that use the emitter
/// have to wait until all handlers have returned. A handler can send further events, bind and unbind
/// handlers, and even destroy the emitter.
class ZEMSDK_API KZemEmitter {
public:
    KZemEmitter() = default;
    /// Doesn't copy the handlers, which stay bound to the original emitter.
    KZemEmitter(const KZemEmitter&) {}
    KZemEmitter& operator=(const KZemEmitter&) { return *this; }
    /// Deletes the handlers that are still bound.
    ~KZemEmitter();

    /// Binds a handler to this emitter. If the handler is still bound when the emitter is destroyed, the
    /// emitter deletes it.
    void AddListener(KZemEventHandler& handler);
    /// Deletes the handler if it is bound to this emitter. Otherwise does nothing.
    void RemoveListener(KZemEventHandler& handler);

    template <typename EventT>
    void EmitEvent(const EventT& event) const
    {
        if (HasHadListeners()) Deliver(event);
    }

private:
    friend class zemsdk_vq_infra::KZemNotificationBatch;

    /// Returns false if no handler was ever bound to this emitter.
    bool HasHadListeners() const { return mBlock.load(std::memory_order_acquire) != nullptr; }
    void Deliver(const KZemEventBase& event) const;

    /// Null until the first handler is bound. This pointer is atomic, because several threads can bind
    /// handlers to the same emitter at the same time. An example is `KZemIOSettings`, the object with the
    /// import and export options, which all threads share.
    std::atomic<KZemEmitterBlock*> mBlock{nullptr};
};

/// The base class for objects that receive events. The destructor unbinds and deletes the listener's
/// handlers.
class ZEMSDK_API KZemListener {
public:
    KZemListener() = default;
    KZemListener(const KZemListener&) = delete;
    KZemListener& operator=(const KZemListener&) = delete;
    ~KZemListener();

    /// Makes `emitter` call `function` of this listener for each event of the class `EventT`. Returns the new
    /// handler, which you can pass to `Unbind`.
    template <typename EventT, typename ReceiverT>
    KZemEventHandler* BindHandler(KZemEmitter& emitter, void (ReceiverT::*function)(const EventT&));

    /// Unbinds a handler of this listener and deletes it. Does nothing if the handler has already been
    /// deleted, or if it belongs to another listener.
    void Unbind(const KZemEventHandler* handler);

private:
    void Own(KZemEmitter& emitter, KZemEventHandler& handler);

    KIntrusiveList<KZemEventHandler, KZemEventHandler::eListenerList> mHandlers;
};

/// A handler that calls a member function of its listener.
template <typename EventT, typename ReceiverT>
class KZemMemberFuncEventHandler : public KZemEventHandler {
public:
    using Function = void (ReceiverT::*)(const EventT&);

    KZemMemberFuncEventHandler(ReceiverT* receiver, Function function)
        : mReceiver(receiver), mFunction(function)
    {
    }

    int GetHandledEventTypeId() const override { return EventT::GetStaticTypeId(); }
    // `mFunction` can destroy this handler, so don't access any members after the call.
    void Invoke(const KZemEventBase& event) override
    {
        (mReceiver->*mFunction)(static_cast<const EventT&>(event));
    }
    KZemListener* GetOwnerListener() override { return mReceiver; }

private:
    ReceiverT* mReceiver;
    Function mFunction;
};

template <typename EventT, typename ReceiverT>
KZemEventHandler* KZemListener::BindHandler(KZemEmitter& emitter, void (ReceiverT::*function)(const EventT&))
{
    auto* handler =
        new KZemMemberFuncEventHandler<EventT, ReceiverT>(static_cast<ReceiverT*>(this), function);
    Own(emitter, *handler);
    return handler;
}

}  // namespace kzemevents
}  // namespace zemsdk_vq_infra
