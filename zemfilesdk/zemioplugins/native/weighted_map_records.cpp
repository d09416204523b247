#include "zemfilesdk/zemioplugins/native/weighted_map_records_p.h"

#include <algorithm>
#include <memory>

#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kVersion = 100;
/// Limits the memory that a damaged file can use up. The mapping needs memory for each element, even if the
/// file contains no data for it.
constexpr int kMaxElements = 10000000;

constexpr const char* kSourceCount = "SourceCount";
constexpr const char* kDestinationCount = "DestinationCount";
constexpr const char* kIndexMapping = "IndexMapping";

std::unique_ptr<KZemWeightedMapping> ReadMapping(KZem& file, KError& error)
{
    const int sourceCount = file.FieldReadI(kSourceCount, 0);
    const int destinationCount = file.FieldReadI(kDestinationCount, 0);
    if (sourceCount == 0 && destinationCount == 0) return nullptr;
    if (std::min(sourceCount, destinationCount) < 0 ||
        std::max(sourceCount, destinationCount) > kMaxElements) {
        error.SetLastError(KZemReader::eFileEngineError, "Size of weighted map out of range (invalid data).");
        return nullptr;
    }

    auto mapping = std::make_unique<KZemWeightedMapping>(sourceCount, destinationCount);
    while (const KReadRecord record{file, kIndexMapping}) {
        if (file.FieldReadGetRemain() < 2) continue;
        const int source = file.FieldReadI();
        const int claimed = file.FieldReadI();
        for (int left = std::min(claimed, file.FieldReadGetRemain() / 2); left > 0; --left) {
            const int destination = file.FieldReadI();
            mapping->Add(source, destination, file.FieldReadD());
        }
    }
    return mapping;
}

}  // namespace

void WriteGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordWriteForm& form)
{
    const KZemWeightedMapping* mapping = map.GetValues();
    const int sourceCount = mapping ? mapping->GetElementCount(KZemWeightedMapping::eSource) : 0;
    file.FieldWriteI("Version", kVersion);
    form.WriteProperties(map);
    file.FieldWriteI(kSourceCount, sourceCount);
    file.FieldWriteI(kDestinationCount,
                     mapping ? mapping->GetElementCount(KZemWeightedMapping::eDestination) : 0);
    for (int source = 0; source < sourceCount; ++source) {
        const int count = mapping->GetRelationCount(KZemWeightedMapping::eSource, source);
        if (count == 0) continue;
        const KWriteRecord record(file, kIndexMapping);
        file.FieldWriteI(source);
        file.FieldWriteI(count);
        for (int i = 0; i < count; ++i) {
            const auto& relation = mapping->GetRelation(KZemWeightedMapping::eSource, source, i);
            file.FieldWriteI(relation.mIndex);
            file.FieldWriteD(relation.mWeight);
        }
    }
}

void ReadGeometryWeightedMap(KZem& file, KZemGeometryWeightedMap& map, RecordReadForm& form)
{
    form.ReadProperties(map);
    // A record without counts doesn't change the mapping, so a clone keeps the one of its original.
    if (file.FieldGetInstanceCount(kSourceCount) == 0) return;
    delete map.SetValues(ReadMapping(file, form.GetError()).release());
}

}  // namespace zemsdk_vq_infra::native
