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

/// The type of a connection. It combines a bit from the first group with a bit from the second group. If a
/// bit is missing, `KZemProperty` adds the default of its group.
enum kZemConnectionType : int {
    eZemConnectionUnset = 0,
    eZemConnectionFirst1 = 1,
    eZemConnectionFirst2 = 2,  ///< default of the first group
    eZemConnectionFirstGroup = 3,
    eZemConnectionSecond1 = 4,  ///< default of the second group
    eZemConnectionSecond2 = 8,
    eZemConnectionSecond3 = 16,
    eZemConnectionSecondGroup = 28,
    /// The destination lists the source, but the source doesn't list the destination. Types are stored as
    /// signed 8-bit numbers, so `GetSrcType` returns a negative number for such a connection.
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

/// Selects some of the connections of a `KZemConnectionPoint`, for functions with the parameter `filter`.
///
/// A point can store the selected connections in a list, and needs the filter as long as this list exists.
/// When the point creates the list, it calls `Ref` and keeps the filter that `Ref` returns. When it deletes
/// the list, it calls `Unref`.
///
/// By default, `Ref` only returns the filter itself, and `Unref` does nothing. A filter that doesn't override
/// them must outlive the points that it is used with.
class ZEMSDK_API KZemConnectionPointFilter {
public:
    virtual ~KZemConnectionPointFilter();
    virtual KZemConnectionPointFilter* Ref();
    virtual void Unref();
    /// Returns a number that identifies the class of the filter. Overrides of `IsEqual` can compare these
    /// numbers before they cast the other filter to their own class.
    virtual int GetUniqueId() const;
    virtual bool IsValid(KZemConnectionPoint* point) const;
    /// Whether the filter selects a connection of this type to `point`. By default, ignores the type and
    /// returns the result of `IsValid`.
    virtual bool IsValidConnection(KZemConnectionPoint* point, kZemConnectionType type) const;
    /// Whether both filters select the same connections. A point stores only one list for equal filters.
    virtual bool IsEqual(KZemConnectionPointFilter* other) const;
};

/// Connects a property to other properties. Each connected property has a connection point, with a list of
/// its sources and a list of its destinations. These lists contain the connection points of the other
/// properties.
///
/// The destination of a connection lists the source, and the source lists the destination. One-sided
/// connections are an exception: only the destination lists them.
///
/// Two points can be connected several times, and then list each other several times. To select a connection,
/// pass its index, or the point at its other end. If there are several connections to that point, functions
/// use the last one.
///
/// Functions with a filter consider only the connections that the filter selects. A point can store these
/// connections in a hidden second point, a sub-connection, so that it calls the filter only once for each
/// connection. When connections are added, moved or removed, the sub-connection is updated. If the result of
/// a filter changes for another reason, call `SubConnectRemoveAll`.
///
/// Only one thread at a time may use points that are connected with each other. This also applies to reading,
/// which can create sub-connections.
///
/// Functions that connect, disconnect, move or replace points return false if they fail. The lists are then
/// unchanged.
class ZEMSDK_API KZemConnectionPoint {
public:
    /// Flags for the connections that a point accepts.
    enum kDirection {
        kAcceptNone = 0,
        kAcceptSrc = 1,
        kAcceptDst = 2,
        kAcceptBoth = 3,
        /// Makes all connections from sources to this point one-sided. The sources don't list this point as a
        /// destination, can't refuse the connection, and aren't notified when it is created or removed.
        kOneSided = 4,
        kDirectionMask = 7
    };

    enum kType { kNormal = 0, kSubConnect = 8 };

    enum kAttribute {
        kForwardNotify = 0,
        /// Marks a sub-connection that was created by the point that it belongs to. That point also deletes
        /// the sub-connection, and doesn't receive its notifications.
        kOwned = 16
    };

    /// The events for `ConnectNotify`, and `kDestroyed` for `ConnectStateNotify`. If the name of an event
    /// ends in "Src", the event is sent to a destination, and is about one of its sources. If the name ends
    /// in "Dst", the event is sent to a source, and is about one of its destinations.
    enum kConnectAction {
        kRequestSrc = 0,  ///< return false to refuse the connection
        kRequestDst = 1,  ///< return false to refuse the connection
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

    /// Returned by `GetConnectionPointAllocator`. Connection points don't use this allocator themselves.
    static KMemoryAllocator Alloc;

    /// `data` is a pointer for the caller's own use. `GetData` returns it.
    explicit KZemConnectionPoint(void* data = nullptr);
    KZemConnectionPoint(const KZemConnectionPoint&) = delete;
    KZemConnectionPoint& operator=(const KZemConnectionPoint&) = delete;

    /// Disconnects the point from all other points.
    virtual ~KZemConnectionPoint();

    /// Derived classes can override `IsInReplace`, `ConnectCleanUp` and the `...Notify` functions to react to
    /// changes. By default, a point accepts all changes and does nothing else.
    ///
    /// A sub-connection is a point too, and forwards these calls to the point that it belongs to. If the
    /// sub-connection has the attribute `kOwned`, it forwards only calls of `IsInReplace` and
    /// `ConnectCleanUp`.
    virtual bool IsInReplace(KZemConnectionPoint* a, KZemConnectionPoint* b);
    virtual bool ConnectDataNotify(kConnectAction action, KZemConnectionPoint* point, void* a, void* b,
                                   int n);
    virtual bool ConnectStateNotify(kConnectAction action, KZemConnectionPoint* point, void* a, void* b,
                                    int n);
    /// Called before and after changes of the connection between `point` and `other`. `action` is the event.
    /// If it is `kRequestSrc` or `kRequestDst`, return false to refuse the connection.
    ///
    /// `index` is the index of `other` in the list of `point`, or -1 if the event has no index. `newPoint` is
    /// null except for the replacement events, such as `kBeginReplaceSrc`. For these, it is the point that
    /// replaces `point` or `other`.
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

    /// Calls `ConnectStateNotify` with `kDestroyed`, removes all connections and deletes the point.
    void Destroy();
    /// Removes all connections and sub-connections, but doesn't delete the point.
    void InternalClear();

    /// `DisconnectAllSrc` disconnects all sources, and `DisconnectAllDst` all destinations, starting with the
    /// last one. Unlike `DisconnectSrc`, they also remove connections that the direction flags or the filter
    /// of a point no longer permit.
    void DisconnectAllSrc();
    void DisconnectAllDst();

    bool ConnectSrc(KZemConnectionPoint* src, kZemConnectionType type = eZemConnectionUnset);
    bool ConnectDst(KZemConnectionPoint* dst, kZemConnectionType type = eZemConnectionUnset);
    /// `ConnectSrcAt` and `ConnectDstAt` insert the new connection at `index`, or append it if the index is
    /// out of range.
    bool ConnectSrcAt(int index, KZemConnectionPoint* src, kZemConnectionType type = eZemConnectionUnset);
    bool ConnectDstAt(int index, KZemConnectionPoint* dst, kZemConnectionType type = eZemConnectionUnset);
    static bool ConnectConnect(KZemConnectionPoint* src, KZemConnectionPoint* dst,
                               kZemConnectionType type = eZemConnectionUnset);
    /// Connects two points. `srcDstIndex` is the index of the new connection in the destinations of `src`,
    /// and `dstSrcIndex` its index in the sources of `dst`. If an index is out of range, the connection is
    /// appended to that list.
    static bool ConnectAt(KZemConnectionPoint* src, int srcDstIndex, KZemConnectionPoint* dst,
                          int dstSrcIndex, kZemConnectionType type = eZemConnectionUnset);

    static bool DisconnectConnect(KZemConnectionPoint* src, KZemConnectionPoint* dst);
    bool DisconnectSrc(KZemConnectionPoint* src);
    bool DisconnectDst(KZemConnectionPoint* dst);
    /// With a filter, `DisconnectSrc` and `DisconnectDst` only remove a connection that the filter selects.
    /// If the filter selects several connections to the point, they remove the last one.
    bool DisconnectSrc(KZemConnectionPoint* src, KZemConnectionPointFilter* filter);
    bool DisconnectDst(KZemConnectionPoint* dst, KZemConnectionPointFilter* filter);
    bool DisconnectSrcAt(int index);
    bool DisconnectDstAt(int index);

    /// Moves the source at index `from`. Its new index is `to`.
    bool MoveSrcAt(int from, int to);
    bool MoveSrcAt(KZemConnectionPoint* point, KZemConnectionPoint* atPoint);
    bool SwapSrc(int a, int b);

    /// `ReplaceSrcAt` and `ReplaceDstAt` replace the connection at `index` with a connection to another
    /// point. If `index` is too large, they append the new connection. In both cases, its type is
    /// `eZemConnectionUnset`.
    bool ReplaceSrcAt(int index, KZemConnectionPoint* newSrc);
    bool ReplaceDstAt(int index, KZemConnectionPoint* newDst);
    /// `ReplaceInSrc` replaces a source of this point with `newSrc`, and `ReplaceInDst` a destination with
    /// `newDst`. The last parameter is the index at which the new source or destination lists this point. If
    /// the index is -1, this point is appended to that list.
    bool ReplaceInSrc(KZemConnectionPoint* oldSrc, KZemConnectionPoint* newSrc, int newSrcDstIndex = -1);
    bool ReplaceInDst(KZemConnectionPoint* oldDst, KZemConnectionPoint* newDst, int newDstSrcIndex = -1);

    int GetSrcCount() const;
    int GetDstCount() const;
    /// If `index` is out of range, `GetSrc` and `GetDst` return null, and `GetSrcType` and `GetDstType`
    /// return `eZemConnectionUnset`.
    KZemConnectionPoint* GetSrc(int index) const;
    KZemConnectionPoint* GetDst(int index) const;
    kZemConnectionType GetSrcType(int index) const;
    kZemConnectionType GetDstType(int index) const;

    /// With a filter, the `GetSrc...` and `GetDst...` functions consider only the connections that the filter
    /// selects. `index` is relative to these connections: the first one has the index 0. A null filter
    /// selects all connections.
    int GetSrcCount(KZemConnectionPointFilter* filter);
    int GetDstCount(KZemConnectionPointFilter* filter);
    KZemConnectionPoint* GetSrc(int index, KZemConnectionPointFilter* filter);
    KZemConnectionPoint* GetDst(int index, KZemConnectionPointFilter* filter);
    kZemConnectionType GetSrcType(int index, KZemConnectionPointFilter* filter);
    kZemConnectionType GetDstType(int index, KZemConnectionPointFilter* filter);

    /// `FindSrc` and `FindDst` return the index of the last connection to `point`, or -1 if there is none.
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
    /// If this point is a sub-connection, returns the point that it belongs to. Otherwise returns null.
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

    /// The `IsValid...` functions return whether the direction flags and the filter of this point permit a
    /// connection to `point`. They don't call `ConnectNotify`.
    bool IsValidSrc(KZemConnectionPoint* point) const;
    bool IsValidDst(KZemConnectionPoint* point) const;
    bool IsValidSrcConnection(KZemConnectionPoint* point, kZemConnectionType type) const;
    bool IsValidDstConnection(KZemConnectionPoint* point, kZemConnectionType type) const;
    /// The `RequestValid...` functions return whether this point accepts a connection. They check its
    /// direction flags and its filter, and then call `ConnectNotify`, which can refuse the connection.
    bool RequestValidSrcConnection(KZemConnectionPoint* point, kZemConnectionType type);
    bool RequestValidDstConnection(KZemConnectionPoint* point, kZemConnectionType type);

    /// Sets a filter for the connections that this point accepts. Existing connections are kept.
    ///
    /// If `type` is `kSubConnect`, this point becomes a sub-connection. It then contains the connections of
    /// the point that it belongs to, but only those that the filter selects.
    void SetFilter(KZemConnectionPointFilter* filter, kType type = kNormal);

    /// Removes all sub-connections. Functions with a filter create new ones when they need them.
    void SubConnectRemoveAll();

protected:
    /// Returns the sub-connection for `filter` or an equal filter, or null if there is none. Returns this
    /// point if `filter` is null.
    KZemConnectionPoint* SubConnectFind(KZemConnectionPointFilter* filter);
    KZemConnectionPoint* SubConnectGetOrCreate(KZemConnectionPointFilter* filter);
    void SubConnectAdd(KZemConnectionPoint* sub);
    void SubConnectRemove(KZemConnectionPoint* sub);
    void SubConnectFill(KZemConnectionPoint* sub);

    /// Converts an index in the list of `owner` to an index in the list of this sub-connection. `owner` is
    /// the point that the sub-connection belongs to. If the sub-connection doesn't contain the connection at
    /// `ownerIndex`, returns the index at which to insert it.
    int FindSrcIndexFromOwnerConnectIndex(KZemConnectionPoint* owner, int ownerIndex);
    int FindDstIndexFromOwnerConnectIndex(KZemConnectionPoint* owner, int ownerIndex);

    /// Moves the source at index `from` in front of the source at index `before`. If `before` is the number
    /// of sources, moves it to the end.
    bool InternalMoveSrcBefore(int from, int before);

private:
    friend struct KZemConnectionSide;
    struct End;

    static constexpr uint32_t kAllocatedFlag = 32;
    static constexpr uint32_t kCleanedFlag = 64;

    void SetFlag(uint32_t flag, bool on) { mFlags = on ? mFlags | flag : mFlags & ~flag; }
    KZemConnectionPoint* GetOwnerConnect() const { return mOwnerConnect; }
    /// If `point` is a sub-connection, returns the point that it belongs to. Otherwise returns `point`.
    static KZemConnectionPoint* GetReal(KZemConnectionPoint* point);

    /// `UserConnectBefore` and `InternalConnectBefore` connect two points. They insert `dst` in front of
    /// `dstBefore` in the list of `src`, and `src` in front of `srcBefore` in the list of `dst`. If
    /// `dstBefore` or `srcBefore` is empty, they append the point to the list instead.
    ///
    /// `UserConnectBefore` first asks both points whether they accept the connection. `InternalConnectBefore`
    /// doesn't ask them.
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

    // `InsertSrcAt`, `InsertDstAt`, `RemoveSrcAt` and `RemoveDstAt` change only one list of this point. The
    // caller also has to change the list of the point at the other end, and the sub-connections. The index
    // must be in range.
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
    /// The destinations of one-sided connections. They list this point as a source, but aren't in `mDst`.
    /// `InternalClear` uses this list to disconnect them.
    std::unique_ptr<KZemConnectionList> mOneSidedDst;
    std::vector<KZemConnectionPoint*> mSubConnects;
    KZemConnectionPointFilter* mFilter = nullptr;
    uint32_t mFlags = uint32_t(kAcceptBoth) | kAllocatedFlag;
    uint32_t mLastConnectionId = 0;
};

ZEMSDK_API KMemoryAllocator& GetConnectionPointAllocator();

/// The events that `KZemObject::ConnecNotify` receives when two properties are connected or disconnected. For
/// a request, the function can return false to prevent the change. For the other events, its result is
/// ignored. `eZemConnectAfter` and `eZemDisconnectAfter` are sent even if the change has failed.
enum eZemConnectEventType : int {
    eZemConnectRequest = 0,
    eZemConnectBefore = 1,
    eZemConnectAfter = 2,
    eZemDisconnectRequest = 3,
    eZemDisconnectBefore = 4,
    eZemDisconnectAfter = 5
};

/// Whether a connection is changed by a function for sources, such as `ConnectSrcObject`, or by a function
/// for destinations, such as `ConnectDstObject`.
enum eZemConnectEventDirection : int { eZemConnectDirectionSrc = 0, eZemConnectDirectionDst = 1 };

/// Describes a change of a connection for `KZemObject::ConnecNotify`. `GetSrc` always returns the source of
/// the connection, and `GetDst` the destination, whatever the direction is. The references are valid only
/// during the call.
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
