#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The settings that travel with one read or one write. The options are the object's properties, of any
/// number and type; each format's class adds its own.
class ZEMSDK_API KZemStreamOptions : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemStreamOptions);

public:
    /// A deep clone has the options that its class gives it, with the values of this object's.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Truth values, numbers, texts and times become false, 0 or empty; options of other types stay.
    virtual void Reset();

    /// The first of exactly that name, at any depth; invalid when there is none.
    KZemProperty GetOption(const char* name) const;
    KZemProperty GetOption(const KString& name) const { return GetOption(name.Buffer()); }
    /// Copies the value into the top-level option of the same name; false when there is none.
    bool SetOption(KZemProperty option);
    /// Copies the values of options with the same names and types in the same order. False at the first pair
    /// that differs; what was copied before it stays.
    bool CopyFrom(const KZemStreamOptions* source);
};

}  // namespace zemsdk_vq_infra
