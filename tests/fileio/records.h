#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include <zlib.h>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/base/memory_file.h"

/// Builds the bytes of binary records, without using the library's writer.
///
/// `Record(name, values, block)` adds a record. `values` is a function that adds its values, and `block` is a
/// function that adds its nested records. Without `block`, the record has no block.
class Records {
public:
    using Step = std::function<void()>;

    explicit Records(bool bigEndian = false) : mBigEndian(bigEndian) {}

    std::string mBytes;
    /// The number of values in the current record. Tests can set a wrong number.
    uint32_t mCount = 0;

    template <typename T>
    std::string Number(T value) const
    {
        std::string bytes(sizeof(T), '\0');
        std::memcpy(bytes.data(), &value, sizeof(T));
        return mBigEndian ? std::string(bytes.rbegin(), bytes.rend()) : bytes;
    }

    Records& Record(const std::string& name, const Step& values = {}, const Step& block = {})
    {
        const size_t start = mBytes.size();
        mBytes += std::string(12, '\0') + char(name.size()) + name;
        const size_t list = mBytes.size();
        mCount = 0;
        if (values) values();
        const uint32_t count = mCount;
        const auto size = uint32_t(mBytes.size() - list);
        if (block) {
            block();
            Null();
        }
        return Put(start, uint32_t(mBytes.size())).Put(start + 4, count).Put(start + 8, size);
    }

    /// Ends a list of records with a null record, a header of zeros.
    Records& Null()
    {
        mBytes.append(13, '\0');
        return *this;
    }

    /// Overwrites the 32-bit number at `position`.
    Records& Put(size_t position, uint32_t value)
    {
        mBytes.replace(position, 4, Number(value));
        return *this;
    }

    template <typename T>
    Records& Value(char code, T value)
    {
        return Bytes(code + Number(value));
    }
    Records& Text(const std::string& text) { return Bytes("S" + Number(uint32_t(text.size())) + text); }
    Records& Raw(const std::string& data) { return Bytes("R" + Number(uint32_t(data.size())) + data); }
    /// Adds an array that consists of the bytes `stored`, which can be invalid.
    Records& Array(char code, uint32_t count, char encoding, const std::string& stored)
    {
        return Bytes(code + Number(count) + encoding + std::string(3, '\0') +
                     Number(uint32_t(stored.size())) + stored);
    }
    template <typename T>
    Records& Array(char code, const std::vector<T>& numbers, bool compressed = false)
    {
        std::string stored;
        for (const T number : numbers) stored += Number(number);
        return Array(code, uint32_t(numbers.size()), char(compressed),
                     compressed ? Compress(stored) : stored);
    }
    Records& Bytes(const std::string& value)
    {
        mBytes += value;
        ++mCount;
        return *this;
    }

    static std::string Compress(const std::string& data)
    {
        uLongf size = compressBound(data.size());
        std::string stream(size, '\0');
        compress(reinterpret_cast<Bytef*>(stream.data()), &size, reinterpret_cast<const Bytef*>(data.data()),
                 data.size());
        stream.resize(size);
        return stream;
    }

private:
    bool mBigEndian;
};

/// An open file whose content is a string.
class TextFile {
public:
    explicit TextFile(std::string content) : mContent(std::move(content))
    {
        mFile.Open(mContent.data(), mContent.size(), false);
    }
    operator zemsdk_vq_infra::KChainedFile*() { return &mFile; }
    int64_t Size() const { return int64_t(mContent.size()); }

private:
    std::string mContent;
    zemsdk_vq_infra::KChainedFile mFile;
};

/// A stream of a host that reads from a string. It counts the bytes that are read, and returns at most
/// `maximum` bytes for each call.
class CountingStream : public zemsdk_vq_infra::KMemoryFile {
public:
    explicit CountingStream(std::string content, uint64_t maximum = UINT64_MAX)
        : mContent(std::move(content)), mMaximum(maximum)
    {
        KMemoryFile::Open(mContent.data(), mContent.size(), false);
        mFile.Open(this);
    }
    operator zemsdk_vq_infra::KChainedFile*() { return &mFile; }
    uint64_t Read(void* buffer, uint64_t count) override
    {
        const uint64_t read = KMemoryFile::Read(buffer, std::min(count, mMaximum));
        mReadCount += read;
        return read;
    }

    uint64_t mReadCount = 0;

private:
    std::string mContent;
    uint64_t mMaximum;
    zemsdk_vq_infra::KChainedFile mFile;
};
