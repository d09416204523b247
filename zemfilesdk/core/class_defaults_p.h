#pragma once

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// The defaults of a class, while the first object of the class constructs its properties.
///
/// Only the thread that creates the object sees these defaults. If several threads create their first object
/// of a class at the same time, each creates defaults of its own, and the class gets those that are finished
/// first. So no thread waits for another, whose object may belong to a class of the host.
class KZemNewClassDefaults {
public:
    explicit KZemNewClassDefaults(const kZemClassId& classId);
    KZemNewClassDefaults(const KZemNewClassDefaults&) = delete;
    KZemNewClassDefaults& operator=(const KZemNewClassDefaults&) = delete;
    /// If the class didn't get the defaults, they are deleted with the last object that uses them.
    ~KZemNewClassDefaults();

    const KZemPropertyHandle& GetRoot() const { return mRoot; }
    /// Gives the finished defaults to the class, unless the class already has some.
    void Publish();

    /// Returns the root of the defaults that the calling thread is constructing for the class, or null.
    static KZemPropertyHandle* Find(const kZemClassId& classId);

private:
    const kZemClassId mClassId;
    KZemPropertyHandle mRoot;
    KZemNewClassDefaults* const mOuter;
};

/// Returns the root of a new property page that inherits the defaults of the class. The result is invalid if
/// the class has no defaults yet.
KZemPropertyHandle KZemInheritClassDefaults(const kZemClassId& classId);

/// Destroys the defaults of the class if it has no objects.
void KZemDestroyUnusedDefaults(const kZemClassId& classId);

}  // namespace zemsdk_vq_infra
