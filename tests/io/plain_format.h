#pragma once

#include <string>

#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/writer.h"

/// Implements only the functions that every reader needs. `opened` is the name that was last passed to
/// `FileOpen`.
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

/// Implements only the functions that every writer needs. They write nothing.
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
