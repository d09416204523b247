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

/// What a file holds of a camera switcher. Cameras may share their names, so each has its place too.
struct KCameraCuts {
    /// A camera of the switcher.
    struct KCamera {
        KString mName;
        /// Among the cameras of the scene in the order of its tree, from 1 on; 0 for none.
        int mNumber = 0;
    };
    std::vector<KCamera> mCameras;
    /// False for those that came with other films.
    bool mIsOfScene = true;
};
}  // namespace native

/// What differs between the versions of the native format, as the bodies of records need it.
///
/// Each body is written once, as a plain function of the namespace `native` over the open file, the object
/// and a form. It never asks for the version. All of them keep to these rules:
///
/// **Records.** The caller of a body opens the object's record and its block, and closes both. On writing it
/// has written the header values; on reading it has made the object and applied its template, and it
/// registers and connects the object afterwards. A body closes whatever it opens, on every path.
///
/// **The property block** with "ObjectFlags" belongs to the body, which asks the form for it at its place.
/// Attributes and geometry are the exception, since not every version gives them a block of their own: their
/// caller writes it before the body, and reads it before the body of a geometry, but after that of any other
/// attribute.
///
/// **Errors.** No body needs to be asked. The file keeps its last error, and the reader or writer looks at it
/// after each section: a body never clears it. A missing or malformed record takes its default and is no
/// error. A failure that the file doesn't see goes into `GetError`.
class ZEMSDK_API RecordForm {
public:
    RecordForm(const RecordForm&) = delete;
    RecordForm& operator=(const RecordForm&) = delete;

    virtual KZemSdkManager& GetManager() const = 0;

    /// The error record of the reader or writer, with the ids of that.
    virtual KError& GetError() const = 0;

protected:
    RecordForm() = default;
    virtual ~RecordForm();
};

/// The form in which a version writes. It works on the same open file as the body.
class ZEMSDK_API RecordWriteForm : public RecordForm {
public:
    /// What the host has chosen to write.
    virtual const native::KWriteSettings& GetSettings() const = 0;

    /// The whole path that the file has once it is saved; empty for one in memory.
    virtual KString GetScenePath() const;

    /// Into the open record: `count` elements of `components` numbers, whose starts lie `stride` bytes apart
    /// (0: packed). Nothing for a count below 1.
    virtual void WriteNumbers(const unsigned char* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const bool* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const int* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const float* data, int count, int components, int stride) = 0;
    virtual void WriteNumbers(const double* data, int count, int components, int stride) = 0;

    /// The property block and "ObjectFlags", into the open block.
    virtual void WriteProperties(KZemObject& object) = 0;

    /// A record of that name whose value lets a reader find the object again.
    virtual void WriteObjectKey(const char* name, const KZemObject& object) = 0;
    /// That value alone, into the open record.
    virtual void WriteObjectKey(const KZemObject& object) = 0;

    /// The object of which a reader will clone this one, so that what equals it may be left out. Null also
    /// for a reference that the file doesn't list: bodies ask this, never `KZemObject::GetReferenceTo`.
    virtual KZemObject* GetWrittenReference(const KZemObject& object) const = 0;

    /// Reports a file that couldn't be embedded. Sets the error, and native writers add a line about the file
    /// to their message. Later calls for the same path add no further lines. Pass a relative path only for a
    /// file that wasn't found.
    virtual void ReportLeftOut(const KString& path);

    /// The node whose materials and textures the indices of a geometry count, or null.
    virtual KZemNode* GetIndexedNode(const KZemNodeAttribute& geometry) const = 0;

    /// The cameras of the switcher, by the names that they have in the file.
    virtual native::KCameraCuts GetCuts(const KZemCameraSwitcher& switcher) const;

    /// Whether a parent constraint repeats the offsets of its first source in the record "Offset".
    virtual bool RepeatsParentOffsets() const = 0;

    /// Whether smoothing goes out as bools by edge with "Version" 101, and not as ints with "Version" 102.
    virtual bool WritesSmoothingAsBools() const = 0;
};

/// The form in which a version reads. Numbers need no form: `native::ReadNumbers` takes them in every one.
class ZEMSDK_API RecordReadForm : public RecordForm {
public:
    /// What the host has chosen to read.
    virtual const native::KReadSettings& GetSettings() const = 0;

    /// The property block and "ObjectFlags" of the open block, where present.
    virtual void ReadProperties(KZemObject& object) = 0;

    /// Gives a new object what the file declares common to its class.
    virtual void ApplyTemplate(KZemObject& object) = 0;

    /// The object, among those read so far, that the next record of that name stands for; null when there is
    /// none.
    virtual KZemObject* ReadObjectKey(const char* name) = 0;
    /// The same for the next value of the open record, where nothing stands for the root node but its own
    /// key.
    virtual KZemObject* ReadObjectKey() = 0;

    /// Cameras may come after their switcher.
    virtual void NoteCuts(KZemCameraSwitcher& switcher, native::KCameraCuts cuts);

    /// From now on the form reads from this file. Answers the one before.
    virtual KZem& ReadFrom(KZem& file) = 0;

    /// Whether "Closed" means periodic in a "Nurb" record of version 100 or below.
    virtual bool ReadsOldClosedNurbAsPeriodic() const = 0;
    /// Whether a "Nurb" record may hold more knots than its surface has.
    virtual bool AcceptsSurplusNurbKnots() const = 0;
};

}  // namespace zemsdk_vq_infra
