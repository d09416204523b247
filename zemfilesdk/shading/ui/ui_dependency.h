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

/// What a rule asks for.
class ZEMSDK_API KZemCondition {
public:
    virtual ~KZemCondition();
    virtual bool Test() const = 0;
    virtual void Destroy() = 0;

    /// Conditions live in the memory of the hooks of `base/memory.h`.
    static void* AllocateFromZem(size_t size);
    static void DeallocateFromZem(void* memory);
};

/// Holds when a property has one of several values, or none of them. T is int, float or bool.
template <typename T>
class ZEMSDK_API KZemPropertyValueCondition : public KZemCondition {
public:
    /// Null without memory.
    static KZemCondition* Create(const KZemProperty& property, T value, bool isNot);

    void AddAlternativeValue(T value);

    /// False in any case once the property is gone.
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

extern template class KZemPropertyValueCondition<int>;
extern template class KZemPropertyValueCondition<float>;
extern template class KZemPropertyValueCondition<bool>;

/// A rule: switches a node and all below it on or off. It is registered with the node whose property its
/// condition watches.
class ZEMSDK_API KZemDependency {
public:
    KZemDependency(const KZemDependency&) = delete;
    KZemDependency& operator=(const KZemDependency&) = delete;
    /// Destroys the condition.
    virtual ~KZemDependency();

    /// The rules of the node that was switched follow. The host may destroy any node meanwhile, and this rule
    /// with it.
    virtual void Apply() = 0;
    virtual void Destroy() = 0;

protected:
    KZemDependency(KZemUINode& node, KZemCondition* condition) : mCondition(condition), mNode(node) {}

    KZemCondition* const mCondition;
    const KZemUINodeHandle mNode;
};

/// Enables and disables.
class ZEMSDK_API KZemActivationDependency : public KZemDependency {
public:
    /// `when` is the result of the condition for which the node is on. Null without a condition.
    static KZemDependency* Create(KZemUINode& node, KZemCondition* condition, bool when);

    void Apply() override;
    void Destroy() override;

protected:
    KZemActivationDependency(KZemUINode& node, KZemCondition* condition, bool when);

private:
    bool mWhen;
};

/// Shows and hides.
class ZEMSDK_API KZemVisibilityDependency : public KZemDependency {
public:
    static KZemDependency* Create(KZemUINode& node, KZemCondition* condition, bool when);

    void Apply() override;
    void Destroy() override;

protected:
    KZemVisibilityDependency(KZemUINode& node, KZemCondition* condition, bool when);

private:
    bool mWhen;
};

/// Makes the rules that the widgets of an interface describe. It serves for one walk over the finished tree:
///
/// - `<Dependency on="Coat" requires="true" else="disable"/>` switches the widget that it stands in. "hidden"
///   hides it instead, "not" turns the condition round, and a list may require several choices: "Mid|High".
/// - What stands in a `<ChoiceDetail>` of a list is there while the choice of the same id is chosen.
class ZEMSDK_API KZemDependencyBindFunctor {
public:
    explicit KZemDependencyBindFunctor(const KZemUIInstance& instance);

    void operator()(KZemUINode& node) const;

private:
    void AddNames(const KZemUINode& node);

    KZemCondition* CreateDependencyCondition(const KZemUINode& target, const KZemUINode& rule) const;
    KZemCondition* CreateDependencyCondition(const KZemUINode& target, const KZemUINode& rule,
                                             const char* choice) const;

    /// What `KZemUIInstance::FindNode` finds.
    std::unordered_map<std::string_view, KZemUINode*> mNodes;
};

}  // namespace zemsdk_vq_infra
