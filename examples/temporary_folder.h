#pragma once

#include <filesystem>
#include <fstream>
#include <random>
#include <string>

/// A new folder for the sample files of an example. The destructor deletes the folder with its files.
///
/// The functions that return a `std::string` encode it in UTF-8, because the library expects this.
class TemporaryFolder {
public:
    /// Creates the folder, and adds a random number to its name.
    explicit TemporaryFolder(const std::string& name)
    {
        do {
            const std::string number = std::to_string(std::random_device()());
            mPath = std::filesystem::temp_directory_path() / (name + "-" + number);
        } while (!std::filesystem::create_directory(mPath));  // returns false if the folder already exists
    }
    ~TemporaryFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(mPath, ignored);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    const std::filesystem::path& Path() const { return mPath; }

    /// Returns the absolute path of the file `name` in the folder.
    std::string operator/(const std::string& name) const { return (mPath / name).u8string(); }

    /// Writes a file in the folder, and returns its absolute path. Creates missing subfolders.
    std::string Write(const std::string& name, const std::string& content) const
    {
        const std::filesystem::path path = mPath / name;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << content;
        return path.u8string();
    }

private:
    std::filesystem::path mPath;
};
