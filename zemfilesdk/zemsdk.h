// zemfilesdk/zemsdk.h
#pragma once

/// The one header that a host needs.
#include "zemfilesdk/export.h"
