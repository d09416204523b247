#pragma once

#include <cstddef>
#include <memory>
#include <string>

/// Simulates a full disk: while this object exists, the process can only write files of up to `size` bytes.
class DiskLimit {
public:
    explicit DiskLimit(size_t size);
    ~DiskLimit();
    DiskLimit(const DiskLimit&) = delete;
    DiskLimit& operator=(const DiskLimit&) = delete;

private:
    struct State;
    std::unique_ptr<State> mState;
};

/// Returns how often this process has waited until the content of a file was on the disk. The first call
/// starts to count.
int CountDiskWaits();

/// A file that can be opened, but all writes fail, as on a full disk. On Windows, writes to other files also
/// fail while this object exists.
class FullFile {
public:
    /// If `name` isn't empty, the file gets this path, which must not exist yet.
    explicit FullFile(const std::string& name = std::string());
    ~FullFile();
    FullFile(const FullFile&) = delete;
    FullFile& operator=(const FullFile&) = delete;

    const std::string& Name() const { return mName; }

private:
    std::string mName;
    std::unique_ptr<DiskLimit> mLimit;
};
