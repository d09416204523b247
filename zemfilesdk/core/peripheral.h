#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// The base class of streams through which a peripheral reads and writes the content of objects. The
/// functions of this class itself always fail.
class ZEMSDK_API KZemStream {
public:
    enum EStreamState {
        eClosed = 0,
        eOpen = 1,
        eDiscarded = 2,
    };

    virtual ~KZemStream();
    virtual EStreamState GetState();
    virtual bool Open(void* data);
    virtual bool Close();
    /// Closes the stream and deletes its content.
    virtual bool Discard();
    /// Returns the number of bytes written. If it is less than `size`, writing has failed.
    virtual int Write(const void* data, int size);
    virtual int Read(void* data, int size) const;
};

/// Stores the unloaded content of objects, such as the control points of meshes. The host can set a
/// peripheral for each document with `KZemDocument::SetPeripheral`. Without a peripheral, all content stays
/// in memory.
class ZEMSDK_API KZemPeripheral {
public:
    virtual ~KZemPeripheral();
    /// Deletes all stored content.
    virtual bool ResetStorage() = 0;
    virtual bool OffloadContent(KZemObject* object) = 0;
    virtual bool ReloadContent(KZemObject* object) = 0;
    virtual bool CanOffloadContent(KZemObject* object) = 0;
    virtual bool CanReloadContent(KZemObject* object) = 0;
    /// Hosts can call `BeginContentChange` before they load or unload several objects, and `EndContentChange`
    /// afterwards, so that a peripheral can prepare for this. The library itself doesn't call these
    /// functions.
    virtual void BeginContentChange();
    virtual void EndContentChange();
};

/// Stores nothing, so the content of an object is lost when it is unloaded.
class ZEMSDK_API NullPeripheral : public KZemPeripheral {
public:
    bool ResetStorage() override { return true; }
    bool OffloadContent(KZemObject*) override { return true; }
    bool ReloadContent(KZemObject*) override { return false; }
    bool CanOffloadContent(KZemObject* object) override { return object != nullptr; }
    bool CanReloadContent(KZemObject*) override { return false; }
};

/// A shared `NullPeripheral`.
extern ZEMSDK_API KZemPeripheral* NULL_PERIPHERAL;
/// A shared `TempFilePeripheral`, which stores content in temporary files.
extern ZEMSDK_API KZemPeripheral* TMPFILE_PERIPHERAL;

}  // namespace zemsdk_vq_infra
