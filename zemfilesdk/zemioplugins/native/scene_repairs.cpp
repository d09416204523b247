#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemioplugins/native/scene_repairs_p.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/attributes/control_set_plug.h"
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

/// The document and those within it, outer ones first.
std::vector<KZemDocument*> ListDocuments(KZemDocument& document)
{
    // Files may nest documents as deep as they like, and in a circle.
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

/// What is connected into a character becomes its input, and so stands before the input that the file names.
void DropImpliedInputs(KZemCharacter& character)
{
    for (const char* name : {"SourceObject", "Character", "ControlSet"}) {
        KZemProperty input = character.FindProperty(name);
        if (input.GetSrcObjectCount() > 1 && character.IsConnectedSrcObject(input.GetSrcObject()))
            input.DisconnectSrcObject(input.GetSrcObject());
    }
}

/// The input, or while another character drives this one, the plug that was connected last. A character that
/// nothing drives has its own as a property at most.
KZemControlSetPlug* FindPlug(const KZemCharacter& character)
{
    if (auto* input = KZemCheckedCast<KZemControlSetPlug>(character.GetInputObject())) return input;
    const int count = character.GetSrcObjectCount(KZemControlSetPlug::ClassId);
    if (count == 0) return KZemCheckedCast<KZemControlSetPlug>(character.mControlSet.GetSrcObject());
    return KZemCheckedCast<KZemControlSetPlug>(
        character.GetSrcObject(KZemControlSetPlug::ClassId, count - 1));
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

void RemapCameraSwitcherIndices(KZemScene& scene)
{
    KZemCameraSwitcher* switcher = scene.GetGlobalCameraSettings().GetCameraSwitcher();
    const KZemNode* node = switcher ? switcher->GetNode() : nullptr;
    if (!node) return;
    const std::vector<KZemNode*> shown = switcher->FindCameras(scene);
    if (std::all_of(shown.begin(), shown.end(), [](const KZemNode* camera) { return !camera; })) return;

    KArrayTemplate<KZemNode*> cameras;
    scene.FillNodeArray(cameras, KZemCamera::ClassId, true);
    // A name without a camera keeps a number of its own, so that its cuts don't show another camera.
    std::vector<KString> missing;
    std::vector<int> numbers;
    for (size_t i = 0; i < shown.size(); ++i) {
        if (!shown[i]) missing.push_back(switcher->GetCameraName(unsigned(i)));
        numbers.push_back(shown[i] ? cameras.Find(shown[i]) + 1 : cameras.GetCount() + int(missing.size()));
    }

    const int still = GetCameraNumber(numbers, switcher->GetDefaultCameraIndex());
    for (int take = 0; take < node->GetTakeNodeCount(); ++take) {
        if (KFCurve* curve = switcher->CameraIndex.GetKFCurve(nullptr, node->GetTakeNodeName(take)))
            RemapCurve(*curve, numbers);
    }
    if (still != kNoCamera) switcher->SetDefaultCameraIndex(still);

    // The next file goes by the names again. Not every version keeps those of the cameras themselves.
    for (const bool byNode : {true, false}) {
        switcher->ClearCameraNames();
        for (int i = 0; i < cameras.GetCount(); ++i) {
            const KZemNodeAttribute* camera = cameras[i]->GetNodeAttribute();
            const bool hasOwnName = !byNode && camera && *camera->GetName();
            switcher->AddCamera(hasOwnName ? camera->GetName() : cameras[i]->GetName(), cameras[i]);
        }
        for (const KString& name : missing) switcher->AddCamera(name, nullptr);
        if (switcher->AreNamesUpToDate(scene)) break;
    }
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
    // From the inside out: a document's objects carry the name that it had in the file.
    for (auto inner = documents.rbegin(); inner != documents.rend(); ++inner) {
        if ((*inner)->GetDocument()) StripOwnName(**inner);
    }
}

}  // namespace zemsdk_vq_infra::native
