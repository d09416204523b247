#include "zemfilesdk/io/user_notification.h"

#include <algorithm>
#include <optional>

#include <gmock/gmock.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/message_log.h"
#include "tests/system/environment.h"
#include "tests/system/special_files.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/scene/node.h"

using namespace zemsdk_vq_infra;

namespace {

using Lines = MessageLog::Lines;
using Notification = KZemUserNotification;

/// A notification with two additional entries: a warning and an information message. Writes its log to a
/// given folder. Its extra device stores the entries in `shown`, and rejects warnings.
struct RecordingNotification : Notification {
    RecordingNotification(KZemSdkManager* manager, const std::string& logFolder)
        : Notification(manager, "sub/import.log", "Hello"), folder(logFolder)
    {
    }
    void GetLogFilePath(KString& path) override { path = folder.c_str(); }
    void AccumulatorInit() override
    {
        AddEntry(9, "W", "w", AccumulatorEntry::eWarning);
        AddEntry(8, "I", "i", AccumulatorEntry::eInformation);
    }
    using Notification::SendToExtraDevices;
    bool SendToExtraDevices(bool, const AccumulatorEntry* entry, int detailIndex) override
    {
        if (!entry) return false;
        if (!entry->IsMuted())
            shown.push_back(
                (entry->GetName() + (detailIndex == -1 ? "" : " detail " + KString(detailIndex))).Buffer());
        return entry->GetClass() != AccumulatorEntry::eWarning;
    }

    std::string folder;
    Lines shown;
};

class UserNotification : public ManagerFixture {
protected:
    UserNotification()
    {
        notification->InitAccumulator();
        manager->SetUserNotification(notification);
        manager->GetMessageEmitter().AddListener(&log);
        notification->AddDetail(9, "a");
        notification->AddDetail(8);
        notification->AddDetail(9, KZemNode::Create(manager, "A"));
        notification->AddDetail(9, "a");
    }
    ~UserNotification() override
    {
        // Close the log file before `folder` is deleted.
        if (manager) std::exchange(manager, nullptr)->Destroy();
    }

    long CountLines() const
    {
        const std::string text = folder.Read("sub/import.log");
        return std::count(text.begin(), text.end(), '\n');
    }

    TemporaryFolder folder;
    MessageLog log;
    RecordingNotification* notification = new RecordingNotification(manager, folder.Path());
};

const std::string kWarning = "WARNING: [WARNING] W - w";
const std::string kInfo = "INFO: [INFO   ] I - i";

TEST_F(UserNotification, AddDetailStoresRepeatedDetailOnceButEachOccurrence)
{
    // An entry is a kind of problem, and each call of `AddDetail` reports an occurrence of this problem. The
    // fixture has called `AddDetail` four times: for entry 9 with "a", for 8 without a detail, and for 9 with
    // "A" and again with "a".
    // The id 9 is already in use, so this call adds no entry.
    EXPECT_EQ(notification->AddEntry(9, "other", "", AccumulatorEntry::eError), 9);
    // There is no entry with the id 7.
    EXPECT_EQ(notification->AddDetail(7, "x"), -1);
    // There are 7 predefined entries, followed by the entries 9 and 8 of the fixture.
    EXPECT_EQ(notification->GetNbEntries(), 9);
    EXPECT_EQ(notification->GetEntryAt(7), notification->GetEntry(9));
    // The details are "a" and "A".
    EXPECT_EQ(notification->GetEntry(9)->GetDetailsCount(), 2);
    // Each row is an occurrence: the id of the entry, and the index of the new detail, or -1 if there was
    // none. The last row is for the position after the last occurrence, and no entry has the id 99.
    const struct {
        int id, detailIndex;
    } sequence[] = {{9, 0}, {8, -1}, {9, 1}, {9, -1}, {99, -2}};
    const AccumulatorEntry* entry = nullptr;
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(notification->GetDetail(i, entry), sequence[i].detailIndex);
        EXPECT_EQ(entry, notification->GetEntry(sequence[i].id));
    }

    // Add 1000 different details, each of them twice.
    for (int i = 0; i < 2000; ++i) notification->AddDetail(8, KString(i % 1000));
    EXPECT_EQ(notification->GetEntry(8)->GetDetailsCount(), 1000);

    // After this call, the notification can't be used until it is initialized again.
    notification->ClearAccumulator();
    EXPECT_EQ(notification->GetNbEntries(), -1);
    EXPECT_EQ(notification->GetDetail(0, entry), 0);
    EXPECT_FALSE(notification->Output());
}

TEST_F(UserNotification, OutputSendsEntriesToExtraDeviceAndLog)
{
    // The fixture has reported the warning "W" with the detail "a", the information message "I" without a
    // detail, and "W" with "A" and again with "a".
    // `expect` checks what was sent since its last call. `shown` is what the extra device has received: the
    // name of each entry, and the index of a detail unless all details were sent. `lines` is what was logged.
    const auto expect = [&](const Lines& shown, const Lines& lines) {
        EXPECT_EQ(std::exchange(notification->shown, {}), shown);
        EXPECT_EQ(log.Take(), lines);
    };
    // Output all entries, and then all occurrences in their order. The arguments are the source, an index (or
    // -1 for all items), and whether to leave out the log. The extra device rejects warnings, so `Output`
    // returns false for them.
    EXPECT_FALSE(notification->Output(Notification::eEntries, -1, false));
    expect({"W", "I"}, {kWarning + " a A", kInfo});
    EXPECT_FALSE(notification->Output(Notification::eDetailSequence, -1, false));
    expect({"W detail 0", "I", "W detail 1", "W"},
           {kWarning + " a", kInfo, kWarning + " A", kWarning + " a A"});
    EXPECT_TRUE(notification->Output(Notification::eDetailSequence, 1, true));
    expect({"I"}, {});
    // These indices are out of range.
    EXPECT_FALSE(notification->Output(Notification::eDetailSequence, 4, false));
    EXPECT_FALSE(notification->Output(Notification::eEntries, -2, false));
    expect({}, {});
    EXPECT_FALSE(notification->OutputById(Notification::AEid(9), Notification::eDetailSequence, false));
    expect({"W detail 0", "W detail 1", "W"}, {kWarning + " a A"});
    // The class 6 combines a warning (2) and an information message (4). Such an entry is logged as an error.
    EXPECT_TRUE(notification->Output("N", "n", AccumulatorEntry::AEClass(6), false));
    expect({"N"}, {"ERROR: [WARNING] N - n"});

    // Iterate over entries of all classes (7), but without their details. The result is true if the device
    // accepts at least one entry.
    KZemUserNotificationFilteredIterator bare(*notification, 7, Notification::eEntries, true);
    EXPECT_TRUE(notification->Output(bare, false));
    expect({"W", "I"}, {kWarning, kInfo});
    // Iterate over the occurrences of warnings (2), each with its own detail. The last one has none, because
    // it repeats "a".
    KZemUserNotificationFilteredIterator warnings(*notification, 2, Notification::eDetailSequence, true);
    EXPECT_FALSE(notification->Output(warnings, false));
    expect({"W", "W", "W"}, {kWarning + " a", kWarning + " A", kWarning});
}

TEST_F(UserNotification, FilteredIteratorReturnsNullAtBothEnds)
{
    // The fixture has reported problems for two entries. The iterator includes all classes of entries (7).
    KZemUserNotificationFilteredIterator items(*notification, 7);
    // `Next` returns null until `First` has been called.
    EXPECT_EQ(items.Next(), nullptr);
    const AccumulatorEntry* first = items.First();
    const AccumulatorEntry* second = items.Next();
    ASSERT_TRUE(first && second);
    EXPECT_EQ(items.Next(), nullptr);
    EXPECT_EQ(items.Next(), nullptr);
    EXPECT_EQ(items.Previous(), second);
    EXPECT_EQ(items.Previous(), first);
    EXPECT_EQ(items.Previous(), nullptr);
    // Before the first item, `Next` returns null again until `First` is called.
    EXPECT_EQ(items.Next(), nullptr);
}

TEST_F(UserNotification, LogFileReceivesMessagesOfManagerButNotOfOtherEmitters)
{
    // When the fixture initialized the notification, "Hello" was written to the log file.
    EXPECT_THAT(folder.Read("sub/import.log"), testing::EndsWith(": INFO: Hello\n"));
    // The manager already has a notification, so `Create` returns this one.
    EXPECT_EQ(Notification::Create(manager, "other.log", ""), notification);
    notification->InitAccumulator();
    // The manager creates a new emitter, and the log file receives the messages of this emitter too.
    manager->SetMessageEmitter(nullptr);
    notification->Output("N", "n", AccumulatorEntry::eError);
    // The log file has three lines: "Hello" from each of the two calls of `InitAccumulator`, and the error.
    EXPECT_EQ(CountLines(), 3);

    // Send messages to an emitter that doesn't belong to the manager. The log file doesn't receive them.
    KZemMessageEmitter elsewhere;
    notification->SetLogMessageEmitter(&elsewhere);
    notification->Output("N", "n", AccumulatorEntry::eError);
    EXPECT_EQ(CountLines(), 3);
    Notification::Destroy(manager);
    EXPECT_EQ(manager->GetUserNotification(), nullptr);
    // The log file no longer listens to the manager. Only the listener of the fixture is left.
    EXPECT_EQ(manager->GetMessageEmitter().GetListenerCount(), 1);
}

TEST_F(UserNotification, NotificationNotOwnedByManagerCanOutliveManager)
{
    // Destroy the notification of the manager, and use one that the manager doesn't own.
    Notification::Destroy(manager);
    RecordingNotification loose(manager, folder.Path());
    loose.InitAccumulator();
    manager->SetMessageEmitter(nullptr);
    loose.Output("N", "n", AccumulatorEntry::eError);
    std::exchange(manager, nullptr)->Destroy();
    loose.Output("N", "n", AccumulatorEntry::eError);
    // The log file has three lines: "Hello" from each of the two notifications, and the first error. Without
    // the manager, the second error isn't written.
    EXPECT_EQ(CountLines(), 3);
}

TEST_F(UserNotification, DefaultLogFolderIsAccessibleOnlyToUser)
{
    namespace fs = std::filesystem;
    const TemporaryFilesIn temporaryFiles(folder.Path());
    const auto logOnce = [&] {
        Notification::Destroy(manager);
        Notification::Create(manager, "a.log", "Hello");
    };
    Notification::Destroy(manager);
    Notification::Create(manager, "", "Hello");
    // Without a file name, there is no log. The folder contains only "sub", with the log of the fixture.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.Path()), {}), 1)
        << "unexpected files in the folder";
    logOnce();
    // By default, the log is in a private folder in the folder for temporary files.
    const fs::path own = fs::path(platform::GetPrivateFolder()).parent_path();
    EXPECT_EQ(own.parent_path(), folder.Path());
    EXPECT_TRUE(IsPrivate(own.string()));
    EXPECT_TRUE(fs::exists(own / "a.log"));

    // If other users have access, the folder isn't used.
    MakePublic(own.string());
    EXPECT_EQ(platform::GetPrivateFolder(), "");
    MakePrivate(own.string());
    if (!CanMakeLinks()) return;
    fs::remove(own / "a.log");
    // Replace the folder with a link. The link isn't followed, and the log is written to another folder.
    fs::rename(own, folder / "trap");
    MakeLink(folder / "trap", own.string());
    logOnce();
    EXPECT_FALSE(folder.Has("trap/a.log"));
    KString spare;
    manager->GetUserNotification()->GetLogFilePath(spare);
    EXPECT_TRUE(fs::exists(fs::path(spare.Buffer()) / "a.log"));
}

}  // namespace
