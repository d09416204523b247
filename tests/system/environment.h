#pragma once

#include <optional>
#include <string>

/// Sets an environment variable of this process. The destructor restores the previous value.
class EnvironmentVariable {
public:
    EnvironmentVariable(const std::string& name, const std::string& value);
    ~EnvironmentVariable();
    EnvironmentVariable(const EnvironmentVariable&) = delete;
    EnvironmentVariable& operator=(const EnvironmentVariable&) = delete;

private:
    const std::string mName;
    std::optional<std::string> mBefore;
};

/// Chooses the system's folder for temporary files. The destructor restores the previous folder.
class TemporaryFilesIn : public EnvironmentVariable {
public:
    explicit TemporaryFilesIn(const std::string& folder);
};
