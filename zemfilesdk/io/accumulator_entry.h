#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A kind of problem that is reported to the user, such as "BindPose - Mismatched Matrices". The details
/// describe its occurrences, for example with the name of a node.
///
/// `KZemUserNotification` collects these entries.
class ZEMSDK_API AccumulatorEntry {
public:
    /// The values are bits, so that `KZemUserNotificationFilteredIterator` can select several classes.
    enum AEClass : int32_t { eError = 1, eWarning = 2, eInformation = 4 };

    /// Creates an entry with one detail, or without details if `detail` is empty. See `IsMuted` for `muted`.
    AccumulatorEntry(AEClass entryClass, const char* name, const char* description, const char* detail = "",
                     bool muted = true);
    AccumulatorEntry(const AccumulatorEntry& other, bool skipDetails = false);
    AccumulatorEntry& operator=(const AccumulatorEntry&) = delete;
    ~AccumulatorEntry();

    AEClass GetClass() const { return mClass; }
    KString GetName() const { return mName; }
    KString GetDescription() const { return mDescription; }
    int GetDetailsCount() const;
    /// Returns null if `index` is out of range.
    const KString* GetDetail(int index) const;
    /// Whether the entry is left out of the log. New entries are muted by default, because their problem
    /// hasn't occurred yet. `KZemUserNotification::AddDetail` reports an occurrence and unmutes the entry.
    bool IsMuted() const { return mIsMuted; }

private:
    friend class KZemUserNotification;
    class Details;

    void Mute(bool muted) { mIsMuted = muted; }
    Details& GetDetails();
    /// Adds a detail and returns its index. Returns -1 if the detail is empty or already exists.
    int AddDetail(const KString& detail);

    bool mIsMuted;
    AEClass mClass;
    KString mName;
    KString mDescription;
    std::unique_ptr<Details> mDetails;
};

}  // namespace zemsdk_vq_infra
