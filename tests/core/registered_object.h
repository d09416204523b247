#pragma once

#include <string>
#include <vector>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"

#include "tests/attributes/manager_fixture.h"

/// An object that can have any registered class, even if the library has no C++ class for it.
class RegisteredObject : public zemsdk_vq_infra::KZemObject {
public:
    /// Creates an object with the registered class `className`. `T` can be a class that derives from
    /// `RegisteredObject` and inherits its constructor.
    template <class T = RegisteredObject>
    static T* Create(zemsdk_vq_infra::KZemSdkManager& manager, const char* className, const char* name = "")
    {
        T* object = new T(manager, name, manager.FindClass(className));
        object->Construct(nullptr);
        object->SetRuntimeClassId(object->mClassId);
        manager.RegisterObject(object);
        return object;
    }

    zemsdk_vq_infra::kZemClassId GetClassId() const override { return mClassId; }

    /// The original names of the objects that were deleted since the list was last cleared.
    static inline std::vector<std::string> deleted;

protected:
    RegisteredObject(zemsdk_vq_infra::KZemSdkManager& manager, const char* name,
                     const zemsdk_vq_infra::kZemClassId& classId)
        : KZemObject(manager, name), mClassId(classId), mFirstName(name)
    {
    }
    ~RegisteredObject() override { deleted.push_back(mFirstName); }

private:
    zemsdk_vq_infra::kZemClassId mClassId;
    std::string mFirstName;
};

class RegisteredObjectFixture : public ManagerFixture {
protected:
    RegisteredObjectFixture() { RegisteredObject::deleted.clear(); }

    RegisteredObject* Make(const char* className, const char* name = "")
    {
        return RegisteredObject::Create(*manager, className, name);
    }
};
