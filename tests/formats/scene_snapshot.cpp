#include "tests/formats/scene_snapshot.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <set>

#include "tests/zemioplugins/posed_point.h"
#include "zemfilesdk/geometry/surface_directions_p.h"
#include "zemfilesdk/zemsdk.h"

namespace zemsdk_vq_infra {

namespace {

using Numbers = std::vector<double>;

Numbers Join(Numbers numbers, std::initializer_list<double> more)
{
    numbers.insert(numbers.end(), more);
    return numbers;
}

std::string ReadFile(const char* name)
{
    std::ifstream file(std::filesystem::u8path(name), std::ios::binary);
    return file ? std::string(std::istreambuf_iterator<char>(file), {}) : std::string("no file ") + name;
}

/// Adds the content of the image files of all textures that are connected to a property or a layered texture.
template <class Holder>
void AddImages(const Holder& holder, std::set<std::string>& images)
{
    for (int i = 0; i < holder.GetSrcObjectCount(KZemTexture::ClassId); ++i) {
        const auto* texture = KZemCheckedCast<KZemTexture>(holder.GetSrcObject(KZemTexture::ClassId, i));
        if (KZemCheckedCast<KZemLayeredTexture>(texture))
            AddImages(*texture, images);
        else if (texture)
            images.insert(ReadFile(texture->GetFileName()));
    }
}

class SnapshotBuilder {
public:
    SnapshotBuilder(SceneSnapshot& snapshot, SceneSnapshot::Pose pose, KTime start)
        : mParts(snapshot.mParts), mPose(pose), mStart(start)
    {
    }

    void AddNode(KZemNode& node)
    {
        if (KZemExportMesh::IsGeometryNode(&node)) {
            AddSurface(node);
            AddSkin(node);
        }
        if (const KZemCamera* camera = node.GetCamera()) {
            Add("cameras", GetPositions(node, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}));
            const bool isFlat = camera->CameraProjectionType.Get() == KZemCamera::eOrthogonal;
            const auto& view = isFlat ? camera->OrthoZoom : camera->FieldOfView;
            Add("lenses", {double(isFlat), view.Get(), camera->NearPlane.Get(), camera->FarPlane.Get()});
        }
        if (const KZemLight* light = node.GetLight()) {
            const auto type = light->GetLightType();
            const auto color = light->Color.Get();
            std::vector<KZemVector4> points{{0, 0, 0}};
            if (type != KZemLight::ePointLight) points.push_back({0, -1, 0});
            Add(type == KZemLight::eInfiniteLight ? "infinite lights" : "lights",
                Join(GetPositions(node, points),
                     {double(type), light->Intensity.Get(), color[0], color[1], color[2]}));
        }
    }

private:
    void Add(const char* part, Numbers numbers, const std::string& what = "")
    {
        mParts[part].emplace_back(what, std::move(numbers));
    }

    std::vector<KTime> GetTimes() const
    {
        if (mPose == SceneSnapshot::Pose::eDefaultTake) return {KTime(0)};
        return {mStart, mStart + KTime(KTime::kSecondTicks / 2), mStart + KTime(2 * KTime::kSecondTicks)};
    }

    KZemXMatrix GetTransform(KZemNode& node, KTime time) const
    {
        if (mPose == SceneSnapshot::Pose::eDefaultTake) return node.GetGlobalFromDefaultTake();
        const bool doesAim = mPose == SceneSnapshot::Pose::eAnimated;
        return node.GetGlobalFromCurrentTake(time, KZemNode::eSourceSet, doesAim);
    }

    Numbers GetPositions(KZemNode& node, const std::vector<KZemVector4>& points) const
    {
        Numbers numbers;
        for (const KTime time : GetTimes()) {
            for (const KZemVector4& local : points) {
                const KZemVector4 point = GetTransform(node, time).MultT(local);
                numbers = Join(numbers, {point.x, point.y, point.z});
            }
        }
        return numbers;
    }

    /// Returns the position of a corner at each time.
    Numbers GetPositions(KZemNode& node, const KZemExportMesh& copy, const KZemCorner& corner) const
    {
        if (!node.GetMesh() || mPose != SceneSnapshot::Pose::eAnimatedAndDeformed)
            return GetPositions(node, {copy.GetMesh()->GetControlPoints()[corner.mControlPoint]});
        Numbers numbers;
        for (const KTime time : GetTimes()) {
            const KZemVector4 point = GetPosedPoint(node, corner.mControlPoint, time);
            numbers = Join(numbers, {point.x, point.y, point.z});
        }
        return numbers;
    }

    void AddSurface(KZemNode& node)
    {
        KZemExportMesh::KOptions options;
        options.mBakeOffset = true;
        options.mTurnForWorld = true;
        options.mDeform = mPose == SceneSnapshot::Pose::eDefaultTake ||
                          (mPose == SceneSnapshot::Pose::eAnimatedAndDeformed && !node.GetMesh());
        const KZemExportMesh copy(node, options);
        if (!copy.GetMesh()) return;
        const auto uvs = copy.ReadUVs();
        const auto materials = copy.ReadMaterials();
        const auto textures = copy.ReadTextures();
        const auto normals = copy.ReadNormals();
        // Skip the normals of meshes with skins or shapes in this pose. They belong to the undeformed mesh,
        // but the positions don't.
        const bool isDeformed =
            mPose == SceneSnapshot::Pose::eAnimatedAndDeformed &&
            (node.GetGeometry()->GetShapeCount() > 0 || !KZemListSkinClusters(node.GetGeometry()).empty());
        for (int polygon = 0; polygon < copy.GetMesh()->GetPolygonCount(); ++polygon) {
            AddFace(node, copy, polygon);
            for (int k = 0; k < copy.GetMesh()->GetPolygonSize(polygon); ++k) {
                const KZemCorner corner = copy.GetCorner(polygon, k);
                const Numbers places = GetPositions(node, copy, corner);
                Add("corners", places);
                if (!isDeformed && normals.FindEntry(corner) != normals.kNone) {
                    KZemVector4 up = KZemTransformNormal(GetTransform(node, KTime(0)), normals.Get(corner));
                    up.Normalize();
                    // Compare normals less precisely than positions, since text files contain rounded
                    // normals.
                    up = up * 0.1;
                    Add("normals", Join(places, {up.x, up.y, up.z}));
                }
                const KZemVector2 uv = uvs.Get(corner);
                if (uvs.FindEntry(corner) != uvs.kNone) Add("UVs", Join(places, {uv.x, uv.y}));

                std::set<std::string> images;
                if (const KZemTexture* texture = textures.Get(corner))
                    images.insert(ReadFile(texture->GetFileName()));
                if (const KZemSurfaceMaterial* material = materials.Get(corner)) {
                    const KZemProperty property = material->FindProperty("DiffuseColor");
                    AddImages(property, images);
                    const auto color = KZemGet<zemVectorTemplate3<double>>(property);
                    if (images.empty()) Add("colors", Join(places, {color[0], color[1], color[2]}));
                }
                for (const std::string& image : images) Add("textures", Join(places, {uv.x, uv.y}), image);
                AddShapes(*copy.GetMesh(), corner.mControlPoint);
            }
        }
    }

    /// Adds the normal of a flat polygon, together with the position of each corner. If the polygon has been
    /// triangulated in another scene, its triangles have the same entries there.
    void AddFace(KZemNode& node, const KZemExportMesh& copy, int polygon)
    {
        std::vector<Numbers> corners;
        for (int k = 0; k < copy.GetMesh()->GetPolygonSize(polygon); ++k)
            corners.push_back(GetPositions(node, copy, copy.GetCorner(polygon, k)));
        KZemVector4 sum(0, 0, 0);
        for (size_t k = 2; k < corners.size(); ++k) {
            const auto side = [&](size_t to) {
                return KZemVector4(corners[to][0] - corners[0][0], corners[to][1] - corners[0][1],
                                   corners[to][2] - corners[0][2]);
            };
            sum += side(k - 1).CrossProduct(side(k));
        }
        const auto isOff = [&](const Numbers& corner) {
            const KZemVector4 way(corner[0] - corners[0][0], corner[1] - corners[0][1],
                                  corner[2] - corners[0][2]);
            return std::abs(way.DotProduct(sum)) > 1e-6 * sum.Length();
        };
        if (sum.Length() < 1e-6 || std::any_of(corners.begin(), corners.end(), isOff)) return;
        const KZemVector4 out = sum * (1 / sum.Length());
        for (const Numbers& corner : corners)
            Add("faces", {corner[0], corner[1], corner[2], out.x, out.y, out.z});
    }

    /// Adds the position of a control point in each shape. Positions relative to the mesh would differ
    /// between scenes, since the mesh itself can already be deformed.
    void AddShapes(const KZemMesh& mesh, int index)
    {
        for (int i = 0; i < mesh.GetShapeCount(); ++i) {
            const KZemVector4 to = mesh.GetShape(i)->GetControlPoints()[index];
            Add("shapes", {to.x, to.y, to.z});
        }
    }

    /// Adds the weights of the skin, divided by their sum at each control point. Each entry also contains the
    /// position of the control point relative to the bone, and the position of the bone.
    void AddSkin(KZemNode& node)
    {
        const std::vector<KZemCluster*> clusters = KZemListSkinClusters(node.GetGeometry());
        std::map<int, double> sums;
        for (const KZemCluster* cluster : clusters) {
            for (int i = 0; i < cluster->GetControlPointIndicesCount(); ++i)
                sums[cluster->GetControlPointIndices()[i]] += cluster->GetControlPointWeights()[i];
        }
        for (KZemCluster* cluster : clusters) {
            KZemXMatrix mesh, link;
            cluster->GetTransformMatrix(mesh);
            cluster->GetTransformLinkMatrix(link);
            const KZemVector4 bone = cluster->GetLink()->GetGlobalFromDefaultTake().GetT();
            for (int i = 0; i < cluster->GetControlPointIndicesCount(); ++i) {
                const int index = cluster->GetControlPointIndices()[i];
                const KZemVector4 point =
                    (link.Inverse() * mesh).MultT(node.GetGeometry()->GetControlPoints()[index]);
                Add("skins", {cluster->GetControlPointWeights()[i] / sums[index], point.x, point.y, point.z,
                              bone.x, bone.y, bone.z});
            }
        }
    }

    std::map<std::string, std::vector<SceneSnapshot::Entry>>& mParts;
    const SceneSnapshot::Pose mPose;
    const KTime mStart;
};

bool AreAlike(const SceneSnapshot::Entry& a, const SceneSnapshot::Entry& b)
{
    return a.first == b.first &&
           std::equal(a.second.begin(), a.second.end(), b.second.begin(), b.second.end(),
                      [](double x, double y) { return std::abs(x - y) <= 2e-5 * (1 + std::abs(x)); });
}

}  // namespace

SceneSnapshot::SceneSnapshot(KZemScene& scene, Pose pose, KTime start)
{
    for (int i = 0; i < scene.GetNodeCount(); ++i)
        SnapshotBuilder(*this, pose, start).AddNode(*scene.GetNode(i));
}

std::string FindDifferences(const SceneSnapshot& snapshot, const SceneSnapshot& other,
                            const std::string& part)
{
    const auto get = [&](const SceneSnapshot& of) {
        const auto found = of.mParts.find(part);
        return found == of.mParts.end() ? std::vector<SceneSnapshot::Entry>() : found->second;
    };
    const std::vector<SceneSnapshot::Entry> candidates = get(other);
    std::set<std::string> lost;
    for (const SceneSnapshot::Entry& entry : get(snapshot)) {
        const auto isThis = [&](const SceneSnapshot::Entry& candidate) { return AreAlike(entry, candidate); };
        if (std::none_of(candidates.begin(), candidates.end(), isThis))
            lost.insert(part + " " + testing::PrintToString(entry) + "\n");
    }
    std::string lines;
    for (const std::string& line : lost) lines += line;
    return lines;
}

}  // namespace zemsdk_vq_infra
