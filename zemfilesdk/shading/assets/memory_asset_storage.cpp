// Stores and reads the libraries of `KZemMemoryAssetLibraryManager`. The format is a binary native file with
// these records:
//
//     AssetLibrary  version of the format
//     Schema        name, asset type, and for each property: name, kind, flags, count, two texts
//     Instance      index of the schema, id, name, and for each property: whether connections are enabled,
//                   unit, entries, indices of the connected instances
//     File          URI, name, bytes
//     Checksum      CRC-32 of all earlier values
//
// Each list starts with its length. Strings are stored as raw data, so that their bytes are read back
// unchanged.

#include <climits>
#include <cstring>
#include <stdexcept>

#include <zlib.h>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/shading/assets/memory_asset_library_p.h"

namespace zemsdk_vq_infra::memory_assets {

namespace {

constexpr int kVersion = 1;
constexpr char kLibraryRecord[] = "AssetLibrary";
constexpr char kSchemaRecord[] = "Schema";
constexpr char kInstanceRecord[] = "Instance";
constexpr char kFileRecord[] = "File";
constexpr char kChecksumRecord[] = "Checksum";

class Checksum {
public:
    int Get() const { return int(mSum); }

    void Add(const std::string& bytes)
    {
        Add(bytes.size());
        Add(bytes.data(), bytes.size());
    }
    void Add(double value)
    {
        uint64_t bits = 0;
        std::memcpy(&bits, &value, sizeof bits);
        Add(bits);
    }
    void Add(int value) { Add(uint64_t(value)); }

private:
    /// Adds the bytes in little-endian order, so that the checksum is the same on all machines.
    void Add(uint64_t number)
    {
        unsigned char bytes[sizeof number];
        for (size_t i = 0; i < sizeof number; ++i) bytes[i] = static_cast<unsigned char>(number >> 8 * i);
        Add(bytes, sizeof bytes);
    }
    void Add(const void* data, size_t size) { mSum = crc32_z(mSum, static_cast<const Bytef*>(data), size); }

    uLong mSum = 0;
};

/// Assigns the indices 0, 1, 2 and so on to items, in the order in which `NumberOf` is first called for them.
template <class T>
struct Numbering {
    int NumberOf(const T* item)
    {
        const auto [entry, isNew] = mNumbers.emplace(item, int(mItems.size()));
        if (isNew) mItems.push_back(item);
        return entry->second;
    }

    std::vector<const T*> mItems;
    std::unordered_map<const T*, int> mNumbers;
};

class Writer {
public:
    explicit Writer(const StorePath& storePath) : mStorePath(storePath) {}

    std::string Write(const Content& content)
    {
        for (const InstanceReference& instance : content.mInstances) mInstances.NumberOf(instance.get());
        // This loop appends connected instances to the list over which it iterates. So it also finds
        // instances that are connected indirectly.
        for (size_t i = 0; i < mInstances.mItems.size(); ++i) {
            const Instance& instance = *mInstances.mItems[i];
            mSchemas.NumberOf(instance.schema());
            for (const auto& property : instance.mProperties) {
                for (const Instance* connected : property->mConnections) mInstances.NumberOf(connected);
            }
        }

        Require(mFile.ProjectCreate(nullptr, 0, nullptr, true, false));
        PutRecord(kLibraryRecord, kVersion);
        for (const Schema* schema : mSchemas.mItems) {
            PutRecord(kSchemaRecord, schema->mName, schema->mTypeName, schema->mProperties);
        }
        for (const Instance* instance : mInstances.mItems) {
            PutRecord(kInstanceRecord, mSchemas.NumberOf(instance->schema()), instance->mId, instance->mName,
                      instance->mProperties);
        }
        for (const auto& [uri, file] : mFiles) PutRecord(kFileRecord, uri, file->mName, file->mBytes);
        PutRecord(kChecksumRecord, mChecksum.Get());

        void* block = nullptr;
        uint64_t size = 0;
        const bool isWhole = mFile.ProjectClose(&block, &size);
        const std::unique_ptr<void, void (*)(void*)> owner(block, [](void* memory) { ZemSdkFree(memory); });
        Require(isWhole && block && mFile.GetLastErrorID() == KZem::eNoError && size <= kMaxStoredSize);
        return std::string(static_cast<const char*>(block), size);
    }

private:
    static void Require(bool condition)
    {
        if (!condition) throw std::runtime_error("The asset library is too large");
    }

    template <class... Values>
    void PutRecord(const char* name, const Values&... values)
    {
        mFile.FieldWriteBegin(name);
        (Put(values), ...);
        mFile.FieldWriteEnd();
    }

    void Put(int value)
    {
        mFile.FieldWriteI(value);
        mChecksum.Add(value);
    }
    void Put(double value)
    {
        mFile.FieldWriteD(value);
        mChecksum.Add(value);
    }
    void Put(const std::string& bytes)
    {
        Require(bytes.size() <= INT_MAX);
        mFile.FieldWriteR(bytes.data(), int(bytes.size()));
        mChecksum.Add(bytes);
    }
    void Put(std::monostate) {}
    void Put(const ValueData::Color& color)
    {
        for (const double channel : color) Put(channel);
    }
    void Put(const Instance* connected) { Put(mInstances.NumberOf(connected)); }
    template <class T>
    void Put(const std::vector<T>& list)
    {
        Put(int(list.size()));
        for (const T& entry : list) Put(entry);
    }

    void Put(const KZemAssetPropertyDefinition& definition)
    {
        Put(definition.mName);
        Put(definition.mKind);
        Put(int(definition.mFlags));
        Put(definition.mCount);
        Put(definition.mFirstText);
        Put(definition.mSecondText);
    }

    void Put(const std::unique_ptr<Property>& property)
    {
        if (property->LacksItsEntry()) {
            throw std::runtime_error("The asset property " + property->mDefinition.mName + " has no value");
        }
        Put(int(property->mConnectionEnabled));
        Put(property->mData.mUnit);
        if (property->kind() == IProperty::eUri) {
            auto paths = std::get<ValueData::Bytes>(property->mData.mEntries);
            for (std::string& path : paths) {
                if (!path.empty()) path = mStorePath(path, mFiles);
            }
            Put(paths);
        } else {
            std::visit([this](const auto& entries) { this->Put(entries); }, property->mData.mEntries);
        }
        Put(property->mConnections);
    }

    const StorePath& mStorePath;
    KZem mFile;
    Checksum mChecksum;
    Numbering<Schema> mSchemas;
    Numbering<Instance> mInstances;
    EmbeddedFiles mFiles;
};

class Reader {
public:
    struct Refused {};

    Content Read(std::string& bytes)
    {
        Require(!bytes.empty() && mFile.ProjectOpen(bytes.data(), bytes.size(), nullptr) && mFile.IsBinary());
        Content content;
        Require(ForRecords(kLibraryRecord, [&] { Require(Take<int>() == kVersion); }) == 1);
        ForRecords(kSchemaRecord, [&] { ReadSchema(); });
        ForRecords(kInstanceRecord, [&] { ReadInstance(); });
        ForRecords(kFileRecord, [&] {
            auto file = std::make_shared<EmbeddedFile>();
            Require(content.mFiles.emplace(Take<std::string>(), file).second);
            Get(file->mName);
            Get(file->mBytes);
        });
        const int checksum = mChecksum.Get();
        Require(ForRecords(kChecksumRecord, [&] { Require(Take<int>() == checksum); }) == 1);
        Require(mFile.GetLastErrorID() == KZem::eNoError);

        for (const auto& [property, number] : mConnections) property->connect(At(mInstances, number).get());
        // The instances that were added to the library come first in the file. Instances that are only
        // connected to them follow. If two instances have the same id, `Add` keeps the first one, so
        // instances that were added to the library take precedence.
        for (const InstanceReference& instance : mInstances) content.Add(*instance);
        return content;
    }

private:
    static void Require(bool condition)
    {
        if (!condition) throw Refused();
    }

    template <class T>
    static const T& At(const std::vector<T>& list, int number)
    {
        Require(size_t(number) < list.size());
        return list[size_t(number)];
    }

    /// Calls `read` for each record with this name. Returns the number of these records.
    template <class Read>
    int ForRecords(const char* name, Read read)
    {
        const int count = mFile.FieldGetInstanceCount(name);
        for (int i = 0; i < count; ++i) {
            Require(mFile.FieldReadBegin(name, i));
            read();
            Require(mFile.FieldReadGetRemain() == 0);
            mFile.FieldReadEnd();
        }
        return count;
    }

    void ReadSchema()
    {
        auto schema = std::make_shared<Schema>();
        Get(schema->mName);
        Get(schema->mTypeName);
        Get(schema->mProperties);
        mSchemas.push_back(std::move(schema));
    }

    void ReadInstance()
    {
        const auto& schema = At(mSchemas, Take<int>());
        const auto id = Take<std::string>();
        const auto name = Take<std::string>();
        Require(size_t(Take<int>()) == schema->mProperties.size());
        mInstances.push_back(Instance::Create(schema, id, name));
        for (const auto& property : mInstances.back()->mProperties) {
            property->mConnectionEnabled = Take<int>() != 0;
            Get(property->mData.mUnit);
            std::visit([this](auto& entries) { this->Get(entries); }, property->mData.mEntries);
            Require(!property->LacksItsEntry());
            for (const int number : Take<std::vector<int>>())
                mConnections.emplace_back(property.get(), number);
        }
    }

    template <class T>
    T Take()
    {
        T value{};
        Get(value);
        return value;
    }

    void Expect(char type) { Require(mFile.FieldReadGetRemain() > 0 && mFile.FieldReadGetType() == type); }

    void Get(int& value)
    {
        Expect('I');
        value = mFile.FieldReadI();
        mChecksum.Add(value);
    }
    void Get(double& value)
    {
        Expect('D');
        value = mFile.FieldReadD();
        mChecksum.Add(value);
    }
    void Get(std::string& bytes)
    {
        Expect('R');
        int size = 0;
        const void* data = mFile.FieldReadR(&size);
        if (data && size > 0) bytes.assign(static_cast<const char*>(data), size_t(size));
        mChecksum.Add(bytes);
    }
    void Get(std::monostate) {}
    void Get(ValueData::Color& color)
    {
        for (double& channel : color) Get(channel);
    }
    /// Grows the list with each entry. Allocating the whole list first would be unsafe, because a damaged
    /// file can contain a huge length.
    template <class T>
    void Get(std::vector<T>& list)
    {
        const int count = Take<int>();
        Require(count >= 0);
        for (int i = 0; i < count; ++i) Get(list.emplace_back());
    }

    void Get(KZemAssetPropertyDefinition& definition)
    {
        Get(definition.mName);
        Get(definition.mKind);
        definition.mFlags = unsigned(Take<int>());
        Get(definition.mCount);
        Get(definition.mFirstText);
        Get(definition.mSecondText);
    }

    KZem mFile;
    Checksum mChecksum;
    std::vector<std::shared_ptr<const Schema>> mSchemas;
    std::vector<InstanceReference> mInstances;
    std::vector<std::pair<Property*, int>> mConnections;
};

}  // namespace

std::string Store(const Content& content, const StorePath& storePath)
{
    return Writer(storePath).Write(content);
}

bool Load(std::string bytes, Content& content)
{
    try {
        content = Reader().Read(bytes);
        return true;
    } catch (const Reader::Refused&) {
        return false;
    }
}

}  // namespace zemsdk_vq_infra::memory_assets
