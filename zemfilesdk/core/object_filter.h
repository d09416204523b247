#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// The base class of filters that select objects by a condition.
class ZEMSDK_API KZemObjectFilter {
public:
    virtual ~KZemObjectFilter();
    virtual bool Match(const KZemObject* object) const = 0;
    virtual bool NotMatch(const KZemObject* object) const;
};

/// Selects the objects whose current name is exactly `name`.
class ZEMSDK_API KZemNameFilter : public KZemObjectFilter {
public:
    explicit KZemNameFilter(const char* name);
    bool Match(const KZemObject* object) const override;

private:
    KString mName;
};

}  // namespace zemsdk_vq_infra
