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

/// What the options of the native readers and writers share. They have no options of their own, for those
/// stand in `KZemIOSettings`; they carry what a file says about its scene.
///
/// Ask with `dynamic_cast` whether options are native: derived classes may be registered under other parents.
class ZEMSDK_API KZemStreamOptionsZem : public KZemStreamOptions {
public:
    /// Deep clones only. They have takes and scene information of their own.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Deletes the takes, leaves the scene information to the manager, and turns every truth value on.
    void Reset() override;

    /// Replaces the takes by copies of the given ones.
    void SetTakes(const KArrayTemplate<KZemTakeInfo*>& takes);

    /// The scene information; may be null.
    KZemDocumentInfo* GetDocumentInfo() const;
    /// The options own it from now on, and destroy the one they had.
    void SetDocumentInfo(KZemDocumentInfo* info);

    /// Owned.
    KArrayTemplate<KZemTakeInfo*> mTakeInfo;

protected:
    KZemStreamOptionsZem(KZemSdkManager& manager, const char* name);
    ~KZemStreamOptionsZem() override;

    void Destruct(bool recursive, bool dependents) override;

private:
    KZemWeakPointer<KZemDocumentInfo> mDocumentInfo;
};

/// The takes and the scene information that a native reader found. The host chooses among the takes here.
class ZEMSDK_API KZemStreamOptionsZemReader : public KZemStreamOptionsZem {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsZemReader);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// By the name that the take has in the file; null when there is none.
    const KZemTakeInfo* FindTake(const char* name) const;

    /// The name of the take in which the scene opens, as the reader found it. Null in options that no reader
    /// has filled: there the import setting "Current_Take_Name" tells.
    std::shared_ptr<KString> mOpeningTake;

protected:
    void Construct(const KZemObject* from) override;
    /// Resets the options unless they are made from others.
    virtual void Construct(const KZemStreamOptionsZemReader* from);

private:
    friend class KZemImporter;

    /// What tells the importer what a host has changed here.
    std::shared_ptr<const KZemTakeSnapshot> mTakeSnapshot;
};

/// The takes and the scene information that a native writer is to write.
class ZEMSDK_API KZemStreamOptionsZemWriter : public KZemStreamOptionsZem {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsZemWriter);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// The writer's values for export options that the host hasn't set. May be null.
    std::shared_ptr<KZemThreadOptions> mDefaults;

protected:
    void Construct(const KZemObject* from) override;
    /// Always resets the options.
    virtual void Construct(const KZemStreamOptionsZemWriter* from);
};

}  // namespace zemsdk_vq_infra
