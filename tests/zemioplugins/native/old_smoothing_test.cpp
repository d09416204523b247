// Smoothing in old native versions, which can only store hard and soft edges.

#include "tests/geometry/tagged_mesh.h"
#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"

using namespace tagged_mesh;

namespace {

/// Writes meshes like the given form, but smoothing as hard and soft edges.
struct BoolForm : RecordWriteForm {
    explicit BoolForm(RecordWriteForm& form) : mForm(form) {}

    const native::KWriteSettings& GetSettings() const override { return mForm.GetSettings(); }
    bool RepeatsParentOffsets() const override { return mForm.RepeatsParentOffsets(); }
    bool WritesSmoothingAsBools() const override { return true; }

    KZemSdkManager& GetManager() const override { return mForm.GetManager(); }
    KError& GetError() const override { return mForm.GetError(); }
    void WriteNumbers(const unsigned char* data, int count, int components, int stride) override
    {
        mForm.WriteNumbers(data, count, components, stride);
    }
    void WriteNumbers(const bool* data, int count, int components, int stride) override
    {
        mForm.WriteNumbers(data, count, components, stride);
    }
    void WriteNumbers(const int* data, int count, int components, int stride) override
    {
        mForm.WriteNumbers(data, count, components, stride);
    }
    void WriteNumbers(const float* data, int count, int components, int stride) override
    {
        mForm.WriteNumbers(data, count, components, stride);
    }
    void WriteNumbers(const double* data, int count, int components, int stride) override
    {
        mForm.WriteNumbers(data, count, components, stride);
    }
    void WriteProperties(KZemObject& object) override { mForm.WriteProperties(object); }
    void WriteObjectKey(const char* name, const KZemObject& object) override
    {
        mForm.WriteObjectKey(name, object);
    }
    void WriteObjectKey(const KZemObject& object) override { mForm.WriteObjectKey(object); }
    KZemObject* GetWrittenReference(const KZemObject& object) const override
    {
        return mForm.GetWrittenReference(object);
    }
    KZemNode* GetIndexedNode(const KZemNodeAttribute& geometry) const override
    {
        return mForm.GetIndexedNode(geometry);
    }

    RecordWriteForm& mForm;
};

using OldSmoothing = RecordFixture;

TEST_F(OldSmoothing, SmoothingGroupsAreWrittenAsHardAndSoftEdgesForOldVersions)
{
    // Two triangles share an edge. They belong to the smoothing groups 1 and 2.
    KZemMesh* mesh = MakeMesh(manager, 4, {{0, 1, 2}, {1, 0, 3}});
    auto* groups = KZemLayerElementSmoothing::Create(mesh, "groups");
    groups->SetMappingMode(Element::eByPolygon);
    for (const int mask : {1, 2}) groups->GetDirectArray().Add(mask);
    mesh->GetOrCreateLayer(0)->SetSmoothing(groups);

    // `BoolForm` writes the mesh for old versions, which can't store groups.
    BoolForm form(writer);
    const std::string bytes = Store(true, [&](KZem& file) { native::WriteMesh(file, *mesh, form); });
    // The mesh itself keeps its groups.
    EXPECT_EQ(groups->GetMappingMode(), Element::eByPolygon);
    EXPECT_EQ(mesh->GetMeshEdgeCount(), 0);

    KZemMesh* read = KZemMesh::Create(manager, "");
    Load(bytes, [&](KZem& file) { native::ReadMesh(file, *read, reader); });
    const KZemLayerElementSmoothing& edges = *read->GetLayer(0)->GetSmoothing();
    EXPECT_STREQ(edges.GetName(), "groups");
    EXPECT_EQ(edges.GetMappingMode(), Element::eByEdge);
    ASSERT_EQ(edges.GetDirectArray().GetCount(), 5);
    // Only edge 0 is hard (0): the triangles that share it belong to different groups.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(edges.GetDirectArray().GetAt(i), i > 0);
}

}  // namespace
