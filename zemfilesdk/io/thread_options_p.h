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
    /// If there is a single manager, also sets the options' properties, which all threads share: the host can
    /// read them. If further managers are created, their threads still export with the host's values.
    ///
    /// Does nothing if there are several managers, whose threads may be reading the properties.
    void ShowInProperties() const;
    /// Replaces the list of properties whose files aren't embedded.
    void SkipOnly(std::initializer_list<const char*> names);

    /// Returns the value that the calling thread uses, unless that is the value of the option's property. If
    /// several objects of the thread have a value for the option, the newest object counts.
    static std::optional<bool> Find(const char* path);
    /// Returns the calling thread's list of properties whose files aren't embedded, if it has its own.
    static std::optional<std::vector<const char*>> FindSkipped();
    /// Returns false while the properties have a thread's list, which the host hasn't changed. The host's
    /// list is empty then.
    static bool IsSkippedListOfHost();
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
