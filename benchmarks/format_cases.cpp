// Benchmarks of Collada, OBJ, HRL and WXS files, with scenes that `scene_benchmark.cpp` doesn't cover.

#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include <libxml/parser.h>
#include <tiny_obj_loader.h>

#include "benchmarks/cases.h"
#include "benchmarks/scenes.h"
#include "tests/shading/textured_scene.h"
#include "tests/zemioplugins/hrl/drawing_text.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/skin.h"

using namespace zemsdk_vq_infra;

namespace {

// ReadTriangles and the OBJ cases share this count, so both sides of a comparison handle equally
// many triangles.
constexpr int kMillion = 1'000'000;

// Exporting and importing.

using Fill = void (*)(KZemScene*, int);

// The scene is created here and not in the returned function, so running that function covers just
// the import. A second run would pass the same scene to `ReadScene` again.
KWork Read(const std::string& path)
{
    // The captures are copies, so the path outlives the caller's string.
    return [=, scene = NewScene()] { ReadScene(scene, path); };
}

// Returns a new scene that `fill` has populated with `count` items. Creating it is the slow
// preparation that the callers keep out of the work they return.
KZemScene* MakeScene(Fill fill, int count)
{
    KZemScene* scene = NewScene();
    // The take is chosen before `fill` runs, so the curves that AddChain requests are made while
    // this take is current.
    scene->SetCurrentTake("take");
    fill(scene, count);
    return scene;
}

// Builds the scene while the outer function prepares a size, so the returned work contains nothing
// but the export. `name` and `extension` are captured as pointers, so they must outlive the case;
// string literals do.
KCase Writing(const char* name, const char* extension, int count, Fill fill)
{
    return Growth(name, count, [=](int size) -> KWork {
        // The scene pointer is initialized in the capture list, which runs once for a size.
        // Creating it in the body would add the construction of the scene to the export.
        return [=, scene = MakeScene(fill, size)] { WriteScene(scene, std::string("a.") + extension); };
    });
}

// Exports the scene during preparation and leaves just the import to the returned work. The
// content is therefore limited to what `WriteScene` can produce; ReadText serves the other cases.
KCase Reading(const char* name, const char* extension, int count, Fill fill)
{
    return Growth(name, count, [=](int size) -> KWork {
        // The path depends on nothing but the extension, so a later preparation in the same folder
        // replaces the file.
        const std::string path = std::string("a.") + extension;
        WriteScene(MakeScene(fill, size), path);
        return Read(path);
    });
}

/// Writes `text` to the file `path`, and returns a function that imports this file. Use `ReadText` to measure
/// the import of content that the library never exports.
KWork ReadText(const char* path, const std::string& text)
{
    // The temporary stream is destroyed at the end of this statement, which flushes and closes the
    // file before the returned work can open it.
    std::ofstream(path) << text;
    return Read(path);
}

/// Imports a small file into the same scene many times.
KCase Adding(const char* name, const char* extension)
{
    // The size is the number of imports here, and the file stays the same. An import whose cost
    // depends on what the scene already holds makes the time grow faster than the size.
    return Growth(name, 1000, [=](int size) -> KWork {
        const std::string path = std::string("a.") + extension;
        // The filling function ignores its count, so the 1 has no effect. The file has one node,
        // whose name is the same at each import.
        WriteScene(
            MakeScene([](KZemScene* scene, int) { KZemNode::Create(scene->GetRootNode(), "part"); }, 1),
            path);
        // One scene serves the whole loop. Creating it inside the loop would measure independent
        // imports instead.
        return [=, scene = NewScene()] {
            for (int i = 0; i < size; ++i) ReadScene(scene, path);
        };
    });
}

// Scenes.

KZemNode* AddNode(KZemNode* parent, int number)
{
    // The number serves just to make the name, so it may be negative. The node is created through
    // the manager and becomes part of the scene when it is added to its parent.
    KZemNode* node = KZemNode::Create(parent->GetZemSdkManager(), ("node" + std::to_string(number)).c_str());
    parent->AddChild(node);
    return node;
}

/// Adds a chain of nodes, each of which is a child of the previous one. Each node has a triangle, and an
/// animated rotation.
void AddChain(KZemScene* scene, int count)
{
    // The depth of the hierarchy equals `count`, so this also exercises code that walks or
    // recurses from parent to child.
    TexturedScene builder(scene->GetZemSdkManager());
    KZemNode* node = scene->GetRootNode();
    for (int i = 0; i < count; ++i) {
        // Replacing `node` is what makes a chain: the next node is added below this one and not
        // below the root.
        node = AddNode(node, i);
        node->SetNodeAttribute(builder.Mesh(1, {}));
        // One curve of the rotation gets keys, so a chain of 200 nodes has 200 animated curves.
        KFCurve* curve = node->mLclRotation.GetKFCurveNode(true)->Get(1)->FCurveGet();
        for (const int second : {0, 1}) {
            const KTime time(KTime::kSecondTicks * second);
            // The key has to exist before its value can be set, so the result of `KeyAdd` is
            // passed on. The two keys are 0 at second 0 and 90 at second 1.
            curve->KeySetValue(curve->KeyAdd(time), float(90 * second));
        }
    }
}

// Binds `points` control points to points / pointsForEachJoint joints, which are all children of
// the root. `points` should be a multiple of `pointsForEachJoint`, or the weights of some points
// don't add up to 1. The mesh has no polygons.
void AddSkin(KZemScene* scene, int points, int pointsForEachJoint)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "");
    mesh->InitControlPoints(points);
    KZemSkin* skin = KZemSkin::Create(scene, "");
    mesh->AddDeformer(skin);
    for (int i = 0; i < points; i += pointsForEachJoint) {
        KZemCluster* cluster = KZemCluster::Create(scene, "");
        // A joint is named after the first point of its cluster, such as node0, node100 and
        // node200, so the names are unique.
        cluster->SetLink(AddNode(scene->GetRootNode(), i));
        cluster->SetLinkMode(KZemCluster::eNormalize);
        // A cluster covers its own points and those of the next one, so a point is in two clusters
        // with weight 0.5 each. With 1000 points and 100 for each joint, the last cluster starts
        // at 900 and wraps around to points 0 to 99.
        for (int point = i; point < i + 2 * pointsForEachJoint; ++point)
            cluster->AddControlPointIndex(point % points, 0.5);
        skin->AddCluster(cluster);
    }
    // Joint numbers start from 0, so -1 gives the mesh a name that no joint has.
    AddNode(scene->GetRootNode(), -1)->SetNodeAttribute(mesh);
}

// Many points for few joints: 50,000 points make 500 joints with 200 weights each.
void AddSkinnedPoints(KZemScene* scene, int count)
{
    AddSkin(scene, count, 100);
}

// Many joints with little data: 1000 points make 1000 joints with two weights each.
void AddJoints(KZemScene* scene, int count)
{
    AddSkin(scene, count, 1);
}

/// Adds a mesh with `count` triangles, each of which has its own material.
void AddMaterials(KZemScene* scene, int count)
{
    TexturedScene builder(scene->GetZemSdkManager());
    std::vector<int> indices;
    // Triangle i refers to material i, so the loop below must add the materials to the node in the
    // same order.
    for (int i = 0; i < count; ++i) indices.push_back(i);
    KZemNode* node = AddNode(scene->GetRootNode(), 0);
    node->SetNodeAttribute(builder.Mesh(count, indices));
    for (int i = 0; i < count; ++i)
        node->AddMaterial(KZemSurfacePhong::Create(scene, ("material" + std::to_string(i)).c_str()));
}

// Collada.

std::string Repeat(int count, std::string (*getText)(int))
{
    // `getText` is a plain function pointer. A lambda converts to it only if it captures nothing
    // and returns exactly `std::string`, which is why the lambdas that return a literal state
    // their return type.
    std::string text;
    for (int i = 0; i < count; ++i) text += getText(i);
    return text;
}

// `count` is the number of elements and `stride` the number of values in each, so `values` must
// hold count * stride numbers. The ten matrices in ReadRigs are 10 elements with stride 16, or 160
// numbers.
std::string Source(const std::string& id, int count, int stride, const std::string& values)
{
    return "<source id='" + id + "'><float_array>" + values +
           "</float_array><technique_common><accessor count='" + std::to_string(count) + "' stride='" +
           std::to_string(stride) + "'/></technique_common></source>";
}

// The ids link the parts: primitives refer to `#v`, which refers to the positions in `#p`, while
// nodes and controllers refer to `#g`. Point 503 is written as "1.110000 0.410000 0.5", because
// 503 % 500 is 3. With empty `primitives`, the mesh has points but no faces.
std::string Geometry(int points, const std::string& primitives)
{
    return "<library_geometries><geometry id='g'><mesh>" +
           Source("p", points, 3,
                  Repeat(points, [](int i) { return std::to_string(i % 500 * 0.37) + " 0.410000 0.5 "; })) +
           "<vertices id='v'><input semantic='POSITION' source='#p'/></vertices>" + primitives +
           "</mesh></geometry></library_geometries>";
}

// The `scene` element at the end selects the visual scene `s`, which contains `nodes`.
std::string Document(const std::string& libraries, const std::string& nodes)
{
    return "<COLLADA version='1.4.1'><asset/>" + libraries + "<library_visual_scenes><visual_scene id='s'>" +
           nodes +
           "</visual_scene></library_visual_scenes><scene><instance_visual_scene "
           "url='#s'/></scene></COLLADA>";
}

// Both variants write the same file. If `byParser` is true, the work is a plain libxml2 parse, the
// reference for the whole import.
KWork ReadTriangles(bool byParser)
{
    // Triangle i uses the points i / 2, i / 2 + 1 and i / 2 + 501. The highest index is 499,999 +
    // 501 = 500,500, so the geometry below needs kMillion / 2 + 501 points.
    const auto getTriangle = [](int i) {
        return std::to_string(i / 2) + " " + std::to_string(i / 2 + 1) + " " + std::to_string(i / 2 + 501) +
               " ";
    };
    const KWork read = ReadText(
        "a.dae", Document(Geometry(kMillion / 2 + 501,
                                   "<triangles><input semantic='VERTEX' offset='0' source='#v'/><p>" +
                                       Repeat(kMillion, getTriangle) + "</p></triangles>"),
                          "<node><instance_geometry url='#g'/></node>"));
    if (!byParser) return read;
    // libxml2 limits the length of a single text node unless XML_PARSE_HUGE is set, and the index
    // list alone has about 20 million characters. XML_PARSE_NONET forbids network access.
    return [] { Require(xmlReadFile("a.dae", nullptr, XML_PARSE_HUGE | XML_PARSE_NONET), "not parsed"); };
}

/// Reads `count` characters with ten joints each. All characters use the same names for their joints.
KWork ReadRigs(int count)
{
    const std::string inputs = "<input semantic='JOINT' source='#j' offset='0'/>";
    // One controller serves all characters. Each of its ten points has one influence: the pair "3
    // 0" binds point 3 to joint n3 with the single weight 1. The inverse bind matrices are
    // identities.
    const std::string skin =
        Geometry(10, "") +
        "<library_controllers><controller id='c'><skin source='#g'><source id='j'><Name_array count='10'>" +
        Repeat(10, [](int i) { return "n" + std::to_string(i) + " "; }) + "</Name_array></source>" +
        Source("w", 1, 1, "1") +
        Source("m", 10, 16,
               Repeat(10, [](int) -> std::string { return "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 "; })) +
        "<joints>" + inputs + "<input semantic='INV_BIND_MATRIX' source='#m'/></joints><vertex_weights>" +
        inputs + "<input semantic='WEIGHT' source='#w' offset='1'/><vcount>" +
        Repeat(10, [](int) -> std::string { return "1 "; }) + "</vcount><v>" +
        Repeat(10, [](int i) { return std::to_string(i) + " 0 "; }) +
        "</v></vertex_weights></skin></controller></library_controllers>";
    // A character is a node with a unique id that holds the joints, and a second node that
    // instantiates the shared controller. 500 characters make 5000 joints.
    return ReadText("a.dae", Document(skin, Repeat(count, [](int i) {
                                          const std::string id = "rig" + std::to_string(i);
                                          return "<node id='" + id + "'>" +
                                                 Repeat(10,
                                                        [](int joint) {
                                                            // The joints have a `sid` and no `id`, and the same
                                                            // ten sids occur in each character. The `skeleton`
                                                            // element names the rig under which they are to be
                                                            // found.
                                                            return "<node type='JOINT' sid='n" +
                                                                   std::to_string(joint) + "'/>";
                                                        }) +
                                                 "</node><node><instance_controller url='#c'><skeleton>#" +
                                                 id + "</skeleton></instance_controller></node>";
                                      })));
}

// OBJ.

/// Reads an OBJ file with a grid of triangles. The triangles are divided evenly into `groups` groups, and
/// among `materials` materials. Each material has a texture.
KWork ReadObj(int triangles, int groups, int materials = 1)
{
    constexpr int kColumns = 500;
    // This stream closes when the function returns, which is before the returned work runs and
    // needs the library.
    std::ofstream library("a.mtl");
    for (int i = 0; i < materials; ++i)
        library << "newmtl m" << i << "\nKd 1 0.5 0\nmap_Kd t" << i << ".tif\n";

    FILE* file = std::fopen("a.obj", "w");
    Require(file, "no file");
    std::fprintf(file, "mtllib a.mtl\n");
    // OBJ indices start from 1. For an even count, the highest index used is triangles / 2 + 501,
    // and for an odd count one more, so this number of points suffices for both.
    for (int i = 0; i < triangles / 2 + kColumns + 2; ++i) {
        const double x = i % kColumns * 0.37, y = i / kColumns * 0.41;
        std::fprintf(file, "v %f %f %f\nvt %f %f\nvn %f 0.600000 0.800000\n", x, y, x - y, x / 200, y / 400,
                     x / 999);
    }
    for (int i = 0; i < triangles; ++i) {
        // `groups` and `materials` must lie between 1 and `triangles`, as a quotient of 0 can't be
        // used as a divisor. `materials` should also divide `triangles` evenly, so that no
        // `usemtl` line goes beyond the materials in the library. A million triangles in 200 parts
        // switch at 0, 5000, 10,000 and so on.
        if (i % (triangles / groups) == 0) std::fprintf(file, "g g%d\n", i);
        if (i % (triangles / materials) == 0) std::fprintf(file, "usemtl m%d\n", i / (triangles / materials));
        // Two successive triangles share `a` and `c`: triangle 0 has the points 1, 2 and 502, and
        // triangle 1 has 1, 501 and 502.
        const int a = i / 2 + 1, b = a + (i % 2 ? kColumns : 1), c = a + kColumns + 1;
        // The last corner takes the normal of `a`, so its position and normal indices differ. A
        // reader can't use one index for all three attributes.
        std::fprintf(file, "f %d/%d/%d %d/%d/%d %d/%d/%d\n", a, a, b, b, b, c, c, c, a);
    }
    std::fclose(file);
    return Read("a.obj");
}

KWork ReadWithTinyObjLoader(int groups, int materials)
{
    // Called to write the files; the import that it returns is dropped. Both sides of a comparison
    // thus get identical content.
    ReadObj(kMillion, groups, materials);
    // The reader is a temporary, so the time includes freeing the parsed data.
    return [] { Require(tinyobj::ObjReader().ParseFromFile("a.obj"), "not parsed"); };
}

// HRL.

/// Reads an HRL file with `count` squares. Each square is in a block of its own if `isBlocks` is true, and
/// otherwise in a layer of its own.
KWork ReadDrawing(int count, bool isBlocks)
{
    // The three strings are sections of the drawing, which are filled side by side and joined at
    // the end.
    std::string entities, blocks, layers;
    for (int i = 0; i < count; ++i) {
        const std::string name = "n" + std::to_string(i) + "x";
        // The number runs from 1 to 255 and then starts again, so square 255 has the same one as
        // square 0.
        const std::string color = "62|" + std::to_string(1 + i % 255) + "|";
        // With blocks, the color belongs to the square in the block, and the entity is just an
        // insertion by name. With layers, the color belongs to the layer, and the square refers to
        // the layer by name.
        if (isBlocks) {
            blocks += Block(name, Square(color));
            entities += Insert(name);
        } else {
            layers += "0|LAYER|2|" + name + "|" + color;
            entities += Square("8|" + name + "|");
        }
    }
    return ReadText("a.hrl", Lines(Drawing(entities, blocks, layers)));
}

// All squares are on the layer `a`, in rows of 400: square 401 is at column 1 of row 1. 80,000
// squares fill 200 rows.
KWork ReadWeldedFaces(int count)
{
    std::string entities;
    for (int i = 0; i < count; ++i)
        entities += Square("8|a|62|" + std::to_string(1 + i % 255) + "|", i % 400, i / 400);
    return ReadText("a.hrl", Lines(Drawing(entities)));
}

// An entry in braces has a function that prepares the measured work and one that prepares its
// reference, which the name gives after "to". Preparation, such as writing files, happens in these
// functions; the work they return does the rest. The case with a thousand groups compares the
// importer with itself on equally many triangles, so the groups are what differs.
const KCases kCases({
    {"collada/read triangles, to parsing", 6, [] { return ReadTriangles(false); },
     [] { return ReadTriangles(true); }},
    Growth("collada/read rigs", 500, ReadRigs),
    Writing("collada/write a chain", "dae", 200, AddChain),
    Reading("collada/read a chain", "dae", 200, AddChain),
    Writing("collada/write skinned points", "dae", 50'000, AddSkinnedPoints),
    Reading("collada/read skinned points", "dae", 50'000, AddSkinnedPoints),
    Writing("collada/write joints", "dae", 1000, AddJoints),
    Reading("collada/read joints", "dae", 1000, AddJoints),
    Writing("collada/write materials", "dae", 3000, AddMaterials),
    Reading("collada/read materials", "dae", 3000, AddMaterials),
    Adding("collada/add to a scene", "dae"),
    {"obj/read a million triangles, to tinyobjloader", 1, [] { return ReadObj(kMillion, 1); },
     [] { return ReadWithTinyObjLoader(1, 1); }},
    {"obj/read 200 groups, to tinyobjloader", 1, [] { return ReadObj(kMillion, 200, 200); },
     [] { return ReadWithTinyObjLoader(200, 200); }},
    {"obj/read a thousand groups, to one", 2, [] { return ReadObj(kMillion, 1000); },
     [] { return ReadObj(kMillion, 1); }},
    Growth("obj/read materials", 4000, [](int count) { return ReadObj(count, 1, count); }),
    Writing("obj/write materials", "obj", 4000, AddMaterials),
    Adding("obj/add to a scene", "obj"),
    Growth("hrl/read layers", 4000, [](int count) { return ReadDrawing(count, false); }),
    Growth("hrl/read blocks", 4000, [](int count) { return ReadDrawing(count, true); }),
    Growth("hrl/read faces that are welded", 80'000, ReadWeldedFaces),
    Writing("wxs/write a chain", "wxs", 5000, AddChain),
    Reading("wxs/read a chain", "wxs", 5000, AddChain),
    Adding("wxs/add to a scene", "wxs"),
});

}  // namespace
