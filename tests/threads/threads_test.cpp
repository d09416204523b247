#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <thread>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"

using namespace zemsdk_vq_infra;

namespace {

using Threads = ManagerFixture;

void InOtherThread(const std::function<void()>& action)
{
    std::thread(action).join();
}

/// When a property changes, starts a thread that reads an option and creates an SDK manager, and waits for
/// this thread. `mHasAnswer` is false if the thread doesn't finish within 20 seconds.
class WaitingListener : public kzemevents::KZemListener {
public:
    void OnChange(const KZemObjectPropertyChanged&)
    {
        std::promise<void> promise;
        std::future<void> future = promise.get_future();
        std::thread([promise = std::move(promise)]() mutable {
            KZemIOSettings::IOSettingsRef().GetBoolProp("Export|AdvOptGrp|Zem|Animation", true);
            KZemSdkManager::Create()->Destroy();
            promise.set_value();
        }).detach();
        mHasAnswer = future.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
    }

    bool mHasAnswer = false;
};

}  // namespace

TEST_F(Threads, ListenerOfIOSettingsCanWaitForThreadThatUsesTheLibrary)
{
    // When the option changes, this listener starts a thread that uses the library, and waits until the
    // thread has finished. This must not cause a deadlock.
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    WaitingListener listener;
    listener.BindHandler(settings, &WaitingListener::OnChange);
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Animation", false);
    // False if the thread hasn't finished within 20 seconds.
    EXPECT_TRUE(listener.mHasAnswer);
}

TEST_F(Threads, HandlerCanBeUnboundWhileAnotherThreadEmitsAnEvent)
{
    // Two listeners are notified when an option changes. While the first listener handles this event, another
    // thread calls `Unbind` for the second listener. `Unbind` must wait until both listeners have received
    // the event.
    class Counter : public kzemevents::KZemListener {
    public:
        void OnChange(const KZemObjectPropertyChanged&)
        {
            ++mCount;
            if (mAction) mAction();
        }
        int mCount = 0;
        std::function<void()> mAction;
    };
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    Counter first;
    Counter second;
    first.BindHandler(settings, &Counter::OnChange);
    const kzemevents::KZemEventHandler* handler = second.BindHandler(settings, &Counter::OnChange);
    std::thread unbinding;
    first.mAction = [&] {
        if (first.mCount > 1) return;
        unbinding = std::thread([&] { second.Unbind(handler); });
        // Give the other thread time to call `Unbind`.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    };
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Animation", false);
    unbinding.join();
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Animation", true);
    EXPECT_EQ(first.mCount, 2);
    // The second listener received only the first of the two events, because it was unbound in between.
    EXPECT_EQ(second.mCount, 1);
}

TEST_F(Threads, TwoThreadsCanBindHandlersSimultaneously)
{
    // An emitter creates its list of handlers when the first handler is bound. If two threads each created a
    // list, one of the handlers would be lost. Whether this happens depends on the timing, so try it many
    // times.
    class Counter : public kzemevents::KZemListener {
    public:
        void OnChange(const KZemObjectPropertyChanged&) { ++mCount; }
        int mCount = 0;
    };
    KZemNode* node = KZemNode::Create(manager, "");
    const KZemObjectPropertyChanged event(node->GetRootProperty());
    constexpr int kRounds = 500;
    int heard = 0;
    for (int i = 0; i < kRounds; ++i) {
        kzemevents::KZemEmitter emitter;
        Counter counters[2];
        std::atomic<int> ready{0};
        const auto bind = [&](Counter& counter) {
            ++ready;
            while (ready < 2) std::this_thread::yield();
            counter.BindHandler(emitter, &Counter::OnChange);
        };
        std::thread other([&] { bind(counters[1]); });
        bind(counters[0]);
        other.join();
        // Both handlers must receive this event.
        emitter.EmitEvent(event);
        heard += counters[0].mCount + counters[1].mCount;
    }
    EXPECT_EQ(heard, 2 * kRounds);
}

TEST_F(Threads, ExporterAndImporterCanBeInitializedAndDestroyedInOtherThread)
{
    // For each format, another thread initializes and destroys the exporter and the importer. The main thread
    // exports and imports the scene.
    const TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode::Create(scene->GetRootNode(), "box");
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (int format = 0; format < formats.GetWriterFormatCount(); ++format) {
        const char* extension = formats.GetWriterFormatExtension(format);
        const std::string file = folder / ("a" + std::to_string(format) + "." + extension);
        KZemExporter* exporter = KZemExporter::Create(manager, "");
        exporter->SetFileFormat(format);
        InOtherThread([&] { EXPECT_TRUE(exporter->Initialize(file.c_str())) << extension; });
        EXPECT_TRUE(exporter->Export(scene)) << extension;
        InOtherThread([&] { exporter->Destroy(); });

        KZemImporter* importer = KZemImporter::Create(manager, "");
        importer->SetFileFormat(formats.FindReaderIDByExtension(extension));
        InOtherThread([&] { EXPECT_TRUE(importer->Initialize(file.c_str())) << extension; });
        EXPECT_TRUE(importer->Import(KZemScene::Create(manager, ""))) << extension;
        InOtherThread([&] { importer->Destroy(); });
    }
}

TEST_F(Threads, ReturnedStringAndLastErrorsAreStillAvailableAfterThreadEnds)
{
    // Another thread gets a string from the library, and causes two errors. This thread reads the string and
    // the errors after the other one has ended.
    KZemLight* light = KZemLight::Create(manager, "");
    const char* fileName = nullptr;
    KFCurve* curve = KFCurveCreate();
    InOtherThread([&] {
        light->SetFileName("/a/long/name/of/a/texture.png");
        fileName = light->GetFileName();
        uint32_t interpolation = 0;
        // Fails, because the curve has no keys.
        KFCurveUtils::GetGlobalInterpolation(interpolation, *curve);
        PushErrListwxs(ERR_NO_MEM);
    });
    EXPECT_STREQ(fileName, "/a/long/name/of/a/texture.png");
    EXPECT_EQ(KFCurveUtils::GetLastErrorID(), KFCurveUtils::eNoKey);
    // `PushErrListwxs` has set this flag.
    EXPECT_TRUE(ftkerrwxs);
    ClearErrListwxs();
    curve->Destroy();
}
