// Measures the export and import of whole scenes: a large mesh and many animated nodes in every file format,
// and a long animation in the native formats. All times are processor times.
//
// These columns of the tables need an explanation:
// - "limit": how many times as long the import or export takes as the least possible work for the same file.
//   This work is reading or writing the bytes of the file, and uncompressing or compressing its arrays if
//   they are compressed.
// - "twice": the time, divided by the time for half as many nodes.
// - "peak MB": the additional memory that the export or import needs at its peak.
// - "kept MB": the additional memory that is in use after the import.
// - "peak": (peak memory of the import - size of the file) / size of the arrays in the mesh. This can be less
//   than 1, because some readers never have the whole file in memory.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include <malloc.h>
#include <zlib.h>

#include "benchmarks/measure.h"
#include "benchmarks/scenes.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kRows = 1000;  // the large mesh has `kRows` * `kRows` quads

/// The name of the record that contains the scene in a file of version 5.
constexpr const char* kSection = "Scene";

struct KForm {
    const char* mName;
    /// The description of the file format. Null for version 5: scenes of this version are written into a file
    /// that the host has opened, so `Export` needs no description to find the writer.
    const char* mWriter;
    const char* mExtension;
    /// How many animated nodes to measure. With this number, the export and the import take a few seconds.
    int mNodes;
};

constexpr KForm kForms[] = {
    {"ZEM 7 binary", "ZEM 7.0 binary (*.zem)", "zem", 100'000},
    {"ZEM 7 text", "ZEM 7.0 ascii (*.zem)", "zem", 20'000},
    {"ZEM 6 binary", "ZEM binary (*.zem)", "zem", 20'000},
    {"ZEM 6 text", "ZEM ascii (*.zem)", "zem", 20'000},
    {"ZEM 5 binary", nullptr, "zem", 20'000},
    {"Collada", "Collada DAE (*.dae)", "dae", 5'000},
    {"WXS", "Wexacraft WXS (*.wxs)", "wxs", 10'000},
    {"OBJ", "Orvik OBJ (*.obj)", "obj", 20'000},
    {"HRL", "Pendrow HRL (*.hrl)", "hrl", 20'000},
};

// Measuring.

struct KSceneFigures : KFigures {
    double mDestroySeconds = mSeconds;
    double mKeptBytes = 0;
    double mArrayBytes = 0;
};

/// Runs `work` several times, and returns the shortest times and the lowest peak. The times vary, because
/// requests for memory sometimes take ten times as long as usual.
template <typename Work>
KSceneFigures Measure(Work work)
{
    constexpr int kRuns = 2;
    KSceneFigures best;
    for (int i = 0; i < kRuns; ++i) {
        const auto figures = RunApart<KSceneFigures>(work);
        best.mSeconds = std::min(best.mSeconds, figures.mSeconds);
        best.mDestroySeconds = std::min(best.mDestroySeconds, figures.mDestroySeconds);
        best.mPeakBytes = std::min(best.mPeakBytes, figures.mPeakBytes);
        best.mKeptBytes = figures.mKeptBytes;
        best.mArrayBytes = figures.mArrayBytes;
    }
    return best;
}

// The scenes.

/// Creates a hilly mesh of `rows` * `rows` quads, with a normal and a UV for each corner.
KZemMesh* MakeHills(KZemScene* scene, int rows)
{
    KZemMesh* mesh = KZemMesh::Create(scene, "hills");
    const int side = rows + 1;
    mesh->InitControlPoints(side * side);
    KZemLayerElementNormal* normals = KZemLayerElementNormal::Create(mesh, "");
    KZemLayerElementUV* uvs = KZemLayerElementUV::Create(mesh, "map");
    for (KZemLayerElement* element :
         {static_cast<KZemLayerElement*>(normals), static_cast<KZemLayerElement*>(uvs)})
        element->SetMappingMode(KZemLayerElement::eByPolygonVertex);
    uvs->SetReferenceMode(KZemLayerElement::eIndexToDirect);
    mesh->GetOrCreateLayer(0)->SetNormals(normals);
    mesh->GetLayer(0)->SetUVs(uvs);
    mesh->mPolygons.Reserve(rows * rows);
    mesh->mPolygonVertices.Reserve(4 * rows * rows);
    normals->GetDirectArray().Resize(4 * rows * rows);
    uvs->GetDirectArray().Resize(side * side);
    uvs->GetIndexArray().Resize(4 * rows * rows);

    const auto getHeight = [](int x, int y) { return 5 * std::sin(x * 0.021) * std::cos(y * 0.017); };
    for (int i = 0; i < side * side; ++i) {
        const int x = i % side, y = i / side;
        mesh->GetControlPoints()[i] = KZemVector4(x * 0.1, getHeight(x, y), y * 0.1);
        uvs->GetDirectArray().SetAt(i, KZemVector2(double(x) / rows, double(y) / rows));
    }
    int corner = 0;
    for (int quad = 0; quad < rows * rows; ++quad) {
        const int first = quad % rows + quad / rows * side;
        mesh->BeginPolygon();
        for (const int point : {first, first + side, first + side + 1, first + 1}) {
            mesh->AddPolygon(point);
            const int x = point % side, y = point / side;
            KZemVector4 normal(getHeight(x - 1, y) - getHeight(x + 1, y), 0.2,
                               getHeight(x, y - 1) - getHeight(x, y + 1));
            normal.Normalize();
            normals->GetDirectArray().SetAt(corner, normal);
            uvs->GetIndexArray().SetAt(corner++, point);
        }
        mesh->EndPolygon();
    }
    return mesh;
}

void AddLargeMesh(KZemScene* scene, int rows)
{
    KZemNode* node = KZemNode::Create(scene, "hills");
    node->SetNodeAttribute(MakeHills(scene, rows));
    scene->GetRootNode()->AddChild(node);
}

[[gnu::noinline]] void AddNodes(KZemScene* scene, int count)
{
    scene->CreateTake("walk");
    scene->SetCurrentTake("walk");
    for (int i = 0; i < count; ++i) {
        KZemNode* node = KZemNode::Create(scene, ("node" + std::to_string(i)).c_str());
        node->SetNodeAttribute(MakeHills(scene, 1));
        node->mLclTranslation.GetKFCurveNode(true);
        for (const char* channel : {"X", "Y", "Z"}) {
            KFCurve* curve = node->mLclTranslation.GetKFCurve(channel);
            for (int second = 0; second < 3; ++second) {
                const int key = curve->KeyAdd(KTime(second * KTime::kSecondTicks));
                curve->KeySetValue(key, float(i + second));
                curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
            }
        }
        scene->GetRootNode()->AddChild(node);
    }
}

/// Adds bones that rotate for fifteen minutes, with a key for each frame.
void AddMotion(KZemScene* scene, int bones)
{
    constexpr int kRate = 30, kKeys = 15 * 60 * kRate;
    scene->CreateTake("dance");
    scene->SetCurrentTake("dance");
    for (int i = 0; i < bones; ++i) {
        KZemNode* node = KZemNode::Create(scene, ("bone" + std::to_string(i)).c_str());
        scene->GetRootNode()->AddChild(node);
        node->mLclRotation.GetKFCurveNode(true);
        for (const char* channel : {"X", "Y", "Z"}) {
            KFCurve* curve = node->mLclRotation.GetKFCurve(channel);
            curve->KeyModifyBegin();
            for (int frame = 0; frame < kKeys; ++frame) {
                const int key = curve->KeyAdd(KTime(frame * (KTime::kSecondTicks / kRate)));
                curve->KeySetValue(key, float(30 * std::sin(frame * 0.05 + i)));
                curve->KeySetInterpolation(key, KFCURVE_INTERP_LINEAR);
            }
            curve->KeyModifyEnd();
        }
    }
}

/// Adds nodes without geometry and animation, in groups of 100. Each node has a null attribute, because the
/// Collada reader creates one for such nodes. So a Collada file and a native file result in the same objects.
void AddPlainNodes(KZemScene* scene, int count)
{
    constexpr int kGroup = 100;
    KZemNode* group = nullptr;
    for (int i = 0; i < count; ++i) {
        KZemNode* node = KZemNode::Create(scene, ("node" + std::to_string(i)).c_str());
        node->SetNodeAttribute(KZemNull::Create(scene, ""));
        node->SetDefaultT({double(i), 1, 2});
        (i % kGroup == 0 ? scene->GetRootNode() : group)->AddChild(node);
        if (i % kGroup == 0) group = node;
    }
}

/// Returns the size of the arrays in all meshes, in bytes.
double CountArrayBytes(KZemScene& scene)
{
    double bytes = 0;
    for (int i = 0; i < scene.GetNodeCount(); ++i) {
        const KZemMesh* mesh = scene.GetNode(i)->GetMesh();
        if (!mesh) continue;
        bytes += double(sizeof(KZemVector4)) * mesh->GetControlPointsCount() +
                 double(sizeof(KZemMesh::KPolygon)) * mesh->GetPolygonCount() +
                 double(sizeof(int)) * mesh->GetPolygonVertexCount();
        for (int layer = 0; layer < mesh->GetLayerCount(); ++layer) {
            const KZemLayer* values = mesh->GetLayer(layer);
            if (values->GetNormals()) bytes += values->GetNormals()->MemorySize();
            if (values->GetUVs()) bytes += values->GetUVs()->MemorySize();
        }
    }
    return bytes;
}

// Exporting, importing and destroying scenes.

[[gnu::noinline]] void Export(const KForm& form, KZemScene* scene, const std::string& path)
{
    if (form.mWriter) return WriteScene(scene, path, form.mWriter);
    KZemExporter* exporter = KZemExporter::Create(scene->GetZemSdkManager(), "");
    KZem file;
    file.SetIsBeforeVersion6(true);
    Require(file.ProjectCreate(path.c_str(), nullptr, true, false), "no file");
    file.FieldWriteBegin(kSection);
    file.FieldWriteBlockBegin();
    Require(exporter->Export(scene, exporter->GetExportOptions(&file), &file),
            exporter->GetLastErrorString());
    file.FieldWriteBlockEnd();
    file.FieldWriteEnd();
    Require(file.ProjectClose(), "the file isn't written");
}

[[gnu::noinline]] void Import(const KForm& form, KZemScene* scene, const std::string& path)
{
    if (form.mWriter) return ReadScene(scene, path);
    KZemImporter* importer = KZemImporter::Create(scene->GetZemSdkManager(), "");
    KZem file;
    file.SetIsBeforeVersion6(true);
    Require(file.ProjectOpen(path.c_str(), nullptr) && file.FieldReadBegin(kSection) &&
                file.FieldReadBlockBegin(),
            "no scene");
    Require(importer->Import(scene, importer->GetImportOptions(&file), &file),
            importer->GetLastErrorString());
}

[[gnu::noinline]] void DestroyScene(KZemScene* scene)
{
    scene->Destroy();
}

KSceneFigures Write(const KForm& form, const std::string& path, void (*fill)(KZemScene*, int), int size)
{
    KZemScene* scene = NewScene();
    fill(scene, size);
    const Section section;
    Export(form, scene, path);
    return {section.Finish()};
}

KSceneFigures Read(const KForm& form, const std::string& path)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    const double memory = GetMemory("VmRSS");
    const Section section;
    Import(form, scene, path);
    KSceneFigures figures = {section.Finish()};
    figures.mKeptBytes = GetMemory("VmRSS") - memory;
    figures.mArrayBytes = CountArrayBytes(*scene);

    const Section destruction;
    manager->Destroy();
    figures.mDestroySeconds = destruction.Finish().mSeconds;
    return figures;
}

/// The steps that `RunSteps` measures. Each step has the title of its column, and the name of the function
/// that does the work. `CountInstructions` needs the name of the function.
constexpr const char* kSteps[][2] = {
    {"built", "AddNodes"}, {"written", "Export"}, {"read", "Import"}, {"destroyed", "DestroyScene"}};
constexpr int kStepCount = int(std::size(kSteps));

using KStepSeconds = std::array<double, kStepCount>;

/// Builds a scene of animated nodes, exports it, imports the file into a new scene, and destroys that scene.
/// Returns the seconds for each of these steps.
KStepSeconds RunSteps(const KForm& form, KZemSdkManager* manager, int nodeCount)
{
    const TemporaryFolder folder;
    const std::string path = folder / (std::string("scene.") + form.mExtension);
    const auto measure = [](auto step) {
        const Section section;
        step();
        return section.Finish().mSeconds;
    };
    KZemScene* built = KZemScene::Create(manager, "");
    KStepSeconds seconds;
    seconds[0] = measure([&] { AddNodes(built, nodeCount); });
    seconds[1] = measure([&] { Export(form, built, path); });
    built->Destroy();
    KZemScene* read = KZemScene::Create(manager, "");
    seconds[2] = measure([&] { Import(form, read, path); });
    seconds[3] = measure([&] { DestroyScene(read); });
    return seconds;
}

// The least possible work for a file. The columns called "limit" compare the import and export with it.
// `ReadAlone` reads the bytes of the file, and uncompresses its compressed arrays. `WriteAlone` compresses
// these arrays again, and writes the bytes of the file.

std::string ReadBytes(const std::string& path)
{
    std::string bytes(std::filesystem::file_size(path), '\0');
    FILE* file = std::fopen(path.c_str(), "rb");
    if (!file || std::fread(bytes.data(), 1, bytes.size(), file) != bytes.size()) std::abort();
    std::fclose(file);
    return bytes;
}

struct KCompressed {
    size_t mStart;
    uLong mSize;
    std::string mContent;
};

/// Finds the compressed arrays in a binary native file. Each of them starts with the number 1 and the
/// compressed size, followed by a zlib stream.
std::vector<KCompressed> FindCompressed(const std::string& file)
{
    constexpr char kMark[] = {1, 0, 0, 0};
    constexpr size_t kHeader = 8;
    std::vector<KCompressed> found;
    size_t at = 0;
    while ((at = file.find(kMark, at, sizeof kMark)) != std::string::npos && at + kHeader < file.size()) {
        uint32_t size = 0;
        std::memcpy(&size, &file[at + sizeof kMark], sizeof size);
        const size_t start = at++ + kHeader;
        if (file[start] != 'x' || size > file.size() - start) continue;
        z_stream stream = {};
        stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(&file[start]));
        stream.avail_in = size;
        inflateInit(&stream);
        std::string content;
        int result = Z_OK;
        while (result == Z_OK) {
            std::vector<char> part(1 << 20);
            stream.next_out = reinterpret_cast<Bytef*>(part.data());
            stream.avail_out = uInt(part.size());
            result = inflate(&stream, Z_NO_FLUSH);
            content.append(part.data(), part.size() - stream.avail_out);
        }
        inflateEnd(&stream);
        if (result != Z_STREAM_END) continue;
        found.push_back({start, size, content});
        at = start + size;
    }
    return found;
}

KSceneFigures ReadAlone(const std::string& path)
{
    const std::vector<KCompressed> arrays = FindCompressed(ReadBytes(path));
    const Section section;
    const std::string file = ReadBytes(path);
    for (const KCompressed& array : arrays) {
        uLong size = array.mContent.size();
        const std::unique_ptr<Bytef[]> content(new Bytef[size]);
        const auto* stored = reinterpret_cast<const Bytef*>(&file[array.mStart]);
        if (uncompress(content.get(), &size, stored, array.mSize) != Z_OK) std::abort();
    }
    return {section.Finish()};
}

KSceneFigures WriteAlone(const std::string& path)
{
    const std::string file = ReadBytes(path);
    const std::vector<KCompressed> arrays = FindCompressed(file);
    const Section section;
    for (const KCompressed& array : arrays) {
        uLong size = compressBound(array.mContent.size());
        const std::unique_ptr<Bytef[]> stored(new Bytef[size]);
        const auto* content = reinterpret_cast<const Bytef*>(array.mContent.data());
        if (compress2(stored.get(), &size, content, array.mContent.size(), Z_BEST_SPEED) != Z_OK)
            std::abort();
    }
    FILE* copy = std::fopen((path + ".copy").c_str(), "wb");
    if (!copy || std::fwrite(file.data(), 1, file.size(), copy) != file.size() || std::fclose(copy) != 0)
        std::abort();
    return {section.Finish()};
}

// The report.

constexpr double kMegabyte = 1 << 20;

void ReportMesh(const std::string& only)
{
    std::printf("\nA mesh of a million quads, with a normal and a UV for each corner\n"
                "%14s %8s %8s %7s %8s  %8s %7s %8s\n",
                "", "file MB", "read s", "limit", "peak", "write s", "limit", "peak MB");
    for (const KForm& form : kForms) {
        if (std::string(form.mName).rfind(only, 0) != 0) continue;
        const TemporaryFolder folder;
        const std::string path = folder / (std::string("scene.") + form.mExtension);
        const KSceneFigures written = Measure([&] { return Write(form, path, AddLargeMesh, kRows); });
        const KSceneFigures read = Measure([&] { return Read(form, path); });
        const double readLimit = Measure([&] { return ReadAlone(path); }).mSeconds;
        const double writeLimit = Measure([&] { return WriteAlone(path); }).mSeconds;
        const double fileBytes = double(std::filesystem::file_size(path));
        std::printf("%-14s %8.0f %8.2f %6.1fx %7.1fx  %8.2f %6.1fx %8.0f\n", form.mName,
                    fileBytes / kMegabyte, read.mSeconds, read.mSeconds / readLimit,
                    std::max(0.0, read.mPeakBytes - fileBytes) / read.mArrayBytes, written.mSeconds,
                    written.mSeconds / writeLimit, written.mPeakBytes / kMegabyte);
        std::fflush(stdout);
    }
}

void ReportMotion(const std::string& only)
{
    constexpr int kBones = 50;
    std::printf("\nFifteen minutes of motion\n%14s %8s %8s\n", "", "file MB", "read s");
    for (const KForm& form : kForms) {
        const std::string name = form.mName;
        if (name.rfind("ZEM", 0) != 0 || name.rfind(only, 0) != 0) continue;
        const TemporaryFolder folder;
        const std::string path = folder / "scene.zem";
        Measure([&] { return Write(form, path, AddMotion, kBones); });
        const KSceneFigures read = Measure([&] { return Read(form, path); });
        std::printf("%-14s %8.0f %8.2f\n", form.mName, double(std::filesystem::file_size(path)) / kMegabyte,
                    read.mSeconds);
        std::fflush(stdout);
    }
}

void ReportNodes(const std::string& only)
{
    std::printf("\nAnimated nodes with small meshes\n"
                "%14s %8s %8s %8s %7s %7s %8s %8s  %8s %7s %7s %8s  %8s %7s\n",
                "", "nodes", "file MB", "read s", "limit", "twice", "peak MB", "kept MB", "write s", "limit",
                "twice", "peak MB", "destroy", "twice");
    for (const KForm& form : kForms) {
        if (std::string(form.mName).rfind(only, 0) != 0) continue;
        const TemporaryFolder folder;
        const std::string path = folder / (std::string("scene.") + form.mExtension);
        const KSceneFigures halfWritten =
            Measure([&] { return Write(form, path, AddNodes, form.mNodes / 2); });
        const KSceneFigures halfRead = Measure([&] { return Read(form, path); });
        const KSceneFigures written = Measure([&] { return Write(form, path, AddNodes, form.mNodes); });
        const KSceneFigures read = Measure([&] { return Read(form, path); });
        const double readLimit = Measure([&] { return ReadAlone(path); }).mSeconds;
        const double writeLimit = Measure([&] { return WriteAlone(path); }).mSeconds;
        std::printf(
            "%-14s %8d %8.0f %8.2f %6.0fx %6.2fx %8.0f %8.0f  %8.2f %6.0fx %6.2fx %8.0f  %8.2f %6.2fx\n",
            form.mName, form.mNodes, double(std::filesystem::file_size(path)) / kMegabyte, read.mSeconds,
            read.mSeconds / readLimit, read.mSeconds / halfRead.mSeconds, read.mPeakBytes / kMegabyte,
            read.mKeptBytes / kMegabyte, written.mSeconds, written.mSeconds / writeLimit,
            written.mSeconds / halfWritten.mSeconds, written.mPeakBytes / kMegabyte, read.mDestroySeconds,
            read.mDestroySeconds / halfRead.mDestroySeconds);
        std::fflush(stdout);
    }
}

/// Compares the import of a scene from Collada with the import of the same scene from ZEM 7.
void ReportBesideNative()
{
    constexpr int kNodes = 100'000;
    const auto read = [](const char* name) {
        const KForm& form = *std::find_if(std::begin(kForms), std::end(kForms), [&](const KForm& candidate) {
            return std::strcmp(candidate.mName, name) == 0;
        });
        const TemporaryFolder folder;
        const std::string path = folder / (std::string("scene.") + form.mExtension);
        Measure([&] { return Write(form, path, AddPlainNodes, kNodes); });
        return Measure([&] { return Read(form, path); });
    };
    const KSceneFigures native = read("ZEM 7 binary"), collada = read("Collada");
    std::printf(
        "\nPlain nodes are read from Collada in %.1fx the time and %.1fx the memory of ZEM 7 binary.\n",
        collada.mSeconds / native.mSeconds, collada.mPeakBytes / native.mPeakBytes);
}

/// Returns the seconds per node for each step of `RunSteps`. Ignores the first call of `RunSteps`, which is
/// slower because it has to request memory from the system.
KStepSeconds MeasureSteps(const KForm& form)
{
    constexpr int kNodes = 5'000;
    KStepSeconds seconds = RunApart<KStepSeconds>([&] {
        KeepMemory();
        KZemSdkManager* manager = KZemSdkManager::Create();
        RunSteps(form, manager, kNodes);
        return RunSteps(form, manager, kNodes);
    });
    for (double& step : seconds) step /= kNodes;
    return seconds;
}

constexpr const char* kCounted = "--counted";
constexpr int kCountedNodes = 2'000;

/// Returns how many processor instructions the function `operation` executes per node. To count them, runs
/// this program in Valgrind with the argument `kCounted`. With this argument, the program only calls
/// `RunSteps`.
double CountInstructions(const KForm& form, const char* operation)
{
    const std::string command = std::string("valgrind --tool=callgrind --callgrind-out-file=/dev/null "
                                            "--toggle-collect='(anonymous namespace)::") +
                                operation + "(*' '" +
                                std::filesystem::read_symlink("/proc/self/exe").string() + "' " + kCounted +
                                " '" + form.mName + "' 2>&1";
    double count = 0;
    FILE* output = popen(command.c_str(), "r");
    if (!output) return 0;
    for (char line[1000]; std::fgets(line, sizeof line, output);) {
        if (const char* found = std::strstr(line, "Collected : "))
            std::sscanf(found, "Collected : %lf", &count);
    }
    pclose(output);
    return count / kCountedNodes;
}

void ReportSteps(const std::string& only)
{
    const bool hasValgrind = std::system("valgrind --version > /dev/null 2>&1") == 0;
    std::printf("Each animated node: microseconds%s\n%14s", hasValgrind ? " | thousands of instructions" : "",
                "");
    for (const auto& [name, operation] : kSteps) std::printf(" %17s", name);
    std::printf("\n");
    for (const KForm& form : kForms) {
        if (std::string(form.mName).rfind(only, 0) != 0) continue;
        std::printf("%-14s", form.mName);
        const KStepSeconds seconds = MeasureSteps(form);
        for (int i = 0; i < kStepCount; ++i) {
            std::printf(" %8.1f", seconds[i] * 1e6);
            if (hasValgrind) std::printf(" |%7.1f", CountInstructions(form, kSteps[i][1]) / 1000);
            std::fflush(stdout);
        }
        std::printf("\n");
    }
}

void ReportNode()
{
    constexpr int kNodes = 20'000;
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemScene* scene = KZemScene::Create(manager, "");
    const size_t before = mallinfo2().uordblks;
    for (int i = 0; i < kNodes; ++i) {
        KZemNode* node = KZemNode::Create(scene, "node");
        scene->GetRootNode()->AddChild(node);
        node->GetGlobalFromCurrentTake(KTime());
    }
    std::printf("\nA node that was evaluated once takes %.2f KB.\n",
                double(mallinfo2().uordblks - before) / kNodes / 1024);
    manager->Destroy();
}

}  // namespace

/// The optional argument selects the formats whose names start with it. `CountInstructions` passes `kCounted`
/// and the name of a format instead.
int main(int count, char** arguments)
{
    const std::string only = count > 1 ? arguments[1] : "";
    if (only == kCounted && count > 2) {
        for (const KForm& form : kForms) {
            if (std::strcmp(form.mName, arguments[2]) == 0)
                RunSteps(form, KZemSdkManager::Create(), kCountedNodes);
        }
        return 0;
    }
    ReportSteps(only);
    ReportMesh(only);
    ReportMotion(only);
    ReportNodes(only);
    ReportBesideNative();
    ReportNode();
}
