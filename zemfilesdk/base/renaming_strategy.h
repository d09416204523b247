#pragma once

#include <string>
#include <unordered_map>

#include "zemfilesdk/base/name.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The text after the first "::" of the name, or all of it. It lies in a buffer of the calling thread, which
/// the next call overwrites.
ZEMSDK_API char* KNoPrefixName(const char* name);

/// How a reader or writer turns the names that it meets into names that its target can tell apart.
class ZEMSDK_API KRenamingStrategy {
public:
    virtual ~KRenamingStrategy();

    /// Forgets the names met so far.
    virtual void Clear() = 0;
    /// True when the current name was changed.
    virtual bool Rename(KName& name) = 0;
    /// A strategy of the same kind that has met no names yet. The caller deletes it.
    virtual KRenamingStrategy* Clone() = 0;
};

/// Appends a running number to repeated names: "a", "a", "a" become "a", "a1", "a2".
///
/// Only names as they came are remembered. A later "a1" is new and stays, so one pass doesn't promise that
/// all results differ.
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
    // How often each name has come again.
    std::unordered_map<std::string, int> mInstances;
};

}  // namespace zemsdk_vq_infra
