#pragma once

#include <string>
#include <unordered_map>

#include "zemfilesdk/base/name.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Returns the part of a name after the first "::", or the whole name if it doesn't contain "::". The result
/// is valid until the same thread calls this function again.
ZEMSDK_API char* KNoPrefixName(const char* name);

/// Changes names that a reader or a writer can't use, such as names that occur several times.
class ZEMSDK_API KRenamingStrategy {
public:
    virtual ~KRenamingStrategy();

    /// Forgets all names that `Rename` has received.
    virtual void Clear() = 0;
    /// Changes the current name if necessary. Returns whether it has changed.
    virtual bool Rename(KName& name) = 0;
    /// Returns a new strategy of the same class, which hasn't received any names yet. The caller has to
    /// delete the new strategy.
    virtual KRenamingStrategy* Clone() = 0;
};

/// Appends consecutive numbers to repeated names: "a", "a", "a" become "a", "a1", "a2".
///
/// The new names aren't always unique, because the strategy remembers only the original ones. For example,
/// "a", "a", "a1" become "a", "a1", "a1".
class ZEMSDK_API KNumberRenamingStrategy : public KRenamingStrategy {
public:
    KNumberRenamingStrategy();
    KNumberRenamingStrategy(const KNumberRenamingStrategy&) = delete;
    KNumberRenamingStrategy& operator=(const KNumberRenamingStrategy&) = delete;
    ~KNumberRenamingStrategy() override;

    void Clear() override;
    bool Rename(KName& name) override;
    KRenamingStrategy* Clone() override;

private:
    // How often each name has been repeated.
    std::unordered_map<std::string, int> mInstances;
};

}  // namespace zemsdk_vq_infra
