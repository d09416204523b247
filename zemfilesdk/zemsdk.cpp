// Hosts that are built with Microsoft's compiler import the inline functions of exported classes. The library
// exports these functions only if at least one of its sources includes their header. So this source includes
// all installed headers.
#include "zemfilesdk/zemsdk.h"
