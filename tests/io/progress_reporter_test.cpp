#include "zemfilesdk/io/progress_reporter.h"

#include "zemfilesdk/base/number_text.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

using Calls = std::vector<std::string>;

void Record(KZemProgressReporter::Message message, KZemProgressReporter::Operation operation,
            double completeness, void* calls)
{
    const char* const words[] = {"begin ", "at ", "end "};
    static_cast<Calls*>(calls)->push_back(words[message] + std::to_string(operation) + " " +
                                          FormatGeneral(completeness));
}

}  // namespace

TEST(ProgressReporter, ReportsProgressOnlyInMultiplesOfGranularity)
{
    // The completeness of an operation is rounded down to a multiple of its granularity. The callback is
    // called when an operation starts or ends, and when the rounded completeness changes. The arguments of
    // `PushOperation` are the operation, its granularity and its initial completeness.
    Calls calls;
    {
        KZemProgressReporter reporter("export");
        reporter.SetProgressCallback(Record, &calls);
        // Only operation 0 exists, which never ends.
        EXPECT_FALSE(reporter.PopCurrentOperation());
        // Operation 1 has a granularity of 0.25, so it reports 0.3 as 0.25, and doesn't report 0.45.
        reporter.PushOperation(1, 0.25, 0);
        for (const double completeness : {0.3, 0.45, 0.5}) reporter.SetOperationCompleteness(completeness);
        // Start an operation within operation 1.
        reporter.PushOperation(2, 0.1, 0.05);
        for (const double completeness : {0.2999, 0.3, 0.35}) reporter.SetOperationCompleteness(completeness);
        EXPECT_TRUE(reporter.PopCurrentOperation());

        // Operation 1 is the current one again.
        KZemProgressReporter::Operation operation = 0;
        double completeness = 0;
        reporter.GetCurrentStatus(operation, completeness);
        EXPECT_EQ(operation, 1);
        EXPECT_EQ(completeness, 0.5);
        // With a granularity of 0, the exact value is reported.
        reporter.PushOperation(3, 0, 0.123);
    }
    // Each string: event, operation and completeness. Operations 1 and 3 have no "end", because destroying
    // the reporter doesn't end them.
    EXPECT_THAT(calls, ElementsAre("begin 1 0", "at 1 0.25", "at 1 0.5", "begin 2 0", "at 2 0.2", "at 2 0.3",
                                   "end 2 0.3", "begin 3 0.123"));
}
