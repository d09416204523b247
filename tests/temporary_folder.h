#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "zemfilesdk/platform/files.h"

/// Creates a temporary folder. The destructor deletes the folder and everything in it. All names are in
/// UTF-8.
class TemporaryFolder {
public:
    TemporaryFolder()
    {
        mPath = zemsdk_vq_infra::platform::MakeTemporaryFolder("", "zemfilesdk-test-");
        mPath.pop_back();  // The separator at the end.
    }
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(std::filesystem::u8path(mPath), ignored);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    /// Returns the path of the folder, without a separator at the end.
    const std::string& Path() const { return mPath; }

    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

    /// Creates a file and its missing parent folders. Returns the path of the file.
    std::string Write(const std::string& name, const std::string& content = "") const
    {
        const std::filesystem::path path = std::filesystem::u8path(*this / name);
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << content;
        return *this / name;
    }

    std::string Read(const std::string& name) const
    {
        std::ifstream file(std::filesystem::u8path(*this / name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    bool Has(const std::string& name) const
    {
        return std::filesystem::exists(
            std::filesystem::symlink_status(std::filesystem::u8path(*this / name)));
    }

private:
    std::string mPath;
};
