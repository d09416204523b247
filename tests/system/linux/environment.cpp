/*
 * Copies the old value before overwriting it, and distinguishes an unset variable from an empty
 * one, so that the destructor can restore either state.
 */
#include "tests/system/environment.h"

#include <stdlib.h>

EnvironmentVariable::EnvironmentVariable(const std::string& name, const std::string& value) : mName(name)
{
    if (const char* before = getenv(name.c_str())) mBefore = before;
    setenv(name.c_str(), value.c_str(), 1);
}

EnvironmentVariable::~EnvironmentVariable()
{
    if (mBefore) {
        setenv(mName.c_str(), mBefore->c_str(), 1);
    } else {
        unsetenv(mName.c_str());
    }
}

TemporaryFilesIn::TemporaryFilesIn(const std::string& folder) : EnvironmentVariable("TMPDIR", folder) {}
