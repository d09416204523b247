#pragma once

#include <functional>
#include <string>
#include <vector>

#include "benchmarks/measure.h"

/// A function whose time and memory are measured. Its input has already been prepared.
using KWork = std::function<void()>;

/// Compares a piece of work with a reference, which is a similar piece of work. The work may take at most
/// `mLimit` times as long as the reference.
///
/// The work and the reference are each prepared and run in a new process, and in an empty temporary folder.
/// So they don't have to free memory or delete files.
struct KCase {
    std::string mName;
    double mLimit;
    std::function<KWork()> mPrepare;
    std::function<KWork()> mPrepareReference;
};

/// Creates a case that compares the work for `2 * count` items with the work for `count` items. With the
/// default limit, twice as many items may take about twice the time.
inline KCase Growth(const std::string& name, int count, const std::function<KWork(int)>& prepare,
                    double limit = 2.3)
{
    return {name, limit, [=] { return prepare(2 * count); }, [=] { return prepare(count); }};
}

/// Registers the cases of a source file. `All` returns the registered cases of all source files.
struct KCases {
    explicit KCases(const std::vector<KCase>& cases)
    {
        All().insert(All().end(), cases.begin(), cases.end());
    }

    static std::vector<KCase>& All()
    {
        static std::vector<KCase> all;
        return all;
    }
};

/// Keeps the compiler from removing the calculation of a value that isn't used otherwise.
template <typename Value>
void Use(const Value& value)
{
    asm volatile("" : : "g"(&value) : "memory");
}

/// Returns a function that calls `work` several times, because a single call would be too short to measure.
inline KWork Repeat(int count, const KWork& work)
{
    return [=] {
        for (int i = 0; i < count; ++i) work();
    };
}
