/*
 * Puts the interpreter and the script before the arguments, and leaves the rest to `RunProgram`.
 */
#include "tests/system/program.h"

namespace {

#ifdef _WIN32
constexpr char kPython[] = "python3";
#else
// With an absolute path, `PATH` has no influence.
constexpr char kPython[] = "/usr/bin/python3";
#endif

}  // namespace

ProgramResult RunPython(const std::string& script, const std::vector<std::string>& arguments,
                        const std::string& input)
{
    std::vector<std::string> all = {kPython, script};
    all.insert(all.end(), arguments.begin(), arguments.end());
    return RunProgram(all, input);
}
