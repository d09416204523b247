#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// One kind of problem that a user should hear of, with the details that were raised against it, each once.
class ZEMSDK_API AccumulatorEntry {
public:
    /// Bits, so that a filter can ask for several.
    enum AEClass : int32_t { eError = 1, eWarning = 2, eInformation = 4 };

    /// An empty detail is none.
    AccumulatorEntry(AEClass entryClass, const char* name, const char* description, const char* detail = "",
                     bool muted = true);
    AccumulatorEntry(const AccumulatorEntry& other, bool skipDetails = false);
    AccumulatorEntry& operator=(const AccumulatorEntry&) = delete;
    ~AccumulatorEntry();

    AEClass GetClass() const { return mClass; }
    KString GetName() const { return mName; }
    KString GetDescription() const { return mDescription; }
    int GetDetailsCount() const;
    /// Null out of range.
    const KString* GetDetail(int index) const;
    /// Nothing was raised against it, so it isn't logged.
    bool IsMuted() const { return mIsMuted; }

private:
    friend class KZemUserNotification;
    class Details;

    void Mute(bool muted) { mIsMuted = muted; }
    Details& GetDetails();
    /// The index of the detail; -1 when it is empty or there already.
    int AddDetail(const KString& detail);

    bool mIsMuted;
    AEClass mClass;
    KString mName;
    KString mDescription;
    std::unique_ptr<Details> mDetails;
};

}  // namespace zemsdk_vq_infra
