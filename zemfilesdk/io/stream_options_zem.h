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
/// Use `dynamic_cast` to find out whether options have this class. `Is` can return false, since derived
/// classes can be registered with another parent class.
class ZEMSDK_API KZemStreamOptionsZem : public KZemStreamOptions {
public:
    /// Supports only deep clones, which have their own takes and scene information. Returns null for other
    /// types.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Deletes the takes, and sets boolean options to true. Also removes the scene information, but doesn't
    /// destroy it.
    void Reset() override;

    /// Replaces the takes with copies of `takes`.
    void SetTakes(const KArrayTemplate<KZemTakeInfo*>& takes);

    /// Returns the scene information, or null if there is none.
    KZemDocumentInfo* GetDocumentInfo() const;
    /// Replaces the scene information, and destroys the previous one. This object owns `info`, which can be
    /// null.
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
/// host can choose here which takes are imported.
class ZEMSDK_API KZemStreamOptionsZemReader : public KZemStreamOptionsZem {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsZemReader);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Returns the take with this name in the file, or null if there is none.
    const KZemTakeInfo* FindTake(const char* name) const;

    /// The name of the take that is current after the import. Null if no reader has filled these options. The
    /// import option "Current_Take_Name" then contains the name.
    std::shared_ptr<KString> mOpeningTake;

protected:
    void Construct(const KZemObject* from) override;
    /// Resets the options if `from` is null. Otherwise they are a clone and keep their values.
    virtual void Construct(const KZemStreamOptionsZemReader* from);

private:
    friend class KZemImporter;

    /// An earlier state of the takes. The importer compares the takes with it to find out what the host has
    /// changed.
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
    /// Resets the options, even if they are a clone.
    virtual void Construct(const KZemStreamOptionsZemWriter* from);
};

}  // namespace zemsdk_vq_infra
