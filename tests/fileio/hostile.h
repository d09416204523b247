#pragma once

#include <cstring>
#include <functional>
#include <string>

#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/fileio/file_header_info.h"

namespace zemsdk_vq_infra {

/// Reads each value of a scene file as several types, and not only as its own type. Files can be damaged:
/// reading them may return any values or an error, but must not crash.
class ReadAll {
public:
    /// `bytes` is the content of the scene file.
    explicit ReadAll(std::string bytes)
    {
        KZem file;
        file.Zem7Support(true);
        KZemFileHeaderInfo info;
        mOpened = file.ProjectOpen(bytes.data(), bytes.size(), nullptr, false, true, &info);
        if (mOpened) {
            file.CheckPassword("password");
            ReadLevel(file);
            file.ProjectCloseSection();
            for (int i = 0; i < file.ProjectGetExtensionSectionCount(); ++i) {
                if (file.ProjectOpenExtensionSection(i)) ReadLevel(file);
                file.ProjectCloseSection();
            }
        }
        mError = file.GetLastErrorID();
    }

    bool IsOpened() const { return mOpened; }
    KZem::EError GetError() const { return mError; }
    /// Returns a hash of all names and values that were read.
    uint64_t GetDigest() const { return mDigest; }

private:
    void ReadLevel(KZem& file)
    {
        for (int field = 0; field < file.FieldGetCount(); ++field) {
            const char* name = file.FieldGetName(field);
            AddToDigest(name, std::strlen(name));
            const int count = file.FieldGetInstanceCount(name);
            for (int instance = 0; instance < count; ++instance) ReadRecord(file, field, instance);
        }
    }

    void ReadRecord(KZem& file, int field, int instance)
    {
        const auto readValues = [&](auto read) {
            if (!file.FieldReadBegin(field, instance)) return;
            while (file.FieldReadGetRemain() > 0) read();
        };
        const auto readNumbers = [&](auto read) {
            readValues([&] {
                const auto number = (file.*read)();
                AddToDigest(&number, sizeof(number));
            });
        };
        readNumbers(static_cast<signed char (KZem::*)()>(&KZem::FieldReadByte));
        readNumbers(static_cast<short (KZem::*)()>(&KZem::FieldReadShort));
        readNumbers(static_cast<int (KZem::*)()>(&KZem::FieldReadI));
        readNumbers(static_cast<int64_t (KZem::*)()>(&KZem::FieldReadLL));
        readNumbers(static_cast<float (KZem::*)()>(&KZem::FieldReadF));
        readNumbers(static_cast<double (KZem::*)()>(&KZem::FieldReadD));
        readNumbers(static_cast<char (KZem::*)()>(&KZem::FieldReadCH));
        readNumbers(static_cast<KTime (KZem::*)()>(&KZem::FieldReadT));
        readValues([&] {
            const char* text = file.FieldReadC();
            AddToDigest(text, std::strlen(text));
        });
        readValues([&] {
            int size = 0;
            const void* data = file.FieldReadR(&size);
            AddToDigest(data, size_t(size));
        });
        readValues([&] {
            const int remain = file.FieldReadGetRemain();
            ReadArray<unsigned char>(file);
            ReadArray<bool>(file);
            ReadArray<short>(file);
            ReadArray<int>(file);
            ReadArray<float>(file);
            ReadArray<double>(file);
            ReadArray<int64_t>(file);
            if (file.FieldReadGetRemain() == remain) file.FieldReadI();
        });
        if (file.FieldReadBegin(field, instance) && file.FieldReadBlockBegin()) {
            ReadLevel(file);
            file.FieldReadBlockEnd();
        }
    }

    template <typename T>
    void ReadArray(KZem& file)
    {
        int count = 0;
        const T* numbers = file.FieldReadArray(count, static_cast<const T*>(nullptr));
        AddToDigest(numbers, size_t(count) * sizeof(T));
    }

    void AddToDigest(const void* data, size_t size)
    {
        const auto* bytes = static_cast<const unsigned char*>(data);
        for (size_t i = 0; i < size; ++i) mDigest = (mDigest ^ bytes[i]) * 0x100000001B3u;
        mDigest = (mDigest ^ size) * 0x100000001B3u;
    }

    bool mOpened = false;
    KZem::EError mError = KZem::eNoError;
    uint64_t mDigest = 0xCBF29CE484222325u;
};

/// Calls `use` with damaged copies of `file`. In each copy, four bytes are replaced with a number. Damages
/// the positions from `first` to the end, in steps of `step`, and tries several numbers at each position.
inline void ForEachWrongNumber(const std::string& file, const std::function<void(const std::string&)>& use,
                               size_t first = 0, size_t step = 1)
{
    for (size_t offset = first; offset + 4 <= file.size(); offset += step) {
        for (const uint32_t number :
             {0u, 1u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu, uint32_t(offset), uint32_t(file.size())}) {
            std::string damaged = file;
            std::memcpy(damaged.data() + offset, &number, 4);
            use(damaged);
        }
    }
}

/// Calls `use` with damaged copies of `file`. In each copy, one character is replaced with another. Damages
/// the positions from `first` to the end, in steps of `step`, and tries several characters at each position.
inline void ForEachWrongCharacter(const std::string& file, const std::function<void(const std::string&)>& use,
                                  size_t first = 0, size_t step = 1)
{
    for (size_t offset = first; offset < file.size(); offset += step) {
        for (const char character :
             {'"', '{', '}', ':', ';', ',', '*', '-', '9', ' ', '\n', '\r', '\0', '\xFF'}) {
            std::string damaged = file;
            damaged[offset] = character;
            use(damaged);
        }
    }
}

}  // namespace zemsdk_vq_infra
