// The asset instances of `KZemMemoryAssetLibraryManager`, with their properties and values.

#include <stdexcept>
#include <utility>

#include "zemfilesdk/shading/assets/memory_asset_library_p.h"

namespace zemsdk_vq_infra::memory_assets {

namespace {

template <class Interface, class Entry>
class Value : public Interface {
public:
    explicit Value(ValueData& data) : mEntries(data.mEntries.emplace<std::vector<Entry>>()) {}

    int count() const override { return int(mEntries.size()); }
    void resize(int count) override
    {
        if (count < 0) throw std::out_of_range("Negative count of an asset value");
        mEntries.resize(size_t(count));
    }

protected:
    Entry& At(int index) const { return mEntries.at(size_t(index)); }

private:
    std::vector<Entry>& mEntries;
};

struct BinaryValue final : Value<IProperty::IBinaryValue, std::string> {
    using Value::Value;
    size_t size(int index) const override { return At(index).size(); }
    const void* data(int index) const override { return At(index).data(); }
    void setData(const void* data, size_t size, int index) override
    {
        At(index) = data ? std::string(static_cast<const char*>(data), size) : std::string();
    }
};

template <class Interface>
struct TextValue final : Value<Interface, std::string> {
    using Value<Interface, std::string>::Value;
    UTF8String get(int index) const override { return this->At(index).c_str(); }
    void set(const UTF8String& text, int index) override { this->At(index) = text.value(); }
};

template <class Interface, class Number>
struct IntegerValue final : Value<Interface, int> {
    using Value<Interface, int>::Value;
    Number get(int index) const override { return Number(this->At(index)); }
    void set(Number value, int index) override { this->At(index) = value; }
};

struct ScalarValue final : Value<IProperty::IScalarValue, double> {
    explicit ScalarValue(ValueData& data) : Value(data), mUnit(data.mUnit) {}
    double get(int index) const override { return At(index); }
    void set(double value, int index) override { At(index) = value; }
    int unit() const override { return mUnit; }
    void setUnit(int unit) override { mUnit = unit; }

    int& mUnit;
};

struct ColorValue final : Value<IProperty::IColorValue, ValueData::Color> {
    using Value::Value;
    void get(double& red, double& green, double& blue, double& alpha, int index) const override
    {
        const ValueData::Color& color = At(index);
        red = color[0];
        green = color[1];
        blue = color[2];
        alpha = color[3];
    }
    void set(double red, double green, double blue, double alpha, int index) override
    {
        At(index) = {red, green, blue, alpha};
    }
};

std::unique_ptr<IProperty::IValue> MakeValue(int kind, ValueData& data)
{
    switch (kind) {
        case IProperty::eBinary:
            return std::make_unique<BinaryValue>(data);
        case IProperty::eString:
        case IProperty::eIdentifier:
        case IProperty::eText:
            return std::make_unique<TextValue<IProperty::IStringValue>>(data);
        case IProperty::eUri:
            return std::make_unique<TextValue<IProperty::IUriValue>>(data);
        case IProperty::eBoolean:
            return std::make_unique<IntegerValue<IProperty::IBooleanValue, bool>>(data);
        case IProperty::eInteger:
        case IProperty::eChoice:
            return std::make_unique<IntegerValue<IProperty::IIntegerValue, int>>(data);
        case IProperty::eScalar:
            return std::make_unique<ScalarValue>(data);
        case IProperty::eColor:
            return std::make_unique<ColorValue>(data);
        default:
            return nullptr;
    }
}

class Walk final : public IPropertyTable {
public:
    Walk(const Instance& instance, int first) : mProperties(instance.mProperties), mIndex(size_t(first)) {}

    bool valid() const override { return mIndex < mProperties.size(); }
    IProperty* current() const override { return valid() ? mProperties[mIndex].get() : nullptr; }
    void next() override { mIndex += valid(); }

private:
    const std::vector<std::unique_ptr<Property>>& mProperties;
    size_t mIndex;
};

struct Descriptor final : IAssetDescriptor {
    explicit Descriptor(const std::string& name) : mName(name.c_str()) {}
    UTF8String name() const override { return mName; }
    void release() override { delete this; }

    UTF8String mName;
};

}  // namespace

Property::Property(Instance& owner, const KZemAssetPropertyDefinition& definition)
    : mOwner(owner), mDefinition(definition), mValue(MakeValue(definition.mKind, mData))
{
}

void Property::texts(UTF8String& first, UTF8String& second) const
{
    first.set(mDefinition.mFirstText.c_str());
    second.set(mDefinition.mSecondText.c_str());
}

IAssetInstance* Property::connection(int index) const
{
    return size_t(index) < mConnections.size() ? mConnections[size_t(index)]->newReference() : nullptr;
}

bool Property::connect(IAssetInstance* instance)
{
    auto* ours = dynamic_cast<Instance*>(instance);
    if (!ours) return false;
    mOwner.ShareLifeWith(*ours);
    mConnections.push_back(ours);
    return true;
}

Instance::Instance(std::shared_ptr<const Schema> schema, std::string id, std::string name)
    : mSchema(std::move(schema)), mId(std::move(id)), mName(std::move(name))
{
    for (const auto& definition : mSchema->mProperties) {
        mProperties.push_back(std::make_unique<Property>(*this, definition));
    }
}

InstanceReference Instance::Create(std::shared_ptr<const Schema> schema, std::string id, std::string name)
{
    auto group = std::make_unique<Group>();
    std::unique_ptr<Instance> made(new Instance(std::move(schema), std::move(id), std::move(name)));
    Instance* instance = group->mMembers.emplace_back(std::move(made)).get();
    instance->mGroup = group.release();
    return InstanceReference(instance);
}

IPropertyTable* Instance::properties(int first)
{
    return new Walk(*this, first);
}

IPropertyConstTable* Instance::constProperties(int first) const
{
    return new Walk(*this, first);
}

IAssetDescriptor* Instance::descriptor() const
{
    return new Descriptor(mName);
}

Instance* Instance::newReference()
{
    ++mGroup->mReferences;
    return this;
}

void Instance::release()
{
    if (--mGroup->mReferences == 0) delete mGroup;
}

void Instance::ShareLifeWith(Instance& other)
{
    Group* large = mGroup;
    Group* small = other.mGroup;
    if (large == small) return;
    if (large->mMembers.size() < small->mMembers.size()) std::swap(large, small);
    // Allocate the memory before the members are moved. Otherwise, if there isn't enough memory, some members
    // would already be in the large group, and the others still in the small one.
    size_t index = large->mMembers.size();
    large->mMembers.resize(index + small->mMembers.size());
    for (auto& member : small->mMembers) {
        member->mGroup = large;
        large->mMembers[index++] = std::move(member);
    }
    large->mReferences += small->mReferences;
    delete small;
}

bool Content::Add(Instance& instance)
{
    const auto known = mInstancesById.find(instance.mId);
    if (known != mInstancesById.end()) return known->second == &instance;
    mInstances.push_back(InstanceReference(instance.newReference()));
    mInstancesById.emplace(instance.mId, &instance);
    return true;
}

}  // namespace zemsdk_vq_infra::memory_assets
