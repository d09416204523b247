// Measures the rows of all sources here: "ratio" is how many times as long the work takes as its reference,
// beside the time and beside the peak of memory.

#include "benchmarks/cases.h"

#include <cmath>
#include <filesystem>

#include "tests/temporary_folder.h"

namespace {

/// With so much memory touched before: fresh pages would cost more than much of the work.
KFigures Run(const std::function<KWork()>& prepare, double touchedBytes)
{
    const TemporaryFolder folder;
    return RunApart<KFigures>([&] {
        std::filesystem::current_path(folder.Path());
        KeepMemory();
        const KWork work = prepare();
        if (touchedBytes > 0) {
            const std::vector<char> block(size_t(touchedBytes), 1);
            Use(block[0]);
        } else {
            malloc_trim(0);  // the peak counts what the preparation left over
        }
        const Section section;
        work();
        return section.Finish();
    });
}

/// Prints the row's figures, and answers whether it keeps its limit. The best of the runs counts, since what
/// else the machine does only ever adds; a row beyond its limit gets more of them.
bool Measure(const KCase& row)
{
    constexpr int kRuns = 2;
    constexpr int kMaxRuns = 8;
    KFigures work = Run(row.mPrepare, 0), reference = Run(row.mPrepareReference, 0);
    const bool isDone = std::isfinite(work.mSeconds + reference.mSeconds);
    bool isGood = false;
    work.mSeconds = reference.mSeconds = std::numeric_limits<double>::infinity();
    for (int i = 0; isDone && (i < kRuns || (!isGood && i < kMaxRuns)); ++i) {
        work.mSeconds = std::min(work.mSeconds, Run(row.mPrepare, work.mPeakBytes).mSeconds);
        reference.mSeconds =
            std::min(reference.mSeconds, Run(row.mPrepareReference, reference.mPeakBytes).mSeconds);
        isGood = work.mSeconds <= row.mLimit * reference.mSeconds;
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
