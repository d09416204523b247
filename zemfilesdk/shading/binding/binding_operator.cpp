#include "zemfilesdk/shading/binding/binding_operator.h"

#include <string_view>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/shading/binding/entry_view.h"
#include "zemfilesdk/shading/binding/implementation.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemBindingOperator);

namespace {

/// Detects cycles of operators, and evaluations that would take too long. A step exists while an operator is
/// evaluated. If this operator evaluates other operators, their steps are nested in its own. The outermost
/// step resets the counters.
class KEvaluationStep {
public:
    explicit KEvaluationStep(bool& isBeingEvaluated) : mFlag(isBeingEvaluated), mWasSet(isBeingEvaluated)
    {
        if (sState.mDepth == 0) sState = {};
        if (mWasSet || sState.mDepth >= kMaxDepth || sState.mRuns >= kMaxRuns) sState.mIsAbandoned = true;
        ++sState.mDepth;
        ++sState.mRuns;
        mFlag = true;
    }
    ~KEvaluationStep()
    {
        --sState.mDepth;
        mFlag = mWasSet;
    }
    KEvaluationStep(const KEvaluationStep&) = delete;
    KEvaluationStep& operator=(const KEvaluationStep&) = delete;

    /// Whether the whole evaluation has failed. This stays true until the outermost step ends. Otherwise,
    /// `KZemSwitchBOF` would treat the failure as a missing case, and return the input "default".
    bool IsAbandoned() const { return sState.mIsAbandoned; }

private:
    static constexpr int kMaxDepth = 200;
    static constexpr int kMaxRuns = 100000;

    struct KState {
        int mDepth;
        int64_t mRuns;
        bool mIsAbandoned;
    };
    static inline thread_local KState sState = {};

    bool& mFlag;
    const bool mWasSet;
};

const KZemImplementation* FindImplementation(const KZemBindingOperator& op)
{
    return KZemDestinations<KZemImplementation>(op).GetFirst();
}

bool HasSourceType(const KZemBindingTableEntry& entry, std::string_view type)
{
    return entry.GetEntryType(true) == type;
}

/// Returns the property or constant that is the source of the entry. Returns an invalid property if the
/// source is something else, such as an operator, or if the property has the type `DTReference`.
KZemProperty FindSource(const KZemBindingOperator& op, const KZemBindingTableEntry& entry,
                        const KZemObject* object)
{
    KZemProperty parent;
    if (HasSourceType(entry, KZemPropertyEntryView::sEntryType)) {
        if (object) parent = object->GetRootProperty();
    } else if (HasSourceType(entry, KZemConstantEntryView::sEntryType)) {
        if (const KZemImplementation* implementation = FindImplementation(op))
            parent = implementation->GetConstants();
    }
    const KZemProperty property = parent.FindHierarchical(entry.GetSource());
    return property.IsValid() && property.GetPropertyDataType() == DTReference ? KZemProperty() : property;
}

}  // namespace

// Function registry.

KZemBindingOperator::Function::~Function() = default;

KZemBindingOperator::FunctionCreatorBase::~FunctionCreatorBase() = default;

KMap<const char*, const KZemBindingOperator::FunctionCreatorBase*, KCharCompare>&
    KZemBindingOperator::FunctionRegistry::sRegistry =
        *new KMap<const char*, const KZemBindingOperator::FunctionCreatorBase*, KCharCompare>;

void KZemBindingOperator::FunctionRegistry::RegisterFunctionCreator(const FunctionCreatorBase& creator)
{
    if (const char* name = creator.GetFunctionName()) sRegistry.Insert(name, &creator);
}

void KZemBindingOperator::FunctionRegistry::UnregisterFunctionCreator(const FunctionCreatorBase& creator)
{
    if (const char* name = creator.GetFunctionName()) sRegistry.Remove(name);
}

const KZemBindingOperator::FunctionCreatorBase*
KZemBindingOperator::FunctionRegistry::FindCreator(const char* name)
{
    const auto* record = name ? sRegistry.Find(name) : nullptr;
    return record ? record->GetValue() : nullptr;
}

// Construction and copies.

KZemBindingOperator::KZemBindingOperator(KZemSdkManager& manager, const char* name)
    : KZemBindingTableBase(manager, name)
{
}

KZemBindingOperator::~KZemBindingOperator() = default;

void KZemBindingOperator::Destruct(bool recursive, bool dependents)
{
    mFunction.reset();
    KZemBindingTableBase::Destruct(recursive, dependents);
}

bool KZemBindingOperator::ConstructProperties(bool forceSet)
{
    using Self = KZemBindingOperator;
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&Self::mFunctionName>, sFunctionName, DTString, sDefaultFunctionName},
        {KZemMember<&Self::mTargetName>, sTargetName, DTString, sDefaultTargetName},
    };
    KZemBindingTableBase::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemBindingOperator::Clone(KZemObject* container, ECloneType type) const
{
    return CloneTable(*this, container, type);
}

KZemBindingOperator& KZemBindingOperator::operator=(const KZemBindingOperator& other)
{
    KZemBindingTableBase::operator=(other);
    mFunctionName.Set(other.mFunctionName.Get());
    mTargetName.Set(other.mTargetName.Get());
    return *this;
}

// Evaluation.

void KZemBindingOperator::InstantiateFunction() const
{
    const FunctionCreatorBase* creator = FunctionRegistry::FindCreator(mFunctionName.Get());
    mFunction.reset(creator ? creator->CreateFunction() : nullptr);
}

bool KZemBindingOperator::Evaluate(const KZemObject* object, EZemType* resultType, void** result) const
{
    if (!object || !resultType || !result) return false;
    if (!mFunction) InstantiateFunction();
    const KEvaluationStep step(mIsBeingEvaluated);
    if (!mFunction || step.IsAbandoned() || !mFunction->Evaluate(this, object, resultType, result))
        return false;
    if (!step.IsAbandoned()) return true;
    FreeEvaluationResult(*resultType, *result);
    *result = nullptr;
    return false;
}

bool KZemBindingOperator::ReverseEvaluate(const KZemObject* object, const void* input, void** output,
                                          EZemType* outputType, bool setObject, int index) const
{
    if (!object || !input) return false;
    if (!mFunction) InstantiateFunction();
    return mFunction && mFunction->ReverseEvaluate(this, object, input, output, outputType, setObject, index);
}

bool KZemBindingOperator::EvaluateEntry(const KZemObject* object, const char* entryName, EZemType* valueType,
                                        void** value) const
{
    const KZemBindingTableEntry* entry = GetEntryForDestination(entryName);
    if (!entry || !valueType || !value) return false;
    if (HasSourceType(*entry, KZemOperatorEntryView::sEntryType)) {
        const KZemImplementation* implementation = FindImplementation(*this);
        const KZemBindingOperator* source =
            implementation ? implementation->GetOperatorByTargetName(entry->GetSource()) : nullptr;
        return source && source->Evaluate(object, valueType, value);
    }

    const KZemProperty property = FindSource(*this, *entry, object);
    if (!property.IsValid()) return false;
    const EZemType type = property.GetPropertyDataType().GetType();
    void* created = zemCreate(type);
    // Compound properties have no value.
    if (!created) return false;
    property.Get(created, type);
    *valueType = type;
    *value = created;
    return true;
}

bool KZemBindingOperator::GetEntryProperty(const KZemObject* object, const char* entryName,
                                           KZemProperty& property) const
{
    const KZemBindingTableEntry* entry = GetEntryForDestination(entryName);
    const KZemProperty source = entry ? FindSource(*this, *entry, object) : KZemProperty();
    if (source.IsValid()) property = source;
    return source.IsValid();
}

void KZemBindingOperator::FreeEvaluationResult(EZemType type, void* value) const
{
    zemDestroy(type, value);
}

}  // namespace zemsdk_vq_infra
