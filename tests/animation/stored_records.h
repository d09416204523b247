#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <sstream>
#include <string>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/fileio/engine.h"

/// Returns the bytes of a native file. `write` writes the records of its main section.
inline std::string StoreRecords(bool binary, const std::function<void(zemsdk_vq_infra::KZem&)>& write)
{
    zemsdk_vq_infra::KZem file;
    EXPECT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, binary, false));
    write(file);
    void* block = nullptr;
    uint64_t size = 0;
    EXPECT_TRUE(file.ProjectClose(&block, &size)) << file.GetLastErrorString();
    const std::string bytes(static_cast<const char*>(block), size);
    zemsdk_vq_infra::ZemSdkFree(block);
    return bytes;
}

/// Opens a native file in memory, calls `read`, and returns the error text of the file afterwards.
inline std::string ReadRecords(std::string bytes, const std::function<void(zemsdk_vq_infra::KZem&)>& read)
{
    zemsdk_vq_infra::KZem file;
    EXPECT_TRUE(file.ProjectOpen(bytes.data(), bytes.size(), nullptr)) << file.GetLastErrorString();
    read(file);
    return file.GetLastErrorString();
}

/// Returns an ASCII native file with these records.
inline std::string MakeAsciiFile(const std::string& records)
{
    return "; ZEM 6.1.0 project file\n" + records;
}

/// Writes comma-separated values into the open record: numbers with a decimal point as doubles, other numbers
/// as times in ticks, and anything else as characters.
inline void WriteValues(zemsdk_vq_infra::KZem& file, const std::string& values)
{
    std::istringstream stream(values);
    for (std::string value; std::getline(stream, value, ',');) {
        if (value.find('.') != value.npos) {
            file.FieldWriteD(zemsdk_vq_infra::ParseDouble(value.c_str()));
        } else if (value.find_first_not_of("-0123456789") == value.npos) {
            file.FieldWriteLL(std::strtoll(value.c_str(), nullptr, 10));
        } else {
            file.FieldWriteCH(value[0]);
        }
    }
}
