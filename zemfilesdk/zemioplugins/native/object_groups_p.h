#pragma once

// Writes the records of objects, class by class. Originals come before their clones.

#include <functional>
#include <vector>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/reference_depths_p.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"
#include "zemfilesdk/zemioplugins/native/type_definitions_p.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemConstraint;
class KZemScene;
class KZemSurfaceMaterial;
class KZemTexture;

/// Writes the records of objects, including their headers, in the form of a native version.
class ZEMSDK_API ObjectWriteForm : public RecordWriteForm {
public:
    /// Writes the header of a record, calls `writeBody` to write the content, and closes the record.
    virtual void WriteRecord(KZemObject& object, const char* typeName, const char* subType,
                             const std::function<void()>& writeBody) = 0;
};

namespace native {

struct KListedObject {
    KZemObject* mObject;
    kZemClassId mClassId;
    /// The number of originals on which the object depends: 0 if it isn't a clone, 1 for a clone, 2 for a
    /// clone of a clone, and so on. In version 6, the record of a node also contains its attribute. So if the
    /// attribute has a greater depth, the node gets this depth.
    int mDepth;
};
using KObjectList = std::vector<KListedObject>;

/// Sorts the objects so that originals come before their clones. Objects with the same depth keep their
/// order.
void SortByReferenceDepth(KObjectList& objects);

/// Whether readers can create the object again from its record. If not, they can't use it as an original, so
/// the records of its clones must contain all values.
bool CanBeReadBack(KZemObject& object, const KTypeDefinitions& types);

/// Whether readers create the object as a clone if its record names an original. Returns false for
/// constraints, poses and some others, which are always created as new objects.
bool IsCloned(const KZemObject& object);

/// Whether objects of the class are written as "Collection" records. Documents, animation stacks and
/// animation layers are collections too, but have record types of their own.
bool HasCollectionRecord(const kZemClassId& classId);

/// Returns the nodes of the producer cameras, except for those that are members of the scene. Members are
/// written together with the other nodes of the scene.
ZEMSDK_API std::vector<KZemNode*> GetProducerCameraNodes(const KZemScene& scene);

template <class T, class Write>
void WriteObjectsOfClass(const KObjectList& objects, Write write)
{
    for (const KListedObject& entry : objects) {
        if (!entry.mClassId.Is(T::ClassId)) continue;
        if (T* object = KZemCheckedCast<T>(entry.mObject)) write(*object);
    }
}

// Records of single objects.

void WriteMaterialRecord(KZem& file, KZemSurfaceMaterial& material, ObjectWriteForm& form);
void WriteTextureRecord(KZem& file, KZemTexture& texture, ObjectWriteForm& form);
/// Writes a constraint or a character. `scene` is the scene that contains the nodes of the character. Other
/// constraints don't need it.
ZEMSDK_API void WriteConstraintRecord(KZem& file, KZemConstraint& constraint, const KZemScene& scene,
                                      ObjectWriteForm& form);

// Records of all objects of a class, in the order of `objects`.

void WriteGeometryWeightedMaps(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteGenericNodes(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WritePoses(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteMaterials(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteDeformers(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteVideos(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// Writes all textures except for layered textures, which have a record type of their own.
void WriteTextures(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteLayeredTextures(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteCaches(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteImplementations(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteBindingTables(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteBindingOperators(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteCollections(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteThumbnails(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteCharacterPoses(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteControlSetPlugs(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// Writes characters if the export option "Character" is on, and all other constraints if the export option
/// "Constraint" is on.
void WriteConstraints(KZem& file, const KZemScene& scene, const KObjectList& objects, ObjectWriteForm& form);
/// Calls `WriteConstraints`. If the export option "Character" is on, also writes character poses and control
/// sets.
void WriteRigs(KZem& file, const KZemScene& scene, const KObjectList& objects, ObjectWriteForm& form);
/// Writes weighted maps, generic nodes, caches, control sets and constraints for a document that isn't a
/// scene. Leaves out characters, which need a scene.
void WriteSceneParts(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// Writes animation stacks, their layers, curve nodes and curves. Leaves out curves without keys.
void WriteAnimationStacksAndLayers(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// Writes the objects for whose classes there is no special function, such as classes of the host. Their
/// records contain only properties.
void WriteGenericObjects(const KObjectList& objects, const KTypeDefinitions& types, ObjectWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
