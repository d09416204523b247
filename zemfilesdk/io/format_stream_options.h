#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/io/stream_options_zem.h"

namespace zemsdk_vq_infra {

/// What the options of the formats other than the native one share. Most have no options of their own: their
/// settings stand in `KZemIOSettings`.
class ZEMSDK_API KZemStreamOptionsFormat : public KZemStreamOptions {
public:
    /// Deep clones only.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    KZemStreamOptionsFormat(KZemSdkManager& manager, const char* name);

    /// Resets the options unless they are made from others.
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
    /// Leaves the options as they are.
    void Reset() override {}
};

/// The options for writing HRL files.
class ZEMSDK_API KZemStreamOptionsHrlWriter : public KZemStreamOptionsFormat {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsHrlWriter);

public:
    /// Leaves the options as they are.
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
    /// Sets the frame rate to 30 a second.
    void Reset() override;

    /// For hosts; the writer doesn't read it, and a clone doesn't take it.
    KTime::ETimeMode mFrameRate = KTime::eRateDefault;
};

// Motion files.

/// A skeleton definition that a host's reader or writer of motions keeps with its options. The library never
/// calls it.
class ZEMSDK_API KZemAsfSceneInterface {
public:
    virtual void Destroy() = 0;
    virtual ~KZemAsfSceneInterface() = default;
};

/// What the options for reading and for writing motions share.
class ZEMSDK_API KZemStreamOptionsMotion : public KZemStreamOptionsFormat {
public:
    /// The clone has the same time mode and shares the ASF scene.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Takes the global time mode and its frame rate, and forgets the ASF scene.
    void Reset() override;

    KZemAsfSceneInterface* GetASFScene() const { return mAsfScene; }
    /// `owned` is only noted, as "ASF SCENE OWNED": releasing the scene is always left to the host.
    void SetASFScene(KZemAsfSceneInterface* scene, bool owned = false);

    KTime::ETimeMode GetTimeMode() const { return mTimeMode; }
    /// Sets "FRAME RATE" too. The custom rate counts with the default mode only; with a rate of 0 that is the
    /// global mode.
    void SetTimeMode(KTime::ETimeMode mode, double customFrameRate = 0.0);
    double GetFrameRate() const;
    /// The length of one frame; 0 when there is neither a time mode nor a frame rate.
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

/// The options for a host's own reader of motion files.
class ZEMSDK_API KZemStreamOptionsMotionReader : public KZemStreamOptionsMotion {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsMotionReader);

protected:
    bool ConstructProperties(bool forceSet) override;
};

/// A native writer that is given these in place of its own options writes animation only.
class ZEMSDK_API KZemStreamOptionsMotionWriter : public KZemStreamOptionsMotion {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsMotionWriter);

protected:
    bool ConstructProperties(bool forceSet) override;
};

// Packages of asset libraries. Both classes are registered under `KZemStreamOptions`, and their clones take
// the options only: no takes, no scene information and none of the members here.

/// The options for reading packages of asset libraries.
class ZEMSDK_API KZemStreamOptionsQVDDataReader : public KZemStreamOptionsZemReader {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsQVDDataReader);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// The package stays the caller's.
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

/// The options for writing packages of asset libraries.
class ZEMSDK_API KZemStreamOptionsQVDDataWriter : public KZemStreamOptionsZemWriter {
    KZEM_DECLARE_OBJECT(KZemStreamOptionsQVDDataWriter);

public:
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// The package stays the caller's.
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
    /// Resets the options unless they are made from others.
    void Construct(const KZemObject* from) override;

private:
    void* mPackage = nullptr;
    bool mReadOnly = false;
    bool mSystemLibrary = false;
    KString mUserId;
};

}  // namespace zemsdk_vq_infra
