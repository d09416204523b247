/*
 * Runs a program through the shell, with its standard streams redirected to files in a temporary
 * folder. `Quote` keeps the shell from interpreting the arguments.
 */
#include "tests/system/program.h"

#include <cstdlib>

#include <sys/wait.h>

#include "tests/temporary_folder.h"

namespace {

std::string Quote(const std::string& argument)
{
    // Within single quotes, only the quote itself is special. It ends the string, follows escaped,
    // and starts a new string: `it's` becomes `'it'\''s'`.
    std::string quoted = "'";
    for (const char letter : argument)
        quoted += letter == '\'' ? std::string("'\\''") : std::string(1, letter);
    return quoted + "'";
}

}  // namespace

ProgramResult RunProgram(const std::vector<std::string>& arguments, const std::string& input)
{
    const TemporaryFolder folder;
    std::string command;
    for (const std::string& argument : arguments) command += Quote(argument) + " ";
    command += "<" + Quote(folder.Write("input", input)) + " >" + Quote(folder / "output") + " 2>" +
               Quote(folder / "errors");
    const int status = std::system(command.c_str());
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, folder.Read("output"), folder.Read("errors")};
}
