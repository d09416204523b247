#include "zemfilesdk/property/events.h"

#include <map>
#include <memory>
#include <mutex>

namespace zemsdk_vq_infra {
namespace kzemevents {

namespace {

/// An event that an emitter is sending. A handler can make the emitter send a second event before all
/// handlers have received the first one. For the second event, `outer` is the delivery of the first.
struct Delivery {
    /// The list node of the handler that was called last, or the head of the list before the first call.
    KListNode<KZemEventHandler>* cursor;
    Delivery* outer;
};

}  // namespace

struct KZemEmitterBlock {
    KIntrusiveList<KZemEventHandler, KZemEventHandler::eEmitterList> handlers;
    kzemmp::KZemMutex mutex;
    Delivery* innermost = nullptr;
    /// Whether a handler has destroyed the emitter. The block is then deleted as soon as all running handlers
    /// have returned.
    bool abandoned = false;
};

void KZemEventStatus::SetStatus(tKZemEventStatusCode code, KString message)
{
    mCode = code;
    mMessage = message;
}

void KZemEventStatus::Reset()
{
    SetStatus(eNone, KString());
}

KZemEventBase::~KZemEventBase() = default;

int KZemEventBase::GetStaticTypeId(const char* name)
{
    static std::mutex mutex;
    static auto& ids = *new std::map<KString, int>;
    const std::lock_guard<std::mutex> lock(mutex);
    constexpr int firstId = 2;
    return ids.emplace(name, firstId + int(ids.size())).first->second;
}

KZemEventHandler::KZemEventHandler() : mListenerNode(this), mEmitterNode(this) {}

KZemEventHandler::~KZemEventHandler()
{
    LeaveEmitter();
}

void KZemEventHandler::LeaveEmitter()
{
    if (!mEmitter) return;
    const kzemmp::KZemMutexHelper lock(mEmitter->mutex);
    for (Delivery* delivery = mEmitter->innermost; delivery; delivery = delivery->outer)
        if (delivery->cursor == &mEmitterNode) delivery->cursor = mEmitterNode.GetPrevious();
    mEmitterNode.Unlink();
    mEmitter = nullptr;
}

KZemEmitter::~KZemEmitter()
{
    KZemEmitterBlock* block = mBlock;
    if (!block) return;
    block->mutex.Acquire();
    while (KZemEventHandler* handler = block->handlers.GetFirst()) delete handler;
    block->abandoned = block->innermost != nullptr;
    const bool unused = !block->abandoned;
    block->mutex.Release();
    if (unused) delete block;
}

void KZemEmitter::AddListener(KZemEventHandler& handler)
{
    KZemEmitterBlock* block = mBlock;
    if (!block) {
        auto created = std::make_unique<KZemEmitterBlock>();
        // If another thread has created a block in the meantime, `compare_exchange_strong` stores its address
        // in `block`.
        if (mBlock.compare_exchange_strong(block, created.get())) block = created.release();
    }
    handler.LeaveEmitter();
    const kzemmp::KZemMutexHelper lock(block->mutex);
    block->handlers.PushBack(handler);
    handler.mEmitter = block;
}

void KZemEmitter::RemoveListener(KZemEventHandler& handler)
{
    KZemEmitterBlock* block = mBlock;
    if (!block) return;
    {
        const kzemmp::KZemMutexHelper lock(block->mutex);
        if (!block->handlers.Contains(&handler)) return;
        handler.LeaveEmitter();
    }
    delete &handler;
}

void KZemEmitter::Deliver(const KZemEventBase& event) const
{
    // A handler can destroy this emitter, but not its `KZemEmitterBlock`. So after a handler has been called,
    // don't access members of the emitter.
    struct Scope : Delivery {
        explicit Scope(KZemEmitterBlock* emitterBlock) : block(emitterBlock)
        {
            block->mutex.Acquire();
            cursor = block->handlers.GetHead();
            outer = block->innermost;
            block->innermost = this;
        }
        ~Scope()
        {
            block->innermost = outer;
            const bool last = block->abandoned && !outer;
            block->mutex.Release();
            if (last) delete block;
        }
        KZemEmitterBlock* block;
    } scope(mBlock);

    const int typeId = event.GetTypeId();
    while (KZemEventHandler* handler = scope.cursor->GetNext()->GetOwner()) {
        scope.cursor = scope.cursor->GetNext();
        if (handler->GetHandledEventTypeId() == typeId) handler->Invoke(event);
    }
}

KZemListener::~KZemListener()
{
    while (KZemEventHandler* handler = mHandlers.GetFirst()) {
        handler->LeaveEmitter();
        delete handler;
    }
}

void KZemListener::Unbind(const KZemEventHandler* handler)
{
    if (!mHandlers.Contains(handler)) return;
    const_cast<KZemEventHandler*>(handler)->LeaveEmitter();
    delete handler;
}

void KZemListener::Own(KZemEmitter& emitter, KZemEventHandler& handler)
{
    emitter.AddListener(handler);
    mHandlers.PushBack(handler);
}

}  // namespace kzemevents
}  // namespace zemsdk_vq_infra
