#pragma once

#include <benchmark/benchmark.h>

#include <cstdlib>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

/// The time of the processor, in a process of its own: who runs second would otherwise get the pages that the
/// first has paid for.
template <typename Run>
double GetSeconds(Run run)
{
    const pid_t child = fork();
    if (child == 0) {
        run();
        _exit(0);
    }
    rusage usage = {};
    int status = 0;
    if (child < 0 || wait4(child, &status, 0, &usage) < 0 || status != 0) std::abort();
    double seconds = 0;
    for (const timeval& time : {usage.ru_utime, usage.ru_stime}) seconds += time.tv_sec + time.tv_usec / 1e6;
    return seconds;
}

/// As `Compare`, by that time.
template <typename Ours, typename Reference>
void CompareProcesses(benchmark::State& state, Ours ours, Reference reference)
{
    double time = 0, referenceTime = 0;
    for (auto _ : state) {
        const double seconds = GetSeconds(ours);
        time += seconds;
        referenceTime += GetSeconds(reference);
        state.SetIterationTime(seconds);
    }
    state.counters["ratio"] = time / referenceTime;
}
