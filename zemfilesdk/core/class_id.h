#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemClassIdInfo;
class KZemPlug;
class KZemPropertyHandle;
class KZemSdkManager;

/// Makes an object of a class: allocates it, constructs it with the manager and the name, calls its
/// `Construct` with the object being cloned (or null) and returns it. The two file names are those of the
/// class record that holds the function.
using KZemClassCreateFunction = KZemPlug* (*)(KZemSdkManager& manager, const char* name, const KZemPlug* from,
                                              const char* fileTypeName, const char* fileSubTypeName);

/// A handle on the run-time record of an object class. It owns nothing; records go with the registry.
///
/// The default value is the invalid class id: every operation accepts it and gives a neutral answer.
class ZEMSDK_API kZemClassId {
public:
    /// Constant-initialised, so that a static `ClassId` is ready before any start-up code runs.
    constexpr kZemClassId() = default;

    /// Makes a new record, which is not registered. Null file names are kept as empty ones.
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

    /// Whether this class is the other one or derives from it. False when either is invalid.
    bool Is(const kZemClassId& other) const;

    /// An object made by the create function of this class, or of the nearest ancestor that has one; null
    /// when there is none. The object is not registered with the manager: `KZemSdkManager::CreateClass` does
    /// that.
    KZemPlug* Create(KZemSdkManager& manager, const char* name, const KZemPlug* from = nullptr);

    bool Override(KZemClassCreateFunction create);

    /// The type name under which native files hold objects of the class; with `askParents` that of the
    /// nearest ancestor when the class has none.
    const char* GetZemFileTypeName(bool askParents = false) const;
    /// Never inherited.
    const char* GetZemFileSubTypeName() const;

    /// The own prefix of object names ("Model::"), or that of the nearest ancestor that has one.
    const char* GetObjectTypePrefix();
    void SetObjectTypePrefix(const char* prefix);

    /// The root of the class's default properties; null for the invalid id.
    KZemPropertyHandle* GetRootClassDefaultPropertyHandle();

    int ClassInstanceIncRef();
    int ClassInstanceDecRef();
    int GetInstanceRef();

    /// Frees the record and makes this handle invalid; other handles on it must not be used any more.
    void Destroy();

private:
    bool SetZemFileTypeName(const char* name);
    bool SetZemFileSubTypeName(const char* name);

    KZemClassIdInfo* mInfo = nullptr;
};

}  // namespace zemsdk_vq_infra
