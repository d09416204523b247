#pragma once

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#ifdef _WIN32
#include <cstdlib>

#include <gtest/gtest.h>
#endif

#include "zemfilesdk/base/system_path_p.h"
#include "zemfilesdk/platform/files.h"

constexpr bool kIsWindows = std::filesystem::path::preferred_separator == '\\';

/// Creates a temporary folder. The destructor deletes the folder and everything in it. All names are in
/// UTF-8. On Windows, paths have the separator `\`, like those that the library returns to hosts.
class TemporaryFolder {
public:
    TemporaryFolder() : mPath(FindFolderOfParent())
    {
        if (!mPath.empty()) return;
        mPath = InHostForm(zemsdk_vq_infra::platform::MakeTemporaryFolder("", "zemfilesdk-test-"));
        mPath.pop_back();  // The separator at the end.
        TellChildren(mPath);
    }
    ~TemporaryFolder()
    {
        TellChildren("");
        // On Windows, `std::filesystem::remove_all` doesn't return if a file is still open.
        zemsdk_vq_infra::platform::DeleteFolder(mPath, true);
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    /// Returns the path of the folder, without a separator at the end.
    const std::string& Path() const { return mPath; }

    std::string operator/(const std::string& name) const { return InHostForm(mPath + "/" + name); }

    /// Returns the part of `path` after the path of this folder, such as "/a/b.png". This part has the
    /// separator `/` on Windows too. Returns `path` unchanged if it doesn't start with this folder.
    std::string Shorten(const std::string& path) const
    {
        if (path.compare(0, mPath.size(), mPath) != 0) return path;
        std::string rest = path.substr(mPath.size());
        if (kIsWindows) std::replace(rest.begin(), rest.end(), '\\', '/');
        return rest;
    }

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
    static std::string InHostForm(const std::string& path)
    {
        return zemsdk_vq_infra::KFromSystemPath(path).Buffer();
    }

#ifdef _WIN32

    // On Windows, the child process of a death test repeats the test from its start. It has to use the same
    // folders, so that the parent process can check them. An environment variable contains the path of each
    // folder. Its name consists of the test and the number of folders that the test has created before.

    std::string FindFolderOfParent()
    {
        static std::string test;
        static int count = 0;
        const testing::TestInfo* info = testing::UnitTest::GetInstance()->current_test_info();
        const std::string current = info ? std::string(info->test_suite_name()) + "." + info->name() : "";
        if (test != current) count = 0;
        test = current;
        mVariable = "TEST_FOLDER " + test + " " + std::to_string(count++);
        const char* folder = std::getenv(mVariable.c_str());
        return folder ? folder : "";
    }
    void TellChildren(const std::string& path) const
    {
        _putenv_s(mVariable.c_str(), path.c_str());
    }

    std::string mVariable;

#else

    static std::string FindFolderOfParent()
    {
        return {};
    }
    static void TellChildren(const std::string&) {}

#endif

    std::string mPath;
};

/// Returns the URL of a file from its absolute path, such as "file:///tmp/a.png" or "file:///C:/a.png".
/// Doesn't encode special characters.
inline std::string FileUrl(const std::string& path)
{
    const std::string native = zemsdk_vq_infra::platform::NativePath(path);
    return (native[0] == '/' ? "file://" : "file:///") + native;
}
