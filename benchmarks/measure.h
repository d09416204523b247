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

/// What a piece of work took. Infinite where it failed.
struct KFigures {
    double mSeconds = std::numeric_limits<double>::infinity();
    double mPeakBytes = mSeconds;
};

/// A line of the system's about this process, such as "VmHWM".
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

/// The processor's time and the peak of memory from its construction on. Other programs of the machine don't
/// lengthen that time; those that the work calls and waits for do.
class Section {
public:
    Section()
    {
        if (FILE* peak = std::fopen("/proc/self/clear_refs", "w")) {
            std::fputs("5", peak);  // lets the peak begin anew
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

/// Memory that was touched once stays with the process: fresh pages would cost more than the work.
inline void KeepMemory()
{
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    mallopt(M_MMAP_MAX, 0);
}

/// Works in a process of its own, which needn't clean up: who runs second would otherwise get the pages that
/// the first has paid for. The answer is what `work` gives, or `Result()` when it fails.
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

/// Ends the process whose work failed.
inline void Require(bool isGood, const char* message)
{
    if (isGood) return;
    std::fprintf(stderr, "%s\n", message);
    std::_Exit(1);
}
