#pragma once

#include <cstddef>
#include <string_view>
#include <unordered_map>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property.h"
#include "zemfilesdk/shading/ui/ui_node.h"

namespace zemsdk_vq_infra {

class KZemUIInstance;

/// A condition that decides what a rule (`KZemDependency`) does, such as whether it shows or hides a node.
class ZEMSDK_API KZemCondition {
public:
    virtual ~KZemCondition();
    virtual bool Test() const = 0;
    virtual void Destroy() = 0;

    /// `AllocateFromZem` and `DeallocateFromZem` allocate and free the memory of conditions. They call the
    /// handlers that the host has set with `SetMallocHandler` and `SetFreeHandler`.
    static void* AllocateFromZem(size_t size);
    static void DeallocateFromZem(void* memory);
};

/// A condition that is true if a property has one of several values. If `isNot` is set, it is true if the
/// property has none of these values. `T` is `int`, `float` or `bool`.
template <typename T>
class ZEMSDK_API KZemPropertyValueCondition : public KZemCondition {
public:
    /// Returns null if there isn't enough memory.
    static KZemCondition* Create(const KZemProperty& property, T value, bool isNot);

    void AddAlternativeValue(T value);

    /// Returns false if the object with the property has been destroyed, even if `isNot` is set.
    bool Test() const override;
    void Destroy() override;

protected:
    KZemPropertyValueCondition(const KZemProperty& property, T value, bool isNot);
    KZemPropertyValueCondition(const KZemPropertyValueCondition&) = default;
    KZemPropertyValueCondition& operator=(const KZemPropertyValueCondition&) = default;
    ~KZemPropertyValueCondition() override = default;

private:
    KZemProperty mProperty;
    KZemWeakPointer<KZemObject> mOwner;
    KArrayTemplate<T> mValues;
    bool mNot;
};

/// A rule that enables, disables, shows or hides a node of a user interface and its descendants, depending on
/// a condition.
///
/// Register it with the node that edits the property of the condition (`KZemUINode::RegisterDependency`). The
/// rule is then applied when this property changes.
class ZEMSDK_API KZemDependency {
public:
    KZemDependency(const KZemDependency&) = delete;
    KZemDependency& operator=(const KZemDependency&) = delete;
    /// Destroys the condition.
    virtual ~KZemDependency();

    /// Applies this rule, and then the rules that are registered with the changed node. The host can destroy
    /// nodes meanwhile. If it destroys the node with which this rule is registered, the rule is destroyed
    /// too.
    virtual void Apply() = 0;
    virtual void Destroy() = 0;

protected:
    KZemDependency(KZemUINode& node, KZemCondition* condition) : mCondition(condition), mNode(node) {}

    KZemCondition* const mCondition;
    const KZemUINodeHandle mNode;
};

/// Enables or disables a node and its descendants.
class ZEMSDK_API KZemActivationDependency : public KZemDependency {
public:
    /// Creates a rule that enables the node if the result of the condition equals `when`, and otherwise
    /// disables it. Returns null if `condition` is null.
    static KZemDependency* Create(KZemUINode& node, KZemCondition* condition, bool when);

    void Apply() override;
    void Destroy() override;

protected:
    KZemActivationDependency(KZemUINode& node, KZemCondition* condition, bool when);

private:
    bool mWhen;
};

/// Shows or hides a node and its descendants.
class ZEMSDK_API KZemVisibilityDependency : public KZemDependency {
public:
    /// Creates a rule that shows the node if the result of the condition equals `when`, and otherwise hides
    /// it. Returns null if `condition` is null.
    static KZemDependency* Create(KZemUINode& node, KZemCondition* condition, bool when);

    void Apply() override;
    void Destroy() override;

protected:
    KZemVisibilityDependency(KZemUINode& node, KZemCondition* condition, bool when);

private:
    bool mWhen;
};

/// Creates the rules that the description of an interface contains. Call it once for each node, when the
/// whole tree has been built. There are two kinds of rules:
///
/// - `<Dependency on="Coat" requires="true" else="disable"/>` disables its parent widget while the value of
///   the widget "Coat" isn't `true`. With `else="hidden"`, it hides the parent widget instead. `not="true"`
///   inverts the condition. For a list, `requires` can contain several choices, such as "Mid|High".
/// - `<ChoiceDetail id="High">` in a list contains widgets that are visible only while the choice "High" is
///   selected. If the list has the attribute "fullyvisible", these widgets are disabled instead of hidden.
class ZEMSDK_API KZemDependencyBindFunctor {
public:
    explicit KZemDependencyBindFunctor(const KZemUIInstance& instance);

    void operator()(KZemUINode& node) const;

private:
    void AddNames(const KZemUINode& node);

    KZemCondition* CreateDependencyCondition(const KZemUINode& target, const KZemUINode& rule) const;
    KZemCondition* CreateDependencyCondition(const KZemUINode& target, const KZemUINode& rule,
                                             const char* choice) const;

    /// Maps each name to the node that `KZemUIInstance::FindNode` would return.
    std::unordered_map<std::string_view, KZemUINode*> mNodes;
};

}  // namespace zemsdk_vq_infra
