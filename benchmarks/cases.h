#pragma once

#include <functional>
#include <string>
#include <vector>

#include "benchmarks/measure.h"

/// A piece of work, for which all is prepared.
using KWork = std::function<void()>;

/// Two pieces of work, of which the first may take so many times as long as the second.
///
/// Each is prepared and done in a process and a current folder of its own. Nothing needs to be destroyed or
/// removed afterwards.
struct KCase {
    std::string mName;
    double mLimit;
    std::function<KWork()> mPrepare;
    std::function<KWork()> mPrepareReference;
};

/// Work on twice as much against the same on `count`.
inline KCase Growth(const std::string& name, int count, const std::function<KWork(int)>& prepare,
                    double limit = 2.3)
{
    return {name, limit, [=] { return prepare(2 * count); }, [=] { return prepare(count); }};
}

/// The rows of one source, which are measured with those of all others.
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

/// The compiler may not leave out what leads to this value.
template <typename Value>
void Use(const Value& value)
{
    asm volatile("" : : "g"(&value) : "memory");
}

/// For work that is too short to be measured once.
inline KWork Repeat(int count, const KWork& work)
{
    return [=] {
        for (int i = 0; i < count; ++i) work();
    };
}
