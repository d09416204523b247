#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <string>

#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

/// The processor time that a piece of work has taken, and the additional memory that it needed at its peak.
/// Both are infinite if the work has failed.
struct KFigures {
    double mSeconds = std::numeric_limits<double>::infinity();
    double mPeakBytes = mSeconds;
};

/// Returns a memory size of this process in bytes. `name` is the name of a line in /proc/self/status, such as
/// "VmHWM" for the peak.
inline double GetMemory(const char* name)
{
    double kilobytes = 0;
    if (FILE* status = std::fopen("/proc/self/status", "r")) {
        const std::string pattern = std::string(name) + ": %lf";
        for (char line[200]; std::fgets(line, sizeof line, status);)
            std::sscanf(line, pattern.c_str(), &kilobytes);
        std::fclose(status);
    }
    return kilobytes * 1024;
}

/// Measures processor time and peak memory, from the creation of the object until `Finish`. The time includes
/// programs that the measured code runs and waits for, but no other programs.
class Section {
public:
    Section()
    {
        if (FILE* peak = std::fopen("/proc/self/clear_refs", "w")) {
            std::fputs("5", peak);  // resets the peak to the current memory size
            std::fclose(peak);
        }
        mMemory = GetMemory("VmHWM");
        mStart = GetSeconds();
    }
    KFigures Finish() const { return {GetSeconds() - mStart, GetMemory("VmHWM") - mMemory}; }

private:
    static double GetSeconds()
    {
        double seconds = 0;
        for (const auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
            rusage usage = {};
            getrusage(who, &usage);
            for (const timeval& time : {usage.ru_utime, usage.ru_stime})
                seconds += double(time.tv_sec) + double(time.tv_usec) / 1e6;
        }
        return seconds;
    }

    double mMemory = 0;
    double mStart = 0;
};

/// Makes this process keep the memory that it frees. Otherwise, the process would return the memory to the
/// system and request it again, which could take longer than the measured work.
inline void KeepMemory()
{
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    mallopt(M_MMAP_MAX, 0);
}

/// Calls `work` in a new process, and returns its result, or `Result()` if the process fails. `work` doesn't
/// have to free its memory.
///
/// If two measurements ran in the same process, the second one would be faster, because it could reuse the
/// memory of the first one.
template <typename Result, typename Work>
Result RunApart(Work work)
{
    void* shared = mmap(nullptr, sizeof(Result), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    if (shared == MAP_FAILED) std::abort();
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        *static_cast<Result*>(shared) = work();
        _exit(0);
    }
    int status = 0;
    const bool isGood = child > 0 && waitpid(child, &status, 0) == child && status == 0;
    const Result result = isGood ? *static_cast<Result*>(shared) : Result();
    munmap(shared, sizeof(Result));
    return result;
}

/// Prints `message` and ends the process if `isGood` is false.
inline void Require(bool isGood, const char* message)
{
    if (isGood) return;
    std::fprintf(stderr, "%s\n", message);
    std::_Exit(1);
}
