// Calls the plug-ins of an SDK manager while a file is read or written.

#include "zemfilesdk/core/notification_batch_pause_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/plugin.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/user_notification.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

namespace {

/// Calls `action` for each plug-in. The cast is safe: `GetPlugins` returns pointers to `const`, but no
/// plug-in is a constant object.
template <typename Action>
void ForEachPlugin(KZemSdkManager& manager, Action action)
{
    const KZemNotificationBatchPause pause;
    const KArrayTemplate<const KZemPlugin*> plugins = manager.GetPlugins();
    for (int i = 0; i < plugins.GetCount(); ++i) action(const_cast<KZemPlugin&>(*plugins[i]));
}

/// A temporary object that contains the parameters of a plug-in while they are read or written.
class KParameters {
public:
    KParameters(KZemSdkManager& manager, const KZemPlugin& plugin)
        : mObject(KZemObject::Create(&manager, plugin.GetDefinition().mName + " Parameters"))
    {
    }
    KParameters(const KParameters&) = delete;
    KParameters& operator=(const KParameters&) = delete;
    ~KParameters() { mObject->Destroy(); }

    KZemObject& operator*() const { return *mObject; }

private:
    KZemObject* mObject;
};

}  // namespace

void KZemReader::PluginsRead(const char* name, const char* version)
{
    if (const KZemPlugin* plugin = mManager.FindPlugin(name, version)) {
        const KParameters parameters(mManager, *plugin);
        PluginReadParameters(*parameters);
        const KZemNotificationBatchPause pause;
        const_cast<KZemPlugin*>(plugin)->ReadParameters(*parameters);
    } else if (KZemUserNotification* notification = mManager.GetUserNotification()) {
        const int id = notification->AddEntry(
            KZemUserNotification::eReadingOrWritingFile, "Missing Plug-in",
            "A plug-in is missing while reading the file, unexpected results might occur.",
            AccumulatorEntry::eWarning);
        notification->AddDetail(id, KString("Plug-in ") + name + " version " + version +
                                        " is missing, unexpected results might occur.");
    }
}

void KZemReader::PluginsReadBegin(KZemScene& scene)
{
    ForEachPlugin(mManager, [&](KZemPlugin& plugin) { plugin.ReadBegin(scene); });
}

void KZemReader::PluginsReadEnd(KZemScene& scene)
{
    ForEachPlugin(mManager, [&](KZemPlugin& plugin) { plugin.ReadEnd(scene); });
}

void KZemWriter::PluginsWrite(KZem& file)
{
    ForEachPlugin(mManager, [&](KZemPlugin& plugin) {
        const KParameters parameters(mManager, plugin);
        plugin.WriteParameters(*parameters);
        file.FieldWriteBegin("PluginParameters");
        file.FieldWriteS(plugin.GetDefinition().mName);
        file.FieldWriteS(plugin.GetDefinition().mVersion);
        file.FieldWriteBlockBegin();
        PluginWriteParameters(*parameters);
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
    });
}

void KZemWriter::PluginsWriteBegin(KZemScene& scene)
{
    ForEachPlugin(mManager, [&](KZemPlugin& plugin) { plugin.WriteBegin(scene); });
}

void KZemWriter::PluginsWriteEnd(KZemScene& scene)
{
    ForEachPlugin(mManager, [&](KZemPlugin& plugin) { plugin.WriteEnd(scene); });
}

}  // namespace zemsdk_vq_infra
