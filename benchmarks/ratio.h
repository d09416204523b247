// benchmarks/ratio.h
#pragma once

#include <benchmark/benchmark.h>

#include <chrono>

/// Runs both in turn within one measurement and prints how many times as long the library takes. The time of
/// the row is the library's.
template <typename LIBRARY, typename REFERENCE>
void MeasureRatio(benchmark::State& state, LIBRARY library, REFERENCE reference)
{
    const auto measure = [](auto& run) {
        const auto start = std::chrono::steady_clock::now();
        run();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    double libraryTime = 0;
    double referenceTime = 0;
    for (auto _ : state) {
        referenceTime += measure(reference);
        const double time = measure(library);
        libraryTime += time;
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = libraryTime / referenceTime;
}
