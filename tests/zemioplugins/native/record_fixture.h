#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "tests/core/registered_object.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

/// Writes and reads single records, in files in memory that contain nothing else. `kVersion` is the version
/// in the file header.
template <class Writer, class Reader, int kVersion>
class RecordFixtureOf : public RegisteredObjectFixture {
protected:
    ~RecordFixtureOf() override { reader.mTemplates.Clear(); }

    /// Creates a file, calls `write` to fill its main section, and returns its bytes.
    std::string Store(bool binary, const std::function<void(KZem&)>& write)
    {
        KZem file;
        if (kVersion >= 7000) file.Zem7Support(true);
        KZemFileHeaderInfo info;
        info.mFileVersion = kVersion;
        EXPECT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, binary, false, &info));
        file.SetIsBeforeVersion6(kVersion < 6000);
        writer.mFile = &file;
        writer.mSettings = native::GetWriteSettings();
        write(file);
        writer.mFile = nullptr;
        void* block = nullptr;
        uint64_t size = 0;
        EXPECT_TRUE(file.ProjectClose(&block, &size)) << file.GetLastErrorString();
        const std::string bytes(static_cast<const char*>(block), size);
        ZemSdkFree(block);
        return bytes;
    }

    /// Opens a file in memory and calls `read`. Returns the id of the last error of the file.
    int Load(std::string bytes, const std::function<void(KZem&)>& read)
    {
        KZem file;
        if (kVersion >= 7000) file.Zem7Support(true);
        const bool isOpen = file.ProjectOpen(bytes.data(), bytes.size(), nullptr);
        EXPECT_TRUE(isOpen) << file.GetLastErrorString();
        if (!isOpen) return file.GetLastErrorID();
        file.SetIsBeforeVersion6(kVersion < 6000);
        reader.mFile = &file;
        reader.mSettings = native::GetReadSettings();
        read(file);
        reader.mFile = nullptr;
        return file.GetLastErrorID();
    }

    /// Works like the function `Load`, but for ASCII records. Adds the first line of the file.
    int LoadText(const std::string& records, const std::function<void(KZem&)>& read)
    {
        const std::string version =
            std::to_string(kVersion / 1000) + "." + std::to_string(kVersion / 100 % 10);
        return Load("; ZEM " + version + ".0 project file\n" + records + "\n", read);
    }

    /// Returns the sections of an ASCII file with a single object called "a::b". In version 7, its id is 5.
    static std::string OneRecord(const std::string& type, const std::string& subType)
    {
        return "Definitions: {\nObjectType: \"" + type + "\" {\n}\n}\nObjects: {\n" + type +
               (kVersion >= 7000 ? ": 5, " : ": ") + "\"X::a::b\", \"" + subType + "\" {\n}\n}\n";
    }

    /// Returns the name and the sub-type in each object record called `type`.
    std::vector<std::string> Records(const std::string& bytes, const char* type)
    {
        std::vector<std::string> records;
        const int error = Load(bytes, [&](KZem& file) {
            const native::KReadBlock section(file, "Objects");
            while (const native::KReadRecord record{file, type}) {
                if (kVersion >= 7000) file.FieldReadLL();
                records.emplace_back(file.FieldReadS());
                records.back() += std::string(" ") + file.FieldReadS();
            }
        });
        EXPECT_EQ(error, -1);
        return records;
    }

    KError writerError{nullptr, 0};
    KError readerError{nullptr, 0};
    Writer writer{*manager, nullptr, nullptr, writerError};
    Reader reader{*manager, nullptr, nullptr, readerError};
};

using RecordFixture = RecordFixtureOf<KZemWriterZem7Impl, KZemReaderZem7Impl, 7000>;

}  // namespace zemsdk_vq_infra
