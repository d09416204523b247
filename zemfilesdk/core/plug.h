#pragma once

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemSdkManager;

/// The root of the object hierarchy: the operations through which the class registry and the manager talk to
/// any object, and the emitter of its events. Objects are made through the registry and deleted through
/// `Destroy` only.
class ZEMSDK_API KZemPlug : public kzemevents::KZemEmitter {
public:
    /// Never registered, so it stays invalid.
    static kZemClassId ClassId;

    KZemPlug() = default;
    /// The copy has an emitter of its own, without listeners.
    KZemPlug(const KZemPlug& other);
    KZemPlug& operator=(const KZemPlug& other);
    virtual ~KZemPlug();

    virtual kZemClassId GetClassId() const;

    /// Unregisters the object from its manager, tears it down and deletes it.
    virtual void Destroy(bool recursive = false, bool dependents = false);
    virtual KZemSdkManager* GetZemSdkManager() const;

    /// Whether the object's class is the given one or derives from it.
    virtual bool Is(const kZemClassId& classId) const;
    /// The same for the class under which it was created.
    virtual bool IsRuntime(const kZemClassId& classId) const;
    virtual bool SetRuntimeClassId(const kZemClassId& classId);
    virtual kZemClassId GetRuntimeClassId() const;
    virtual bool IsRuntimePlug() const;

    static KZemPlug* Create(KZemSdkManager* manager, const char* name);
    static KZemPlug* SdkManagerCreate(KZemSdkManager* manager, const char* name, const KZemObject* from);

protected:
    KZemPlug(KZemSdkManager& manager, const char* name);

    /// Finishes construction, once, after the constructor. `from` is the object being cloned, or null; a
    /// class reads its own members from it only when it `Is` of the class.
    virtual void Construct(const KZemObject* from);
    /// Releases what the object owns, before it is deleted.
    virtual void Destruct(bool recursive, bool dependents);
};

}  // namespace zemsdk_vq_infra
