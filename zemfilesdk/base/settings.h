#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Settings of the machine and its user. Only one thread at a time may call these functions.

/// Returns the number of serial ports.
///
/// The first call reads the setting "AvailablePorts" from the file `@Application.txt`, where `@` represents
/// the computer's name and a dot. The setting is a list of port numbers, such as "1,3,4", or "Test" to ask
/// the system at each call. If the setting is missing, the function adds it to the file, with the value
/// "Test".
ZEMSDK_API int KLib_GetSerialDeviceCount();

/// Returns the port number of the serial port at `index`, or -1 if the index is out of range. The ports are
/// sorted by port number. Call `KLib_GetSerialDeviceCount` first, because only that function reads the
/// setting "AvailablePorts".
ZEMSDK_API int KLib_GetSerialDevicePortNumber(int index);

/// Reads from the user's settings whether tool tips are enabled. If there is no such setting, returns false
/// and leaves `enabled` unchanged.
ZEMSDK_API bool KLib_GetToolTipsEnabled(bool& enabled);

/// Enables or disables tool tips in the user's settings. This works only if the last successful call of
/// `KLib_GetToolTipsEnabled` reported that they are enabled. Otherwise, does nothing and returns false.
ZEMSDK_API bool KLib_SetToolTipsEnabled(bool enabled);

}  // namespace zemsdk_vq_infra
