#include "zemfilesdk/property/query.h"

#include <new>
#include <utility>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/property/property.h"
#include "zemfilesdk/property/property_info.h"
#include "zemfilesdk/property/query_p.h"

namespace zemsdk_vq_infra {

namespace {

enum KUniqueId {
    kQueryId = 340976176,
    kClassIdId = 341256069,
    kIsAId = 341256079,
    kPropertyId = 154436099,
    kConnectionTypeId = 341340789,
    kOperatorId = 9721972,
    kUnaryOperatorId = -1806142277
};

/// Returns the property that a connection point belongs to. The data of the point is a `KZemPropertyConnect`,
/// which contains the page and the id of the property.
KZemProperty GetPropertyOf(const KZemConnectionPoint* point)
{
    const auto* connect = point ? static_cast<const KZemPropertyConnect*>(point->GetData()) : nullptr;
    return connect ? KZemPropertyHandle(connect->GetPage(), connect->GetPropertyId()) : KZemPropertyHandle();
}

/// Returns the object that a root property represents, or null for any other property.
const KZemObject* GetObjectOf(const KZemProperty& property)
{
    return property.IsRoot() ? property.GetZemObject() : nullptr;
}

/// Returns `other` as a `T` if it has the same class as `query`, otherwise null.
template <typename T>
const T* GetSame(const T* query, const KZemQuery* other)
{
    return other && other->GetUniqueId() == query->GetUniqueId() ? static_cast<const T*>(other) : nullptr;
}

/// Whether two queries are equal. Compares the pointers first, because `IsEqual` of the base class always
/// returns false, even for the same query.
bool AreSameQuery(KZemQuery* a, KZemQuery* b)
{
    return a == b || a->IsEqual(b);
}

}  // namespace

bool KZemIsPlainQuery(const KZemConnectionPointFilter& filter)
{
    const int id = filter.GetUniqueId();
    return id == kClassIdId || id == kIsAId || id == kPropertyId || id == kConnectionTypeId;
}

// The filter of a query.

KZemQuery::KZemInternalFilter::~KZemInternalFilter() = default;

KZemConnectionPointFilter* KZemQuery::KZemInternalFilter::Ref()
{
    mQuery->Ref();
    return this;
}

void KZemQuery::KZemInternalFilter::Unref()
{
    mQuery->Unref();
}

int KZemQuery::KZemInternalFilter::GetUniqueId() const
{
    return mQuery->GetUniqueId();
}

bool KZemQuery::KZemInternalFilter::IsValid(KZemConnectionPoint* point) const
{
    const KZemProperty property = GetPropertyOf(point);
    return property.IsValid() && mQuery->IsValid(property);
}

bool KZemQuery::KZemInternalFilter::IsValidConnection(KZemConnectionPoint* point,
                                                      kZemConnectionType type) const
{
    const KZemProperty property = GetPropertyOf(point);
    return property.IsValid() && mQuery->IsValid(property, type);
}

bool KZemQuery::KZemInternalFilter::IsEqual(KZemConnectionPointFilter* other) const
{
    // If `other` has the same id as this filter, it is also the filter of a query, so the cast is safe.
    return other && other->GetUniqueId() == GetUniqueId() &&
           static_cast<KZemInternalFilter*>(other)->mQuery->IsEqual(mQuery);
}

// The base class of queries.

KZemQuery::KZemQuery() : mFilter(this) {}

KZemQuery::~KZemQuery() = default;

int KZemQuery::GetUniqueId() const
{
    return kQueryId;
}

bool KZemQuery::IsValid(const KZemProperty&, kZemConnectionType) const
{
    return true;
}

bool KZemQuery::IsValid(const KZemProperty&) const
{
    return true;
}

bool KZemQuery::IsEqual(KZemQuery*) const
{
    return false;
}

void KZemQuery::Ref()
{
    ++mRefCount;
}

void KZemQuery::Unref()
{
    if (--mRefCount == 0) {
        delete this;
    }
}

// Queries for objects of a class.

KZemQueryClassId::KZemQueryClassId(const kZemClassId& classId) : mClassId(classId) {}

KZemQueryClassId::~KZemQueryClassId() = default;

KZemQueryClassId* KZemQueryClassId::Create(const kZemClassId& classId)
{
    return KCheckAllocated(new (std::nothrow) KZemQueryClassId(classId));
}

int KZemQueryClassId::GetUniqueId() const
{
    return kClassIdId;
}

bool KZemQueryClassId::IsValid(const KZemProperty& property, kZemConnectionType) const
{
    return IsValid(property);
}

bool KZemQueryClassId::IsValid(const KZemProperty& property) const
{
    const KZemObject* object = GetObjectOf(property);
    return object && object->IsRuntime(mClassId);
}

bool KZemQueryClassId::IsEqual(KZemQuery* other) const
{
    const auto* same = GetSame(this, other);
    return same && same->mClassId == mClassId;
}

KZemQueryIsA::KZemQueryIsA(const kZemClassId& classId) : mClassId(classId) {}

KZemQueryIsA::~KZemQueryIsA() = default;

KZemQueryIsA* KZemQueryIsA::Create(const kZemClassId& classId)
{
    return KCheckAllocated(new (std::nothrow) KZemQueryIsA(classId));
}

int KZemQueryIsA::GetUniqueId() const
{
    return kIsAId;
}

bool KZemQueryIsA::IsValid(const KZemProperty& property, kZemConnectionType) const
{
    return IsValid(property);
}

bool KZemQueryIsA::IsValid(const KZemProperty& property) const
{
    const KZemObject* object = GetObjectOf(property);
    return object && object->GetRuntimeClassId() == mClassId;
}

bool KZemQueryIsA::IsEqual(KZemQuery* other) const
{
    const auto* same = GetSame(this, other);
    return same && same->mClassId == mClassId;
}

// The query for properties.

KZemQueryProperty::KZemQueryProperty() = default;

KZemQueryProperty::~KZemQueryProperty() = default;

KZemQueryProperty* KZemQueryProperty::Create()
{
    return KCheckAllocated(new (std::nothrow) KZemQueryProperty);
}

int KZemQueryProperty::GetUniqueId() const
{
    return kPropertyId;
}

bool KZemQueryProperty::IsValid(const KZemProperty& property, kZemConnectionType) const
{
    return IsValid(property);
}

bool KZemQueryProperty::IsValid(const KZemProperty& property) const
{
    return !property.IsRoot();
}

bool KZemQueryProperty::IsEqual(KZemQuery* other) const
{
    return GetSame(this, other) != nullptr;
}

// The query for connection types.

KZemQueryConnectionType::KZemQueryConnectionType(kZemConnectionType mask) : mMask(mask)
{
    for (const kZemConnectionType group : {eZemConnectionFirstGroup, eZemConnectionSecondGroup}) {
        if (!(mMask & group)) {
            mMask = mMask | group;
        }
    }
}

KZemQueryConnectionType::~KZemQueryConnectionType() = default;

KZemQueryConnectionType* KZemQueryConnectionType::Create(kZemConnectionType mask)
{
    return KCheckAllocated(new (std::nothrow) KZemQueryConnectionType(mask));
}

int KZemQueryConnectionType::GetUniqueId() const
{
    return kConnectionTypeId;
}

bool KZemQueryConnectionType::IsValid(const KZemProperty&, kZemConnectionType type) const
{
    const kZemConnectionType common = mMask & type;
    return (common & eZemConnectionFirstGroup) && (common & eZemConnectionSecondGroup);
}

bool KZemQueryConnectionType::IsValid(const KZemProperty&) const
{
    return true;
}

bool KZemQueryConnectionType::IsEqual(KZemQuery* other) const
{
    const auto* same = GetSame(this, other);
    return same && same->mMask == mMask;
}

// Operators that combine queries.

KZemQueryOperator::KZemQueryOperator(KZemQuery* a, eZemQueryOperator operation, KZemQuery* b)
    : mA(a), mB(b), mOperator(operation)
{
    mA->Ref();
    mB->Ref();
}

KZemQueryOperator::~KZemQueryOperator()
{
    mA->Unref();
    mB->Unref();
}

KZemQueryOperator* KZemQueryOperator::Create(KZemQuery* a, eZemQueryOperator operation, KZemQuery* b)
{
    return KCheckAllocated(new (std::nothrow) KZemQueryOperator(a, operation, b));
}

int KZemQueryOperator::GetUniqueId() const
{
    return kOperatorId;
}

bool KZemQueryOperator::IsValid(const KZemProperty& property, kZemConnectionType type) const
{
    return mOperator == eQueryAnd ? mA->IsValid(property, type) && mB->IsValid(property, type)
                                  : mA->IsValid(property, type) || mB->IsValid(property, type);
}

bool KZemQueryOperator::IsValid(const KZemProperty& property) const
{
    return mOperator == eQueryAnd ? mA->IsValid(property) && mB->IsValid(property)
                                  : mA->IsValid(property) || mB->IsValid(property);
}

bool KZemQueryOperator::IsEqual(KZemQuery* other) const
{
    const auto* same = GetSame(this, other);
    return same && same->mOperator == mOperator && AreSameQuery(mA, same->mA) && AreSameQuery(mB, same->mB);
}

KZemUnaryQueryOperator::KZemUnaryQueryOperator(KZemQuery* a, eZemUnaryQueryOperator operation)
    : mA(a), mOperator(operation)
{
    mA->Ref();
}

KZemUnaryQueryOperator::~KZemUnaryQueryOperator()
{
    mA->Unref();
}

KZemUnaryQueryOperator* KZemUnaryQueryOperator::Create(KZemQuery* a, eZemUnaryQueryOperator operation)
{
    return KCheckAllocated(new (std::nothrow) KZemUnaryQueryOperator(a, operation));
}

int KZemUnaryQueryOperator::GetUniqueId() const
{
    return kUnaryOperatorId;
}

bool KZemUnaryQueryOperator::IsValid(const KZemProperty& property, kZemConnectionType type) const
{
    return mOperator == eQueryNot && !mA->IsValid(property, type);
}

bool KZemUnaryQueryOperator::IsValid(const KZemProperty& property) const
{
    return mOperator == eQueryNot && !mA->IsValid(property);
}

bool KZemUnaryQueryOperator::IsEqual(KZemQuery* other) const
{
    const auto* same = GetSame(this, other);
    return same && same->mOperator == mOperator && AreSameQuery(mA, same->mA);
}

// Criteria.

KZemCriteria::KZemCriteria(KZemQuery* query) : mQuery(query)
{
    if (mQuery) {
        mQuery->Ref();
    }
}

KZemCriteria::KZemCriteria(const KZemCriteria& other) : KZemCriteria(other.mQuery) {}

KZemCriteria& KZemCriteria::operator=(const KZemCriteria& other)
{
    KZemCriteria copy(other);
    std::swap(mQuery, copy.mQuery);
    return *this;
}

KZemCriteria::~KZemCriteria()
{
    if (mQuery) {
        mQuery->Unref();
    }
}

}  // namespace zemsdk_vq_infra
