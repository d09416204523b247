#pragma once

// Rules for what happens to connected objects when an object is cloned, destroyed or moved to another
// document.
//
// `core/` can't include the headers of most classes in these tables, so the tables are in
// `scene/ownership_rules.cpp`. They are constants, so even code that runs before `main` can use them. The
// rules of a class also apply to classes of hosts that derive from it.

#include <initializer_list>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/property/query.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Defines what happens to certain sources of an object when the object is cloned or destroyed. The rule
/// applies if the object is of the class `mOwner`, and the source is of the class `mSource`. If no rule
/// applies to a source, `Clone` ignores it, and `Destroy` keeps it.
struct KZemOwnershipRule {
    /// What `Clone` connects to the clone: nothing, copies of the sources, or the original sources.
    enum EInClone { eNone, eCopies, eOriginals };
    enum EInDestruction {
        eKept,
        /// Destroyed, unless another object of the class `mOwner` has the same source.
        eDestroyedWithLastOwner,
        /// Destroyed if `Destroy` is called with `recursive`.
        eDestroyedWithTree,
        eDestroyed,
    };

    const kZemClassId& mOwner;
    const kZemClassId& mSource;
    EInClone mInClone;
    EInDestruction mInDestruction;
};

/// A class whose objects only describe the objects that are connected to them. For example, a constraint
/// describes how nodes depend on each other. A described object can move to another document, even if the
/// object that describes it stays.
struct KZemDescribingClass {
    const kZemClassId& mClass;
    /// Whether an object of this class moves to another document together with the objects that it describes.
    bool mFollows;
};

/// All rules. The sources of a clone are connected in the order of these rules.
extern const std::initializer_list<KZemOwnershipRule> kZemOwnershipRules;
extern const std::initializer_list<KZemDescribingClass> kZemDescribingClasses;
/// Returns the row of `kZemDescribingClasses` for the object's class, or null if there is none.
const KZemDescribingClass* KZemFindDescribingClass(const KZemObject& object);

/// The classes of materials and textures. `KZemDestroyedObjects` records when such objects are destroyed. An
/// unused material or texture doesn't prevent its sources from moving to another document.
extern const std::initializer_list<const kZemClassId*> kZemTrackedClasses;

/// The class of nodes, which form the tree of a scene.
extern const kZemClassId& kZemTreeClass;
extern const kZemClassId& kZemLibraryClass;

/// Finds the objects that contain or use another object.
class KZemOwnerFinder {
public:
    /// Returns the first destination of `object` that belongs to the class `classId`, or null. The result can
    /// be converted with `static_cast`, since this function checks the C++ class and not the runtime class.
    static KZemObject* FindFirst(const KZemObject* object, const kZemClassId& classId);
};

}  // namespace zemsdk_vq_infra
