#pragma once

#include "zemfilesdk/zemioplugins/native/switched_settings_p.h"

namespace zemsdk_vq_infra::native {

/// The export settings of a write with motion options: while it lives, animation is on and the rest is off.
class KMotionSettings : public KSwitchedSettings {
public:
    KMotionSettings();
};

}  // namespace zemsdk_vq_infra::native
