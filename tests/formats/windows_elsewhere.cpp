#include "tests/formats/elsewhere.h"

#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <iostream>

#include <gtest/gtest.h>
#include <process.h>

#include "tests/system/environment.h"
#include "tests/temporary_folder.h"

int RunTestsElsewhere(char** arguments)
{
    // The new process also calls this function. It recognizes itself by this variable.
    constexpr char kIsNewProcess[] = "RUNS_ELSEWHERE";
    if (std::getenv(kIsNewProcess)) {
        std::setlocale(LC_ALL, "German_Germany.1252");
        const bool hasComma = *std::localeconv()->decimal_point == ',';
        std::cout << (hasComma ? "First run, in another folder and with a decimal comma:"
                               : "First run, in another folder (SKIPPED decimal comma: no locale):")
                  << std::endl;
        std::exit(RUN_ALL_TESTS());
    }
    const TemporaryFolder folder;
    const std::string own = folder / "für 100% alle";
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::create_directory(std::filesystem::u8path(own));
    std::filesystem::current_path(std::filesystem::u8path(own));
    const EnvironmentVariable marker(kIsNewProcess, "1");
    const TemporaryFilesIn temporaryFiles(own);
    const intptr_t exitCode = _spawnv(_P_WAIT, _pgmptr, arguments);
    std::filesystem::current_path(before);
    return int(exitCode);
}
