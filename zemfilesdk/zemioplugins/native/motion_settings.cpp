/*
 * Hands the base class nine export setting paths, each with a value: true for the path that ends
 * in `Animation`, false for the other eight; the class adds no state of its own.
 */
#include "zemfilesdk/zemioplugins/native/motion_settings_p.h"

namespace zemsdk_vq_infra::native {

KMotionSettings::KMotionSettings()
    : KSwitchedSettings({
          {"Export|AdvOptGrp|Zem|Model", false},
          {"Export|AdvOptGrp|Zem|Material", false},
          {"Export|AdvOptGrp|Zem|Texture", false},
          {"Export|AdvOptGrp|Zem|Shape", false},
          {"Export|AdvOptGrp|Zem|Gobo", false},
          {"Export|AdvOptGrp|Zem|Pivot", false},
          {"Export|AdvOptGrp|Zem|Global_Settings", false},
          {"Export|AdvOptGrp|Zem|EMBEDDED", false},
          {"Export|AdvOptGrp|Zem|Animation", true},
      })
{
}

}  // namespace zemsdk_vq_infra::native
