#include "zemfilesdk/core/weak_pointer.h"

#include "tests/core/registered_object.h"

using namespace zemsdk_vq_infra;

namespace {

using Pointer = KZemWeakPointer<KZemObject>;

/// Stores a weak pointer to itself in `*late` during its destruction, as a listener could do.
class PointedToLate : public RegisteredObject {
public:
    using RegisteredObject::RegisteredObject;

    Pointer* late = nullptr;

protected:
    void Destruct(bool recursive, bool dependents) override
    {
        *late = Pointer(this);
        RegisteredObject::Destruct(recursive, dependents);
    }
};

using WeakPointer = RegisteredObjectFixture;

TEST_F(WeakPointer, BecomesNullWhenItsObjectIsDestroyed)
{
    KZemObject* first = Make("KZemObject");
    KZemObject* second = Make("KZemObject");
    const Pointer toFirst(first);
    const Pointer alsoToFirst(first);
    const Pointer toSecond(second);
    first->Destroy();
    EXPECT_EQ(toFirst.Get(), nullptr);
    EXPECT_EQ(alsoToFirst.Get(), nullptr);
    EXPECT_EQ(toSecond.Get(), second);
}

TEST_F(WeakPointer, BecomesNullEvenIfCreatedWhileItsObjectIsDestroyed)
{
    // While the object is being destroyed, it stores a weak pointer to itself in `late`.
    Pointer late;
    auto* object = RegisteredObject::Create<PointedToLate>(*manager, "KZemObject");
    object->late = &late;
    object->Destroy();
    EXPECT_EQ(late.Get(), nullptr);
}

}  // namespace
