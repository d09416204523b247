#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemConnectionList;
class KZemConnectionPoint;
class KZemProperty;
struct KZemConnection;
struct KZemConnectionSide;

/// What kind of connection it is: one bit of each of two groups. Properties complete an empty group with its
/// default before they store the type.
enum kZemConnectionType : int {
    eZemConnectionUnset = 0,
    eZemConnectionFirst1 = 1,
    eZemConnectionFirst2 = 2,  ///< default of the first group
    eZemConnectionFirstGroup = 3,
    eZemConnectionSecond1 = 4,  ///< default of the second group
    eZemConnectionSecond2 = 8,
    eZemConnectionSecond3 = 16,
    eZemConnectionSecondGroup = 28,
    /// Listed by the destination alone. The type is stored in 8 signed bits, so that it reads back below
    /// zero.
    eZemConnectionOneSided = 0x80
};

constexpr kZemConnectionType operator|(kZemConnectionType a, kZemConnectionType b)
{
    return kZemConnectionType(int(a) | int(b));
}

constexpr kZemConnectionType operator&(kZemConnectionType a, kZemConnectionType b)
{
    return kZemConnectionType(int(a) & int(b));
}

/// Decides which connections a filtered list shows.
///
/// A point that has built a list for a filter keeps the filter: it takes a reference with Ref and gives it
/// back with Unref. The base counts nothing, so an object of it must outlive the points that it was used on.
class ZEMSDK_API KZemConnectionPointFilter {
public:
    virtual ~KZemConnectionPointFilter();
    virtual KZemConnectionPointFilter* Ref();
    virtual void Unref();
    /// Tells classes of filters apart, so that IsEqual may cast.
    virtual int GetUniqueId() const;
    virtual bool IsValid(KZemConnectionPoint* point) const;
    /// Asks IsValid unless overridden.
    virtual bool IsValidConnection(KZemConnectionPoint* point, kZemConnectionType type) const;
    /// Equal filters share one list.
    virtual bool IsEqual(KZemConnectionPointFilter* other) const;
};

/// A node of the graph that links objects and properties: its sources and its destinations, both in order.
///
/// A connection stands in the source list of its destination and in the destination list of its source.
/// Connecting a pair twice lists it twice; operations that name a point mean its last occurrence, those that
/// take an index mean that very entry.
///
/// Reading with a filter builds a hidden point (a sub-connection) that shows the passing entries in the same
/// order and follows every later change, so the filter runs once for each connection. When its answer
/// changes for another reason, call SubConnectRemoveAll. So a filtered read may change the point: one thread
/// at a time uses a graph, readers included.
///
/// Every operation that answers bool leaves the lists as they were when it answers false.
class ZEMSDK_API KZemConnectionPoint {
public:
    /// Bits of what a point accepts.
    enum kDirection {
        kAcceptNone = 0,
        kAcceptSrc = 1,
        kAcceptDst = 2,
        kAcceptBoth = 3,
        /// Sources connected to this point are neither asked nor told, and don't list it.
        kOneSided = 4,
        kDirectionMask = 7
    };

    enum kType { kNormal = 0, kSubConnect = 8 };

    enum kAttribute {
        kForwardNotify = 0,
        /// Notices stay with the point; the owner made it and destroys it with its filtered lists.
        kOwned = 16
    };

    /// What ConnectNotify is told. "Src" notices go to a destination and concern one of its sources, "Dst"
    /// notices go to a source.
    enum kConnectAction {
        kRequestSrc = 0,  ///< false refuses
        kRequestDst = 1,  ///< false refuses
        kBeforeConnectSrc = 2,
        kBeforeConnectDst = 3,
        kConnectedSrc = 4,
        kConnectedDst = 5,
        kBeforeDisconnectSrc = 6,
        kBeforeDisconnectDst = 7,
        kDisconnectedSrc = 8,
        kDisconnectedDst = 9,
        kBeginReplaceDst = 10,
        kEndReplaceDst = 11,
        kBeginReplaceSrc = 12,
        kEndReplaceSrc = 13,
        kBeforeMoveSrc = 14,
        kMovedSrc = 15,
        kBeginChange = 16,
        kEndChange = 17,
        kDestroyed = 23
    };

    /// Returned by GetConnectionPointAllocator; points themselves don't allocate through it.
    static KMemoryAllocator Alloc;

    /// `data` is the owner's, for GetData.
    explicit KZemConnectionPoint(void* data = nullptr);
    KZemConnectionPoint(const KZemConnectionPoint&) = delete;
    KZemConnectionPoint& operator=(const KZemConnectionPoint&) = delete;

    /// Disconnects everything first, so that no other point is left listing this one.
    virtual ~KZemConnectionPoint();

    /// The hooks of derived points. The base passes each on to the point that this one belongs to, if any;
    /// without one it agrees to everything.
    virtual bool IsInReplace(KZemConnectionPoint* a, KZemConnectionPoint* b);
    virtual bool ConnectDataNotify(kConnectAction action, KZemConnectionPoint* point, void* a, void* b,
                                   int n);
    virtual bool ConnectStateNotify(kConnectAction action, KZemConnectionPoint* point, void* a, void* b,
                                    int n);
    /// `point` is the one that the notice concerns, `index` the place of `other` in its list or -1, and
    /// `newPoint` the replacing point during a replace.
    virtual bool ConnectNotify(kConnectAction action, KZemConnectionPoint* point, int index,
                               KZemConnectionPoint* other, kZemConnectionType type,
                               KZemConnectionPoint* newPoint);
    virtual void ConnectCleanUp(KZemConnectionPoint* point);

private:
    virtual bool SetOwnerConnect(KZemConnectionPoint* owner);

public:
    virtual bool BeginChange();
    virtual void EndChange();
    virtual bool ValidateConnections();

    /// Says so, disconnects everything and deletes the point.
    void Destroy();
    /// Disconnects everything and drops the filtered lists; the point stays.
    void InternalClear();

    /// From the last to the first, whatever the directions and filters say by now.
    void DisconnectAllSrc();
    void DisconnectAllDst();

    bool ConnectSrc(KZemConnectionPoint* src, kZemConnectionType type = eZemConnectionUnset);
    bool ConnectDst(KZemConnectionPoint* dst, kZemConnectionType type = eZemConnectionUnset);
    /// Inserts before the entry at `index`; an index out of range appends.
    bool ConnectSrcAt(int index, KZemConnectionPoint* src, kZemConnectionType type = eZemConnectionUnset);
    bool ConnectDstAt(int index, KZemConnectionPoint* dst, kZemConnectionType type = eZemConnectionUnset);
    static bool ConnectConnect(KZemConnectionPoint* src, KZemConnectionPoint* dst,
                               kZemConnectionType type = eZemConnectionUnset);
    /// `srcDstIndex` is the place among the destinations of `src`, `dstSrcIndex` that among the sources of
    /// `dst`.
    static bool ConnectAt(KZemConnectionPoint* src, int srcDstIndex, KZemConnectionPoint* dst,
                          int dstSrcIndex, kZemConnectionType type = eZemConnectionUnset);

    static bool DisconnectConnect(KZemConnectionPoint* src, KZemConnectionPoint* dst);
    bool DisconnectSrc(KZemConnectionPoint* src);
    bool DisconnectDst(KZemConnectionPoint* dst);
    /// Of several connections to one point, these remove the last that the filter shows.
    bool DisconnectSrc(KZemConnectionPoint* src, KZemConnectionPointFilter* filter);
    bool DisconnectDst(KZemConnectionPoint* dst, KZemConnectionPointFilter* filter);
    bool DisconnectSrcAt(int index);
    bool DisconnectDstAt(int index);

    /// The source at `from` ends at index `to`.
    bool MoveSrcAt(int from, int to);
    bool MoveSrcAt(KZemConnectionPoint* point, KZemConnectionPoint* atPoint);
    bool SwapSrc(int a, int b);

    /// The new connection takes the place of the old one and has type 0. An index beyond the end appends.
    bool ReplaceSrcAt(int index, KZemConnectionPoint* newSrc);
    bool ReplaceDstAt(int index, KZemConnectionPoint* newDst);
    /// The last argument is the place of this point in the other list of the new one; -1 appends.
    bool ReplaceInSrc(KZemConnectionPoint* oldSrc, KZemConnectionPoint* newSrc, int newSrcDstIndex = -1);
    bool ReplaceInDst(KZemConnectionPoint* oldDst, KZemConnectionPoint* newDst, int newDstSrcIndex = -1);

    int GetSrcCount() const;
    int GetDstCount() const;
    /// Null and type 0 out of range.
    KZemConnectionPoint* GetSrc(int index) const;
    KZemConnectionPoint* GetDst(int index) const;
    kZemConnectionType GetSrcType(int index) const;
    kZemConnectionType GetDstType(int index) const;

    /// The same through a filter; a null filter shows everything.
    int GetSrcCount(KZemConnectionPointFilter* filter);
    int GetDstCount(KZemConnectionPointFilter* filter);
    KZemConnectionPoint* GetSrc(int index, KZemConnectionPointFilter* filter);
    KZemConnectionPoint* GetDst(int index, KZemConnectionPointFilter* filter);
    kZemConnectionType GetSrcType(int index, KZemConnectionPointFilter* filter);
    kZemConnectionType GetDstType(int index, KZemConnectionPointFilter* filter);

    /// The last occurrence, -1 when absent.
    int FindSrc(const KZemConnectionPoint* point) const;
    int FindDst(const KZemConnectionPoint* point) const;
    bool IsConnectedSrc(const KZemConnectionPoint* point) const { return FindSrc(point) >= 0; }
    bool IsConnectedDst(const KZemConnectionPoint* point) const { return FindDst(point) >= 0; }
    bool IsConnected(const KZemConnectionPoint* point) const
    {
        return IsConnectedSrc(point) || IsConnectedDst(point);
    }

    void* GetData() const { return mData; }
    KZemConnectionPointFilter* GetFilter() const { return mFilter; }
    /// The point whose connections this one shows; null for any point but a sub-connection.
    KZemConnectionPoint* GetSubOwnerConnect() const
    {
        return GetConnectType() == kSubConnect ? mOwnerConnect : nullptr;
    }

    kDirection GetDirection() const { return kDirection(mFlags & kDirectionMask); }
    kType GetConnectType() const { return kType(mFlags & kSubConnect); }
    kAttribute GetAttribute() const { return kAttribute(mFlags & kOwned); }
    bool GetAllocatedFlag() const { return (mFlags & kAllocatedFlag) != 0; }
    bool GetCleanedFlag() const { return (mFlags & kCleanedFlag) != 0; }

    void SetDirection(int direction) { mFlags = (mFlags & ~uint32_t(kDirectionMask)) | uint32_t(direction); }
    void SetConnectType(kType type) { mFlags = (mFlags & ~uint32_t(kSubConnect)) | uint32_t(type); }
    void SetAttribute(int attribute) { mFlags = (mFlags & ~uint32_t(kOwned)) | uint32_t(attribute); }
    void SetAllocatedFlag(bool on) { SetFlag(kAllocatedFlag, on); }
    void SetCleanedFlag(bool on) { SetFlag(kCleanedFlag, on); }

    /// Whether direction and filter would let `point` in. Nobody is asked or told.
    bool IsValidSrc(KZemConnectionPoint* point) const;
    bool IsValidDst(KZemConnectionPoint* point) const;
    bool IsValidSrcConnection(KZemConnectionPoint* point, kZemConnectionType type) const;
    bool IsValidDstConnection(KZemConnectionPoint* point, kZemConnectionType type) const;
    /// The same, and then ConnectNotify may refuse.
    bool RequestValidSrcConnection(KZemConnectionPoint* point, kZemConnectionType type);
    bool RequestValidDstConnection(KZemConnectionPoint* point, kZemConnectionType type);

    /// What the point accepts from now on; existing connections of a normal point stay.
    void SetFilter(KZemConnectionPointFilter* filter, kType type = kNormal);

    /// Drops the filtered lists; the next filtered read builds them anew.
    void SubConnectRemoveAll();

protected:
    /// The point itself for a null filter.
    KZemConnectionPoint* SubConnectFind(KZemConnectionPointFilter* filter);
    KZemConnectionPoint* SubConnectGetOrCreate(KZemConnectionPointFilter* filter);
    void SubConnectAdd(KZemConnectionPoint* sub);
    void SubConnectRemove(KZemConnectionPoint* sub);
    void SubConnectFill(KZemConnectionPoint* sub);

    /// On a sub-connection: where an entry belongs that stands, or would be inserted, at `ownerIndex` of the
    /// owner's list.
    int FindSrcIndexFromOwnerConnectIndex(KZemConnectionPoint* owner, int ownerIndex);
    int FindDstIndexFromOwnerConnectIndex(KZemConnectionPoint* owner, int ownerIndex);

    /// Moves the source at `from` before the one at `before`, which may be the count.
    bool InternalMoveSrcBefore(int from, int before);

private:
    friend struct KZemConnectionSide;
    struct End;

    static constexpr uint32_t kAllocatedFlag = 32;
    static constexpr uint32_t kCleanedFlag = 64;

    void SetFlag(uint32_t flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~flag; }
    KZemConnectionPoint* GetOwnerConnect() const { return mOwnerConnect; }
    /// The point itself, or the one whose connections a sub-connection shows.
    static KZemConnectionPoint* GetReal(KZemConnectionPoint* point);

    /// `dstBefore` is the entry of `src` before which `dst` goes, `srcBefore` that of `dst` before which
    /// `src` goes; no entry appends.
    static bool UserConnectBefore(KZemConnectionPoint* src, const KZemConnection& dstBefore,
                                  KZemConnectionPoint* dst, const KZemConnection& srcBefore,
                                  kZemConnectionType type);
    static bool InternalConnectBefore(KZemConnectionPoint* src, const KZemConnection& dstBefore,
                                      KZemConnectionPoint* dst, const KZemConnection& srcBefore,
                                      kZemConnectionType type);
    static bool UserDisconnect(KZemConnectionPoint* src, KZemConnectionPoint* dst, uint32_t id);
    static bool InternalDisconnect(KZemConnectionPoint* src, KZemConnectionPoint* dst, uint32_t id);
    static void NotifyReplace(kConnectAction srcAction, KZemConnectionPoint* src, kConnectAction dstAction,
                              KZemConnectionPoint* dst, KZemConnectionPoint* newPoint);

    // One entry of this point alone: the other end and the filtered lists are the caller's. The index is in
    // range.
    void InsertSrcAt(int index, const KZemConnection& connection);
    void InsertDstAt(int index, const KZemConnection& connection);
    void RemoveSrcAt(int index);
    void RemoveDstAt(int index);

    bool ReplaceEntry(const KZemConnectionSide& side, const KZemConnection& old,
                      KZemConnectionPoint* newPoint, int newPointIndex);
    void DisconnectAll(const KZemConnectionSide& side);
    int FindIndexFromOwnerConnectIndex(const KZemConnectionSide& side, const KZemConnectionPoint& owner,
                                       int ownerIndex) const;

    void* mData;
    KZemConnectionPoint* mOwnerConnect = nullptr;
    std::unique_ptr<KZemConnectionList> mSrc;
    std::unique_ptr<KZemConnectionList> mDst;
    /// The points that list this one without being listed here: this one leaves them when it goes.
    std::unique_ptr<KZemConnectionList> mOneSidedDst;
    std::vector<KZemConnectionPoint*> mSubConnects;
    KZemConnectionPointFilter* mFilter = nullptr;
    uint32_t mFlags = uint32_t(kAcceptBoth) | kAllocatedFlag;
    uint32_t mLastConnectionId = 0;
};

ZEMSDK_API KMemoryAllocator& GetConnectionPointAllocator();

/// The stages of a change between two properties, as their objects are told. False cancels a request; the
/// other answers don't count.
enum eZemConnectEventType : int {
    eZemConnectRequest = 0,
    eZemConnectBefore = 1,
    eZemConnectAfter = 2,  ///< the attempt is over, whether it succeeded or not
    eZemDisconnectRequest = 3,
    eZemDisconnectBefore = 4,
    eZemDisconnectAfter = 5
};

/// Whose operation it was: that of the destination, about a source, or the reverse.
enum eZemConnectEventDirection : int { eZemConnectDirectionSrc = 0, eZemConnectDirectionDst = 1 };

/// What KZemObject::ConnecNotify is told. The properties always name the two ends of the connection,
/// whichever side the call came from; they live as long as the call.
class KZemConnectEvent {
public:
    KZemConnectEvent(eZemConnectEventType type, eZemConnectEventDirection direction, KZemProperty* src,
                     KZemProperty* dst)
        : mType(type), mDirection(direction), mSrc(src), mDst(dst)
    {
    }

    eZemConnectEventType GetType() const { return mType; }
    eZemConnectEventDirection GetDirection() const { return mDirection; }
    KZemProperty& GetSrc() const { return *mSrc; }
    KZemProperty& GetDst() const { return *mDst; }

private:
    eZemConnectEventType mType;
    eZemConnectEventDirection mDirection;
    KZemProperty* mSrc;
    KZemProperty* mDst;
};

}  // namespace zemsdk_vq_infra
