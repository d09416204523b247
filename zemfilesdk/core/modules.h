#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

// Modules of classes. The `Module_...Init` functions register those classes of a module that aren't
// registered yet. You don't have to call them, because the first SDK manager does. The `Module_...Release`
// functions do nothing, because the last SDK manager releases all classes. All of these functions return
// true.

ZEMSDK_API bool Module_3DInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_3DRelease(KZemSdkManager* manager);
ZEMSDK_API bool Module_ProcessorsInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_ProcessorsRelease(KZemSdkManager* manager);
ZEMSDK_API bool Module_ImageInit(KZemSdkManager* manager);
ZEMSDK_API bool Module_ImageRelease(KZemSdkManager* manager);

}  // namespace zemsdk_vq_infra
