#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemioplugins/native/unique_names_p.h"

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/io/format_renaming.h"
#include "zemfilesdk/io/renaming_p.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/producer_cameras_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

using renaming::kDuplicateMarker;

constexpr const char* kRootNodeName = "Scene";

class KTakenNames {
public:
    /// Returns false if another object already has this prefix and name.
    bool Add(const std::string& prefix, std::string_view name)
    {
        return mTaken.insert(prefix + std::string(name)).second;
    }

    /// Appends the next free marker, such as "_ncl1_1", to the name. Adds the result and returns it. If the
    /// name already has a marker, replaces that marker, because readers cut off names at the first marker.
    std::string AddMarked(const std::string& prefix, std::string_view name)
    {
        const std::string plain(name.substr(0, name.find(kDuplicateMarker)));
        int& number = mLastNumbers[prefix + plain];
        std::string marked;
        do {
            marked = plain + std::string(kDuplicateMarker) + std::to_string(++number);
        } while (!Add(prefix, marked));
        return marked;
    }

private:
    std::unordered_set<std::string> mTaken;
    std::unordered_map<std::string, int> mLastNumbers;
};

/// Whether the name ends with a number in parentheses, such as "Leg(2)". Readers treat this number as a
/// marker and remove it.
bool LooksMarked(const std::string& name)
{
    KString decoded = name.c_str();
    return name.find(kDuplicateMarker) == name.npos &&
           KZemRenamingStrategyUtilities::DecodeDuplicate(decoded);
}

}  // namespace

KUniqueNames::KUniqueNames(KZemDocument& document, EUnnamedNodes unnamedNodes) : KUniqueNames()
{
    KTakenNames taken;
    std::unordered_set<const KZemObject*> named;
    // Readers find the root node and the producer cameras by fixed names. Add these names first, so that no
    // other object gets them.
    if (KZemScene* scene = KZemCheckedCast<KZemScene>(&document)) {
        if (KZemNode* root = scene->GetRootNode()) {
            Rename(*root, kRootNodeName);
            named.insert(root);
            taken.Add(root->GetNameSpacePrefix().Buffer(), kRootNodeName);
        }
        // The producer cameras are written too, even if they aren't members of the scene.
        for (const KZemNode* node : KZemListProducerNodes(scene->GetGlobalCameraSettings())) {
            if (taken.Add(node->GetNameSpacePrefix().Buffer(), node->GetName())) named.insert(node);
        }
    }

    for (KZemObject* member : KZemSources(document)) {
        if (!named.insert(member).second) continue;
        const std::string prefix = member->GetNameSpacePrefix().Buffer();
        // Readers treat everything up to the first "::" as the prefix. If an object has no prefix but a "::"
        // in its name, `GuardName` adds an empty prefix.
        const std::string name = prefix.empty() ? GuardName(member->GetName()).Buffer() : member->GetName();
        // Other records can't refer to an object if both its prefix and its name are empty.
        const bool isMarked = unnamedNodes == eAreMarked && member->Is(KZemNode::ClassId);
        const bool needsName = name.empty() && (prefix.empty() || isMarked);
        const bool isFree = !needsName && !LooksMarked(name) && taken.Add(prefix, name);
        const std::string unique = isFree ? name : taken.AddMarked(prefix, name);
        if (unique != member->GetName()) Rename(*member, unique.c_str());
    }
}

KUniqueNames::~KUniqueNames()
{
    KRetryOnAllocFailure([this] {
        for (const auto& [object, name] : mOriginalNames) object->SetName(name);
    });
}

void KUniqueNames::Rename(KZemObject& object, const char* name)
{
    mOriginalNames.emplace_back(&object, object.GetName());
    object.SetName(name);
}

void RemoveNameMarkers(KZemDocument& document)
{
    for (const KZemDocument* holder : GetDocumentsWithin(document)) {
        for (KZemObject* member : KZemSources(*holder)) {
            const std::string_view name = member->GetName();
            const size_t marker = name.rfind(kDuplicateMarker);
            if (marker == name.npos) continue;
            const std::string_view number = name.substr(marker + kDuplicateMarker.size());
            if (!number.empty() &&
                renaming::AreDigitsBetween(name, marker + kDuplicateMarker.size() - 1, name.size()))
                member->SetName(std::string(name.substr(0, marker)).c_str());
        }
    }
}

}  // namespace zemsdk_vq_infra::native
