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
        /// camera has the index 1. 0 means that the index is unknown.
        int mNumber = 0;
    };
    std::vector<KCamera> mCameras;
    /// Whether this is the main camera switcher of the scene. A scene can contain several switchers, for
    /// example after other scenes have been merged into it.
    bool mIsOfScene = true;
};
}  // namespace native

/// The differences between the versions of the native format. Each version implements a form for writing
/// (`RecordWriteForm`) and a form for reading (`RecordReadForm`).
///
/// The content of a record is written or read by its *body*, a plain function in the namespace `native`. Its
/// parameters are the open file, the object and a form. The form hides the differences between the versions,
/// so all versions share the same bodies. Bodies follow these rules:
///
/// **Records.** The caller of a body opens the object's record and its block, and closes both after the call.
/// If the body writes, the caller first writes the values of the record. If the body reads, the caller first
/// creates the object and applies the file's template, and after the call registers and connects the object.
/// A body closes every record and block that it opens, even if it returns early.
///
/// **Properties.** A body calls the form to write or read the object's property block. This is different for
/// node attributes, including geometry, because in some versions they have no property block of their own. If
/// an attribute has one, the caller of the body writes this block before the call. When reading, the caller
/// reads the property block of a geometry before the call, and that of any other attribute after the call.
///
/// **Errors.** Callers don't have to check each body for errors. The file keeps its last error, and the
/// reader or writer checks this error after each section, so a body must never clear it. A missing or
/// malformed record is usually no error: the object gets the default value. If something fails that the file
/// can't notice, the body sets the error in `GetError`.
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

    /// Returns the absolute path that the file will have when it has been saved. While it is written, it can
    /// have a temporary name. Returns an empty string for a file in memory.
    virtual KString GetScenePath() const;

    /// Writes an array to the open record. The array has `count` elements, and each element has `components`
    /// numbers. `stride` is the distance in bytes from the start of an element to the start of the next one.
    /// If `stride` is 0, there are no gaps between the elements. Writes nothing if `count` is less than 1.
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

    /// Returns the original of a reference clone, or null if the object must be written completely. Bodies
    /// can leave out values that are equal to those of the original, because a reader creates the object as a
    /// clone. Don't call `KZemObject::GetReferenceTo` instead: it also returns originals that a reader might
    /// not find.
    virtual KZemObject* GetWrittenReference(const KZemObject& object) const = 0;

    /// Reports a file that couldn't be embedded. Sets the error, and native writers add a line about the file
    /// to their message. If the function is called again for the same path, it adds no further line. Pass a
    /// relative path only for a file that wasn't found.
    virtual void ReportLeftOut(const KString& path);

    /// Returns the node whose materials and textures are used by the geometry, or null. The layer elements of
    /// the geometry contain indices of these materials and textures.
    virtual KZemNode* GetIndexedNode(const KZemNodeAttribute& geometry) const = 0;

    /// Returns the cameras of the switcher, with the names that they have in the file.
    virtual native::KCameraCuts GetCuts(const KZemCameraSwitcher& switcher) const;

    /// Whether the record of a parent constraint contains the offsets of its first source twice: in the
    /// property block, and in the additional record "Offset".
    virtual bool RepeatsParentOffsets() const = 0;

    /// Whether smoothing is written as one Boolean value for each edge. Otherwise it is written as integers,
    /// and polygons can have smoothing groups.
    virtual bool WritesSmoothingAsBools() const = 0;
};

/// Reads the parts of records that differ between the versions. There is no function for arrays of numbers,
/// because `native::ReadNumbers` reads those of all versions.
class ZEMSDK_API RecordReadForm : public RecordForm {
public:
    /// Returns the import options for this file.
    virtual const native::KReadSettings& GetSettings() const = 0;

    /// Reads the property block of the object and "ObjectFlags" from the open block, if it contains them.
    virtual void ReadProperties(KZemObject& object) = 0;

    /// Sets the properties of a new object to the default values that the file contains for its class.
    virtual void ApplyTemplate(KZemObject& object) = 0;

    /// Reads the next record called `name`, which identifies an object by its name or id. Returns this
    /// object, or null if it hasn't been read yet. In some versions, a missing record means the root node.
    virtual KZemObject* ReadObjectKey(const char* name) = 0;
    /// Reads the next value of the open record, which identifies an object by its name or id. Returns this
    /// object, or null if the value is missing or the object hasn't been read yet.
    virtual KZemObject* ReadObjectKey() = 0;

    /// Keeps the cameras of a switcher until all objects have been read, because a file can contain the
    /// cameras after their switcher.
    virtual void NoteCuts(KZemCameraSwitcher& switcher, native::KCameraCuts cuts);

    /// Makes the form read from `file`. Returns the file that it has read from before.
    virtual KZem& ReadFrom(KZem& file) = 0;

    /// Whether the form "Closed" of a surface means "Periodic" if the version of its "Nurb" record is 100 or
    /// lower.
    virtual bool ReadsOldClosedNurbAsPeriodic() const = 0;
    /// Whether to accept a "Nurb" record with more knots than its surface needs. The additional knots are
    /// ignored.
    virtual bool AcceptsSurplusNurbKnots() const = 0;
};

}  // namespace zemsdk_vq_infra
