/*
 * Keeps one file on disk for as long as an object lives, and passes whole contents in and out by
 * name, so a test can prepare input or check output.
 */
#pragma once

#include <string>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra {

/// A temporary file for a test. The destructor deletes the file.
class TemporaryFile {
public:
    explicit TemporaryFile(const std::string& content = {})
        : mName(platform::MakeTemporaryFile("", "zemtest"))
    {
        SetContent(content);
    }
    ~TemporaryFile() { platform::DeleteFile(mName); }
    // A copy would hold the same name, so two destructors would delete one file.
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    // The pointer is valid only while this object exists.
    const char* Name() const { return mName.c_str(); }
    void SetContent(const std::string& content) { platform::ReplaceFile(mName, content); }
    std::string Content() const
    {
        std::string content;
        platform::ReadFile(mName, content);
        return content;
    }

private:
    std::string mName;
};

}  // namespace zemsdk_vq_infra
