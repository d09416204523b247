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

/// Collects problems that the user should see after an import or export. An entry is a kind of problem, such
/// as a missing texture. Each occurrence of the problem can add a detail to the entry, such as the name of a
/// node.
///
/// The host calls `Output` to write the problems to a log file. To send them to extra devices too, such as a
/// window, derive a class and override `SendToExtraDevices`. Create an object of the derived class with
/// `new`, call `InitAccumulator`, and pass the object to `KZemSdkManager::SetUserNotification`. The manager
/// then owns it.
class ZEMSDK_API KZemUserNotification {
public:
    /// The ids of the predefined entries. Readers use higher ids for their own entries.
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
        /// The index of the detail in the entry. It is -1 if the occurrence had no detail, or one that the
        /// entry already contained. Output then includes all details of the entry.
        int mDetailIndex;
    };

    /// Returns the manager's notification. If the manager has none, creates and initializes one. If
    /// `logFileName` is empty, there is no log file.
    static KZemUserNotification* Create(KZemSdkManager* manager, const char* logFileName,
                                        const char* openingText);
    static void Destroy(KZemSdkManager* manager);

    KZemUserNotification(KZemSdkManager* manager, const char* logFileName, const char* openingText);
    KZemUserNotification(const KZemUserNotification&) = delete;
    KZemUserNotification& operator=(const KZemUserNotification&) = delete;
    virtual ~KZemUserNotification();

    /// Removes all entries, and adds the predefined ones. Also opens the log file, and writes the opening
    /// text to it.
    void InitAccumulator();
    /// Removes all entries and closes the log file.
    void ClearAccumulator();

    // Adding problems.

    /// Adds an entry for a kind of problem, and returns `id`. If the id already has an entry, this entry
    /// stays unchanged.
    int AddEntry(int id, const char* name, const char* description,
                 AccumulatorEntry::AEClass entryClass = AccumulatorEntry::eWarning);
    /// Adds an occurrence of a problem. Returns its position in the sequence of all occurrences, or -1 if no
    /// entry has this id.
    int AddDetail(int id, const KString& detail = KString());
    /// Adds an occurrence with the name of the node as its detail. If `node` is null, there is no detail.
    int AddDetail(int id, const KZemNode* node);

    // The collected problems. Before `InitAccumulator` and after `ClearAccumulator`, counts are -1 and
    // entries are null.

    int GetNbEntries() const;
    AccumulatorEntry* GetEntry(int id) const;
    AccumulatorEntry* GetEntryAt(int index) const;
    int GetNbDetails() const;
    /// Gets the entry for the occurrence at `position`, and returns the index of its detail (see
    /// `AESequence`). If the position is out of range, returns -2 and sets `entry` to null.
    int GetDetail(int position, AccumulatorEntry*& entry) const;
    int GetDetail(int position, const AccumulatorEntry*& entry) const;

    // Output to the log file and the extra devices. The functions return the result of the extra devices.
    // Entries without occurrences aren't written to the log file.

    /// Outputs the entry or the occurrence at `index`, depending on `source`. If `index` is -1, outputs all
    /// of them.
    bool Output(OutputSource source = eEntries, int index = -1, bool extraDevicesOnly = false);
    bool OutputById(AEid id, OutputSource source = eEntries, bool extraDevicesOnly = false);
    /// Outputs a problem without adding it to the collected ones.
    bool Output(const char* name, const char* description, AccumulatorEntry::AEClass entryClass,
                bool extraDevicesOnly = false);
    /// Outputs the items of the iterator. Returns true if the extra devices accepted at least one of them.
    bool Output(KZemUserNotificationFilteredIterator& iterator, bool extraDevicesOnly = false);

    KString GetLogFileName() const;
    /// Sets the emitter to which log messages are sent. This doesn't add the log file to its listeners: the
    /// file receives the messages only if `emitter` is the emitter of the manager.
    void SetLogMessageEmitter(KZemMessageEmitter* emitter);

    // Functions that derived classes can override.

    /// Gets the folder of the log file. By default, this is a private folder of the current user in the
    /// system's temporary folder.
    virtual void GetLogFilePath(KString& folder);
    /// Called at the end of `ClearAccumulator`.
    virtual bool PostTerminate();
    /// Called by `InitAccumulator`. Override this function to add your own entries.
    virtual void AccumulatorInit();
    virtual void AccumulatorClear();
    virtual void OpenExtraDevices();
    /// Sends an entry to the extra devices, with the detail at `detailIndex` or, if this is -1, with all
    /// details. `entry` is null if the host has asked for an entry that doesn't exist. The function is also
    /// called for entries without occurrences (see `AccumulatorEntry::IsMuted`).
    virtual bool SendToExtraDevices(bool outputNow, const AccumulatorEntry* entry, int detailIndex = -1);
    /// The overloads for lists send each item separately, and return true if all items were accepted. If
    /// `outputNow` is false, they do nothing and return true.
    virtual bool SendToExtraDevices(bool outputNow, KArrayTemplate<AESequence*>& sequence);
    virtual bool SendToExtraDevices(bool outputNow, KArrayTemplate<AccumulatorEntry*>& entries);
    virtual void CloseExtraDevices();

protected:
    /// Deletes all entries and their occurrences.
    void ResetAccumulator();
    void ResetSequence();
    void SendToLog(const AccumulatorEntry* entry, int detailIndex = -1);
    void SendToLog(OutputSource source, int index);

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

/// Iterates over copies of the entries or of their occurrences. Includes only problems that have occurred and
/// belong to certain classes, such as warnings.
class ZEMSDK_API KZemUserNotificationFilteredIterator {
public:
    /// `classMask` combines values of `AccumulatorEntry::AEClass`. If `skipDetails` is true, copies of
    /// entries have no details. This doesn't affect copies of occurrences.
    KZemUserNotificationFilteredIterator(
        KZemUserNotification& notification, int classMask,
        KZemUserNotification::OutputSource source = KZemUserNotification::eEntries, bool skipDetails = false);
    KZemUserNotificationFilteredIterator(const KZemUserNotificationFilteredIterator&) = delete;
    KZemUserNotificationFilteredIterator& operator=(const KZemUserNotificationFilteredIterator&) = delete;
    virtual ~KZemUserNotificationFilteredIterator();

    /// Creates the list again from the current content of the notification.
    virtual void BuildFilteredList(KZemUserNotification& notification);

    int GetNbItems() const;

    // Iterating. Call `First` at the start, and again after `Reset`. The functions return null at both ends
    // of the list.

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
