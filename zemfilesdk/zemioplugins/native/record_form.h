#pragma once

#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;
class KZemCameraSwitcher;
class KZemNode;
class KZemNodeAttribute;
class KZemObject;
class KZemSdkManager;

namespace native {
struct KReadSettings;
struct KWriteSettings;

/// The cameras of a camera switcher, as a native file lists them. Several cameras can have the same name, so
/// the file also contains the index of each camera in the scene.
struct KCameraCuts {
    /// A camera that the switcher can show.
    struct KCamera {
        KString mName;
        /// The index of the camera among all cameras of the scene, in the order of the node tree. The first
        /// camera has the index 1. The value 0 means that the index is unknown.
        int mNumber = 0;
    };
    std::vector<KCamera> mCameras;
    /// Whether the switcher is the main one of its scene. A scene can contain several switchers, for example
    /// after other scenes have been merged into it.
    bool mIsOfScene = true;
};
}  // namespace native

/// Hides the differences between the versions of the native format from the code that all versions share.
/// Each version implements a form for writing (`RecordWriteForm`) and a form for reading (`RecordReadForm`).
///
/// The content of a record is written or read by its *body*, a plain function in the namespace `native`. The
/// parameters of a body are the open file, the object and a form. Bodies and their callers follow these
/// rules:
///
/// **Records.** The caller of a body opens the object's record and its block, and closes both after the call.
/// Before the call, a writer also writes the values of the record, and a reader creates the object and
/// applies the file's template. After the call, a reader registers and connects the object. A body closes
/// every record and block that it opens, even if it returns early.
///
/// **Properties.** A body calls the form to write or read the object's property block. Node attributes,
/// including geometry, are an exception, because in some versions they have no property block of their own.
/// If an attribute has one, the caller of the body writes or reads it. A writer does so before the call. A
/// reader does so before the call for geometry, and after the call for any other attribute.
///
/// **Errors.** Callers don't have to check each body for errors. The file keeps its last error, and the
/// reader or writer checks this error after each section, so a body must never clear it. A missing or
/// malformed record is usually no error: the object gets the default value. If something fails that the file
/// can't notice, the body sets the error that `GetError` returns.
class ZEMSDK_API RecordForm {
public:
    RecordForm(const RecordForm&) = delete;
    RecordForm& operator=(const RecordForm&) = delete;

    virtual KZemSdkManager& GetManager() const = 0;

    /// Returns the error record of the reader or writer. Its error ids are those of `KZemReader` or
    /// `KZemWriter`.
    virtual KError& GetError() const = 0;

protected:
    RecordForm() = default;
    virtual ~RecordForm();
};

/// Writes the parts of records that differ between the versions. The functions write to the same open file as
/// the body that calls them.
class ZEMSDK_API RecordWriteForm : public RecordForm {
public:
    /// Returns the export options for this file.
    virtual const native::KWriteSettings& GetSettings() const = 0;

    /// Returns the absolute path that the file will have after saving, even if it is first written under a
    /// temporary name. Returns an empty string for a file in memory.
    virtual KString GetScenePath() const;

    /// Writes an array to the open record. The array has `count` elements, and each element has `components`
    /// numbers. `stride` is the distance in bytes from the start of an element to the start of the next one,
    /// or 0 if there are no gaps between them. Writes nothing if `count` is less than 1.
    virtual void WriteNumbers(const unsigned char* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const bool* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const int* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const float* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const double* data, int count, int components, int stride) = 0;

    /// Writes the property block of the object to the open block, followed by "ObjectFlags" if the version
    /// has this record.
    virtual void WriteProperties(KZemObject& object) = 0;

    /// Writes a record called `name` whose value identifies the object. The value is the name or the id of
    /// the object, depending on the version.
    virtual void WriteObjectKey(const char* name, const KZemObject& object) = 0;
    /// Writes the name or the id of the object to the open record, so that a reader can find the object.
    virtual void WriteObjectKey(const KZemObject& object) = 0;

    /// Returns the original of a reference clone, or null if the object must be written completely. If there
    /// is an original, bodies can leave out values that are equal to those of the original, because readers
    /// create the object as its clone. Don't call `KZemObject::GetReferenceTo` instead: it also returns
    /// originals that a reader might not find.
    virtual KZemObject* GetWrittenReference(const KZemObject& object) const = 0;

    /// Reports that a file couldn't be embedded, and sets the error. Native writers also add a line about the
    /// file to their message, but only once for each path. Pass a relative path only for a file that wasn't
    /// found.
    virtual void ReportLeftOut(const KString& path);

    /// Returns the node whose materials and textures belong to the geometry, or null. The layer elements of
    /// the geometry contain the indices of these materials and textures.
    virtual KZemNode* GetIndexedNode(const KZemNodeAttribute& geometry) const = 0;

    /// Returns the cameras of the switcher, with the names that they have in the file.
    virtual native::KCameraCuts GetCuts(const KZemCameraSwitcher& switcher) const;

    /// Whether the record of a parent constraint contains the offsets of its first source twice: in the
    /// property block, and in the additional record "Offset".
    virtual bool RepeatsParentOffsets() const = 0;

    /// Whether smoothing is written as one Boolean value for each edge. Otherwise it is written as integers,
    /// which can also be smoothing groups of polygons.
    virtual bool WritesSmoothingAsBools() const = 0;
};

/// Reads the parts of records that differ between the versions. Arrays of numbers need no function here,
/// because `native::ReadNumbers` reads them in all versions.
class ZEMSDK_API RecordReadForm : public RecordForm {
public:
    /// Returns the import options for this file.
    virtual const native::KReadSettings& GetSettings() const = 0;

    /// Reads the property block of the object and the record "ObjectFlags", if the open block contains them.
    virtual void ReadProperties(KZemObject& object) = 0;

    /// Sets the properties of a new object to the default values that the file contains for its class.
    virtual void ApplyTemplate(KZemObject& object) = 0;

    /// Reads the next record called `name`, whose value identifies an object. Returns this object, or null if
    /// it hasn't been read yet. If the record is missing, returns the root node in some versions, and null in
    /// others.
    virtual KZemObject* ReadObjectKey(const char* name) = 0;
    /// Reads the next value of the open record, which identifies an object. Returns this object, or null if
    /// the value is missing or the object hasn't been read yet.
    virtual KZemObject* ReadObjectKey() = 0;

    /// Stores the cameras of a switcher until all objects have been read, because a file can contain the
    /// cameras after their switcher.
    virtual void NoteCuts(KZemCameraSwitcher& switcher, native::KCameraCuts cuts);

    /// Switches the form to another file, for example if a take is stored in a file of its own. Returns the
    /// previous file.
    virtual KZem& ReadFrom(KZem& file) = 0;

    /// Whether to read a "Closed" surface as "Periodic" if the version of its "Nurb" record is 100 or lower.
    virtual bool ReadsOldClosedNurbAsPeriodic() const = 0;
    /// Whether to accept a "Nurb" record with more knots than its surface needs. The additional knots are
    /// ignored.
    virtual bool AcceptsSurplusNurbKnots() const = 0;
};

}  // namespace zemsdk_vq_infra
