// Reading Collada documents: against the parser alone, and with twice the content.

#include <benchmark/benchmark.h>
#include <libxml/parser.h>

#include <cstdlib>

#include "benchmarks/child_process.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/collada/reader_collada.h"

using namespace zemsdk_vq_infra;

namespace {

// `getText` is a plain function pointer, so a lambda given here can't capture anything and must
// return exactly `std::string`. Those that return a literal therefore spell out their return type.
std::string Repeat(int count, std::string (*getText)(int))
{
    std::string text;
    for (int i = 0; i < count; ++i) text += getText(i);
    return text;
}

// The values must hold count times stride numbers, separated by spaces: 3 for each point, 16 for
// each matrix.
std::string Source(const std::string& id, int count, int stride, const std::string& values)
{
    return "<source id='" + id + "'><float_array>" + values +
           "</float_array><technique_common><accessor count='" + std::to_string(count) + "' stride='" +
           std::to_string(stride) + "'/></technique_common></source>";
}

// The ids "g" for the geometry and "v" for its vertices are what the callers' primitives, nodes
// and skin refer to. The x of the points repeats after 500 of them: point 501 has 0.370000, as has
// point 1. Each number ends with a space, so that the repeated texts don't run together.
std::string Geometry(int points, const std::string& primitives)
{
    return "<library_geometries><geometry id='g'><mesh>" +
           Source("p", points, 3,
                  Repeat(points, [](int i) { return std::to_string(i % 500 * 0.37) + " 0.410000 0.5 "; })) +
           "<vertices id='v'><input semantic='POSITION' source='#p'/></vertices>" + primitives +
           "</mesh></geometry></library_geometries>";
}

// Wraps the libraries and nodes in the one visual scene that the document instantiates. Either
// text may be empty.
std::string Document(const std::string& libraries, const std::string& nodes)
{
    return "<COLLADA version='1.4.1'><asset/>" + libraries + "<library_visual_scenes><visual_scene id='s'>" +
           nodes +
           "</visual_scene></library_visual_scenes><scene><instance_visual_scene "
           "url='#s'/></scene></COLLADA>";
}

std::string Triangles(int count)
{
    // Two triangles in a row share the same corners: 4 and 5 both have the points 2, 3 and 503.
    // The count must be even: then the highest index is count / 2 + 500, the last of the count / 2
    // + 501 points made below.
    const auto getTriangle = [](int i) {
        return std::to_string(i / 2) + " " + std::to_string(i / 2 + 1) + " " + std::to_string(i / 2 + 501) +
               " ";
    };
    return Document(
        Geometry(count / 2 + 501, "<triangles><input semantic='VERTEX' offset='0' source='#v'/><p>" +
                                      Repeat(count, getTriangle) + "</p></triangles>"),
        "<node><instance_geometry url='#g'/></node>");
}

// The nodes are siblings without geometry, so the time goes into the nodes and their transforms.
std::string Nodes(int count)
{
    return Document("", Repeat(count, [](int i) {
                        return "<node id='n" + std::to_string(i) + "'><translate>1 2 3</translate></node>";
                    }));
}

/// Each material on a triangle of its own.
std::string Materials(int count)
{
    const auto number = [](int i) { return std::to_string(i); };
    std::string effects, materials, triangles, bindings;
    // Triangles with symbol i are bound to material "m" + i, which instantiates effect "e" + i.
    // All four texts grow in the same step so that these references always match. The triangles
    // share the same three points, which keeps the geometry small beside the materials.
    for (int i = 0; i < count; ++i) {
        effects += "<effect id='e" + number(i) +
                   "'><profile_COMMON><technique><phong/></technique></profile_COMMON></effect>";
        materials +=
            "<material id='m" + number(i) + "'><instance_effect url='#e" + number(i) + "'/></material>";
        triangles += "<triangles material='" + number(i) +
                     "'><input semantic='VERTEX' offset='0' source='#v'/><p>0 1 2</p></triangles>";
        bindings += "<instance_material symbol='" + number(i) + "' target='#m" + number(i) + "'/>";
    }
    return Document("<library_effects>" + effects + "</library_effects><library_materials>" + materials +
                        "</library_materials>" + Geometry(3, triangles),
                    "<node><instance_geometry url='#g'><bind_material><technique_common>" + bindings +
                        "</technique_common></bind_material></instance_geometry></node>");
}

/// A joint for each point of a mesh.
std::string Skin(int count)
{
    // The joints and the vertex weights both refer to the list of names "j". Every point has one
    // influence: the pair "5 0" gives point 5 to joint 5 with the weight at index 0, the only one,
    // which is 1. The bind matrices are all the identity.
    const std::string inputs = "<input semantic='JOINT' source='#j' offset='0'/>";
    return Geometry(count, "") +
           "<library_controllers><controller id='c'><skin source='#g'><source id='j'><Name_array count='" +
           std::to_string(count) + "'>" + Repeat(count, [](int i) { return "n" + std::to_string(i) + " "; }) +
           "</Name_array></source>" + Source("w", 1, 1, "1") +
           Source("m", count, 16,
                  Repeat(count, [](int) -> std::string { return "1 0 0 0 0 1 0 0 0 0 1 0 0 0 0 1 "; })) +
           "<joints>" + inputs + "<input semantic='INV_BIND_MATRIX' source='#m'/></joints><vertex_weights>" +
           inputs + "<input semantic='WEIGHT' source='#w' offset='1'/><vcount>" +
           Repeat(count, [](int) -> std::string { return "1 "; }) + "</vcount><v>" +
           Repeat(count, [](int i) { return std::to_string(i) + " 0 "; }) +
           "</v></vertex_weights></skin></controller></library_controllers>";
}

std::string Joints(int count)
{
    // The ids n0, n1 and so on are the names that `Skin` lists for its joints, so both must be
    // built alike.
    return Document(Skin(count), Repeat(count, [](int i) {
                                     return "<node type='JOINT' id='n" + std::to_string(i) + "'/>";
                                 }) + "<node><instance_controller url='#c'/></node>");
}

/// Characters whose joints have the same names.
std::string Rigs(int count)
{
    // The skin keeps its ten joints whatever the count; only the rigs and the instances of the
    // controller grow. 500 rigs make 5000 joints.
    return Document(Skin(10), Repeat(count, [](int i) {
                        const std::string id = "rig" + std::to_string(i);
                        return "<node id='" + id + "'>" +
                               Repeat(10,
                                      [](int joint) {
                                          // The joints have only a sid, as n0 to n9 come back in
                                          // every rig and an id must be unique in a document. The
                                          // skeleton of each instance names the rig whose joints
                                          // are meant.
                                          return "<node type='JOINT' sid='n" + std::to_string(joint) + "'/>";
                                      }) +
                               "</node><node><instance_controller url='#c'><skeleton>#" + id +
                               "</skeleton></instance_controller></node>";
                    }));
}

// Meant to run in a child process: the manager and its scene are left to the end of that process,
// so tearing them down isn't part of the time.
void Read(const std::string& path)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemReaderCollada reader(*manager, 0);
    std::string name = path;
    if (!reader.FileOpen(name.data()) || !reader.Read(KZemScene::Create(manager, ""), nullptr)) std::abort();
}

void Parse(const std::string& path)
{
    // XML_PARSE_HUGE lifts the limit of libxml2 on the length of one text, 10 million bytes. The
    // indexes of a million triangles are a single text of about 20 MB, which would fail without
    // it. XML_PARSE_NONET keeps the parser off the network.
    if (!xmlReadFile(path.c_str(), nullptr, XML_PARSE_HUGE | XML_PARSE_NONET)) std::abort();
}

void AgainstTheParser(benchmark::State& state)
{
    const TemporaryFolder folder;
    // The file is written before the first fork, so building the text is in neither time. The
    // ratio tells how many times as long as parsing alone the whole import takes.
    const std::string path = folder.Write("a.dae", Triangles(1000000));
    CompareProcesses(
        state, [&] { Read(path); }, [&] { Parse(path); });
}
BENCHMARK(AgainstTheParser)->UseManualTime()->Unit(benchmark::kMillisecond);

void TwiceTheContent(benchmark::State& state, std::string (*getDocument)(int), int count)
{
    const TemporaryFolder folder;
    const std::string once = folder.Write("once.dae", getDocument(count));
    const std::string twice = folder.Write("twice.dae", getDocument(2 * count));
    // The larger document comes first, so the time shown is that for twice the count, and the
    // ratio is about 2 when reading is linear.
    CompareProcesses(
        state, [&] { Read(twice); }, [&] { Read(once); });
}
BENCHMARK_CAPTURE(TwiceTheContent, Nodes, Nodes, 10000)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TwiceTheContent, Materials, Materials, 3000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TwiceTheContent, Joints, Joints, 5000)->UseManualTime()->Unit(benchmark::kMillisecond);
// Compares 1000 rigs with 500, so any search through joints of the same name in other rigs would
// show as a ratio well above 2.
BENCHMARK_CAPTURE(TwiceTheContent, Rigs, Rigs, 500)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
