#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include <stdlib.h>

/// A folder of the test's own, gone with all it holds when the test is over.
class TemporaryFolder {
public:
    TemporaryFolder()
    {
        std::string name = (std::filesystem::temp_directory_path() / "zemfilesdk-test-XXXXXX").string();
        mPath = mkdtemp(name.data());
    }
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(mPath, ignored);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    /// Without a separator at its end.
    const std::string& Path() const { return mPath; }

    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

    /// Makes a file, with the folders above it, and returns its whole name.
    std::string Write(const std::string& name, const std::string& content = "") const
    {
        const std::string path = *this / name;
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        std::ofstream(path, std::ios::binary) << content;
        return path;
    }

    std::string Read(const std::string& name) const
    {
        std::ifstream file(*this / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    bool Has(const std::string& name) const
    {
        return std::filesystem::exists(std::filesystem::symlink_status(*this / name));
    }

private:
    std::string mPath;
};
