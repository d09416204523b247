#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include <stdlib.h>

/// Creates a temporary folder. The destructor deletes the folder and everything in it.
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

    /// Returns the path of the folder, without a separator at the end.
    const std::string& Path() const { return mPath; }

    std::string operator/(const std::string& name) const { return mPath + "/" + name; }

    /// Creates a file and its missing parent folders. Returns the path of the file.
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
