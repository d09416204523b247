#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// Destroys new objects if an exception is thrown before all of them are complete.
///
/// Create a `KZemNewObjects` before you create several objects that belong together. If an exception leaves
/// the scope, the destructor destroys the objects that the current thread has created in this scope, with
/// their connections. Don't call functions of the host in this scope.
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
