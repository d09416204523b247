#pragma once

#include <string>

/// While this object exists, the standard input of this process contains `content`.
class StandardInput {
public:
    explicit StandardInput(const std::string& content);
    ~StandardInput();
    StandardInput(const StandardInput&) = delete;
    StandardInput& operator=(const StandardInput&) = delete;

private:
    int mBefore;
};
