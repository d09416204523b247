#pragma once

#include <string>
#include <vector>

struct ProgramResult {
    int exitCode = -1;  ///< -1 if the program can't be started.
    std::string output;
    std::string errors;  ///< What the program has written to its error output.
};

/// Runs a program, and waits until it ends. `arguments` starts with its name, and `input` is its standard
/// input.
ProgramResult RunProgram(const std::vector<std::string>& arguments, const std::string& input = std::string());

/// Runs a Python script with these arguments. Uses the system's own Python, for which the modules that the
/// tests need are installed.
ProgramResult RunPython(const std::string& script, const std::vector<std::string>& arguments,
                        const std::string& input = std::string());
