#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// A byte stream for the content of objects.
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
    /// Closes the stream and destroys what it held.
    virtual bool Discard();
    /// The number of bytes written; fewer than asked for is a failure.
    virtual int Write(const void* data, int size);
    virtual int Read(void* data, int size) const;
};

/// Where objects put their bulky content when it leaves memory. A document has one, set by the host.
class ZEMSDK_API KZemPeripheral {
public:
    virtual ~KZemPeripheral();
    /// Forgets everything stored.
    virtual bool ResetStorage() = 0;
    virtual bool OffloadContent(KZemObject* object) = 0;
    virtual bool ReloadContent(KZemObject* object) = 0;
    virtual bool CanOffloadContent(KZemObject* object) = 0;
    virtual bool CanReloadContent(KZemObject* object) = 0;
    /// Around several moves of content, for peripherals that gain from it.
    virtual void BeginContentChange();
    virtual void EndContentChange();
};

/// Content given to it is gone.
class ZEMSDK_API NullPeripheral : public KZemPeripheral {
public:
    bool ResetStorage() override { return true; }
    bool OffloadContent(KZemObject*) override { return true; }
    bool ReloadContent(KZemObject*) override { return false; }
    bool CanOffloadContent(KZemObject* object) override { return object != nullptr; }
    bool CanReloadContent(KZemObject*) override { return false; }
};

/// A `NullPeripheral` for all.
extern ZEMSDK_API KZemPeripheral* NULL_PERIPHERAL;
/// Keeps content in a temporary file.
extern ZEMSDK_API KZemPeripheral* TMPFILE_PERIPHERAL;

}  // namespace zemsdk_vq_infra
