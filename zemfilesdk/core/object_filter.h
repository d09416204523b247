#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// A predicate over objects.
class ZEMSDK_API KZemObjectFilter {
public:
    virtual ~KZemObjectFilter();
    virtual bool Match(const KZemObject* object) const = 0;
    virtual bool NotMatch(const KZemObject* object) const;
};

/// Objects whose current name is exactly the given one.
class ZEMSDK_API KZemNameFilter : public KZemObjectFilter {
public:
    explicit KZemNameFilter(const char* name);
    bool Match(const KZemObject* object) const override;

private:
    KString mName;
};

}  // namespace zemsdk_vq_infra
