#include "zemfilesdk/base/config_file.h"

#include "tests/system/disk_limit.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/application.h"
#include "zemfilesdk/base/computer.h"
#include "zemfilesdk/base/memory.h"

using namespace zemsdk_vq_infra;

namespace {

class ConfigFile : public testing::Test {
protected:
    KConfigFile Open() const { return KConfigFile("settings.txt", mFolder.Path().c_str()); }
    std::string Content() const { return mFolder.Read("settings.txt"); }
    void SetContent(const std::string& content) const { mFolder.Write("settings.txt", content); }

    int CountFiles() const
    {
        const std::filesystem::directory_iterator files(mFolder.Path());
        return int(std::distance(begin(files), end(files)));
    }

    TemporaryFolder mFolder;
};

/// Sets the default folder of settings files to the folder of the test, because virtual files are always in
/// the default folder.
class VirtualConfigFile : public ConfigFile {
protected:
    VirtualConfigFile() { KLib_SetConfigDirectory(mFolder.Path().c_str()); }
    ~VirtualConfigFile() override { KLib_SetConfigDirectory(nullptr); }
};

}  // namespace

TEST_F(ConfigFile, GetFindsValuesBySectionAndKey)
{
    // The case of names doesn't matter. If a section contains a key twice, the first value counts. A `;`
    // starts a comment.
    SetContent("Key = before any section\n"
               "[Numeric Field]\r\n"
               "PortName = wrong\r\n"
               "  port=first ; a note\r\n"
               "Port = second\n"
               "; Hidden = no\n"
               "Signs = = == a = b \t\n"
               "Latin = \xE9t\xE9\n"
               "Empty =\n"
               "Items[] = a]\n"
               "Long = " +
               std::string(10000, 'x') +
               "\n"
               "[Numeric]\n"
               "Decimal = 3\n"
               "[NumericOther\n"
               "Last = no line end");
    // `value` is null if `Get` should find nothing.
    const struct {
        const char* section;
        const char* key;
        const char* value;
    } cases[] = {
        {"numeric field", "PORT", "first"},
        {"Numeric Field", "Por", nullptr},     // Only the start of a key.
        {"Numeric Field", "Hidden", nullptr},  // In a comment.
        {"Numeric Field", "Signs", "a = b"},   // Without the equals signs at the start.
        {"Numeric Field", "Latin", "\xE9t\xE9"},
        {"Numeric Field", "Empty", ""},
        {"Numeric Field", "Items[]", "a]"},
        {"Numeric", "Decimal", "3"},
        {"Numeric", "Last", "no line end"},  // "[NumericOther" has no "]", so no new section starts there.
        {"Field", "Port", nullptr},
        {"Numeric", "Port", "first"},  // From "Numeric Field", whose name starts with "Numeric".
        {"", "Key", nullptr},          // Keys before the first section are ignored.
    };
    KConfigFile file = Open();
    for (const auto& c : cases) {
        const char* value = file.Get(c.section, c.key);
        EXPECT_EQ(value != nullptr, c.value != nullptr) << c.section << ' ' << c.key;
        EXPECT_STREQ(file.Get(c.section, c.key, "none"), c.value ? c.value : "none");
    }
    EXPECT_EQ(std::string(file.Get("Numeric Field", "Long")).size(), 10000u);
    const std::string longDefault(5000, 'd');
    EXPECT_EQ(file.Get("Numeric", "None", longDefault.c_str()), longDefault);
}

TEST_F(ConfigFile, GetAndSetPreferSectionWithExactName)
{
    // If the section "Field" doesn't contain the key, `Get` also searches sections whose names start with
    // "Field". `Set` never changes these other sections.
    SetContent("[FieldWide]\na = wide\nb = wide\n[Field]\na = exact\n");
    KConfigFile file = Open();
    EXPECT_STREQ(file.Get("Field", "a"), "exact");
    EXPECT_STREQ(file.Get("Field", "b"), "wide");  // From "FieldWide".
    EXPECT_TRUE(file.Set("Field", "b", "exact"));
    EXPECT_EQ(Content(), "[FieldWide]\na = wide\nb = wide\n\n[Field]\na = exact\nb = exact\n");
}

TEST_F(ConfigFile, SetReplacesOrAddsKeyAndKeepsOtherText)
{
    // Each case sets `key` in the section "A" to "new". `before` and `after` are the contents of the file.
    // `Set` also removes empty lines, and then adds one before each section, except at the start of the file.
    const struct {
        const char* name;
        std::string before;
        const char* key;
        std::string after;
    } cases[] = {
        // The whole line of the key is replaced, including its comment "; note".
        {"in place", "; top\n[B]\nk = 1\n\n\n[A]\nj = 0\nk = 1 ; note\nl = 2 ; two\n[C]\nk = 1\n", "k",
         "; top\n\n[B]\nk = 1\n\n[A]\nj = 0\nk = new\nl = 2 ; two\n\n[C]\nk = 1\n"},
        {"added", "[A]\nj = 0\n\n[B]\nk = 1\n", "k", "[A]\nj = 0\nk = new\n\n[B]\nk = 1\n"},
        // The user has edited this file: the case of the names differs, and there are a tab and CR LF.
        {"by hand", "[a]\r\n\tK=1\r\nkk = 2\r\n", "k", "[a]\nk = new\nkk = 2\n"},
        {"no end", "[A]\nj = 0", "k", "[A]\nj = 0\nk = new\n"},
        // The last line isn't a valid entry, but is kept.
        {"one letter", "[A]\nj = 0\nx", "k", "[A]\nj = 0\nx\nk = new\n"},
        {"new section", "[AB]\nk = 1\nno entry [at] all\n", "k",
         "[AB]\nk = 1\nno entry [at] all\n\n[A]\nk = new\n"},
        {"empty file", "", "k", "[A]\nk = new\n"},
        // The byte order mark at the start is removed.
        {"byte order mark", "\xEF\xBB\xBF[A]\nk = 1\n", "k", "[A]\nk = new\n"},
        {"NUL", std::string("[A]\n\0x = 1\nk = 1\n", 17), "k", std::string("[A]\n\0x = 1\nk = new\n", 19)},
        {"long lines", "[A]\nl = " + std::string(9000, 'y') + "\nk = 1\n", "k",
         "[A]\nl = " + std::string(9000, 'y') + "\nk = new\n"},
    };
    for (const auto& c : cases) {
        SetContent(c.before);
        KConfigFile file = Open();
        EXPECT_TRUE(file.Set("A", c.key, "new")) << c.name;
        EXPECT_EQ(Content(), c.after) << c.name;
        EXPECT_TRUE(file.Set("A", c.key, "new")) << c.name;
        EXPECT_EQ(Content(), c.after) << c.name << ", once more";
    }
    EXPECT_EQ(CountFiles(), 1);  // No temporary file is left.
}

TEST_F(ConfigFile, GetOrSetWritesValueOnlyIfKeyIsMissing)
{
    KConfigFile file = Open();
    EXPECT_TRUE(file.GetOrSet("Serial Ports", "AvailablePorts", "Test", "a list\nor not"));
    // The fourth argument is a comment. Only its first line is written. A new file ends with an empty line.
    EXPECT_EQ(Content(), "[Serial Ports]\nAvailablePorts = Test ; a list\n\n");
    EXPECT_TRUE(file.GetOrSet("Serial Ports", "AvailablePorts", "1,3"));
    EXPECT_STREQ(file.Get("Serial Ports", "AvailablePorts"), "Test");
    // `ClearFile` removes all sections.
    EXPECT_TRUE(file.ClearFile());
    EXPECT_EQ(Content(), "");
}

TEST_F(ConfigFile, SetWritesOnlyFirstLineOfValueAndRejectsInvalidNames)
{
    // Line breaks in a value could add sections and keys to the file. So could special characters in names.
    KConfigFile file = Open();
    EXPECT_TRUE(file.Set("A", "k", "one\r\n[B]\nk = two"));
    EXPECT_EQ(Content(), "[A]\nk = one\n\n");
    const struct {
        const char* section;
        const char* key;
    } cases[] = {{"A]", "k"},  {"A\nB", "k"}, {"A;", "k"}, {"A", "k\nl"},
                 {"A", "k=l"}, {"A", ";k"},   {"A", "[k"}};
    for (const auto& c : cases) EXPECT_FALSE(file.Set(c.section, c.key, "x")) << c.section << ' ' << c.key;
    EXPECT_EQ(Content(), "[A]\nk = one\n\n");
}

TEST_F(ConfigFile, SetKeepsOldFileIfDiskIsFull)
{
    const std::string before = "[A]\nk = " + std::string(6000, 'x') + "\n";
    SetContent(before);
    {
        const DiskLimit limit(4096);
        KConfigFile file = Open();
        EXPECT_FALSE(file.Set("A", "l", "2"));
        EXPECT_FALSE(file.Set("B", "k", "2"));
    }
    EXPECT_EQ(Content(), before);
    EXPECT_EQ(CountFiles(), 1);  // No temporary file is left.
}

TEST_F(ConfigFile, SetFailsIfPathIsFolderOrParentFolderIsMissing)
{
    std::filesystem::create_directory(mFolder / "settings.txt");
    // `Open` uses the path "settings.txt", which is a folder here.
    KConfigFile file = Open();
    EXPECT_FALSE(file.Set("A", "k", "1"));
    EXPECT_STREQ(file.Get("A", "k", "default"), "default");
    EXPECT_TRUE(std::filesystem::is_directory(mFolder / "settings.txt"));
    EXPECT_FALSE(KConfigFile("x.txt", (mFolder / "missing").c_str()).Set("A", "k", "1"));
}

TEST_F(ConfigFile, AtSignBeforeFileNameIsReplacedByComputerNameAndDot)
{
    char computer[256];
    ASSERT_TRUE(KLib_GetComputerName(computer, sizeof computer));
    EXPECT_TRUE(KConfigFile("@Application.txt", mFolder.Path().c_str()).Set("A", "k", "1"));
    EXPECT_EQ(mFolder.Read(std::string(computer) + ".Application.txt"), "[A]\nk = 1\n\n");
}

TEST_F(VirtualConfigFile, DestructorWritesFileOnlyIfValueWasSet)
{
    // If the second argument is true, `KConfigFile` reads the file into memory, and all functions use this
    // copy. If `Set` has changed the copy, the destructor writes it to the file.
    const std::string before = "x = 0\n[b]\nk = 1 ; note\nK = shadowed\n\n[A]\nz = 26\n[B]\na==1\nk = 3\n";
    SetContent(before);
    {
        KConfigFile file("settings.txt", true);
        EXPECT_STREQ(file.Get("B", "k"), "1");
        EXPECT_STREQ(file.Get("B", "A"), "1");
        EXPECT_EQ(file.Get("", "x"), nullptr);
        EXPECT_TRUE(file.ClearFile());  // Clears only the copy in memory.
    }
    EXPECT_EQ(Content(), before);
    {
        KConfigFile file("settings.txt", true);
        const char* value = file.Get("A", "z");
        EXPECT_TRUE(file.Set("C", "new", value));
        EXPECT_TRUE(file.Set("B", "K", "longer than before"));
        EXPECT_TRUE(file.Set("B", "k", file.Get("B", "k")));  // Sets the value to itself.
        EXPECT_FALSE(file.Set("B]", "k", "x"));
        EXPECT_STREQ(value, "26") << "valid until this value is set again";
        EXPECT_EQ(Content(), before);
    }
    // The sections and their keys are sorted. Sections with the same name are merged, with the first value of
    // each key. Comments are omitted, and so are keys before the first section.
    EXPECT_EQ(Content(), "[A]\nz = 26\n\n[b]\na = 1\nk = longer than before\n\n[C]\nnew = 26\n");
    EXPECT_EQ(CountFiles(), 1);
}
