#pragma once

#include <memory>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/scene/take_info.h"

namespace zemsdk_vq_infra {

class KZemDocumentInfo;
class KZemImporter;
class KZemThreadOptions;
struct KZemTakeSnapshot;

/// Base class of the options for native files. The objects contain the takes and the scene information of a
/// file. The options themselves are in `KZemIOSettings`.
///
/// To find out whether options are for native files, use `dynamic_cast` to this class. `Is` can return false
/// for them, since derived classes can be registered with another parent class.
class ZEMSDK_API KZemStreamOptionsZem : public KZemStreamOptions {
public:
    /// Returns a deep clone with its own takes and scene information. Returns null for other clone types.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Deletes the takes, and sets boolean options to true. Also removes the scene information, but doesn't
    /// destroy it.
    void Reset() override;

    /// Replaces the takes with copies of `takes`.
    void SetTakes(const KArrayTemplate<KZemTakeInfo*>& takes);

    /// Returns the scene information, or null if there is none.
    KZemDocumentInfo* GetDocumentInfo() const;
    /// Sets the scene information, and destroys the previous `KZemDocumentInfo`. This object owns `info`,
    /// which can be null.
    void SetDocumentInfo(KZemDocumentInfo* info);

    /// The takes of the file, which this object owns.
    KArrayTemplate<KZemTakeInfo*> mTakeInfo;

protected:
    KZemStreamOptionsZem(KZemSdkManager& manager, const char* name);
    ~KZemStreamOptionsZem() override;

    void Destruct(bool recursive, bool dependents) override;

private:
    KZemWeakPointer<KZemDocumentInfo> mDocumentInfo;
};

/// Options for reading a native file, with the takes and the scene information that the file contains. The
/// host can choose here which takes are imported (see `KZemTakeInfo::mSelected`).
class ZEMSDK_API KZemStreamOptionsZemReader : public KZemStreamOptionsZem {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsZemReader);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Returns the take with this name in the file (`KZemTakeInfo::mName`), or null if there is none.
    const KZemTakeInfo* FindTake(const char* name) const;

    /// The name of the take that is current after the import. If no reader has filled these options, the
    /// pointer is null, and the import option "Current_Take_Name" contains the name.
    std::shared_ptr<KString> mOpeningTake;

protected:
    void Construct(const KZemObject* from) override;
    /// Resets the options if `from` is null. Otherwise they are a clone of `from`, and keep the copied
    /// values.
    virtual void Construct(const KZemStreamOptionsZemReader* from);

private:
    friend class KZemImporter;

    /// The takes as they were when the importer last updated these options. The importer compares them with
    /// `mTakeInfo` to find out what the host has changed since.
    std::shared_ptr<const KZemTakeSnapshot> mTakeSnapshot;
};

/// Options for writing a native file. The library's own writers ignore the takes and the scene information in
/// this object: they write those of the document.
class ZEMSDK_API KZemStreamOptionsZemWriter : public KZemStreamOptionsZem {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsZemWriter);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Values for export options that the host hasn't set. Null if the writer has no such values.
    std::shared_ptr<KZemThreadOptions> mDefaults;

protected:
    void Construct(const KZemObject* from) override;
    /// Resets the options, even if this object is a clone of `from`.
    virtual void Construct(const KZemStreamOptionsZemWriter* from);
};

}  // namespace zemsdk_vq_infra
