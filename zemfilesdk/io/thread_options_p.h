#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Replaces values of the host's export options for a single thread, until this object is destroyed. Other
/// threads still use the host's values.
///
/// If the host sets one of these options in the meantime, the host's value is used.
class ZEMSDK_API KZemThreadOptions {
public:
    /// The values apply to the thread that creates the object.
    KZemThreadOptions();
    KZemThreadOptions(const KZemThreadOptions&) = delete;
    KZemThreadOptions& operator=(const KZemThreadOptions&) = delete;
    ~KZemThreadOptions();

    /// Makes the values apply to the calling thread, and no longer to the previous one.
    void MoveToThisThread();

    void Set(const char* path, bool value);
    /// Also stores the values in the properties of `KZemIOSettings`, where the host can read them. All
    /// threads share these properties. If more managers are created afterwards, their threads still export
    /// with the host's values.
    ///
    /// Does nothing if there are already several managers, since their threads can be reading the properties.
    void ShowInProperties() const;
    /// Sets the list of properties whose files aren't embedded.
    void SkipOnly(std::initializer_list<const char*> names);

    /// Returns the value that the calling thread uses instead of the one in `KZemIOSettings`, or
    /// `std::nullopt` if there is none. If several `KZemThreadOptions` objects of the thread have a value for
    /// the option, the newest object counts.
    static std::optional<bool> Find(const char* path);
    /// Returns the list of properties whose files aren't embedded, if the calling thread uses its own list
    /// instead of the one in `KZemIOSettings`. Otherwise returns `std::nullopt`.
    static std::optional<std::vector<const char*>> FindSkipped();
    /// Whether `KZemIOSettings` contains the host's own list of properties whose files aren't embedded.
    /// Returns false if `ShowInProperties` has stored another list there, and the host hasn't changed it
    /// since. This happens only if the host's own list is empty.
    static bool IsSkippedListFromHost();
    /// Removes the values that threads use for an option instead of the one in `KZemIOSettings`. Called when
    /// the host sets this option.
    static void Forget(const char* path);

private:
    uint64_t mThread;
    std::map<std::string, bool, std::less<>> mSwitches;
    std::optional<std::vector<const char*>> mSkipped;
};

/// The path of the option that lists the properties whose files aren't embedded.
constexpr const char* kZemSkippedProperties = "Export|AdvOptGrp|Zem|Embedded_Skipped_Properties";

}  // namespace zemsdk_vq_infra
