#pragma once

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemSdkManager;

/// The base class of all objects that an SDK manager creates. Declares the functions with which the manager
/// creates, identifies and destroys objects. An object can also send events to listeners.
///
/// Create objects with the function `Create` of their class, and destroy them only with `Destroy`.
class ZEMSDK_API KZemPlug : public kzemevents::KZemEmitter {
public:
    /// Always invalid, because this class isn't registered.
    static kZemClassId ClassId;

    KZemPlug() = default;
    /// The copy has no listeners.
    KZemPlug(const KZemPlug& other);
    KZemPlug& operator=(const KZemPlug& other);
    virtual ~KZemPlug();

    virtual kZemClassId GetClassId() const;

    /// Removes the object from its SDK manager and deletes it.
    virtual void Destroy(bool recursive = false, bool dependents = false);
    virtual KZemSdkManager* GetZemSdkManager() const;

    /// Whether the C++ class of the object is `classId` or derived from it.
    virtual bool Is(const kZemClassId& classId) const;
    /// Whether the runtime class of the object is `classId` or derived from it. The runtime class is the
    /// class id with which the object was created. It can differ from the C++ class.
    virtual bool IsRuntime(const kZemClassId& classId) const;
    virtual bool SetRuntimeClassId(const kZemClassId& classId);
    virtual kZemClassId GetRuntimeClassId() const;
    virtual bool IsRuntimePlug() const;

    static KZemPlug* Create(KZemSdkManager* manager, const char* name);
    static KZemPlug* SdkManagerCreate(KZemSdkManager* manager, const char* name, const KZemObject* from);

protected:
    KZemPlug(KZemSdkManager& manager, const char* name);

    /// Finishes the construction after the constructor has run. If the object is a clone, `from` is its
    /// original, otherwise null. The original can belong to another class: check this with `Is` before you
    /// copy members of your class from it.
    virtual void Construct(const KZemObject* from);
    /// Releases everything that the object owns, before the object is deleted.
    virtual void Destruct(bool recursive, bool dependents);
};

}  // namespace zemsdk_vq_infra
