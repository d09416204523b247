#pragma once

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// Holds the default properties of a class while the first object of the class is constructed.
///
/// Only the thread that creates the object uses these defaults. If several threads create their first object
/// of a class at the same time, each thread constructs its own defaults, and the class gets those that are
/// finished first. The threads don't wait for each other: constructing an object can call functions of the
/// host, and waiting for these could cause a deadlock.
class KZemNewClassDefaults {
public:
    explicit KZemNewClassDefaults(const kZemClassId& classId);
    KZemNewClassDefaults(const KZemNewClassDefaults&) = delete;
    KZemNewClassDefaults& operator=(const KZemNewClassDefaults&) = delete;
    /// If `Publish` didn't pass the defaults to the class, they are deleted with the last object that uses
    /// them.
    ~KZemNewClassDefaults();

    const KZemPropertyHandle& GetRoot() const { return mRoot; }
    /// Makes these the defaults of the class, unless another thread has already set some. Call this when the
    /// first object is complete.
    void Publish();

    /// Returns the root of the property tree with the default values of the class, while the calling thread
    /// is constructing them. Returns null if there are none.
    static KZemPropertyHandle* Find(const kZemClassId& classId);

private:
    const kZemClassId mClassId;
    KZemPropertyHandle mRoot;
    KZemNewClassDefaults* const mOuter;
};

/// Creates a property page that inherits the defaults of the class, and returns its root property. The result
/// is invalid if the class has no defaults yet.
KZemPropertyHandle KZemInheritClassDefaults(const kZemClassId& classId);

/// Destroys the default properties of a class, unless the class has objects.
void KZemDestroyUnusedDefaults(const kZemClassId& classId);

}  // namespace zemsdk_vq_infra
