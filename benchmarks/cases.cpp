// Measures the rows of all sources here: "ratio" is how many times as long the work takes as its reference,
// beside the time and beside the peak of memory.

#include "benchmarks/cases.h"

#include <cmath>
#include <filesystem>

#include "tests/temporary_folder.h"

namespace {

KFigures Run(const std::function<KWork()>& prepare)
{
    const TemporaryFolder folder;
    return RunApart<KFigures>([&] {
        std::filesystem::current_path(folder.Path());
        KeepMemory();
        const KWork work = prepare();
        malloc_trim(0);  // what the preparation left over would help the smaller work more
        const Section section;
        work();
        return section.Finish();
    });
}

/// The best of the runs so far: what else the machine does only ever adds.
void Improve(KFigures& best, const KFigures& run)
{
    best.mSeconds = std::min(best.mSeconds, run.mSeconds);
    best.mPeakBytes = std::min(best.mPeakBytes, run.mPeakBytes);
}

/// Prints the row's figures, and answers whether it keeps its limit. One that doesn't gets more runs.
bool Measure(const KCase& row)
{
    constexpr int kRuns = 2;
    constexpr int kMostRuns = 8;
    KFigures work, reference;
    bool isGood = false;
    for (int i = 0; i < kRuns || (!isGood && i < kMostRuns); ++i) {
        Improve(work, Run(row.mPrepare));
        Improve(reference, Run(row.mPrepareReference));
        isGood = work.mSeconds <= row.mLimit * reference.mSeconds && std::isfinite(reference.mSeconds);
        if (!std::isfinite(work.mSeconds + reference.mSeconds)) break;
    }
    std::printf("%-48s %9.1f %7.2f %7.2f %9.1f %7.2f%s\n", row.mName.c_str(), work.mSeconds * 1000,
                work.mSeconds / reference.mSeconds, row.mLimit, work.mPeakBytes / (1 << 20),
                work.mPeakBytes / reference.mPeakBytes, isGood ? "" : "  <-- beyond");
    std::fflush(stdout);
    return isGood;
}

}  // namespace

/// An argument leaves the cases whose names begin with it. Fails when one is beyond its limit.
int main(int count, char** arguments)
{
    const std::string only = count > 1 ? arguments[1] : "";
    std::vector<KCase>& cases = KCases::All();
    std::sort(cases.begin(), cases.end(), [](const KCase& a, const KCase& b) { return a.mName < b.mName; });
    int measured = 0, beyond = 0;
    std::printf("%-48s %9s %7s %7s %9s %7s\n", "", "ms", "ratio", "limit", "MB", "ratio");
    for (const KCase& row : cases) {
        if (row.mName.rfind(only, 0) != 0) continue;
        ++measured;
        beyond += !Measure(row);
    }
    if (measured == 0) std::fprintf(stderr, "No case begins with \"%s\".\n", only.c_str());
    return measured == 0 || beyond > 0;
}
