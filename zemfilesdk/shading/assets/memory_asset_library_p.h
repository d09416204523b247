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

/// A scene keeps a stored library in a blob, whose size is an `int`.
constexpr int64_t kMaxStoredSize = INT32_MAX;

/// Whether its value may be empty. Of any other, whoever takes an asset reads the first entry unasked.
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

/// What a property holds; its `IValue` is a view on this.
struct ValueData {
    using Color = std::array<double, 4>;
    using Bytes = std::vector<std::string>;

    std::variant<std::monostate, Bytes, std::vector<int>, std::vector<double>, std::vector<Color>> mEntries;
    int mUnit = 0;
};

class Instance;

struct Property final : IProperty {
    /// The value begins without entries.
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

/// Instances that are connected, in whichever direction, count their references together and go together: a
/// circle doesn't keep itself alive, and a long chain goes without recursion.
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
/// By URI.
using EmbeddedFiles = std::map<std::string, std::shared_ptr<const EmbeddedFile>>;

/// What a library holds.
struct Content {
    /// False when another instance has its id.
    bool Add(Instance& instance);

    std::vector<InstanceReference> mInstances;
    std::unordered_map<std::string, Instance*> mInstancesById;
    EmbeddedFiles mFiles;
};

/// Gives the form in which a path is stored, and adds the file behind it when that goes along.
using StorePath = std::function<std::string(const std::string& path, EmbeddedFiles& files)>;

/// The bytes of a stored library. Throws when they can't be made.
std::string Store(const Content& content, const StorePath& storePath);
/// False for any bytes that `Store` didn't make; the content is then as it was.
bool Load(std::string bytes, Content& content);

}  // namespace zemsdk_vq_infra::memory_assets
