#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Options for a single import or export. Each option is a property of this object. Formats with options of
/// their own derive a class that adds them.
class ZEMSDK_API KZemStreamOptions : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemStreamOptions);

public:
    /// Copies the options. A deep clone contains only the options that its class defines, and not those that
    /// were added to this object afterwards.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Sets booleans to false, numbers and times to 0, and strings to empty. Options of other types stay
    /// unchanged.
    virtual void Reset();

    /// Returns the first option with this name, which can also be a nested option. Returns an invalid
    /// property if there is none.
    KZemProperty GetOption(const char* name) const;
    KZemProperty GetOption(const KString& name) const { return GetOption(name.Buffer()); }
    /// Copies the value of `option` to this object's option with the same name. Returns false if this object
    /// has no such option at the top level.
    bool SetOption(KZemProperty option);
    /// Copies the values of all options of this object from `source`, which needs options with the same names
    /// and types in the same order. At the first difference, the function stops and returns false, but keeps
    /// the values that it has already copied.
    bool CopyFrom(const KZemStreamOptions* source);
};

}  // namespace zemsdk_vq_infra
