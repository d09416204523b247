#pragma once

#include "zemfilesdk/attributes/statistics.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The statistics of a native file: the number of objects of each type.
class ZEMSDK_API KZemStatisticsZem : public KZemStatistics {
public:
    bool AddItem(KString& name, int count) override { return AppendItem(name.Buffer(), count); }
};

}  // namespace zemsdk_vq_infra
