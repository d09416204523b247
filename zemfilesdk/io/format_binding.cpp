// How the classes of the formats tie themselves to their rows.

#include <cstring>

#include "zemfilesdk/io/builtin_formats.h"

namespace zemsdk_vq_infra {

// Records link themselves while libraries load, so the head needs no initialiser that runs.
static KZemFormatBinding* gFirstFormatBinding = nullptr;

KZemFormatBinding::KZemFormatBinding(const char* className)
    : mClassName(className), mNext(gFirstFormatBinding)
{
    gFirstFormatBinding = this;
}

KZemFormatBinding::KZemFormatBinding(const char* className, KZemIOPluginRegistry::CreateReaderFunction create)
    : KZemFormatBinding(className)
{
    mCreateReader = create;
}

KZemFormatBinding::KZemFormatBinding(const char* className, KZemIOPluginRegistry::CreateWriterFunction create)
    : KZemFormatBinding(className)
{
    mCreateWriter = create;
}

KZemFormatBinding::KZemFormatBinding(const char* className, CreateNativeWriterFunction create)
    : KZemFormatBinding(className)
{
    mCreateNativeWriter = create;
}

KZemFormatBinding::~KZemFormatBinding()
{
    KZemFormatBinding** link = &gFirstFormatBinding;
    while (*link != this) link = &(*link)->mNext;
    *link = mNext;
}

const KZemFormatBinding* KZemFormatBinding::Find(const char* className)
{
    const KZemFormatBinding* binding = gFirstFormatBinding;
    while (binding && std::strcmp(binding->mClassName, className) != 0) binding = binding->mNext;
    return binding;
}

KZemReader* KZemFormatBinding::CreateReader(const char* className, KZemSdkManager& manager,
                                            KZemImporter& importer, int subID, int pluginID)
{
    const KZemFormatBinding* binding = Find(className);
    if (!binding || !binding->mCreateReader) return nullptr;
    return binding->mCreateReader(manager, importer, subID, pluginID);
}

KZemWriter* KZemFormatBinding::CreateWriter(const char* className, KZemSdkManager& manager,
                                            KZemExporter& exporter, int subID, int pluginID)
{
    const KZemFormatBinding* binding = Find(className);
    if (!binding || !binding->mCreateWriter) return nullptr;
    return binding->mCreateWriter(manager, exporter, subID, pluginID);
}

KZemWriter* KZemFormatBinding::CreateNativeWriter(const char* className, KZemSdkManager& manager,
                                                  KZemExporter& exporter, EZemFileMode mode, int pluginID)
{
    const KZemFormatBinding* binding = Find(className);
    if (!binding || !binding->mCreateNativeWriter) return nullptr;
    return binding->mCreateNativeWriter(manager, exporter, mode, pluginID);
}

}  // namespace zemsdk_vq_infra
