#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element.h"
#include "zemfilesdk/shading/binding/binding_table_entry.h"

namespace zemsdk_vq_infra {

class KZemLayerContainer;

/// Reads and writes one side of a binding table entry: its source or its destination. Each subclass supports
/// one entry type. The entry can be null. Otherwise it must exist as long as the view.
///
/// A view is valid if its side of the entry has the entry type that the view's class supports. An invalid
/// view returns empty names, and doesn't change the entry.
class ZEMSDK_API KZemEntryView {
public:
    static constexpr const char* sEntryType = "ZemUnknownEntry";

    /// Creates a view of the entry's source if `asSource` is set, and otherwise of its destination. If
    /// `create` is set, also makes the view valid (see `Create`). The constructors of the subclasses have the
    /// same parameters.
    KZemEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    virtual ~KZemEntryView();

    virtual bool IsValid() const;
    /// Makes the view valid: sets the entry type of the source or destination to the one that the view's
    /// class supports. Returns false if the entry is null.
    virtual bool Create();
    virtual const char* EntryType() const;

protected:
    const char* GetName() const { return IsValid() ? GetNameOfAnyType() : ""; }
    void SetName(const char* name);
    const char* GetNameOfAnyType() const;
    void SetNameOfAnyType(const char* name);

private:
    bool mAsSource;
    KZemBindingTableEntry* mEntry;
};

/// A view of a source or destination that is a property of the shaded object. Reads and writes the
/// hierarchical name by which the entry refers to the property.
class ZEMSDK_API KZemPropertyEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemPropertyEntry";

    KZemPropertyEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetProperty() const { return GetName(); }
    void SetProperty(const char* name) { SetName(name); }
};

/// A view of a source or destination that is another binding table. Reads and writes the name by which the
/// entry refers to the table.
class ZEMSDK_API KZemBindingsEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemBindingsEntry";

    KZemBindingsEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetBindingTableName() const { return GetName(); }
    void SetBindingTableName(const char* name) { SetName(name); }
};

/// A view of a source or destination that is a constant of the implementation. Reads and writes the name by
/// which the entry refers to the constant.
class ZEMSDK_API KZemConstantEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemConstantEntry";

    KZemConstantEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetConstantName() const { return GetName(); }
    void SetConstantName(const char* name) { SetName(name); }
};

/// A view of a source or destination that is a binding operator of the implementation. Reads and writes the
/// name by which the entry refers to the operator. This is the operator's "TargetName".
class ZEMSDK_API KZemOperatorEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemOperatorEntry";

    KZemOperatorEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetOperatorName() const { return GetName(); }
    void SetOperatorName(const char* name) { SetName(name); }
};

/// A view of a source or destination that is a shader parameter. Reads and writes the name by which the entry
/// refers to the parameter.
class ZEMSDK_API KZemMentalShaderParameterView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemMentalShaderParameterEntry";

    KZemMentalShaderParameterView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetParameter() const { return GetName(); }
    void SetParameter(const char* name) { SetName(name); }
};

/// A view of a source or destination that is a layer element. The entry refers to the element by a name such
/// as "0,2,0": the layer index, the type of the element, and 1 for UVs or 0 for other elements.
class ZEMSDK_API KZemLayerEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "ZemLayerEntry";
    static constexpr const char* sDelimiter = ",";

    KZemLayerEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    void SetLayerElement(int layer, KZemLayerElement::ELayerElementType type, bool isUV);
    /// Reads the layer index, the type and the UV flag from the name. Leaves the arguments unchanged if the
    /// name doesn't have these three parts.
    void GetLayerElement(int& layer, KZemLayerElement::ELayerElementType& type, bool& isUV) const;
    /// Returns the element of `container` to which the name refers, or null if there is none.
    KZemLayerElement* GetLayerElement(KZemLayerContainer* container) const;
};

/// A view of a source or destination that is the semantic of a shader parameter. The semantic can end with an
/// index, such as "TEXCOORD1". Unlike other views, this view also works if the entry has a different entry
/// type.
class ZEMSDK_API KZemSemanticEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "ZemSemanticEntry";

    KZemSemanticEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    void SetSemantic(const char* semantic) { SetNameOfAnyType(semantic); }
    /// Returns the semantic with or without its index. Digits at the end are an index only if at least two
    /// characters precede them.
    KString GetSemantic(bool withIndex = true) const;
    /// Returns the index at the end of the semantic, or 0 if there is none.
    int GetIndex() const;
};

}  // namespace zemsdk_vq_infra
