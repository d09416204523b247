#include "zemfilesdk/platform/temporary_file.h"

#include <filesystem>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra::platform;

static std::string ReadText(const TemporaryFile& file, size_t size)
{
    std::string text(size, '\0');
    text.resize(std::fread(text.data(), 1, size, file.GetStream()));
    return text;
}

TEST(TemporaryFile, ReadersHaveTheirOwnPosition)
{
    const auto file = TemporaryFile::Make("", "test");
    ASSERT_TRUE(file);
    std::fputs("0123456789", file->GetStream());
    ASSERT_EQ(std::fflush(file->GetStream()), 0);
    const auto first = file->OpenForReading(), second = file->OpenForReading();
    ASSERT_TRUE(first && second);
    EXPECT_TRUE(SeekFile(first->GetStream(), 8, SEEK_SET));
    EXPECT_EQ(ReadText(*second, 4), "0123");
    EXPECT_EQ(ReadText(*first, 4), "89");
    // The readers don't move the position at which the next data is written.
    std::fputs("ab", file->GetStream());
    ASSERT_EQ(std::fflush(file->GetStream()), 0);
    EXPECT_EQ(ReadText(*second, 9), "456789ab");
}

TEST(TemporaryFile, CutRemovesEndOfFileAndUnwrittenData)
{
    const auto file = TemporaryFile::Make("", "test");
    ASSERT_TRUE(file);
    std::fputs("0123456789", file->GetStream());
    ASSERT_EQ(std::fflush(file->GetStream()), 0);
    std::fputs("lost", file->GetStream());
    EXPECT_TRUE(file->Cut(4) && SeekFile(file->GetStream(), 0, SEEK_SET));
    EXPECT_EQ(ReadText(*file, 20), "0123");
}

TEST(TemporaryFile, FileIsDeletedWhenAllReadersHaveClosedIt)
{
    const TemporaryFolder folder;
    auto file = TemporaryFile::Make(folder.Path(), "test");
    ASSERT_TRUE(file);
    std::fputs("text", file->GetStream());
    ASSERT_EQ(std::fflush(file->GetStream()), 0);
    auto reader = file->OpenForReading();
    EXPECT_TRUE(file->Close());
    EXPECT_EQ(ReadText(*reader, 9), "text");
    reader.reset();
    file.reset();
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
}
