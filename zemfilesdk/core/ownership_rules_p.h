#pragma once

// What belongs to whom. Most of the classes stand above this folder, so `scene/ownership_rules.cpp` has the
// tables: constants, complete before any code runs. The classes of hosts are what their parents are.

#include <initializer_list>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/property/query.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// What becomes of the sources of an object that is cloned or destroyed. For any others `Clone` does nothing,
/// and they stay.
struct KZemOwnershipRule {
    /// What the clone gets from `Clone`.
    enum EInClone { eNone, eCopies, eOriginals };
    enum EInDestruction {
        eKept,
        /// Unless another owner of the class has it too, as copies may.
        eDestroyedWithLastOwner,
        /// With the whole tree alone.
        eDestroyedWithTree,
        eDestroyed,
    };

    const kZemClassId& mOwner;
    const kZemClassId& mSource;
    EInClone mInClone;
    EInDestruction mInDestruction;
};

/// A class that tells something about its sources, and doesn't keep them in a document.
struct KZemDescribingClass {
    const kZemClassId& mClass;
    /// Of no use without its sources, it follows them to another document.
    bool mFollows;
};

/// The clones of an owner get the sources of its rows in this order.
extern const std::initializer_list<KZemOwnershipRule> kZemOwnershipRules;
extern const std::initializer_list<KZemDescribingClass> kZemDescribingClasses;
/// Null when the object's class is no describer.
const KZemDescribingClass* KZemFindDescribingClass(const KZemObject& object);

/// Materials and textures: `KZemDestroyedObjects` notes them, and those that nobody wears keep nothing in a
/// scene.
extern const std::initializer_list<const kZemClassId*> kZemTrackedClasses;

/// The class whose objects form the tree of a scene: each has a place of its own, below one parent.
extern const kZemClassId& kZemTreeClass;
extern const kZemClassId& kZemLibraryClass;

/// Finds the objects of one class that others belong to.
class KZemOwnerFinder {
public:
    /// The first destination of the object that is of the C++ class: a `static_cast` will do.
    static KZemObject* FindFirst(const KZemObject* object, const kZemClassId& classId);
};

}  // namespace zemsdk_vq_infra
