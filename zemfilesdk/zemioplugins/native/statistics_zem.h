#pragma once

#include "zemfilesdk/attributes/statistics.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The statistics that a native reader fills: the number of objects of each type word.
class ZEMSDK_API KZemStatisticsZem : public KZemStatistics {
public:
    bool AddItem(KString& name, int count) override { return AppendItem(name.Buffer(), count); }
};

}  // namespace zemsdk_vq_infra
