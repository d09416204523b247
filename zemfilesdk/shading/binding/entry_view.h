#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element.h"
#include "zemfilesdk/shading/binding/binding_table_entry.h"

namespace zemsdk_vq_infra {

class KZemLayerContainer;

/// Looks at one side of an entry as one kind of thing. The entry may be null, and must outlive the view.
///
/// A view is valid while its side has the entry type of the view's class. One that isn't reads as empty and
/// ignores what is written.
class ZEMSDK_API KZemEntryView {
public:
    static constexpr const char* sEntryType = "ZemUnknownEntry";

    /// With `create`, here and in every subclass, the side gets the entry type of the class.
    KZemEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    virtual ~KZemEntryView();

    virtual bool IsValid() const;
    /// Gives the side the entry type of the view. False without an entry.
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

/// A property of the object that is shaded, by its hierarchical name.
class ZEMSDK_API KZemPropertyEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemPropertyEntry";

    KZemPropertyEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetProperty() const { return GetName(); }
    void SetProperty(const char* name) { SetName(name); }
};

/// Another binding table.
class ZEMSDK_API KZemBindingsEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemBindingsEntry";

    KZemBindingsEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetBindingTableName() const { return GetName(); }
    void SetBindingTableName(const char* name) { SetName(name); }
};

/// A constant of the implementation.
class ZEMSDK_API KZemConstantEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemConstantEntry";

    KZemConstantEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetConstantName() const { return GetName(); }
    void SetConstantName(const char* name) { SetName(name); }
};

/// A binding operator of the implementation, by its "TargetName".
class ZEMSDK_API KZemOperatorEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemOperatorEntry";

    KZemOperatorEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetOperatorName() const { return GetName(); }
    void SetOperatorName(const char* name) { SetName(name); }
};

/// A parameter of a shader.
class ZEMSDK_API KZemMentalShaderParameterView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "KZemMentalShaderParameterEntry";

    KZemMentalShaderParameterView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    const char* GetParameter() const { return GetName(); }
    void SetParameter(const char* name) { SetName(name); }
};

/// An element of a layer, written as layer, element type and UV flag: "0,2,0".
class ZEMSDK_API KZemLayerEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "ZemLayerEntry";
    static constexpr const char* sDelimiter = ",";

    KZemLayerEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    void SetLayerElement(int layer, KZemLayerElement::ELayerElementType type, bool isUV);
    /// Leaves all three as they are unless the name has three parts.
    void GetLayerElement(int& layer, KZemLayerElement::ELayerElementType& type, bool& isUV) const;
    /// Null when the container has no such element.
    KZemLayerElement* GetLayerElement(KZemLayerContainer* container) const;
};

/// A semantic, which may end in an index: "TEXCOORD1". Reads and writes a side of any entry type.
class ZEMSDK_API KZemSemanticEntryView : public KZemEntryView {
public:
    static constexpr const char* sEntryType = "ZemSemanticEntry";

    KZemSemanticEntryView(KZemBindingTableEntry* entry, bool asSource, bool create = false);
    const char* EntryType() const override;

    void SetSemantic(const char* semantic) { SetNameOfAnyType(semantic); }
    /// Digits at the end are an index only behind two or more other characters.
    KString GetSemantic(bool withIndex = true) const;
    /// 0 when there is none.
    int GetIndex() const;
};

}  // namespace zemsdk_vq_infra
