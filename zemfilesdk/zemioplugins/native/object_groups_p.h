#pragma once

// Whole records of objects, class by class, and every original before its clones.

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

/// The form of a version, with the headers of its records.
class ZEMSDK_API ObjectWriteForm : public RecordWriteForm {
public:
    /// The header, the block with what `writeBody` puts there, and the end of both. No record for an empty
    /// type word or a null sub-type.
    virtual void WriteRecord(KZemObject& object, const char* typeName, const char* subType,
                             const std::function<void()>& writeBody) = 0;
};

namespace native {

struct KListedObject {
    KZemObject* mObject;
    kZemClassId mClassId;
    /// The length of its chain of references.
    int mDepth;
};
using KObjectList = std::vector<KListedObject>;

/// Equal depths keep their order.
void SortByReferenceDepth(KObjectList& objects);

/// Whether a reader makes an object of what the file holds for this one. If not, the clones of the object are
/// written whole.
bool CanBeReadBack(KZemObject& object, const KTypeDefinitions& types);

/// Whether readers make an object of this kind as a clone of the one that its record refers to.
bool IsCloned(const KZemObject& object);

/// Whether objects of the class are collections and nothing more: documents, stacks and layers have records
/// of their own.
bool HasCollectionRecord(const kZemClassId& classId);

/// The nodes of the viewer's cameras that aren't members of the scene: those have their records already.
ZEMSDK_API std::vector<KZemNode*> GetProducerCameraNodes(const KZemScene& scene);

template <class T, class Write>
void WriteObjectsOfClass(const KObjectList& objects, Write write)
{
    for (const KListedObject& entry : objects) {
        if (!entry.mClassId.Is(T::ClassId)) continue;
        if (T* object = KZemCheckedCast<T>(entry.mObject)) write(*object);
    }
}

// Single records.

void WriteMaterialRecord(KZem& file, KZemSurfaceMaterial& material, ObjectWriteForm& form);
void WriteTextureRecord(KZem& file, KZemTexture& texture, ObjectWriteForm& form);
/// The scene is the one whose nodes a character names.
ZEMSDK_API void WriteConstraintRecord(KZem& file, KZemConstraint& constraint, const KZemScene& scene,
                                      ObjectWriteForm& form);

// The records of all objects of a kind, in the order of the list.

void WriteGeometryWeightedMaps(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteGenericNodes(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WritePoses(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteMaterials(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteDeformers(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
void WriteVideos(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// Without the layered ones.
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
/// As far as the export options "Character" and "Constraint" ask for them.
void WriteConstraints(KZem& file, const KZemScene& scene, const KObjectList& objects, ObjectWriteForm& form);
/// All of these, by these options.
void WriteRigs(KZem& file, const KZemScene& scene, const KObjectList& objects, ObjectWriteForm& form);
/// What belongs into scenes, for a document that is none: weighted maps, generic nodes, caches, plugs, and
/// constraints but for characters, which need a scene.
void WriteSceneParts(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// Stacks, layers, curve nodes, and curves with keys.
void WriteAnimationStacksAndLayers(KZem& file, const KObjectList& objects, ObjectWriteForm& form);
/// The properties of what no record writer serves.
void WriteGenericObjects(const KObjectList& objects, const KTypeDefinitions& types, ObjectWriteForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
