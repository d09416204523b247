#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/io/stream_options_zem.h"

namespace zemsdk_vq_infra {

/// Base class for the options of all formats except the native one. The library's own readers and writers for
/// these formats ignore such objects: set their options in `KZemIOSettings`.
class ZEMSDK_API KZemStreamOptionsFormat : public KZemStreamOptions {
public:
    /// Creates a deep clone. Returns null if `type` isn't `eDeepClone`.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    KZemStreamOptionsFormat(KZemSdkManager& manager, const char* name);

    /// Resets the options if `from` is null. Otherwise they are a clone of `from`, and aren't reset.
    void Construct(const KZemObject* from) override;
};

/// The options for reading WXS files.
class ZEMSDK_API KZemStreamOptionswxsReader : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionswxsReader);
};

/// The options for writing WXS files.
class ZEMSDK_API KZemStreamOptionswxsWriter : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionswxsWriter);
};

/// The options for reading HRL files.
class ZEMSDK_API KZemStreamOptionsHrlReader : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsHrlReader);

public:
    /// Does nothing, so options that the host has added keep their values.
    void Reset() override {}
};

/// The options for writing HRL files.
class ZEMSDK_API KZemStreamOptionsHrlWriter : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsHrlWriter);

public:
    /// Does nothing, so options that the host has added keep their values.
    void Reset() override {}
};

/// The options for reading OBJ files.
class ZEMSDK_API KZemStreamOptionsObjReader : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsObjReader);
};

/// The options for writing OBJ files.
class ZEMSDK_API KZemStreamOptionsObjWriter : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsObjWriter);
};

/// The options for reading Collada files.
class ZEMSDK_API KZemStreamOptionsColladaReader : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsColladaReader);
};

/// The options for writing Collada files.
class ZEMSDK_API KZemStreamOptionsColladaWriter : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsColladaWriter);

public:
    /// Sets `mFrameRate` to 30 frames per second.
    void Reset() override;

    /// Not used by the library, and not copied by `Clone`. To choose the frame rate of Collada files, set the
    /// option "FrameRate" in `KZemIOSettings`.
    KTime::ETimeMode mFrameRate = KTime::eRateDefault;
};

// Motion files.

/// Interface for the skeleton of an ASF file. A host's own reader or writer of motion files can store such an
/// object in its options. The library never calls the functions of this interface.
class ZEMSDK_API KZemAsfSceneInterface {
public:
    virtual void Destroy() = 0;
    virtual ~KZemAsfSceneInterface() = default;
};

/// Base class for the options of motion files. The library has no readers or writers for such files, but
/// hosts can add their own.
class ZEMSDK_API KZemStreamOptionsMotion : public KZemStreamOptionsFormat {
public:
    /// Creates a deep clone with the same time mode. The clone refers to the same ASF scene, which isn't
    /// copied.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Resets the options, removes the ASF scene, and uses the global time mode and frame rate of `KTime`.
    void Reset() override;

    KZemAsfSceneInterface* GetASFScene() const { return mAsfScene; }
    /// Sets the ASF scene. The host has to destroy it, even if `owned` is true: this value is only stored in
    /// the option "ASF SCENE OWNED".
    void SetASFScene(KZemAsfSceneInterface* scene, bool owned = false);

    KTime::ETimeMode GetTimeMode() const { return mTimeMode; }
    /// Sets the time mode, and sets the option "FRAME RATE" to the frame rate of this mode.
    ///
    /// If `mode` is `eRateDefault`, uses the frame rate `customFrameRate` instead, or the global time mode of
    /// `KTime` if `customFrameRate` is 0.
    void SetTimeMode(KTime::ETimeMode mode, double customFrameRate = 0.0);
    double GetFrameRate() const;
    /// Returns the duration of one frame. Returns 0 if neither a time mode nor a frame rate is set.
    KTime GetFramePeriod() const;

    int GetFrameCount() const;
    void SetFrameCount(int count);
    KTime GetStart() const;
    void SetStart(KTime start);

protected:
    KZemStreamOptionsMotion(KZemSdkManager& manager, const char* name);

private:
    KZemAsfSceneInterface* mAsfScene = nullptr;
    KTime::ETimeMode mTimeMode = KTime::eRateDefault;
};

/// The options for reading motion files, for readers that hosts implement themselves.
class ZEMSDK_API KZemStreamOptionsMotionReader : public KZemStreamOptionsMotion {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsMotionReader);

protected:
    bool ConstructProperties(bool forceSet) override;
};

/// The options for writing motion files, for writers that hosts implement themselves. If you pass them to a
/// native writer, it writes nodes and their animation, but no geometry, materials or media.
class ZEMSDK_API KZemStreamOptionsMotionWriter : public KZemStreamOptionsMotion {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsMotionWriter);

protected:
    bool ConstructProperties(bool forceSet) override;
};

// Packages of asset libraries. In the library's own class tree (`kZemClassId`), the parent of both classes is
// `KZemStreamOptions`, not their C++ base class. Clones of these objects only contain the options themselves:
// no takes, no scene information, and none of the values that the functions below set.

/// The options for reading packages of asset libraries, for readers that hosts implement themselves.
class ZEMSDK_API KZemStreamOptionsQVDDataReader : public KZemStreamOptionsZemReader {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsQVDDataReader);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Stores a pointer to the package, which the caller has to delete.
    void SetQVDDataPackage(void* package) { mPackage = package; }
    void* GetQVDDataPackage() const { return mPackage; }
    void WantDemandLoad(bool demandLoad) { mDemandLoad = demandLoad; }
    bool WantDemandLoad() const { return mDemandLoad; }
    void SetCachePath(KString path) { mCachePath = path; }
    KString GetCachePath() const { return mCachePath; }
    void SetForWrite(bool forWrite) { mForWrite = forWrite; }
    bool ForWrite() const { return mForWrite; }

private:
    void* mPackage = nullptr;
    bool mDemandLoad = false;
    KString mCachePath;
    bool mForWrite = false;
};

/// The options for writing packages of asset libraries, for writers that hosts implement themselves.
class ZEMSDK_API KZemStreamOptionsQVDDataWriter : public KZemStreamOptionsZemWriter {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsQVDDataWriter);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Stores a pointer to the package, which the caller has to delete.
    virtual void SetQVDDataPackage(void* package) { mPackage = package; }
    virtual void* GetQVDDataPackage() const { return mPackage; }
    virtual void SetReadOnly(bool readOnly) { mReadOnly = readOnly; }
    virtual bool GetReadOnly() const { return mReadOnly; }
    virtual void SetSystemLib(bool systemLibrary) { mSystemLibrary = systemLibrary; }
    virtual bool GetSystemLib() const { return mSystemLibrary; }
    virtual void SetUserID(KString id) { mUserId = id; }
    virtual KString GetUserID() const { return mUserId; }

protected:
    using KZemStreamOptionsZemWriter::Construct;
    /// Resets the options if `from` is null. Otherwise they are a clone of `from`, and aren't reset.
    void Construct(const KZemObject* from) override;

private:
    void* mPackage = nullptr;
    bool mReadOnly = false;
    bool mSystemLibrary = false;
    KString mUserId;
};

}  // namespace zemsdk_vq_infra
