#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/accumulator_entry.h"

namespace zemsdk_vq_infra {

class KZemMessageEmitter;
class KZemNode;
class KZemSdkManager;
class KZemUserNotificationFilteredIterator;

/// Collects the problems that a user should see after an import or export: entries, each a kind of problem,
/// and the sequence in which details were raised against them. The host decides when they are put out, to a
/// log file and to the extra devices of its own subclass.
///
/// A subclass is made with `new`, started with `InitAccumulator` and handed to the manager's
/// `SetUserNotification`; the manager owns it then.
class ZEMSDK_API KZemUserNotification {
public:
    /// The entries that are always there. Readers add their own above these.
    enum AEid : int32_t {
        eBindPoseInvalid = 0,
        eBindPoseInvalidArgument = 1,
        eBindPoseIncompleteNodeParents = 2,
        eBindPoseIncompleteLinkNodes = 3,
        eBindPoseIncompleteLinkParents = 4,
        eBindPoseMismatchedMatrices = 5,
        eReadingOrWritingFile = 6,
    };

    enum OutputSource : int32_t { eEntries = 0, eDetailSequence = 1 };

    /// One occurrence of a problem.
    struct AESequence {
        AccumulatorEntry* mEntry;
        /// -1 stands for the entry with all its details.
        int mDetailIndex;
    };

    /// The manager's notification, which is made and started when it has none. Without a file name there is
    /// no log.
    static KZemUserNotification* Create(KZemSdkManager* manager, const char* logFileName,
                                        const char* openingText);
    static void Destroy(KZemSdkManager* manager);

    KZemUserNotification(KZemSdkManager* manager, const char* logFileName, const char* openingText);
    KZemUserNotification(const KZemUserNotification&) = delete;
    KZemUserNotification& operator=(const KZemUserNotification&) = delete;
    virtual ~KZemUserNotification();

    /// Opens the log, writes the opening text, and starts anew with the entries of `AEid`.
    void InitAccumulator();
    /// Forgets all entries and closes the log.
    void ClearAccumulator();

    // Raising problems, at any time.

    /// An id that is taken keeps its entry. Returns the id.
    int AddEntry(int id, const char* name, const char* description,
                 AccumulatorEntry::AEClass entryClass = AccumulatorEntry::eWarning);
    /// The position in the sequence; -1 when there is no such entry.
    int AddDetail(int id, const KString& detail = KString());
    /// With the node's name, or without a detail when there is no node.
    int AddDetail(int id, const KZemNode* node);

    // What was raised. Counts are -1 and entries null outside of `InitAccumulator` and `ClearAccumulator`.

    int GetNbEntries() const;
    AccumulatorEntry* GetEntry(int id) const;
    AccumulatorEntry* GetEntryAt(int index) const;
    int GetNbDetails() const;
    /// The entry and the detail index at a position of the sequence; null and -2 outside of it.
    int GetDetail(int position, AccumulatorEntry*& entry) const;
    int GetDetail(int position, const AccumulatorEntry*& entry) const;

    // Putting out. The results are those of the extra devices; the log leaves muted entries out.

    /// The index -1 means all.
    bool Output(OutputSource source = eEntries, int index = -1, bool extraDevicesOnly = false);
    bool OutputById(AEid id, OutputSource source = eEntries, bool extraDevicesOnly = false);
    /// A problem that isn't kept.
    bool Output(const char* name, const char* description, AccumulatorEntry::AEClass entryClass,
                bool extraDevicesOnly = false);
    /// True when the devices took at least one item.
    bool Output(KZemUserNotificationFilteredIterator& iterator, bool extraDevicesOnly = false);

    KString GetLogFileName() const;
    /// Where log lines go from now on. No listener is added or removed.
    void SetLogMessageEmitter(KZemMessageEmitter* emitter);

    // For subclasses to override.

    /// The folder of the log: by default one below the temporary folder that this user alone may enter.
    virtual void GetLogFilePath(KString& folder);
    /// The last call of `ClearAccumulator`.
    virtual bool PostTerminate();
    /// The place to add entries of one's own.
    virtual void AccumulatorInit();
    virtual void AccumulatorClear();
    virtual void OpenExtraDevices();
    /// The entry is null when the host asked for one that isn't there, and may be muted.
    virtual bool SendToExtraDevices(bool outputNow, const AccumulatorEntry* entry, int detailIndex = -1);
    /// These send each item, when `outputNow` is set; true when all were taken.
    virtual bool SendToExtraDevices(bool outputNow, KArrayTemplate<AESequence*>& sequence);
    virtual bool SendToExtraDevices(bool outputNow, KArrayTemplate<AccumulatorEntry*>& entries);
    virtual void CloseExtraDevices();

protected:
    /// Deletes the entries, and with them the sequence that refers to them.
    void ResetAccumulator();
    void ResetSequence();
    void SendToLog(const AccumulatorEntry* entry, int detailIndex = -1);
    void SendToLog(OutputSource source, int index);

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

/// Walks over copies of the entries, or of the occurrences, that are of certain classes and not muted.
class ZEMSDK_API KZemUserNotificationFilteredIterator {
public:
    /// `skipDetails` concerns entries only: an occurrence always has its one detail.
    KZemUserNotificationFilteredIterator(
        KZemUserNotification& notification, int classMask,
        KZemUserNotification::OutputSource source = KZemUserNotification::eEntries, bool skipDetails = false);
    KZemUserNotificationFilteredIterator(const KZemUserNotificationFilteredIterator&) = delete;
    KZemUserNotificationFilteredIterator& operator=(const KZemUserNotificationFilteredIterator&) = delete;
    virtual ~KZemUserNotificationFilteredIterator();

    /// Replaces the list by what the notification holds now.
    virtual void BuildFilteredList(KZemUserNotification& notification);

    int GetNbItems() const;

    // Null beyond either end. A walk begins with `First`, also after `Reset`.

    AccumulatorEntry* First();
    AccumulatorEntry* Next();
    AccumulatorEntry* Previous();
    void Reset();

private:
    AccumulatorEntry* MoveTo(int position);

    int mPosition = -1;
    int mClassMask;
    bool mSkipDetails;
    KZemUserNotification::OutputSource mSource;
    std::vector<std::unique_ptr<AccumulatorEntry>> mItems;
};

}  // namespace zemsdk_vq_infra
