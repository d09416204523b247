#include "tests/zemioplugins/round_trip/unwritten_records.h"

namespace zemsdk_vq_infra {

namespace {

/// A cluster as old files contain it, inside the record of its mesh.
const std::string kOldSkin = R"(Link: "Model::bone 1" {
Mode: "Additive"
Indexes: 0,2
Weights: 1,0.5
Transform: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1
AssociateModel: "Model::bone 0" {
Transform: 1,0,0,0,0,1
}
}
)";

struct KUnwrittenRecords {
    EForm mForm;
    /// The records are inserted after the first line that contains this string.
    const char* mPlace;
    std::string mRecords;
};

const KUnwrittenRecords kUnwrittenRecords[] = {
    {eText, "\nDefinitions:", "ObjectType: \"Gadget\" {\n}\n"},
    {eText, "\nObjects:", R"(Geometry: 9000000000001, "Geometry::old", "Mesh" {
Vertices: 0,0,0,1,0,0,0,1,0
PolygonVertexIndex: 0,1,-3
)" + kOldSkin + R"(}
Model: 9000000000002, "Model::old", "Mesh" {
Version: 231
}
Material: 9000000000003, "Material::old", "Blinn" {
Version: 101
Properties70: {
P: "Opacity", "double", "Number", "",0.25
P: "Maps", "XRefUri", "", "U", "2", "a.tif", "file:///b.tif"
}
}
NodeAttribute: 9000000000004, "NodeAttribute::old", "Marker" {
Channel: "Color" {
Channel: "X" {
Default: 0.5
}
}
}
NodeAttribute: 9000000000005, "NodeAttribute::old", "Limb" {
Properties: {
Size: 3
Color: 1,0,0
}
}
Constraint: 9000000000021, "Constraint::old", "Parent-Child" {
Version: 101
Offset: 1,2,3,4,5,6,0,0,0
Properties70: {
P: "a.Offset T", "Translation", "", "A",0,0,0
P: "a.Offset R", "Translation", "", "A",0,0,0
}
}
Constraint: 9000000000022, "Constraint::old", "Character" {
SPECIAL: {
LINK: "" {
NAME: "first"
}
LINK: "" {
ROTATIONSPACE: 0
}
}
}
Gadget: 9000000000006, "Gadget::winch", "Brass" {
}
)"},
    {eText, "\nConnections:", R"(C: "OO",9000000000001,9000000000002
C: "OD",9000000000002,0
C: "PO",9000000000003, "Opacity",9000000000006
C: "EP",9000000000003, "Maps"
)"},
    {eText, "; ZEM", R"(Embedding: {
File: {
Filename: "maps/../stripes.tif"
Content: 6 {
BinaryData: "c3Ry", "aXBl"
}
Consumers: {
Consumer: 9000000000002, "Lcl Translation", 0
Consumer: 0, "Path", 1
}
}
}
)"},
    {eText, "; ZEM", R"(Switcher: {
CameraId: 1
CameraIndexName: "Model::lens", "gone"
}
Takes: {
Current: "walk"
Take: "walk" {
FileName: "walk.tak"
LocalTime: 0,46186158000
}
}
)"},
    {eText5, "; ZEM", R"(Model: "Model::old" {
Limits: {
TAuto: 0
TEnable: 1
TXMin: -1
RAuto: 0
RType: 0
RClampType: 1
RXMax: 45
AxisLen: 2
}
Pivots: {
Package: {
PivotEnabled: 0
RotationPivot: 1,2,3
PreRotation: 0,90,0
}
}
UserProperty: {
Name: "Mood"
Type: "Color"
Value: 1,0.5,0
}
Material: "Material::old" {
Alpha: 0.5
}
Texture: "Texture::a" {
}
Texture: "Texture::b" {
}
Vertices: 0,0,0,1,0,0,0,1,0
PolygonVertexIndex: 0,1,-3
TextureMode: "ByPolygon"
TextureId: 1
VertexColorInfo: {
MappingInformationType: "ByPolygonVertex"
Colors: 1,0,0,1,0,1,0,1
ColorIndex: 1,0,1
}
GeometryLayer: {
LayerTextureInfo: {
TextureMode: 6
TextureId: 1
UVMode: 8
UVCount: 2
UV: 0,0,1,1
UVId: 1,0,1
}
}
}
CHARACTER: {
INPUTOUTPUTTYPE: 1
CHARACTERINDEX: 0
FILTERSET: {
PARAM: {
NAME: "Pull"
VALUE: 2
}
}
QD_CONTROLSET: {
TYPE: 1
EFFECTOR: {
LINK: {
NAME: "HeadEffector"
MODEL: "Model::old"
}
}
}
}
)"},
    {eText6, "\nDefinitions:", "ObjectType: \"Gadget\" {\n}\nObjectType: \"GenericNode\" {\n}\n"},
    {eText6, "\nObjects:", R"(Model: "Model::old", "Mesh" {
Vertices: 0,0,0,1,0,0,0,1,0
PolygonVertexIndex: 0,1,-3
)" + kOldSkin + R"(}
Model: "Model::older" {
NodeAttributeName: "NodeAttribute::"
Properties60: {
Property: "Size", "double", "N", 4
}
}
Gadget: "Gadget::winch", "Brass" {
}
)"},
    {eText6, "\nConnections:", R"(Connect: "OO", "Model::old", "Model::Scene"
Connect: "PP", "Model::old", "Fresh", "Model::older", "absent"
)"},
    {eText6, "; ZEM", R"(Switcher: {
CameraId: 1
CameraIndexName: "Model::lens", "gone"
}
)"},
    {eText6, "    Take: \"walk\"", R"(LayerNames: {
Version: 100
LN: 1, "limp"
CurrentLayer: 1
}
TimeWarps: {
TW: 7 {
Channel: "warp" {
Default: 0
KeyVer: 4005
KeyCount: 3
Key: 0,0,L,46186158000,1.4,L,92372316000,0.3,L
}
}
}
Model: "Model::old" {
Channel: "Transform" {
Channel: "T" {
TimeWarpID: 7
Channel: "X" {
Default: 1
KeyVer: 4005
KeyCount: 2
Key: 0,0,L,46186158000,1.4,L
}
}
}
}
)"},
};

}  // namespace

std::string AddUnwrittenRecords(std::string file, EForm form)
{
    for (const KUnwrittenRecords& more : kUnwrittenRecords) {
        const size_t place = file.find(more.mPlace);
        if (more.mForm == form && place != std::string::npos)
            file.insert(file.find('\n', place + 1) + 1, more.mRecords);
    }
    return file;
}

}  // namespace zemsdk_vq_infra
