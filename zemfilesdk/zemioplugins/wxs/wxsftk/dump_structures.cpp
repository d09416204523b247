// Prints materials and meshes as text.

#include <string>
#include <string_view>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/object_fields_p.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

/// The names of the values of `texmapwxs::tiling`, `texmapwxs::source` and `materialwxs::shading`. Each value
/// is the index of its name.
constexpr const char* kTilings[] = {"", "Tile", "Decal", "Both"};
constexpr const char* kSources[] = {"map RGB", "map alpha", "RGB lumanence tint", "alpha channel tint",
                                    "RGB component tint"};
constexpr const char* kShadings[] = {"Wire", "Flat", "Gouraud", "Phong", "Metal"};

constexpr struct {
    const char* heading;
    texmapwxs materialwxs::*map;
} kSlots[] = {
    {"Texture map", &materialwxs::texture},
    {"Texture mask", &materialwxs::texmask},
    {"Texture map two", &materialwxs::tex2},
    {"Texture mask two", &materialwxs::tex2mask},
    {"Opacity map", &materialwxs::opacity},
    {"Opacity mask", &materialwxs::opacitymask},
    {"Reflection map", &materialwxs::reflect},
    {"Reflection mask", &materialwxs::reflmask},
    {"Bump map", &materialwxs::bump},
    {"Bump mask", &materialwxs::bumpmask},
    {"Specular map", &materialwxs::specularmap},
    {"Specular mask", &materialwxs::specularmask},
    {"Shininess map", &materialwxs::shinmap},
    {"Shininess mask", &materialwxs::shinmask},
    {"Illumination map", &materialwxs::selfimap},
    {"Illummap mask", &materialwxs::selfimask},
};

constexpr struct {
    const char* field;
    const char* word;  ///< How `PrintMeshwxs` prints the flag.
    ubytewxs meshwxs::*flag;
} kMeshFlags[] = {
    {"ishidden", "ishidden ", &meshwxs::ishidden}, {"isvislofter", "vislofter ", &meshwxs::isvislofter},
    {"ismatte", "ismatte ", &meshwxs::ismatte},    {"isnocast", "isnocast ", &meshwxs::isnocast},
    {"isfast", "isfast ", &meshwxs::isfast},       {"isnorcvshad", "isnorcvshad ", &meshwxs::isnorcvshad},
    {"isfrozen", "isfrozen", &meshwxs::isfrozen},
};

constexpr int kSmoothingGroups = 32;

template <size_t N>
const char* Word(const char* const (&words)[N], ulongwxs value)
{
    return value < N ? words[value] : "";
}

int CountGroups(const meshwxs& mesh)
{
    return mesh.matarray != nullptr ? mesh.nmats : 0;
}

void PrintCubicMap(const Printer& out, const materialwxs& material)
{
    out.Line("Cubic Reflection Mapping Parameters: \n\n");
    out.Line("   Flags:");
    if (material.firstframe != 0) out.Text(" [First Frame Only]");
    if (material.flatmirror != 0) out.Text(" [Flat Mirror]");
    out.Text("%s\n", material.firstframe == 0 && material.flatmirror == 0 ? " None" : "");
    out.Line("   Map size: %i\n", static_cast<int>(material.automapsize));
    out.Line("   Nth frame: %i\n", static_cast<int>(material.nthframe));
}

/// Prints the smoothing groups of a mesh. Leaves out a group if each of its faces also belongs to another
/// group.
void PrintSmoothingGroups(const Printer& out, const meshwxs& mesh)
{
    ulongwxs groups = 0;
    for (int i = 0; i < mesh.nfaces; ++i) {
        const ulongwxs word = mesh.smootharray[i];
        if ((word & (word - 1)) == 0) groups |= word;
    }
    out.Line("Smooth groups assigned to mesh: ");
    for (int group = 0; group < kSmoothingGroups; ++group) {
        if ((groups >> group & 1) != 0) out.Text("%i ", group);
    }
    out.Text("\n");
}

/// Returns the text as a C literal. Escapes quotes, backslashes and control characters, because names in
/// files can contain any character.
std::string Quoted(std::string_view text, char quote = '"')
{
    std::string literal(1, quote);
    for (const unsigned char c : text) {
        if (c < ' ') {
            literal += {'\\', '0', static_cast<char>('0' + c / 8), static_cast<char>('0' + c % 8)};
            continue;
        }
        if (c == quote || c == '\\') literal += '\\';
        literal += static_cast<char>(c);
    }
    return literal + quote;
}

class SourcePrinter {
public:
    SourcePrinter(FILE* stream, const char* prefix) : mOut(stream), mPrefix(prefix) {}

    void PrintArrays(const meshwxs& mesh) const
    {
        Array("pointwxs", "verts", mesh.vertexarray, mesh.nvertices, 2);
        Array("textvertwxs", "text", mesh.textarray, mesh.ntextverts, 3);
        Array("facewxs", "face", mesh.facearray, mesh.nfaces, 2);
        Array("ulongwxs", "smooth", mesh.smootharray, mesh.nfaces, 4);
        const int groups = CountGroups(mesh);
        for (int i = 0; i < groups; ++i)
            Array("ushortwxs", FaceListName(i), mesh.matarray[i].faceindex, mesh.matarray[i].nfaces, 6);
        if (mesh.matarray == nullptr) return;

        mOut.Text("objmatwxs %smats[%i] = {\n", mPrefix, groups);
        for (int i = 0; i < groups; ++i) {
            const objmatwxs& group = mesh.matarray[i];
            mOut.Text("   {%s, %i, %s}\n", Quoted(Terminated(group.name).text).c_str(), group.nfaces,
                      Reference(group.faceindex, FaceListName(i)).c_str());
        }
        mOut.Text("};\n\n");
    }

    void PrintFields(const meshwxs& mesh) const
    {
        mOut.Text("meshwxs %s = {\n", mPrefix);
        std::string name;
        for (const char* c = mPrefix; *c != '\0'; ++c)
            name += (c == mPrefix ? "" : ", ") + Quoted({c, 1}, '\'');
        Field("name", "{" + name + "}");
        for (const auto& row : kMeshFlags) Field(row.field, mesh.*row.flag);
        Field("nvertices", mesh.nvertices);
        Field("vertexarray", Reference(mesh.vertexarray, "verts"));
        Field("nvflags", mesh.nvflags);
        Field("vflagarray", "NULL");  // `PrintArrays` doesn't print this array.
        Field("ntextverts", mesh.ntextverts);
        Field("textarray", Reference(mesh.textarray, "text"));
        Field("usemapinfo", mesh.usemapinfo);
        Map(mesh.map);
        Matrix("locmatrix", mesh.locmatrix);
        Field("nfaces", mesh.nfaces);
        Field("facearray", Reference(mesh.facearray, "face"));
        Field("smootharray", Reference(mesh.smootharray, "smooth"));
        Field("useboxmap", mesh.useboxmap);
        std::string sides;
        for (const auto& side : mesh.boxmap)
            sides += (sides.empty() ? "" : ", ") + Quoted(Terminated(side).text);
        Field("boxmap", "{" + sides + "}");
        Field("meshcolor", mesh.meshcolor);
        Field("nmats", mesh.nmats);
        Field("matarray", Reference(mesh.matarray, "mats"));
        Field("useproc", mesh.useproc);
        Field("procsize", mesh.procsize);
        Field("procname", Quoted(Terminated(mesh.procname).text));
        mOut.Text("};\n");
    }

private:
    static std::string FaceListName(int group) { return "fal" + std::to_string(group); }

    std::string Reference(const void* array, const std::string& name) const
    {
        return array != nullptr ? mPrefix + name : "NULL";
    }

    void Item(const pointwxs& point) const { mOut.Text("{%f, %f, %f}", point.x, point.y, point.z); }
    void Item(const textvertwxs& vertex) const { mOut.Text("{%f, %f}", vertex.u, vertex.v); }
    void Item(const facewxs& face) const
    {
        mOut.Text("{%i, %i, %i, 0x%x}", face.va, face.vb, face.vc, unsigned{face.flag});
    }
    void Item(ulongwxs smoothing) const { mOut.Text("0x%x", smoothing); }
    void Item(ushortwxs face) const { mOut.Text("%u", unsigned{face}); }

    template <class T>
    void Array(const char* type, const std::string& name, const T* items, int count, int perLine) const
    {
        if (items == nullptr) return;
        mOut.Text("%s %s%s[%i] = {", type, mPrefix, name.c_str(), count);
        for (int i = 0; i < count; ++i) {
            mOut.Text("%s%s", i > 0 ? "," : "", i % perLine == 0 ? "\n   " : " ");
            Item(items[i]);
        }
        mOut.Text("\n};\n\n");
    }

    void Field(const char* name, const std::string& value) const
    {
        mOut.Text("   %s, /* %s */\n", value.c_str(), name);
    }
    void Field(const char* name, unsigned value) const { mOut.Text("   %u, /* %s */\n", value, name); }
    void Float(const char* name, float value) const { mOut.Text("   %f, /* %s */\n", value, name); }

    void Matrix(const char* name, const float (&m)[12]) const
    {
        for (int i = 0; i < 12; i += 4)
            mOut.Text("%s%f, %f, %f, %f", i == 0 ? "   {" : ",\n    ", m[i], m[i + 1], m[i + 2], m[i + 3]);
        mOut.Text("}, /* %s */\n", name);
    }

    void Map(const meshmapwxs& map) const
    {
        mOut.Text("   {\n");
        Field("maptype", map.maptype);
        Float("tilex", map.tilex);
        Float("tiley", map.tiley);
        Float("cenx", map.cenx);
        Float("ceny", map.ceny);
        Float("cenz", map.cenz);
        Float("scale", map.scale);
        Matrix("matrix", map.matrix);
        Float("pw", map.pw);
        Float("ph", map.ph);
        Float("ch", map.ch);
        Field("map", "}");
    }

    const Printer mOut;
    const char* mPrefix;
};

}  // namespace

void PrintTexMapwxs(FILE* stream, const texmapwxs* map)
{
    if (!Require(stream != nullptr && map != nullptr)) return;
    const Printer out(stream);
    out.Line("   Name: %s\n", Terminated(map->name).text);
    out.Line("   Strength: %f\n", map->percent);
    out.Line("   Tiling: %s\n", Word(kTilings, map->tiling));
    if (map->ignorealpha != 0) out.Line("   Ignoring Alpha Channel\n");
    out.Line("   %s Map Filtering\n", map->filter == WXS_FILTER_SUMMED_AREA ? "Summed Array" : "Pyramidal");
    out.Line("   Map Blurring of %f\n", map->blur);
    if (map->mirror != 0) out.Line("   Map is mirrored\n");
    if (map->negative != 0) out.Line("   Map is negative\n");
    out.Line("   Scaling u: %f v: %f\n", map->uscale, map->vscale);
    out.Line("   Offset u: %f v: %f\n", map->uoffset, map->voffset);
    out.Line("   Rotation angle: %f\n", map->rotation);
    out.Line("   Image source from %s\n", Word(kSources, map->source));

    const auto tint = [&out](const char* name, const fcolorwxs& color) {
        out.Line("   %s tint r: %f g: %f b: %f\n", name, color.r, color.g, color.b);
    };
    tint("First", map->tint1);
    tint("Second", map->tint2);
    tint("Red", map->redtint);
    tint("Green", map->greentint);
    tint("Blue", map->bluetint);
}

void PrintMaterialwxs(FILE* stream, const materialwxs* material)
{
    if (!Require(stream != nullptr && material != nullptr)) return;
    const Printer out(stream);
    out.Line("Materialswxs structure contents:\n\n");
    out.Line("Name: %s\n", Terminated(material->name).text);

    const auto color = [&out](const char* name, const fcolorwxs& value) {
        out.Line("%s: r: %f, g: %f, b: %f\n", name, value.r, value.g, value.b);
    };
    color("Ambient", material->ambient);
    color("Diffuse", material->diffuse);
    color("Specular", material->specular);

    out.Line("Shininess: %f Shininess Strength: %f\n", material->shininess, material->shinstrength);
    out.Line(material->useblur != 0 ? "Using blur of %f\n" : "Not using blur, but its set to %f\n",
             material->blur);
    out.Line("Transparency: %f\n", material->transparency);
    out.Line(material->usefall != 0 ? "Using transparency falloff of %f\n"
                                    : "Not using transparency falloff, but is set to %f\n",
             material->transfalloff);
    if (material->selfillum != 0) out.Line("Self Illumination: %f\n", material->selfillumpct);
    if (material->usewire != 0) out.Line("Wire frame size: %f\n", material->wiresize);
    out.Line("Shading Style: %s\n", Word(kShadings, material->shading));
    if (material->twosided != 0) out.Line("Two Sided\n");
    out.Line("%s Transparency\n", material->additive != 0 ? "Additive" : "Subtractive");
    if (material->facemap != 0) out.Line("Using face mapping\n");
    if (material->soften != 0) out.Line("Using phong softening\n");
    if (material->useauto != 0) PrintCubicMap(out, *material);

    for (const auto& slot : kSlots) {
        const texmapwxs& map = material->*slot.map;
        if (map.name[0] == '\0') continue;
        out.Line("%s contents:\n", slot.heading);
        if (&map == &material->reflect) {
            out.Line("   Name: %s\n", Terminated(map.name).text);
        } else {
            PrintTexMapwxs(stream, &map);
        }
        if (&map == &material->bump) out.Line("   R3 Bump of %f\n", map.percent);
    }
}

void PrintMeshMapwxs(FILE* stream, const meshmapwxs* map)
{
    if (!Require(stream != nullptr && map != nullptr)) return;
    const Printer out(stream);
    out.Line("Mapping info:\n");
    out.MeshMap(*map);
}

void PrintMeshwxs(FILE* stream, const meshwxs* mesh)
{
    if (!Require(stream != nullptr && mesh != nullptr)) return;
    const Printer out(stream);
    out.Line("Meshwxs structure contents:\n\n");
    out.Line("Name: %s\n", Terminated(mesh->name).text);
    out.Line("Object Flags: ");
    for (const auto& row : kMeshFlags) {
        if (mesh->*row.flag != 0) out.Text("%s", row.word);
    }
    out.Text("\n");
    out.Line("Number of vertices: %i\n", mesh->nvertices);
    out.Line("Number of texture coords: %i\n", mesh->ntextverts);
    if (mesh->usemapinfo != 0) PrintMeshMapwxs(stream, &mesh->map);
    out.Line("Mesh Matrix:\n");
    out.Matrix(mesh->locmatrix);
    out.Line("Number of faces: %i\n", mesh->nfaces);
    out.Line("Mesh Color: %i\n", mesh->meshcolor);

    const int groups = CountGroups(*mesh);
    out.Line(groups > 0 ? "Materials assigned to mesh:\n" : "No materials assigned to mesh.\n");
    for (int i = 0; i < groups; ++i) out.Line("%s\n", Terminated(mesh->matarray[i].name).text);
    if (mesh->smootharray != nullptr) PrintSmoothingGroups(out, *mesh);
    if (mesh->useboxmap != 0) {
        out.Line("Box mapping assignment:\n");
        for (const auto& side : mesh->boxmap) out.Line("%s\n", Terminated(side).text);
    }
    if (mesh->procname[0] != '\0') out.Line("Procedure name: %s\n", Terminated(mesh->procname).text);
}

void PrintMeshAsSourcewxs(FILE* stream, const meshwxs* mesh, const char* prefix)
{
    if (!Require(stream != nullptr && mesh != nullptr)) return;
    const SourcePrinter out(stream, prefix != nullptr ? prefix : "");
    out.PrintArrays(*mesh);
    out.PrintFields(*mesh);
}

}  // namespace zemsdk_vq_infra
