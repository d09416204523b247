#pragma once

#include <benchmark/benchmark.h>

#include <chrono>

/// Runs two ways to do the same work in turn. The time shown is that of the first; "ratio" is how many times
/// as long as the second it takes.
template <typename Ours, typename Reference>
void Compare(benchmark::State& state, Ours ours, Reference reference)
{
    using Clock = std::chrono::steady_clock;
    std::chrono::duration<double> oursTime{};
    std::chrono::duration<double> referenceTime{};
    for (auto _ : state) {
        const auto start = Clock::now();
        ours();
        const auto middle = Clock::now();
        reference();
        const auto end = Clock::now();
        oursTime += middle - start;
        referenceTime += end - middle;
        state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
    }
    state.counters["ratio"] = oursTime / referenceTime;
}
