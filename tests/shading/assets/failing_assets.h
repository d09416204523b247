#pragma once

#include <map>
#include <memory>
#include <stdexcept>
#include <vector>

#include "zemfilesdk/shading/assets/asset_platform.h"

/// Wraps an asset platform, and throws an exception in one of the calls. Also counts the objects that the
/// callers haven't released.
class FailingAssets : public quillmar::platform::assets::IAssetLibraryManager {
    using IAssetDescriptor = quillmar::platform::assets::IAssetDescriptor;
    using IAssetInstance = quillmar::platform::assets::IAssetInstance;
    using IAssetLibrary = quillmar::platform::assets::IAssetLibrary;
    using IAssetLibraryReader = quillmar::platform::assets::IAssetLibraryReader;
    using IAssetSchema = quillmar::platform::assets::IAssetSchema;
    using IAssetSerializer = quillmar::platform::assets::IAssetSerializer;
    using IDataStream = quillmar::platform::assets::IDataStream;
    using ILibraryRequest = quillmar::platform::assets::ILibraryRequest;
    using IPathResolver = quillmar::platform::assets::IPathResolver;
    using IPropertyConstTable = quillmar::platform::assets::IPropertyConstTable;
    using IPropertyTable = quillmar::platform::assets::IPropertyTable;
    using LibraryOptions = quillmar::platform::assets::LibraryOptions;
    using UTF8String = quillmar::platform::assets::UTF8String;
    using WideString = quillmar::platform::assets::WideString;

public:
    explicit FailingAssets(IAssetLibraryManager& platform) : mPlatform(platform) {}

    /// Resets the count of calls, and makes the call with this number throw. 0 means that no call throws.
    void FailAt(int call)
    {
        mFailingCall = call;
        mCalls = 0;
    }
    bool HasFailed() const { return mFailingCall > 0 && mCalls >= mFailingCall; }
    /// Returns the number of references, libraries, readers and property tables that haven't been released.
    int CountHeld() const { return mHeld; }

    IAssetLibrary* openLibrary(const WideString& path) override
    {
        Call();
        return Hold<Library>(mPlatform.openLibrary(path));
    }
    void closeLibrary(IAssetLibrary* library) override { library->release(); }
    IAssetLibrary* createLibrary(const LibraryOptions& options) override
    {
        Call();
        return Hold<Library>(mPlatform.createLibrary(options));
    }
    IAssetLibraryReader* createLibraryReader() override
    {
        Call();
        return Hold<Reader>(mPlatform.createLibraryReader());
    }
    IPathResolver* pathResolver() override { return Call(), mPlatform.pathResolver(); }
    UTF8String rootFolder() const override { return Call(), mPlatform.rootFolder(); }
    const IAssetSchema* findSchema(const UTF8String& name) const override
    {
        return Call(), mPlatform.findSchema(name);
    }
    IAssetInstance* createInstance(const IAssetSchema* schema, const UTF8String& id,
                                   const UTF8String& name) override
    {
        return Call(), Wrap(mPlatform.createInstance(schema, id, name));
    }

private:
    using IProperty = IPropertyConstTable::IProperty;

    struct Property final : IProperty {
        Property(FailingAssets& o, IProperty& p) : owner(o), property(p) {}
        UTF8String name() const override { return owner.Call(), property.name(); }
        int kind() const override { return owner.Call(), property.kind(); }
        unsigned flags() const override { return owner.Call(), property.flags(); }
        void texts(UTF8String& a, UTF8String& b) const override { owner.Call(), property.texts(a, b); }
        IValue* value() override { return owner.Call(), property.value(); }
        const IValue* constValue() const override { return owner.Call(), property.constValue(); }
        bool connectionEnabled() const override { return owner.Call(), property.connectionEnabled(); }
        void setConnectionEnabled(bool enabled) override
        {
            owner.Call(), property.setConnectionEnabled(enabled);
        }
        int connectionCount() const override { return owner.Call(), property.connectionCount(); }
        IAssetInstance* connection(int index) const override
        {
            return owner.Call(), owner.Wrap(property.connection(index));
        }
        bool connect(IAssetInstance* instance) override
        {
            return owner.Call(), property.connect(Unwrap(instance));
        }

        FailingAssets& owner;
        IProperty& property;
    };

    struct Table final : IPropertyTable {
        Table(FailingAssets& o, IAssetInstance& i, int first) : owner(o), instance(i)
        {
            for (table = instance.properties(first); table->valid(); table->next())
                properties.push_back(std::make_unique<Property>(owner, *table->current()));
            ++owner.mHeld;
        }
        ~Table() override
        {
            instance.releaseProperties(table);
            --owner.mHeld;
        }
        bool valid() const override { return owner.Call(), index < properties.size(); }
        IProperty* current() const override { return owner.Call(), properties[index].get(); }
        void next() override { owner.Call(), ++index; }

        FailingAssets& owner;
        IAssetInstance& instance;
        IPropertyTable* table;
        std::vector<std::unique_ptr<Property>> properties;
        size_t index = 0;
    };

    struct Instance final : IAssetInstance {
        Instance(FailingAssets& o, IAssetInstance& i) : owner(o), instance(i) {}
        ~Instance() override = default;
        IPropertyTable* properties(int first) override
        {
            return owner.Call(), new Table(owner, instance, first);
        }
        IPropertyConstTable* constProperties(int first) const override
        {
            return owner.Call(), new Table(owner, instance, first);
        }
        void releaseProperties(IPropertyTable* table) override { delete table, owner.Call(); }
        void releaseConstProperties(IPropertyConstTable* table) const override { delete table, owner.Call(); }
        const IAssetSchema* schema() const override { return owner.Call(), instance.schema(); }
        IAssetDescriptor* descriptor() const override { return owner.Call(), instance.descriptor(); }
        IAssetInstance* newReference() override { return owner.Call(), owner.Wrap(instance.newReference()); }
        void release() override
        {
            --owner.mHeld;
            instance.release();
            owner.Call();
        }

        FailingAssets& owner;
        IAssetInstance& instance;
    };

    struct Library final : IAssetLibrary {
        Library(FailingAssets& o, IAssetLibrary& l) : owner(o), library(l) {}
        ~Library() override = default;
        bool addInstance(IAssetInstance* instance, UTF8String& id) override
        {
            return owner.Call(), library.addInstance(Unwrap(instance), id);
        }
        void serialize(IDataStream& stream, IAssetSerializer::IPathSerializer& paths) override
        {
            owner.Call(), library.serialize(stream, paths);
        }
        void setOptions(const LibraryOptions& options) override { owner.Call(), library.setOptions(options); }
        bool extractFile(UTF8String& path, const UTF8String& uri, const UTF8String& folder,
                         bool overwrite) override
        {
            return owner.Call(), library.extractFile(path, uri, folder, overwrite);
        }
        void release() override { owner.LetGo(*this, library); }

        FailingAssets& owner;
        IAssetLibrary& library;
    };

    struct Reader final : IAssetLibraryReader {
        Reader(FailingAssets& o, IAssetLibraryReader& r) : owner(o), reader(r) {}
        ~Reader() override = default;
        bool read(IDataStream& stream, ILibraryRequest* request) override
        {
            return owner.Call(), reader.read(stream, request);
        }
        IAssetInstance* findInstance(const UTF8String& id) override
        {
            return owner.Call(), owner.Wrap(reader.findInstance(id));
        }
        void release() override { owner.LetGo(*this, reader); }

        FailingAssets& owner;
        IAssetLibraryReader& reader;
    };

    void Call() const
    {
        if (++mCalls == mFailingCall) throw std::runtime_error("The platform fails");
    }

    template <class Wrapper, class T>
    Wrapper* Hold(T* thing)
    {
        if (!thing) return nullptr;
        ++mHeld;
        return new Wrapper(*this, *thing);
    }

    template <class Wrapper, class T>
    void LetGo(Wrapper& wrapper, T& thing)
    {
        thing.release();
        delete &wrapper;
        --mHeld;
        Call();
    }

    /// Returns the wrapper of an instance. Each instance has only one wrapper, which exists as long as this
    /// platform.
    IAssetInstance* Wrap(IAssetInstance* instance)
    {
        if (!instance) return nullptr;
        ++mHeld;
        auto& wrapper = mInstances[instance];
        if (!wrapper) wrapper = std::make_unique<Instance>(*this, *instance);
        return wrapper.get();
    }
    static IAssetInstance* Unwrap(IAssetInstance* instance)
    {
        return &static_cast<Instance*>(instance)->instance;
    }

    IAssetLibraryManager& mPlatform;
    std::map<IAssetInstance*, std::unique_ptr<Instance>> mInstances;
    int mFailingCall = 0;
    mutable int mCalls = 0;
    int mHeld = 0;
};
