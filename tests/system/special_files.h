#pragma once

#include <memory>
#include <string>

/// Whether this user may create symbolic links. On Windows, this isn't always allowed, and Wine can't create
/// them.
bool CanMakeLinks();

/// Creates a symbolic link to a file or folder, which doesn't have to exist. `target` can be relative to the
/// folder of the link.
void MakeLink(const std::string& target, const std::string& link);

/// Creates a named pipe. Reading it would block forever. On Windows, does nothing and returns false, because
/// folders can't contain pipes.
bool MakePipe(const std::string& name);

/// Lets only this user access a file or folder.
void MakePrivate(const std::string& name);

/// Lets all users change a file or folder.
void MakePublic(const std::string& name);

/// Whether only this user can access a file or folder.
bool IsPrivate(const std::string& name);

/// Returns the name of a device that ignores what is written to it.
const char* GetNullDevice();

/// A device or pipe that looks like a file, but reading it would never end.
class EndlessFile {
public:
    EndlessFile();
    ~EndlessFile();
    EndlessFile(const EndlessFile&) = delete;
    EndlessFile& operator=(const EndlessFile&) = delete;

    const std::string& Name() const { return mName; }

private:
    std::string mName;
    void* mPipe = nullptr;
};

/// Makes a file unreadable while this object exists. Create an `OrdinaryUser` too, because root can read
/// every file.
class UnreadableFile {
public:
    explicit UnreadableFile(const std::string& name);
    ~UnreadableFile();
    UnreadableFile(const UnreadableFile&) = delete;
    UnreadableFile& operator=(const UnreadableFile&) = delete;

private:
    const std::string mName;
    void* mFile = nullptr;
};

/// While this object exists, a test that runs as root becomes an ordinary user, because file permissions have
/// no effect on root. On Windows, does nothing, because they apply to every user.
class OrdinaryUser {
public:
    /// If `folder` isn't empty, the user becomes the owner of this folder and everything in it.
    explicit OrdinaryUser(const std::string& folder = std::string());
    ~OrdinaryUser();
    OrdinaryUser(const OrdinaryUser&) = delete;
    OrdinaryUser& operator=(const OrdinaryUser&) = delete;

private:
    struct State;
    std::unique_ptr<State> mState;
};
