#include "zemfilesdk/fileio/engine.h"

#include "tests/fileio/record_sink.h"

using namespace zemsdk_vq_infra;

TEST(Engine, NewEngineHasDefaultVersionAndNoOpenProject)
{
    const std::unique_ptr<KZem> file(KZemObjectCreate());
    EXPECT_EQ(file->GetLastErrorID(), KZem::eNoError);
    EXPECT_EQ(file->GetFileVersionNumber(), 6100u);  // The default version.
    EXPECT_EQ(file->ProjectGetCurrentSection(), -1);
    EXPECT_EQ(file->ProjectGetCurrentSectionVersion(), 0);
    EXPECT_EQ(file->ProjectGetExtensionSectionCount(), 0);
    EXPECT_EQ(file->GetFieldRMaxChunkSize(), 762);  // In ASCII files before version 7.
    uint64_t size = 1;
    EXPECT_EQ(file->GetMemoryFileInfo(size), nullptr);
    EXPECT_EQ(size, 0u);
}

TEST(Engine, Zem7SupportAllowsCompressedArraysAndLargerRawValues)
{
    KZem file;
    file.CompressArrays(true);
    EXPECT_FALSE(file.CompressArrays());
    file.Zem7Support(true);
    EXPECT_TRUE(file.CompressArrays());
    // Version 7 also allows larger raw values in ASCII files: 2688 instead of 762 bytes.
    EXPECT_EQ(file.GetFieldRMaxChunkSize(), 2688);
}

TEST(Engine, RejectsFilesOfUnsupportedVersions)
{
    // 7300 is version 7.3.0. Versions from 7.0.0 require `Zem7Support`.
    const struct {
        uint32_t version;
        bool zem7Support;
        const char* error;  // Null if the version is supported.
    } cases[] = {
        {5800, false, nullptr},
        {6199, false, nullptr},
        {7000, true, nullptr},
        {7300, false, "ZEM file version 7.3.0 is not supported in this product"},
        {8000, true, "ZEM file version 8.0.0 is not supported in this product"},
        {uint32_t(-6100), true, "ZEM file version -6.-1.0 is not supported in this product"},
    };
    for (const auto& c : cases) {
        KZem file;
        file.Zem7Support(c.zem7Support);
        KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
        state.mFileVersion = c.version;
        EXPECT_EQ(state.CheckVersion(), !c.error) << c.version;
        EXPECT_EQ(file.GetLastErrorID(), c.error ? KZem::eFileVersionNotSupportedYet : KZem::eNoError);
        EXPECT_STREQ(file.GetLastErrorString(), c.error ? c.error : "");
        // If the file is rejected, callers can still get its version.
        EXPECT_EQ(file.ProjectGetSectionVersion(0), c.error ? int(c.version) : 0);
        EXPECT_EQ(file.ProjectGetSectionVersion(1), 0);
    }
}

TEST(Engine, ProjectResetReportsDataThatCouldntBeWritten)
{
    // Write a binary record to a block of memory that is too small for it.
    char block[20];
    KZem file;
    KZemEnginePrivate& state = KZemEnginePrivate::Of(file);
    state.ProjectReset();
    state.mFile->Open(block, sizeof block, false);
    state.mBinary = true;
    state.mWindow.Attach(state.mFile);
    // The record is buffered, so the missing space isn't noticed before the buffer is written.
    file.FieldWriteI("Number", 5);
    EXPECT_EQ(file.GetLastErrorID(), KZem::eNoError) << "the record is still buffered";
    state.ProjectReset();
    EXPECT_EQ(file.GetLastErrorID(), KZem::eOutOfDiskSpace);
}
