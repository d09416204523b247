#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Values of export options that a single thread sees instead of the host's, until the object is destroyed.
/// Other threads go on exporting with the host's options.
///
/// If the host sets such an option in the meantime, the host's value holds.
class ZEMSDK_API KZemThreadOptions {
public:
    /// The thread that creates the object sees its options.
    KZemThreadOptions();
    KZemThreadOptions(const KZemThreadOptions&) = delete;
    KZemThreadOptions& operator=(const KZemThreadOptions&) = delete;
    ~KZemThreadOptions();

    /// From now on, the calling thread sees the options, and no other thread does.
    void MoveToThisThread();

    void Set(const char* path, bool value);
    /// Replaces the list of properties whose files aren't embedded.
    void SkipOnly(std::initializer_list<const char*> names);

    /// Returns the value that only the calling thread sees, if there is one. If several objects have a value
    /// for the option, the newest object counts.
    static std::optional<bool> Find(const char* path);
    /// Returns the calling thread's list of properties whose files aren't embedded, if it has its own.
    static std::optional<std::vector<const char*>> FindSkipped();
    /// Removes the values of all threads for an option that the host has set.
    static void Forget(const char* path);

private:
    uint64_t mThread;
    std::map<std::string, bool, std::less<>> mSwitches;
    std::optional<std::vector<const char*>> mSkipped;
};

/// The path of the option that lists the properties whose files aren't embedded.
constexpr const char* kZemSkippedProperties = "Export|AdvOptGrp|Zem|Embedded_Skipped_Properties";

}  // namespace zemsdk_vq_infra
