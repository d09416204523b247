/*
 * Lets tests store a string through a peripheral and read it back. Content travels as an `int`
 * byte count followed by the raw bytes, so writing and reading must keep the same order.
 */
#pragma once

#include <functional>
#include <string>

#include "tests/core/registered_object.h"
#include "zemfilesdk/core/peripheral.h"
#include "zemfilesdk/core/temp_file_peripheral.h"

namespace zemsdk_vq_infra {

/// An object whose content is a string.
class Bulk : public KZemObject {
public:
    static Bulk* Create(KZemSdkManager& manager, KZemPeripheral* peripheral, const std::string& content)
    {
        Bulk* bulk = new Bulk(manager, "");
        bulk->Construct(nullptr);
        bulk->peripheral = peripheral;
        bulk->content = content;
        manager.RegisterObject(bulk);
        return bulk;
    }

    KZemPeripheral* GetPeripheral() override { return peripheral; }
    void ContentClear() override { content.clear(); }
    bool ContentWriteTo(KZemStream& stream) const override
    {
        const int size = int(content.size());
        if (stream.Write(&size, sizeof size) != sizeof size) return false;
        // Runs between the count and the bytes, so a test can act while the write is half done.
        // Calling an empty function would throw.
        if (duringWrite) duringWrite();
        return stream.Write(content.data(), size) == size;
    }
    bool ContentReadFrom(const KZemStream& stream) override
    {
        int size = 0;
        if (stream.Read(&size, sizeof size) != sizeof size) return false;
        // `Read` fills the string's own buffer, so it needs its full size first.
        content.resize(size_t(size));
        return stream.Read(content.data(), size) == size;
    }

    KZemPeripheral* peripheral = nullptr;
    std::string content;
    std::function<void()> duringWrite;

private:
    using KZemObject::KZemObject;
};

/// Returns pseudorandom bytes, which depend on `seed`.
inline std::string Bytes(size_t size, unsigned seed)
{
    std::string bytes(size, '\0');
    // Unsigned overflow wraps, so equal arguments give equal bytes. Seed 0 first becomes
    // 1013904223, which yields the byte 60.
    for (char& byte : bytes) byte = char((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}

class ObjectContent : public ManagerFixture {
protected:
    // These objects share `file`. Use `Bulk::Create` for another peripheral or none.
    Bulk* MakeBulk(const std::string& content) { return Bulk::Create(*manager, &file, content); }

    TempFilePeripheral file;
};

}  // namespace zemsdk_vq_infra
