// Measures the cases in all files whose names end in `_cases.cpp`. Prints the processor time and the peak
// memory of each case. Each case also has a reference, which is a similar piece of work. The columns called
// "ratio" contain the time and the memory of the case, divided by those of its reference.

#include "benchmarks/cases.h"

#include <cmath>
#include <filesystem>

#include "tests/temporary_folder.h"

namespace {

/// Prepares a piece of work in a new process, and measures it.
///
/// To measure the memory, pass 0 as `touchedBytes`. To measure the time, pass the peak memory of an earlier
/// run: the process then requests this memory from the system before the measurement starts. Otherwise the
/// measured time would include these requests, which can take longer than the work itself.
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
            // Return memory to the system that `prepare` has used and freed. Otherwise the work could reuse
            // this memory, and the measured peak would be too low.
            malloc_trim(0);
        }
        const Section section;
        work();
        return section.Finish();
    });
}

/// Measures a case and prints the results. Returns whether the time is within the limit. The fastest of
/// several runs counts, because other programs can slow down a run. If the time exceeds the limit, there are
/// additional runs.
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

/// The optional argument selects the cases whose names start with it. Returns 1 if a case exceeds its limit,
/// or if no name starts with the argument.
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
