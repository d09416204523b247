/*
 * Accesses the variable in UTF-16 and converts from and to UTF-8, so that text outside the current
 * code page is preserved.
 */
#include "tests/system/environment.h"

#include <filesystem>

#include <stdlib.h>

namespace {

std::wstring ToWide(const std::string& text)
{
    return std::filesystem::u8path(text).wstring();
}

}  // namespace

EnvironmentVariable::EnvironmentVariable(const std::string& name, const std::string& value) : mName(name)
{
    // If the variable isn't set, `mBefore` stays without a value, and the destructor removes the
    // variable.
    if (const wchar_t* before = _wgetenv(ToWide(name).c_str()))
        mBefore = std::filesystem::path(before).u8string();
    _wputenv_s(ToWide(name).c_str(), ToWide(value).c_str());
}

EnvironmentVariable::~EnvironmentVariable()
{
    // An empty value removes the variable.
    _wputenv_s(ToWide(mName).c_str(), ToWide(mBefore.value_or("")).c_str());
}

TemporaryFilesIn::TemporaryFilesIn(const std::string& folder) : EnvironmentVariable("TMP", folder) {}
