#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemClassIdInfo;
class KZemPlug;
class KZemPropertyHandle;
class KZemSdkManager;

/// Creates an object of a class, calls its `Construct` with `from`, and returns it. `from` is the object to
/// clone, or null. `fileTypeName` and `fileSubTypeName` identify the class in native files. If the class
/// inherits this function from an ancestor, they identify the ancestor.
using KZemClassCreateFunction = KZemPlug* (*)(KZemSdkManager& manager, const char* name, const KZemPlug* from,
                                              const char* fileTypeName, const char* fileSubTypeName);

/// Identifies a class of objects at run time.
///
/// An id doesn't own the class. Registered classes are destroyed with the last SDK manager.
///
/// A default-constructed id is invalid. You can still call its functions: they do nothing, and return false,
/// 0, null, an empty string or an invalid id.
class ZEMSDK_API kZemClassId {
public:
    /// Creates an invalid id. The constructor is `constexpr`, so that a static `ClassId` is initialized
    /// before any code runs.
    constexpr kZemClassId() = default;

    /// Creates a class without registering it. Native files identify the class by `fileTypeName` and
    /// `fileSubTypeName`. Null is the same as an empty string.
    kZemClassId(const char* name, const kZemClassId& parent, KZemClassCreateFunction create,
                const char* fileTypeName = nullptr, const char* fileSubTypeName = nullptr);

    bool operator==(const kZemClassId& other) const { return mInfo == other.mInfo; }
    bool operator!=(const kZemClassId& other) const { return mInfo != other.mInfo; }
    explicit operator bool() const { return IsValid(); }
    bool IsValid() const { return mInfo != nullptr; }

    KZemClassIdInfo* GetClassIdInfo() { return mInfo; }
    const KZemClassIdInfo* GetClassIdInfo() const { return mInfo; }

    const char* GetName() const;
    kZemClassId GetParent() const;

    /// Whether this class is `other` or derives from it. Returns false if either id is invalid.
    bool Is(const kZemClassId& other) const;

    /// Creates an object with the create function of this class, or of its nearest ancestor that has one.
    /// Returns null if there is no such function.
    ///
    /// The object isn't registered with the manager. To create and register an object, call
    /// `KZemSdkManager::CreateClass` instead.
    KZemPlug* Create(KZemSdkManager& manager, const char* name, const KZemPlug* from = nullptr);

    /// Replaces the create function of the class.
    bool Override(KZemClassCreateFunction create);

    /// Returns the type name of the class in native files. If the class has none and `askParents` is true,
    /// returns the type name of the nearest ancestor that has one.
    const char* GetZemFileTypeName(bool askParents = false) const;
    /// Returns the subtype name of the class in native files. Derived classes don't inherit it.
    const char* GetZemFileSubTypeName() const;

    /// Returns the prefix for the names of objects in native files, such as "Model::". A class without a
    /// prefix inherits that of its nearest ancestor that has one.
    const char* GetObjectTypePrefix();
    void SetObjectTypePrefix(const char* prefix);

    /// Returns the root of the default properties of the class. The handle is invalid while the class has no
    /// objects. Returns null if the id is invalid.
    KZemPropertyHandle* GetRootClassDefaultPropertyHandle();

    int ClassInstanceIncRef();
    int ClassInstanceDecRef();
    int GetInstanceRef();

    /// Destroys the class and makes this id invalid. Don't use copies of the id afterwards.
    void Destroy();

private:
    bool SetZemFileTypeName(const char* name);
    bool SetZemFileSubTypeName(const char* name);

    KZemClassIdInfo* mInfo = nullptr;
};

}  // namespace zemsdk_vq_infra
