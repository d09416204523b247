#pragma once

#include <atomic>
#include <cstdint>

#include "zemfilesdk/base/intrusive_list.h"
#include "zemfilesdk/base/mutex.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNotificationBatch;

/// Typed publish and subscribe: an emitter delivers an event to the handlers that listeners have bound to it
/// for that class of events.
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
/// `BindHandler` and `Unbind` wait while another thread emits an event of the same emitter.
namespace kzemevents {

struct KZemEmitterBlock;
class KZemEventBase;
class KZemListener;

/// What handlers tell whoever emitted the event. The library sets no code but 0; the others belong to the
/// handlers and the host.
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

/// What every event has: the number of its class and a status. Classes derive from KZemEvent.
class ZEMSDK_API KZemEventBase {
public:
    KZemEventBase() = default;
    KZemEventBase(const KZemEventBase&) = default;
    KZemEventBase& operator=(const KZemEventBase&) = default;
    virtual ~KZemEventBase();

    virtual int GetTypeId() const = 0;
    virtual const char* GetEventName() const = 0;

    /// Handlers get the event as a constant and may set its status all the same.
    KZemEventStatus& GetStatus() const { return mStatus; }

protected:
    /// The number of the event class called `name`: from 2 upwards in the order of first use, the same for
    /// the same name in every module of the process.
    static int GetStaticTypeId(const char* name);

private:
    mutable KZemEventStatus mStatus;
};

/// The base of the event class T, which names itself in a static ZemEventName(). Where that is private, T
/// befriends this class.
template <typename T>
class ZEMSDK_API KZemEvent : public KZemEventBase {
public:
    static int GetStaticTypeId()
    {
        int id = smTypeId.load(std::memory_order_acquire);
        if (id != 0) return id;
        const int own = KZemEventBase::GetStaticTypeId(T::ZemEventName());
        // Another thread may have been faster.
        return smTypeId.compare_exchange_strong(id, own, std::memory_order_acq_rel) ? own : id;
    }

    static void ForceTypeId(int id) { smTypeId.store(id, std::memory_order_release); }

    int GetTypeId() const override { return GetStaticTypeId(); }
    const char* GetEventName() const override { return T::ZemEventName(); }

private:
    static std::atomic<int> smTypeId;
};

template <typename T>
std::atomic<int> KZemEvent<T>::smTypeId{0};

/// Connects a listener to an emitter for one class of events. It goes with whichever of the two goes first,
/// and leaves both lists then.
class ZEMSDK_API KZemEventHandler {
public:
    /// The lists that a handler is in, as indexes of its nodes.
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

    /// Call this before `delete`. Otherwise another thread could call the handler while it is being
    /// destroyed.
    void LeaveEmitter();

    KListNode<KZemEventHandler> mListenerNode;
    KListNode<KZemEventHandler> mEmitterNode;
    KZemEmitterBlock* mEmitter = nullptr;
};

/// Sends events. A base of every object.
///
/// Emitting holds the emitter's lock while the handlers run, in the order in which they were added. A handler
/// may emit again, bind, unbind itself or others, and even destroy the emitter.
class ZEMSDK_API KZemEmitter {
public:
    KZemEmitter() = default;
    /// Handlers stay with the emitter that they were bound to.
    KZemEmitter(const KZemEmitter&) {}
    KZemEmitter& operator=(const KZemEmitter&) { return *this; }
    /// Destroys the handlers that are still bound.
    ~KZemEmitter();

    /// The handler is destroyed with the emitter, unless it goes before.
    void AddListener(KZemEventHandler& handler);
    /// Destroys the handler when it is bound to this emitter.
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

    /// Atomic, since two threads can bind the first handlers of the shared options at the same time.
    std::atomic<KZemEmitterBlock*> mBlock{nullptr};
};

/// Receives events through the handlers that it has bound, and takes them with it when it goes.
class ZEMSDK_API KZemListener {
public:
    KZemListener() = default;
    KZemListener(const KZemListener&) = delete;
    KZemListener& operator=(const KZemListener&) = delete;
    ~KZemListener();

    /// Calls `function` of this listener for every event of its class that `emitter` sends. The result is for
    /// Unbind.
    template <typename EventT, typename ReceiverT>
    KZemEventHandler* BindHandler(KZemEmitter& emitter, void (ReceiverT::*function)(const EventT&));

    /// Destroys the handler when it is one of this listener's; it may be gone already.
    void Unbind(const KZemEventHandler* handler);

private:
    void Own(KZemEmitter& emitter, KZemEventHandler& handler);

    KIntrusiveList<KZemEventHandler, KZemEventHandler::eListenerList> mHandlers;
};

/// Calls a member function of its listener.
template <typename EventT, typename ReceiverT>
class KZemMemberFuncEventHandler : public KZemEventHandler {
public:
    using Function = void (ReceiverT::*)(const EventT&);

    KZemMemberFuncEventHandler(ReceiverT* receiver, Function function)
        : mReceiver(receiver), mFunction(function)
    {
    }

    int GetHandledEventTypeId() const override { return EventT::GetStaticTypeId(); }
    // The call may destroy this handler: nothing follows it.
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
