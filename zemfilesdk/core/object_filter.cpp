#include "zemfilesdk/core/object_filter.h"

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

KZemObjectFilter::~KZemObjectFilter() = default;

bool KZemObjectFilter::NotMatch(const KZemObject* object) const
{
    return !Match(object);
}

KZemNameFilter::KZemNameFilter(const char* name) : mName(name) {}

bool KZemNameFilter::Match(const KZemObject* object) const
{
    return object && mName == object->GetName();
}

}  // namespace zemsdk_vq_infra
