#include "zemfilesdk/geometry/layer_element_array.h"

#include <algorithm>
#include <new>

#include "zemfilesdk/base/change_counter_p.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/destroyed_objects_p.h"
#include "zemfilesdk/geometry/content_stream_p.h"
#include "zemfilesdk/geometry/layer_element_loan_p.h"
#include "zemfilesdk/property/value_copy.h"

namespace zemsdk_vq_infra {

namespace {

using Status = LockAccessStatus;

/// The size in bytes of an item, for each `EZemType`.
// clang-format off
constexpr unsigned int kItemSizes[eZemTypeCount] = {
     0,  1,  1,  2,  2,  4,   8,  8,  2,  1,
     4,  4,  8, 16, 24, 32, 128,  4,  8,  8,
     8, 24, 24, 10, 24, 24,  24, 24, 24, 24,
};
// clang-format on

unsigned int GetItemSizeOf(EZemType type)
{
    return type >= 0 && type < eZemTypeCount ? kItemSizes[type] : 0;
}

/// Whether items of this type can be converted. Strings, blobs and lists can't, since they own memory.
bool IsPlain(EZemType type)
{
    const bool owns = type == eZemString || type == eZemBlob || type >= eZemURI;
    return !owns && zemGetSize(type) <= GetItemSizeOf(type);
}

/// Converts `count` items. Stops and returns false if an item can't be converted.
bool ConvertItems(void* to, EZemType toType, const void* from, EZemType fromType, int count)
{
    if (count > 0 && !(IsPlain(toType) && IsPlain(fromType))) return false;
    const size_t toSize = GetItemSizeOf(toType);
    const size_t fromSize = GetItemSizeOf(fromType);
    for (size_t i = 0; i < static_cast<size_t>(count); ++i) {
        if (!zemCopy(static_cast<char*>(to) + i * toSize, toType,
                     static_cast<const char*>(from) + i * fromSize, fromType)) {
            return false;
        }
    }
    return true;
}

size_t GetByteCount(const LayerElementArrayImp& items, int count)
{
    return static_cast<size_t>(count) * static_cast<size_t>(items.GetTypeSize());
}

void ZeroItems(LayerElementArrayImp& items)
{
    if (items.GetCount() > 0) std::memset(items.GetAt(0), 0, GetByteCount(items, items.GetCount()));
}

void AssignItems(LayerElementArrayImp& items, const void* source, int count)
{
    items.SetCount(count);
    if (count > 0) std::memcpy(items.GetAt(0), source, GetByteCount(items, count));
}

/// Changes the number of items, and allocates only the memory that they need. New items are zero.
void ResizeItems(LayerElementArrayImp& items, int count)
{
    if (count > items.GetCount()) {
        items.SetCount(count);
    }
    items.Resize(count);
}

/// Calls `change`, and returns false if memory runs out.
template <class Change>
bool Succeeds(Change change)
{
    try {
        change();
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

/// Reads `count` items in pieces of increasing size. If a damaged stream contains a count that is much too
/// high, the data ends before too much memory is allocated.
bool ReadBlock(const KZemStream& stream, LayerElementArrayImp& items, int count)
{
    constexpr int kFirstPiece = 1 << 16;
    int done = 0;
    do {
        const int piece = std::min(count - done, std::max(done, kFirstPiece));
        if (!Succeeds([&] { ResizeItems(items, done + piece); }) ||
            !content_stream::ReadBytes(stream, items.GetAt(done), GetByteCount(items, piece))) {
            return false;
        }
        done += piece;
    } while (done < count);
    return true;
}

}  // namespace

LayerElementArrayImp::LayerElementArrayImp(unsigned int itemSize)
    : KBaseArray(KBaseArraySize(static_cast<int>(itemSize)))
{
}

LayerElementArrayImp::~LayerElementArrayImp() = default;

void LayerElementArrayImp::OnUnlock() {}

void LayerElementArrayImp::OnLock() {}

KZemLayerElementArray::KZemLayerElementArray(EZemType type)
    : mDataType(type), mImplementation(std::make_unique<LayerElementArrayImp>(GetItemSizeOf(type))),
      mStride(GetItemSizeOf(type))
{
}

KZemLayerElementArray::~KZemLayerElementArray()
{
    for (int i = 0; i < mConvertedCopies.GetCount(); ++i) {
        ZemSdkFree(mConvertedCopies[i].mItems);
    }
}

void KZemLayerElementArray::SetImplementation(void* implementation)
{
    if (implementation != mImplementation.get()) {
        mImplementation.reset(static_cast<LayerElementArrayImp*>(implementation));
    }
}

size_t KZemLayerElementArray::GetItemSize() const
{
    return GetItemSizeOf(mDataType);
}

void KZemLayerElementArray::CountItemChange() const
{
    if (mItemChanges) mItemChanges->Count();
}

// Destroyed materials and textures.

void KZemLayerElementArray::WatchForDestroyedItems()
{
    mWatchesItems = mDataType == eZemReference;
    mDestroyedSeen = KZemDestroyedObjects::GetCount();
}

void KZemLayerElementArray::ClearDestroyedItems() const
{
    if (!mWatchesItems || !mImplementation) return;
    const uint64_t destroyed = KZemDestroyedObjects::GetCount();
    if (destroyed == mDestroyedSeen) return;
    // While the array is locked for writing, a caller can store a new object that has the address of a
    // destroyed one. `ClearPointers` keeps such objects if the last argument is true.
    KZemDestroyedObjects::ClearPointers(mImplementation->GetAt(0), mImplementation->GetCount(),
                                        mDestroyedSeen, mWriteLock);
    if (mImplementation->mLoan) mImplementation->mLoan->ClearDestroyedItems(mDestroyedSeen);
    mDestroyedSeen = destroyed;
}

// Locks.

void KZemLayerElementArray::RunLockHook() const
{
    ClearDestroyedItems();
    if (!mImplementation) return;
    mImplementation->mIsHeld = mWriteLock || mReadLockCount > 0 || mOutstandingMode != 0;
    mImplementation->OnLock();
}

int KZemLayerElementArray::ReadLock() const
{
    if (mWriteLock) return 0;
    if (mOutstandingMode & eWriteLock) {
        SetStatus(Status::eDirectLockExists);
        return 0;
    }
    RunLockHook();
    return ++mReadLockCount;
}

int KZemLayerElementArray::ReadUnlock() const
{
    if (mWriteLock) return -1;
    if (mOutstandingMode & eWriteLock) {
        SetStatus(Status::eDirectLockExists);
        return -1;
    }
    return mReadLockCount > 0 ? --mReadLockCount : -1;
}

bool KZemLayerElementArray::ReadWriteLock() const
{
    if (mReadLockCount > 0) return false;
    if (mOutstandingMode & eReadLock) {
        SetStatus(Status::eDirectLockExists);
        return false;
    }
    RunLockHook();
    CountItemChange();
    mWriteLock = true;
    return true;
}

void KZemLayerElementArray::ReadWriteUnlock() const
{
    if (mOutstandingMode != 0) {
        SetStatus(Status::eDirectLockExists);
        return;
    }
    ClearDestroyedItems();
    if (mImplementation) mImplementation->OnUnlock();
    CountItemChange();
    mWriteLock = false;
}

bool KZemLayerElementArray::WriteLock() const
{
    if (!ReadWriteLock()) return false;
    if (mImplementation) ZeroItems(*mImplementation);
    return true;
}

void KZemLayerElementArray::WriteUnlock() const
{
    ReadWriteUnlock();
}

bool KZemLayerElementArray::IsInUse() const
{
    return mDirectAccess || mWriteLock || mReadLockCount > 0 || mOutstandingMode != 0;
}

/// Locks the array for reading. If this fails, returns false and sets the status to the reason.
bool KZemLayerElementArray::BeginRead() const
{
    SetStatus(Status::eNoReadAccess);
    return ReadLock() > 0;
}

/// Locks the array for writing and sets the status to `eSuccess`. If this fails, returns false and sets the
/// status to the reason.
bool KZemLayerElementArray::BeginChange()
{
    SetStatus(Status::eNoWriteAccess);
    if (!ReadWriteLock()) return false;
    SetStatus(Status::eSuccess);
    return true;
}

// Access to all items at once.

void* KZemLayerElementArray::GetLocked(ELockMode mode, EZemType type)
{
    if (!mImplementation || mode < eReadLock || mode > eReadWriteLock) {
        SetStatus(Status::eBadValue);
        return nullptr;
    }
    if ((mode == eReadLock && mWriteLock) || (mode == eWriteLock && mReadLockCount > 0)) {
        SetStatus(Status::eLockMismatch);
        return nullptr;
    }
    if (!(mode == eReadLock ? ReadLock() > 0 : mode == eWriteLock ? WriteLock() : ReadWriteLock())) {
        return nullptr;
    }
    mOutstandingMode = mode;

    void* data = nullptr;
    size_t stride = GetItemSize();
    if (type == mDataType || (type == eZemNone && mDataType == eZemReference)) {
        data = mImplementation->GetAt(0);
    } else {
        ConvertDataType(type, &data, &stride);
    }
    if (data) {
        mStride = stride;
        return data;
    }

    mOutstandingMode = 0;
    if (mode == eReadLock) {
        ReadUnlock();
    } else {
        ReadWriteUnlock();
    }
    return nullptr;
}

void KZemLayerElementArray::ConvertDataType(EZemType type, void** data, size_t* stride)
{
    *data = nullptr;
    *stride = GetItemSizeOf(type);
    if (!mImplementation) return;
    const int count = mImplementation->GetCount();
    const size_t size = static_cast<size_t>(count) * *stride;
    void* copy = ZemSdkMalloc(size);
    if (!copy) return;
    std::memset(copy, 0, size);
    if (ConvertItems(copy, type, mImplementation->GetAt(0), mDataType, count) &&
        mConvertedCopies.Add({copy, type, count}) >= 0) {
        *data = copy;
    } else {
        ZemSdkFree(copy);
    }
}

void KZemLayerElementArray::Release(void** data, EZemType type)
{
    const bool wasWriting = (mOutstandingMode & eWriteLock) != 0;
    if (wasWriting) {
        mOutstandingMode = 0;
        ReadWriteUnlock();
    } else if (mOutstandingMode & eReadLock) {
        ReadUnlock();
        if (mReadLockCount == 0) mOutstandingMode = 0;
    }
    if (!data || !*data) return;

    int index = mConvertedCopies.GetCount() - 1;
    while (index >= 0 && mConvertedCopies[index].mItems != *data) {
        --index;
    }
    if (index >= 0) {
        const KConvertedCopy copy = mConvertedCopies.RemoveAt(index);
        if (wasWriting) ConvertBack(copy, type);
        ZemSdkFree(copy.mItems);
    } else if (!mImplementation || *data != mImplementation->GetAt(0)) {
        SetStatus(Status::eNotOwner);
        return;
    }
    *data = nullptr;
    mStride = GetItemSize();
}

void KZemLayerElementArray::ConvertBack(const KConvertedCopy& copy, EZemType type)
{
    if (!mImplementation || !WriteLock()) return;
    // `type` can be the type of the copy, or that of the array, which `Release` passes by default. The copy
    // is always read as the type that it was created with.
    const int count = std::min(copy.mCount, mImplementation->GetCount());
    if ((type != copy.mType && type != mDataType) ||
        !ConvertItems(mImplementation->GetAt(0), mDataType, copy.mItems, copy.mType, count)) {
        SetStatus(Status::eCorruptedCopyback);
    }
    WriteUnlock();
}

size_t KZemLayerElementArray::GetStride() const
{
    return mStride;
}

void* KZemLayerElementArray::GetDataPtr()
{
    mDirectAccess = true;
    ClearDestroyedItems();
    CountItemChange();
    return mImplementation ? mImplementation->GetAt(0) : nullptr;
}

// The number of items.

int KZemLayerElementArray::GetCount() const
{
    if (!mImplementation) {
        SetStatus(Status::eBadValue);
        return 0;
    }
    if (!BeginRead()) return -1;
    SetStatus(Status::eSuccess);
    ReadUnlock();
    return mImplementation->GetCount();
}

/// Returns the number of items without locking the array, so that callers can check an index first. If the
/// array is empty, calls `OnLock`, which can add items.
int KZemLayerElementArray::GetCurrentCount() const
{
    if (!mImplementation) return 0;
    if (mImplementation->GetCount() == 0) RunLockHook();
    return mImplementation->GetCount();
}

template <class Change>
void KZemLayerElementArray::ChangeAll(int count, Change change)
{
    SetStatus(Status::eBadValue);
    if (!mImplementation || count < 0 || !BeginChange()) return;
    const bool isDone = Succeeds(change);
    ReadWriteUnlock();
    if (isDone) return;
    SetStatus(Status::eBadValue);
    KThrowOnAllocFailure::ReturnNullOrThrow();
}

void KZemLayerElementArray::SetCount(int count)
{
    ChangeAll(count, [&] { mImplementation->SetCount(count); });
}

void KZemLayerElementArray::Resize(int count)
{
    ChangeAll(count, [&] { ResizeItems(*mImplementation, count); });
}

void KZemLayerElementArray::AddMultiple(int count)
{
    ChangeAll(count, [&] { mImplementation->AddMultiple(count); });
}

void KZemLayerElementArray::Clear()
{
    ChangeAll(0, [&] { mImplementation->Clear(); });
}

// Single items.

bool KZemLayerElementArray::Accepts(EZemType type) const
{
    if (type == eZemNone || type == mDataType) return true;
    SetStatus(Status::eTypeMismatch);
    return false;
}

int KZemLayerElementArray::Add(const void* item, EZemType type)
{
    return InsertAt(GetCurrentCount(), item, type);
}

int KZemLayerElementArray::InsertAt(int index, const void* item, EZemType type)
{
    SetStatus(Status::eBadValue);
    if (!mImplementation || !item || index < 0 || index > GetCurrentCount()) return -1;
    if (!Accepts(type) || !BeginChange()) return -1;
    const bool isDone = Succeeds([&] { index = mImplementation->InsertAt(index, item); });
    ReadWriteUnlock();
    if (isDone && index >= 0) return index;
    SetStatus(Status::eBadValue);
    KThrowOnAllocFailure::ReturnNullOrThrow();
    return -1;
}

void KZemLayerElementArray::SetAt(int index, const void* item, EZemType type)
{
    SetStatus(Status::eBadValue);
    if (!item || index < 0 || index >= GetCurrentCount() || !Accepts(type) || !BeginChange()) return;
    std::memmove(mImplementation->GetAt(index), item, GetItemSize());
    ReadWriteUnlock();
}

void KZemLayerElementArray::SetLast(const void* item, EZemType type)
{
    SetAt(GetCurrentCount() - 1, item, type);
}

bool KZemLayerElementArray::GetAt(int index, void** item, EZemType) const
{
    SetStatus(Status::eBadValue);
    if (!mImplementation || !item || !*item) return false;
    if (index < 0 || index >= GetCurrentCount()) {
        std::memset(*item, 0, GetItemSize());
        return false;
    }
    if (!BeginRead()) return false;
    SetStatus(Status::eSuccess);
    std::memmove(*item, mImplementation->GetAt(index), GetItemSize());
    ReadUnlock();
    return true;
}

bool KZemLayerElementArray::GetFirst(void** item, EZemType type) const
{
    return GetAt(0, item, type);
}

bool KZemLayerElementArray::GetLast(void** item, EZemType type) const
{
    return GetAt(GetCurrentCount() - 1, item, type);
}

void KZemLayerElementArray::RemoveAt(int index, void** item, EZemType type)
{
    SetStatus(Status::eBadValue);
    if (!item || !*item || index < 0 || index >= GetCurrentCount() || !Accepts(type) || !BeginChange())
        return;
    std::memmove(*item, mImplementation->GetAt(index), GetItemSize());
    mImplementation->RemoveAt(index);
    ReadWriteUnlock();
}

void KZemLayerElementArray::RemoveLast(void** item, EZemType type)
{
    RemoveAt(GetCurrentCount() - 1, item, type);
}

bool KZemLayerElementArray::RemoveIt(void** item, EZemType type)
{
    SetStatus(Status::eBadValue);
    if (!mImplementation || !item || !*item || !Accepts(type) || !BeginChange()) return false;
    const int index = Search(0, 1, *item);
    if (index >= 0) {
        mImplementation->RemoveAt(index);
    } else {
        SetStatus(Status::eNoWriteAccess);
    }
    ReadWriteUnlock();
    return mStatus == Status::eSuccess;
}

void* KZemLayerElementArray::GetReference(int index, EZemType type)
{
    if (!mImplementation || !Accepts(type) || !ReadWriteLock()) return nullptr;
    const bool isInside = index >= 0 && index < mImplementation->GetCount();
    SetStatus(isInside ? Status::eSuccess : Status::eBadValue);
    ReadWriteUnlock();
    return isInside ? mImplementation->GetAt(index) : nullptr;
}

void KZemLayerElementArray::GetReferenceTo(int index, void** item, EZemType type)
{
    SetStatus(Status::eBadValue);
    if (!mImplementation || !item || !Accepts(type)) return;
    *item = nullptr;
    if (!mWriteLock) {
        SetStatus(Status::eNoWriteAccess);
    } else if (index >= 0 && index < mImplementation->GetCount()) {
        *item = mImplementation->GetAt(index);
        SetStatus(Status::eSuccess);
    }
}

// Searching and comparing.

int KZemLayerElementArray::Search(int from, int step, const void* item) const
{
    const size_t size = GetItemSize();
    for (int i = from, count = mImplementation->GetCount(); i >= 0 && i < count; i += step) {
        if (std::memcmp(mImplementation->GetAt(i), item, size) == 0) return i;
    }
    return -1;
}

int KZemLayerElementArray::Find(const void* item, EZemType type) const
{
    return FindAfter(-1, item, type);
}

int KZemLayerElementArray::FindAfter(int after, const void* item, EZemType) const
{
    SetStatus(Status::eBadValue);
    if (!mImplementation || !item || after < -1 || after >= GetCurrentCount() || !BeginRead()) return -1;
    const int index = Search(after + 1, 1, item);
    if (index >= 0) SetStatus(Status::eSuccess);
    ReadUnlock();
    return index;
}

int KZemLayerElementArray::FindBefore(int before, const void* item, EZemType) const
{
    SetStatus(Status::eBadValue);
    if (!item || before < 0 || before >= GetCurrentCount() || !BeginRead()) return -1;
    const int index = Search(before - 1, -1, item);
    if (index >= 0) SetStatus(Status::eSuccess);
    ReadUnlock();
    return index;
}

bool KZemLayerElementArray::IsEqual(const KZemLayerElementArray& other) const
{
    if (!mImplementation || !other.mImplementation) return false;
    RunLockHook();
    other.RunLockHook();
    const int count = mImplementation->GetCount();
    const void* items = mImplementation->GetAt(0);
    const void* otherItems = other.mImplementation->GetAt(0);
    const size_t size = GetByteCount(*mImplementation, count);
    return items && otherItems && count == other.mImplementation->GetCount() &&
           size <= GetByteCount(*other.mImplementation, count) && std::memcmp(items, otherItems, size) == 0;
}

// Copying items, sharing them with nodes, and unloading them.

void KZemLayerElementArray::CopyItems(const KZemLayerElementArray& other)
{
    if (this == &other) {
        SetStatus(Status::eSuccess);
        return;
    }
    SetStatus(Status::eBadValue);
    if (!other.mImplementation || !Accepts(other.mDataType)) return;
    const int count = other.GetCount();
    if (count < 0) {
        SetStatus(Status::eNoReadAccess);
        return;
    }
    ChangeAll(count, [&] {
        std::unique_ptr<LayerElementArrayImp::KLoan> loan;
        if (const auto& original = other.mImplementation->mLoan) {
            loan = std::make_unique<LayerElementArrayImp::KLoan>(*original);
            loan->mIsCopy = true;
            loan->mSeenChanges = 0;
        }
        AssignItems(*mImplementation, other.mImplementation->GetAt(0), count);
        mImplementation->mLoan = std::move(loan);
    });
}

int KZemLayerElementArray::PeekOwnItems(const void*& items) const
{
    items = nullptr;
    if (!mImplementation) return 0;
    ClearDestroyedItems();
    if (mImplementation->IsMirror()) return 0;
    items = mImplementation->GetAt(0);
    return mImplementation->GetCount();
}

bool KZemLayerElementArray::ReplaceOwnItems(const void* items, int count)
{
    if (!mImplementation || mWriteLock || mReadLockCount > 0 || mOutstandingMode != 0) return false;
    ClearDestroyedItems();
    if (!Succeeds([&] { AssignItems(*mImplementation, items, count); })) {
        KThrowOnAllocFailure::ReturnNullOrThrow();
        return false;
    }
    mImplementation->mLoan.reset();
    CountItemChange();
    return true;
}

bool KZemLayerElementArray::FollowNode(uint64_t node, const void* list, int count)
{
    if (!mImplementation || mImplementation->GetCount() == 0) return false;
    ClearDestroyedItems();
    void* const* objects = static_cast<void* const*>(list);
    mImplementation->Follow(node, {objects, objects + count});
    const bool isLent =
        mImplementation->mLoan && mImplementation->mLoan->mNode == node && !mImplementation->HasOwnItems();
    if (!isLent) mImplementation->mLoan.reset();
    return isLent;
}

void KZemLayerElementArray::Lend(uint64_t node, const void* list, int count)
{
    if (!mImplementation || mImplementation->GetCount() == 0) return;
    ClearDestroyedItems();
    void* const* objects = static_cast<void* const*>(list);
    mImplementation->Lend(node, {objects, objects + count});
}

std::vector<int> KZemLayerElementArray::GetLentPlaces() const
{
    return IsLent() ? mImplementation->mLoan->mIndices : std::vector<int>();
}

void KZemLayerElementArray::KeepToNode()
{
    if (IsLent()) mImplementation->mLoan->mIsCopy = false;
}

// While the content is unloaded, materials and textures can be destroyed, and the geometry can get another
// node. To update the items later, `WriteItems` also stores how many objects have been destroyed so far, and
// which items are shared with a node.

bool KZemLayerElementArray::WriteItems(KZemStream& stream) const
{
    using namespace content_stream;
    const int count = GetCount();
    if (count < 0 || !Write(stream, count)) return false;
    if (count == 0) return true;
    if (!WriteBytes(stream, mImplementation->GetAt(0), GetByteCount(*mImplementation, count))) return false;
    return !mWatchesItems || (Write(stream, mDestroyedSeen) && Write(stream, IsLent()) &&
                              (!IsLent() || mImplementation->mLoan->WriteTo(stream)));
}

bool KZemLayerElementArray::ReadItems(const KZemStream& stream)
{
    using namespace content_stream;
    int count = 0;
    if (!mImplementation || !Read(stream, count) || count < 0 || !BeginChange()) return false;

    LayerElementArrayImp& items = *mImplementation;
    bool isRead = ReadBlock(stream, items, count);
    std::unique_ptr<LayerElementArrayImp::KLoan> loan;
    if (isRead && mWatchesItems && count > 0) {
        uint64_t seen = 0;
        bool isLent = false;
        isRead = Read(stream, seen) && Read(stream, isLent);
        if (isLent) {
            loan = std::make_unique<LayerElementArrayImp::KLoan>();
            isRead = loan->ReadFrom(stream);
            loan->ClearDestroyedItems(seen);
        }
        KZemDestroyedObjects::ClearPointers(items.GetAt(0), count, seen, false);
    }
    if (!isRead) items.Empty();
    items.mLoan = isRead ? std::move(loan) : nullptr;

    if (items.mLoan && mOutstandingMode == 0) {
        // Unlock the array without calling `OnUnlock`, which would connect all materials in the array to the
        // node. Some of them could have been removed from the node while the content was unloaded.
        mWriteLock = false;
    } else {
        ReadWriteUnlock();
    }
    return isRead;
}

}  // namespace zemsdk_vq_infra
