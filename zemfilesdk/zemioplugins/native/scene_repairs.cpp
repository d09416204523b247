#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemioplugins/native/scene_repairs_p.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/attributes/control_set_plug.h"
#include "zemfilesdk/attributes/scene_cameras_p.h"
#include "zemfilesdk/attributes/subdiv.h"
#include "zemfilesdk/attributes/trim_nurbs_surface.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kNoCamera = -1;

int GetCameraNumber(const std::vector<int>& numbers, double value)
{
    return value >= 1.0 && value <= double(numbers.size()) ? numbers[size_t(value) - 1] : kNoCamera;
}

void RemapCurve(KFCurve& curve, const std::vector<int>& numbers)
{
    const int own = GetCameraNumber(numbers, curve.GetValue());
    if (own != kNoCamera) curve.SetValue(float(own));
    for (int key = 0; key < curve.KeyGetCount(); ++key) {
        const int number = GetCameraNumber(numbers, curve.KeyGetValue(key));
        if (number != kNoCamera) curve.KeySetValue(key, float(number));
    }
}

void AttachMeshes(KZemSubdiv& subdiv)
{
    KZemNode* node = subdiv.GetNode();
    const int count = node ? node->GetNodeAttributeCount() : 0;
    if (count > 1) subdiv.SetBaseMesh(KZemCheckedCast<KZemMesh>(node->GetNodeAttributeByIndex(1)));
    if (count > 2) subdiv.SetFinestMesh(KZemCheckedCast<KZemMesh>(node->GetNodeAttributeByIndex(count - 1)));
}

/// Returns the document and all documents that are nested in it. Outer documents come first.
std::vector<KZemDocument*> ListDocuments(KZemDocument& document)
{
    // Don't use recursion: documents in a file can be nested very deeply, and even in a cycle.
    std::vector<KZemDocument*> documents = {&document};
    std::unordered_set<const KZemDocument*> seen = {&document};
    for (size_t next = 0; next < documents.size(); ++next) {
        KZemDocument* outer = documents[next];
        for (KZemDocument* inner : KZemSources<KZemDocument>(*outer)) {
            if (seen.insert(inner).second) documents.push_back(inner);
        }
    }
    return documents;
}

/// Removes inputs that the file doesn't specify. An object that is connected to a character automatically
/// becomes its first input. If there is a second input, it comes from the file, so the first one is wrong.
void DropImpliedInputs(KZemCharacter& character)
{
    for (const char* name : {"SourceObject", "Character", "ControlSet"}) {
        KZemProperty input = character.FindProperty(name);
        if (input.GetSrcObjectCount() > 1 && character.IsConnectedSrcObject(input.GetSrcObject()))
            input.DisconnectSrcObject(input.GetSrcObject());
    }
}

/// Returns the control set plug of the character, or null. If the character's input is a plug, returns this
/// plug. Otherwise returns the plug that was connected to the character last. If there is none, returns the
/// plug that is connected to the property `mControlSet`.
KZemControlSetPlug* FindPlug(const KZemCharacter& character)
{
    if (auto* input = KZemCheckedCast<KZemControlSetPlug>(character.GetInputObject())) return input;
    const int count = character.GetSrcObjectCount(KZemControlSetPlug::ClassId);
    if (count == 0) return KZemCheckedCast<KZemControlSetPlug>(character.mControlSet.GetSrcObject());
    return KZemCheckedCast<KZemControlSetPlug>(
        character.GetSrcObject(KZemControlSetPlug::ClassId, count - 1));
}

// Camera switchers.

/// Replaces the cameras of the switcher. `cameras` contains the node and the previous name of each camera.
/// The switcher stores the current name, or the previous one if the node is null.
void SetCameras(KZemCameraSwitcher& switcher, const std::vector<std::pair<KZemNode*, KString>>& cameras)
{
    switcher.ClearCameraNames();
    for (const auto& [camera, name] : cameras)
        switcher.AddCamera(camera ? GetListedName(*camera, name).Buffer() : name.Buffer(), camera);
}

/// Makes the switcher list all cameras of the scene in the order of the nodes, and converts its camera
/// indices to the new list. Does nothing if the switcher lists no camera of the scene.
void SetAllCameras(const KZemSceneCameras& scene, KZemCameraSwitcher& switcher)
{
    const std::vector<KZemNode*> shown = switcher.FindCameras(scene);
    if (std::all_of(shown.begin(), shown.end(), [](const KZemNode* camera) { return !camera; })) return;

    std::vector<std::pair<KZemNode*, KString>> cameras;
    for (KZemNode* camera : scene.mNodes) cameras.emplace_back(camera, KString());
    // Keep names in the list even if their cameras are missing. Otherwise the indices of these names would
    // refer to other cameras.
    std::vector<int> numbers;
    for (size_t i = 0; i < shown.size(); ++i) {
        if (!shown[i]) cameras.emplace_back(nullptr, KString());
        numbers.push_back(shown[i] ? scene.GetNumber(shown[i]) : int(cameras.size()));
        cameras[size_t(numbers.back()) - 1].second = switcher.GetCameraName(unsigned(i));
    }

    const int defaultIndex = GetCameraNumber(numbers, switcher.GetDefaultCameraIndex());
    for (int take = 0; take < switcher.GetTakeNodeCount(); ++take) {
        if (KFCurve* curve = switcher.CameraIndex.GetKFCurve(nullptr, switcher.GetTakeNodeName(take)))
            RemapCurve(*curve, numbers);
    }
    if (defaultIndex != kNoCamera) switcher.SetDefaultCameraIndex(defaultIndex);
    SetCameras(switcher, cameras);
}

void StripOwnName(KZemDocument& document)
{
    const std::string prefix = std::string(document.GetNameOnly().Buffer()) + "::";
    for (KZemObject* member : KZemSources(document)) {
        const KString name = member->GetNameOnly();
        if (std::strncmp(name.Buffer(), prefix.c_str(), prefix.size()) == 0) {
            member->SetInitialName(name.Buffer() + prefix.size());
        }
    }
}

}  // namespace

std::vector<KZemCameraSwitcher*> ListCameraSwitchers(KZemScene& scene)
{
    std::vector<KZemCameraSwitcher*> switchers = KZemListSources<KZemCameraSwitcher>(scene);
    KZemCameraSwitcher* own = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    if (own && std::find(switchers.begin(), switchers.end(), own) == switchers.end())
        switchers.push_back(own);
    const auto isUnused = [](const KZemCameraSwitcher* switcher) {
        return !switcher->GetNode() || switcher->GetCameraNameCount() == 0;
    };
    switchers.erase(std::remove_if(switchers.begin(), switchers.end(), isUnused), switchers.end());
    return switchers;
}

KZemCameraSwitcher* FindCameraSwitcher(KZemScene& scene)
{
    KZemCameraSwitcher* own = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    if (own && own->GetCameraNameCount() > 0) return own;
    // A host can create a switcher without setting it in the camera settings, so look for other switchers in
    // the scene.
    const std::vector<KZemCameraSwitcher*> others = ListCameraSwitchers(scene);
    return others.empty() ? own : others.front();
}

KString GetListedName(const KZemNode& camera, const KString& listed)
{
    const KZemNodeAttribute* attribute = camera.GetNodeAttribute();
    const bool isItsOwn = attribute && !listed.IsEmpty() && listed == attribute->GetName();
    return isItsOwn ? listed : KString(camera.GetName());
}

void ApplyCameraCuts(const KZemSceneCameras& scene, const KReadCuts& readCuts)
{
    for (const auto& [switcher, cuts] : readCuts) {
        if (!switcher.Get() || switcher.Get()->GetCameraNameCount() != cuts.mCameras.size()) continue;
        std::vector<KZemNode*> cameras;
        for (const auto& [name, number] : cuts.mCameras) {
            KZemNode* camera = number > 0 && size_t(number) <= scene.mNodes.size()
                                   ? scene.mNodes[size_t(number) - 1]
                                   : nullptr;
            // If the names differ, another program has changed the scene, so the index can belong to another
            // camera.
            cameras.push_back(camera && GetListedName(*camera, name) == name ? camera : nullptr);
        }
        switcher.Get()->ClearCameraNames();
        for (size_t i = 0; i < cameras.size(); ++i)
            switcher.Get()->AddCamera(cuts.mCameras[i].mName, cameras[i]);
    }
}

void RemapCameraSwitcherIndices(KZemScene& scene)
{
    const std::vector<KZemCameraSwitcher*> switchers = ListCameraSwitchers(scene);
    if (switchers.empty()) return;
    const KZemSceneCameras cameras(scene);
    if (switchers.size() == 1 && switchers[0] == scene.GetGlobalCameraSettings().GetCameraSwitcher())
        return SetAllCameras(cameras, *switchers[0]);
    // The scene has several switchers, or one that isn't in its camera settings. Each keeps its own list of
    // cameras.
    for (KZemCameraSwitcher* switcher : switchers) {
        std::vector<std::pair<KZemNode*, KString>> shown;
        for (KZemNode* camera : switcher->FindCameras(cameras))
            shown.emplace_back(camera, switcher->GetCameraName(unsigned(shown.size())));
        SetCameras(*switcher, shown);
    }
}

void KeepCamerasOfSwitchers(KZemScene& scene)
{
    const std::vector<KZemCameraSwitcher*> switchers = ListCameraSwitchers(scene);
    if (switchers.empty()) return;
    const KZemSceneCameras cameras(scene);
    for (KZemCameraSwitcher* switcher : switchers) switcher->FindCameras(cameras);
}

void AssembleSurfaces(KZemDocument& document)
{
    for (const KZemDocument* holder : ListDocuments(document)) {
        for (auto* surface : KZemListSources<KZemTrimNurbsSurface>(*holder)) surface->RebuildRegions();
        for (auto* subdiv : KZemListSources<KZemSubdiv>(*holder)) AttachMeshes(*subdiv);
    }
}

void FinishCharacters(const std::vector<KZemCharacter*>& characters)
{
    for (KZemCharacter* character : characters) {
        DropImpliedInputs(*character);
        character->GetControlSet().FromPlug(FindPlug(*character));
    }
}

void NameConstraintSources(KZemDocument& document)
{
    for (const KZemDocument* holder : ListDocuments(document)) {
        for (auto* constraint : KZemListSources<KZemConstraint>(*holder)) constraint->NameSourcesAnew();
    }
}

void RemoveDocumentNamePrefix(KZemDocument& document)
{
    const std::vector<KZemDocument*> documents = ListDocuments(document);
    // Start with the innermost documents. The names of their objects start with the name of their document.
    // Processing the outer document first would change that name, and the prefix would no longer match it.
    for (auto inner = documents.rbegin(); inner != documents.rend(); ++inner) {
        if ((*inner)->GetDocument()) StripOwnName(**inner);
    }
}

}  // namespace zemsdk_vq_infra::native
