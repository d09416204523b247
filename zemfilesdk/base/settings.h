#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Settings of the machine and its user. One thread at a time.

/// How many serial ports there are.
///
/// The first call looks into the settings file "@Application.txt": "AvailablePorts" is a list of port numbers
/// ("1,3,4"), or "Test", the default that it writes there, to ask the system each time.
ZEMSDK_API int KLib_GetSerialDeviceCount();

/// The number of a port, ascending by index; -1 when there is no such port.
ZEMSDK_API int KLib_GetSerialDevicePortNumber(int index);

/// Whether the user wants tool tips. False, with `enabled` as it was, when nothing says so.
ZEMSDK_API bool KLib_GetToolTipsEnabled(bool& enabled);

/// Writes nothing unless the last KLib_GetToolTipsEnabled found them on.
ZEMSDK_API bool KLib_SetToolTipsEnabled(bool enabled);

}  // namespace zemsdk_vq_infra
