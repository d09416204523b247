#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "zemfilesdk/shading/assets/memory_asset_library.h"

namespace zemsdk_vq_infra::memory_assets {

using namespace quillmar::platform::assets;
using IProperty = IPropertyConstTable::IProperty;

/// The maximum size of a stored library in bytes. Scenes store libraries in blobs, whose size is an `int`.
constexpr int64_t kMaxStoredSize = INT32_MAX;

/// Whether the value of the property can be an empty list. The values of other properties need at least one
/// entry, because code that converts assets reads the first entry without checking the count.
inline bool IsList(const KZemAssetPropertyDefinition& definition)
{
    return (definition.mFlags & IProperty::eList) != 0 && definition.mKind != IProperty::eBinary &&
           definition.mKind != IProperty::eBoolean;
}

struct Schema final : IAssetSchema {
    UTF8String name() const override { return mName.c_str(); }
    UTF8String typeName() const override { return mTypeName.c_str(); }

    std::string mName;
    std::string mTypeName;
    std::vector<KZemAssetPropertyDefinition> mProperties;
};

/// Stores the value of a property: its entries and their unit. Callers access them through an `IValue`.
struct ValueData {
    using Color = std::array<double, 4>;
    using Bytes = std::vector<std::string>;

    std::variant<std::monostate, Bytes, std::vector<int>, std::vector<double>, std::vector<Color>> mEntries;
    int mUnit = 0;
};

class Instance;

struct Property final : IProperty {
    /// Creates a property whose value has no entries.
    Property(Instance& owner, const KZemAssetPropertyDefinition& definition);

    UTF8String name() const override { return mDefinition.mName.c_str(); }
    int kind() const override { return mDefinition.mKind; }
    unsigned flags() const override { return mDefinition.mFlags; }
    void texts(UTF8String& first, UTF8String& second) const override;
    IValue* value() override { return mValue.get(); }
    const IValue* constValue() const override { return mValue.get(); }
    bool connectionEnabled() const override { return mConnectionEnabled; }
    void setConnectionEnabled(bool enabled) override { mConnectionEnabled = enabled; }
    int connectionCount() const override { return int(mConnections.size()); }
    IAssetInstance* connection(int index) const override;
    bool connect(IAssetInstance* instance) override;

    bool LacksItsEntry() const { return mValue && mValue->count() == 0 && !IsList(mDefinition); }

    Instance& mOwner;
    const KZemAssetPropertyDefinition& mDefinition;
    ValueData mData;
    std::unique_ptr<IValue> mValue;
    bool mConnectionEnabled = true;
    std::vector<Instance*> mConnections;
};

struct Releaser {
    void operator()(IAssetInstance* instance) const { instance->release(); }
};
using InstanceReference = std::unique_ptr<Instance, Releaser>;

/// An asset of `KZemMemoryAssetLibraryManager`.
///
/// Connected instances form a group. They share a reference count, and are destroyed together. So instances
/// that are connected in a cycle can be freed, and destroying a long chain needs no recursion.
class Instance final : public IAssetInstance {
public:
    static InstanceReference Create(std::shared_ptr<const Schema> schema, std::string id, std::string name);
    ~Instance() override = default;

    IPropertyTable* properties(int first) override;
    IPropertyConstTable* constProperties(int first) const override;
    void releaseProperties(IPropertyTable* table) override { delete table; }
    void releaseConstProperties(IPropertyConstTable* table) const override { delete table; }
    const Schema* schema() const override { return mSchema.get(); }
    IAssetDescriptor* descriptor() const override;
    Instance* newReference() override;
    void release() override;

    /// Merges the groups of both instances, so that they are destroyed together. Called when the instances
    /// are connected.
    void ShareLifeWith(Instance& other);

    const std::shared_ptr<const Schema> mSchema;
    const std::string mId;
    const std::string mName;
    std::vector<std::unique_ptr<Property>> mProperties;

private:
    struct Group {
        std::vector<std::unique_ptr<Instance>> mMembers;
        size_t mReferences = 1;
    };

    Instance(std::shared_ptr<const Schema> schema, std::string id, std::string name);

    Group* mGroup = nullptr;
};

struct EmbeddedFile {
    std::string mName;
    std::string mBytes;
};
/// The embedded files of a library. The keys are their URIs.
using EmbeddedFiles = std::map<std::string, std::shared_ptr<const EmbeddedFile>>;

/// The instances and embedded files of a library.
struct Content {
    /// Adds a reference to the instance, unless the library already contains it. Returns false if the library
    /// contains another instance with the same id.
    bool Add(Instance& instance);

    std::vector<InstanceReference> mInstances;
    std::unordered_map<std::string, Instance*> mInstancesById;
    EmbeddedFiles mFiles;
};

/// A function that converts the path of a file to the form in which a library stores it. If the file has to
/// be embedded, the function adds it to `files` and returns its URI.
using StorePath = std::function<std::string(const std::string& path, EmbeddedFiles& files)>;

/// Converts the content of a library to the bytes that are stored. Throws an exception if the content can't
/// be stored.
std::string Store(const Content& content, const StorePath& storePath);
/// Reads the content of a library from bytes that `Store` has returned. If the bytes are damaged, returns
/// false and leaves `content` unchanged.
bool Load(std::string bytes, Content& content);

}  // namespace zemsdk_vq_infra::memory_assets
