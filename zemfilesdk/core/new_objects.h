#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// While one stands, the objects that are made belong to nobody yet: an exception that leaves its scope
/// destroys them, with their connections. Nothing in the scope may call a host.
class ZEMSDK_API KZemNewObjects {
public:
    explicit KZemNewObjects(KZemSdkManager& manager);
    KZemNewObjects(const KZemNewObjects&) = delete;
    KZemNewObjects& operator=(const KZemNewObjects&) = delete;
    ~KZemNewObjects();

private:
    KZemSdkManager& mManager;
    const uint64_t mFirstId;
    const int mExceptionCount;
};

}  // namespace zemsdk_vq_infra
