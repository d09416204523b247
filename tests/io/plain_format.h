#pragma once

#include <string>

#include "tests/core/registered_object.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/writer.h"

/// A reader that has only what every format must have, and remembers what it was asked to open.
class PlainReader : public zemsdk_vq_infra::KZemReader {
public:
    using KZemReader::FileOpen;
    using KZemReader::KZemReader;
    using KZemReader::SetDefaultRenderResolution;

    bool FileOpen(char* name) override
    {
        opened = name;
        return true;
    }
    bool FileClose() override { return true; }
    bool IsFileOpen() override { return !opened.empty(); }
    zemsdk_vq_infra::KZemStreamOptions* GetReadOptions(bool) override { return nullptr; }
    bool Read(zemsdk_vq_infra::KZemDocument*, zemsdk_vq_infra::KZemStreamOptions*) override { return false; }

    std::string opened;
};

class PlainWriter : public zemsdk_vq_infra::KZemWriter {
public:
    using KZemWriter::KZemWriter;

    bool FileCreate(char*) override { return false; }
    bool FileClose() override { return true; }
    bool IsFileOpen() override { return false; }
    zemsdk_vq_infra::KZemStreamOptions* GetWriteOptions() override { return nullptr; }
    bool Write(zemsdk_vq_infra::KZemDocument*, zemsdk_vq_infra::KZemStreamOptions*) override { return false; }
    bool PreprocessScene(zemsdk_vq_infra::KZemScene&) override { return true; }
    bool PostprocessScene(zemsdk_vq_infra::KZemScene&) override { return true; }
};

// WAITS FOR `KZemNode`, `KZemScene`, `KZemImporter` and `KZemExporter`: their own `Create` in place of this,
// and no test is skipped.
/// Null while the library doesn't build the class.
template <class T>
T* CreateIfBuilt(zemsdk_vq_infra::KZemSdkManager* manager, const char* className, const char* name = "")
{
    const zemsdk_vq_infra::kZemClassId classId = manager->FindClass(className);
    zemsdk_vq_infra::KZemPlug* object = manager->CreateClass(classId, name);
    return object && object->GetClassId() == classId ? static_cast<T*>(object) : nullptr;
}
