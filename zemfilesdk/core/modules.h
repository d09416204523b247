#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

// Register the classes of a module, as the first manager does; those that are registered already stay as they
// are. The releases have nothing to do: the last manager releases all classes. All answer true.

ZEMSDK_API bool Module_3DInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_3DRelease(KZemSdkManager* manager);
ZEMSDK_API bool Module_ProcessorsInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_ProcessorsRelease(KZemSdkManager* manager);
ZEMSDK_API bool Module_ImageInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_ImageRelease(KZemSdkManager* manager);

}  // namespace zemsdk_vq_infra
