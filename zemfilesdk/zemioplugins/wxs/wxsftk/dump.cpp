/*
 * Prints chunks as indented text to a C stream. `DumpChunkDatawxs` walks down from one chunk and
 * prints its header, its record and then its children, one level deeper each time. For the record,
 * `DumpRecord` looks up the tag in `kDescriptions`; the row found there supplies a function that
 * casts the untyped record to its real type and prints it through a `Printer`.
 * `DumpChunkChecksumswxs` is a separate walk that prints headers and checksums but no records.
 * Both walks share `ftkerrwxs`, which also receives write errors, and stop descending once it is
 * set. `gDumpLevel` decides how much detail is printed about the records.
 */
#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump.h"

#include <algorithm>
#include <cstdarg>
#include <iterator>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump_p.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"

namespace zemsdk_vq_infra {

using namespace wxsftk;

namespace {

// `IndentStringwxs` returns pointers into this string, so its length must stay a multiple of
// `kIndentWidth`, and every group of that width must look the same.
constexpr char kIndents[] = "|  |  |  |  |  |  |  |  |  |  |  |  |  |  ";
constexpr int kIndentWidth = 3;
// `sizeof` counts the terminating null, which isn't part of the indentation, hence the - 1. Chunks
// nested deeper than this are printed with the same indentation as this level.
constexpr int kMaxIndent = (sizeof kIndents - 1) / kIndentWidth;

// Applies to every stream. It is compared with < and >=, so the numeric order of the WXS_DUMP
// constants matters. The initial value prints array items and the names of node flags.
ulongwxs gDumpLevel = WXS_DUMP_ELEMENTS;

// A mask and the text to print when a value has a bit in common with it. The FLAG macro turns the
// identifier of the constant into the text, so renaming a constant also changes the output.
struct FlagName {
    ushortwxs bits;
    const char* name;
};

// clang-format off
#define FLAG(name) {name, #name}
// The order of the rows is the order of the names in the output. A bit without a row here is never
// reported by `Tiling`.
constexpr FlagName kTilingFlags[] = {
    FLAG(TEX_DECAL), FLAG(TEX_MIRROR), FLAG(TEX_UNUSED1), FLAG(TEX_INVERT), FLAG(TEX_NOWRAP), FLAG(TEX_SAT),
    FLAG(TEX_ALPHA_SOURCE), FLAG(TEX_TINT), FLAG(TEX_DONT_USE_ALPHA), FLAG(TEX_RGB_TINT)};
// A node header has two separate flag words. This table belongs to `flags1` and the next one to
// `flags2`, so a flag must be added to the table of the word that stores it.
constexpr FlagName kNodeFlags1[] = {
    FLAG(NODE_RENDOB_HIDE), FLAG(NODE_OFF), FLAG(ATKEY1), FLAG(ATKEY2), FLAG(ATKEY3), FLAG(ATKEY4), FLAG(ATKEY5),
    FLAG(ATKEYFLAGS), FLAG(MARK_NODE), FLAG(DISABLE_NODE), FLAG(HIDE_NODE), FLAG(FAST_NODE), FLAG(PRIMARY_NODE),
    FLAG(NODE_CALC_PATH)};
constexpr FlagName kNodeFlags2[] = {
    FLAG(NODE_HAS_PATH), FLAG(NODE_AUTO_SMOOTH), FLAG(NODE_FROZEN), FLAG(NODE_ANI_HIDDEN), FLAG(NODE_MOTION_BLUR),
    FLAG(NODE_BLUR_BRANCH), FLAG(NODE_MORPH_MTL), FLAG(NODE_MORPH_OB)};
#undef FLAG
// clang-format on

const char* TextOf(const char* text)
{
    // Passing null for %s is undefined behavior in `printf`, so text that may be missing goes
    // through here first.
    return text != nullptr ? text : "";
}

/// `Argument` converts a record to an argument for `printf`: a number stays unchanged, and a `textdatawxs` is
/// replaced by its text.
template <class T>
T Argument(T value)
{
    return value;
}

// For a `textdatawxs`, overload resolution prefers this function to the template, because both
// match exactly and one of them isn't a template. Without it, `Value` would try to cast the whole
// struct to a `const char*`.
const char* Argument(const textdatawxs& record)
{
    return TextOf(record.text);
}

/// Prints a record or the value of a key. `text` comes from the row for the tag in `kDescriptions`. Depending
/// on the function, it is a `printf` format, a few words to print, or unused.
using Describe = void (*)(const Printer& out, const char* text, const void* record);

/// Prints a record with a single value of type `T`. `format` is a `printf` format for a value of type `As`.
template <class T, class As>
void Value(const Printer& out, const char* format, const void* record)
{
    // The compiler can't check a format that arrives through a table, so the cast has to guarantee
    // the argument type. For INT_PERCENTAGE, a stored short of 50 is passed as an int to
    // "Percentage of %i%%" and prints "Percentage of 50%".
    out.Line(format, static_cast<As>(Argument(*static_cast<const T*>(record))));
}

// The text in a row must fit the second template argument: %f for `kFloat`, %i or %d for `kShort`
// and `kLong`, and %s for `kText`. Any other conversion would make `vfprintf` misread the
// argument.
constexpr Describe kFloat = Value<float, double>;
constexpr Describe kShort = Value<shortwxs, int>;
constexpr Describe kLong = Value<longwxs, int>;
constexpr Describe kText = Value<textdatawxs, const char*>;

/// Prints `words` and then the coordinates of a point.
void Point(const Printer& out, const char* words, const void* record)
{
    out.Point(words, *static_cast<const pointwxs*>(record));
}

// Adapts a function that takes a typed record to the `Describe` signature. `T` must be the type
// that the library stores for the tag in the row, since nothing checks the cast at run time. The
// text is ignored, so these rows leave it out.
template <class T, void (*print)(const Printer&, const T&)>
void Lines(const Printer& out, const char*, const void* record)
{
    print(out, *static_cast<const T*>(record));
}

// Prints a track: its header, then for each key the key itself followed by its value. `value` is
// an ordinary `Describe` function, called once per key with the text of the row, so "Object at" is
// repeated for every position. A `valueSize` of 0 means that the keys have no values.
template <Describe value, size_t valueSize>
void Track(const Printer& out, const char* text, const void* record)
{
    const auto& track = *static_cast<const trackdatawxs*>(record);
    out.Line("%u Keys, %x Flags.\n", track.header.keys, unsigned{track.header.flags});
    // The header line above is printed even if the arrays are missing. Values are required only
    // for tracks that have them; otherwise a hide track would never show its keys.
    if (track.keys == nullptr || (valueSize > 0 && track.values == nullptr)) return;
    for (size_t i = 0; i < track.header.keys; ++i) {
        out.Key(track.keys[i]);
        // The type of the values is unknown here, so the address is computed in bytes: with 4-byte
        // floats, the value of key 2 starts at byte 8. `if constexpr` removes the call for hide
        // tracks, whose `value` is a null pointer.
        if constexpr (valueSize > 0) value(out, text, static_cast<const char*>(track.values) + i * valueSize);
    }
}

/// Prints the number of items in an array. Also prints the items themselves if the dump level is
/// WXS_DUMP_ELEMENTS. `items` is the word for the items, such as "Faces".
template <class T, void (*item)(const Printer&, int, const T&)>
void Array(const Printer& out, const char* items, const void* record)
{
    const auto& array = *static_cast<const arraydatawxs<T>*>(record);
    // Braces reject a narrowing conversion at compile time, so the count is sure to reach %u
    // unchanged. The count is printed even when the items are missing or the dump level hides
    // them.
    out.Line("%u %s\n", unsigned{array.count}, items);
    if (gDumpLevel < WXS_DUMP_ELEMENTS || array.items == nullptr) return;
    for (int i = 0; i < array.count; ++i) item(out, i, array.items[i]);
}

// `index` is the position in the array, counted from 0. This also holds for the other functions
// that `Array` calls.
void Vertex(const Printer& out, int index, const pointwxs& point)
{
    out.Line("Vertex %i at %f, %f, %f\n", index, point.x, point.y, point.z);
}

void VertexFlag(const Printer& out, int index, const ushortwxs& flag)
{
    out.Line("Flag %i is %u\n", index, unsigned{flag});
}

void Face(const Printer& out, int index, const facewxs& face)
{
    out.Line("Face %i vertices %i, %i, %i and flag %x\n", index, face.va, face.vb, face.vc,
             unsigned{face.flag});
}

void TextureVertex(const Printer& out, int index, const textvertwxs& vertex)
{
    out.Line("Vertex %i with tex vert of %f, %f\n", index, vertex.u, vertex.v);
}

void Color(const Printer& out, const fcolorwxs& color)
{
    out.Line("Color R: %f,G: %f,B: %f\n", color.r, color.g, color.b);
}

void Color24(const Printer& out, const color24wxs& color)
{
    out.Line("Color R: %u,G: %u,B: %u\n", unsigned{color.r}, unsigned{color.g}, unsigned{color.b});
}

void Fog(const Printer& out, const fogdatawxs& fog)
{
    out.Line("Near plane at %f\n", fog.nearplane);
    out.Line("Near density of %f\n", fog.neardensity);
    out.Line("Far plane at %f\n", fog.farplane);
    out.Line("Far density of %f\n", fog.fardensity);
}

void LayerFog(const Printer& out, const layerfogdatawxs& fog)
{
    out.Line("Fog Z range is %f to %f.\n", fog.zmin, fog.zmax);
    out.Line("Fog density is %f.\n", fog.density);
    out.Line("Fog type of %x.\n", fog.flags);
}

void View(const Printer& out, const viewdatawxs& view)
{
    out.Point("Target at", view.target);
    out.Line("View width of %f\n", view.width);
}

// The first two lines come from `View`, by way of a temporary record, so that a user view starts
// just like the other views. The braces rely on `target` and `width` being the first members of
// `viewdatawxs`, in this order.
void UserView(const Printer& out, const userviewdatawxs& view)
{
    View(out, {view.target, view.width});
    out.Line("Horizontal view angle of %f\n", view.horangle);
    out.Line("Vertical view angle of %f\n", view.verangle);
    out.Line("Bank angle of %f\n", view.bankangle);
}

void MaterialGroup(const Printer& out, const matgroupdatawxs& group)
{
    out.Line("Material Name Of %s\n", TextOf(group.name));
    // Only the number of faces is printed, at every dump level that prints records. The face
    // indices themselves are left out.
    out.Line("Assigned to %i faces\n", group.faces.count);
}

void MeshMatrix(const Printer& out, const matrixdatawxs& record)
{
    out.Matrix(record.matrix);
}

void MeshMap(const Printer& out, const meshmapwxs& map)
{
    out.MeshMap(map);
}

void BoxMap(const Printer& out, const boxmapdatawxs& map)
{
    out.Line("Boxmap consists of the following materials:\n");
    // A missing name still produces a line, an empty one, so the position of a line always tells
    // which entry of `names` it is.
    for (const char* name : map.names) out.Line("%s\n", TextOf(name));
}

void Spotlight(const Printer& out, const spotlightdatawxs& light)
{
    out.Point("Target at", light.target);
    out.Line("Hotspot cone of %f, Falloff cone of %f\n", light.hotspot, light.falloff);
}

void LocalShadow(const Printer& out, const localshadowdatawxs& shadow)
{
    out.Line("Shadow bias of %f\n", shadow.bias);
    out.Line("Shadow filter of %f\n", shadow.filter);
    // %f reads a double, and passing an integer for it would be undefined behavior. With the
    // conversion, a size of 512 prints as "512.000000".
    out.Line("Shadow map size of %f\n", static_cast<double>(shadow.mapsize));
}

void Camera(const Printer& out, const cameradatawxs& camera)
{
    out.Point("Camera at", camera.position);
    out.Point("Target at", camera.target);
    out.Line("Bank angle of %f and a foc of %f\n", camera.bank, camera.lens);
}

void CameraRanges(const Printer& out, const rangesdatawxs& ranges)
{
    out.Line("Camera near range is %f and far range is %f.\n", ranges.nearrange, ranges.farrange);
}

void ViewportLayout(const Printer& out, const viewportlayoutwxs& layout)
{
    out.Line("Form of %i\n", layout.form);
    out.Line("Top of %i\n", layout.top);
    out.Line("Ready of %i\n", layout.ready);
    out.Line("WState of %i\n", layout.wstate);
    out.Line("Swap WS of %i\n", layout.swapws);
    out.Line("Swap Port of %i\n", layout.swapport);
    out.Line("Swap Cur of %i\n", layout.swapcur);
}

void ViewportSize(const Printer& out, const viewportsizewxs& size)
{
    out.Line("Work Area X: %i Y: %i W: %i H: %i\n", size.x, size.y, size.width, size.height);
}

void ViewportData(const Printer& out, const viewportdatawxs& data)
{
    out.Line("Flags of %x\n", static_cast<unsigned>(data.flags));
    out.Line("Axis Lockouts of %x\n", static_cast<unsigned>(data.axislockouts));
    out.Line("Window Position of %i, %i\n", data.x, data.y);
    out.Line("Window Size of %i, %i\n", data.width, data.height);
    out.Line("Window View of %i\n", data.view);
    out.Line("Zoom Factor of %f\n", data.zoom);
    out.Point("World center of", data.center);
    out.Line("Horizontal Angle of %f\n", data.horangle);
    out.Line("Vertical Angle of %f\n", data.verangle);
    out.Line("Camera Name of %s\n", TextOf(data.camera));
}

void CubicMap(const Printer& out, const acubicdatawxs& map)
{
    out.Line("Shade level of %i\n", map.shadelevel);
    out.Line("Smoothing level of %i\n", map.smoothlevel);
    out.Line("Flags of %u\n", static_cast<unsigned>(map.flags));
    out.Line("Map size of %u\n", map.mapsize);
    out.Line("Frame skip of %u\n", map.frameskip);
}

void Tiling(const Printer& out, const ushortwxs& flags)
{
    // This line is left open, without a line break. The names are appended with `Text`, which
    // doesn't indent, and the last call ends the line.
    out.Line("Map flags of");
    for (const FlagName& flag : kTilingFlags) {
        if ((flags & flag.bits) != 0) out.Text(" %s", flag.name);
    }
    // NONE appears only if the value is 0. If the only bits set have no row in `kTilingFlags`, the
    // line ends right after "Map flags of".
    out.Text("%s\n", flags == 0 ? " NONE" : "");
}

void KeyframerHeader(const Printer& out, const kfhdrdatawxs& header)
{
    out.Line("Revision level of %x\n", static_cast<unsigned>(header.revision));
    out.Line("Filename %s\n", TextOf(header.filename));
    out.Line("Animation length of %i\n", header.length);
}

void Segment(const Printer& out, const kfsegdatawxs& segment)
{
    out.Line("Segment starts at %i and ends at %i\n", segment.first, segment.last);
}

// Prints the word in hexadecimal, which also shows bits that have no name, and then one line per
// known flag if the dump level includes elements. `N` is deduced, so tables of different lengths
// can be passed.
template <size_t N>
void NodeFlags(const Printer& out, int number, unsigned flags, const FlagName (&names)[N])
{
    out.Line("Flags %i: %x\n", number, flags);
    if (gDumpLevel < WXS_DUMP_ELEMENTS) return;
    for (const FlagName& flag : names) {
        if ((flags & flag.bits) != 0) out.Line("%s\n", flag.name);
    }
}

void NodeHeader(const Printer& out, const nodehdrdatawxs& header)
{
    out.Line("Object name: %s\n", TextOf(header.name));
    NodeFlags(out, 1, header.flags1, kNodeFlags1);
    NodeFlags(out, 2, header.flags2, kNodeFlags2);
    // An index of -1 marks a node without a parent, so it must not be printed as a number.
    if (header.parentindex == -1) return out.Line("No Parent\n");
    out.Line("Parent %i\n", header.parentindex);
}

void ParentName(const Printer& out, const textdatawxs& name)
{
    // Null and empty text both mean that there is no parent. Past this check `name.text` can't be
    // null, so the next line uses it directly.
    if (*TextOf(name.text) == '\0') return out.Line("No Parent\n");
    out.Line("Parent name: %s\n", name.text);
}

void Box(const Printer& out, const boundboxdatawxs& box)
{
    out.Point("Minimum at", box.min);
    out.Point("Maximum at", box.max);
}

void Rotation(const Printer& out, const kfrotkeywxs& key)
{
    out.Line("Rotation of %f\n", key.angle);
    out.Point("Axis of", {key.x, key.y, key.z});
}

// The key is a fixed array of characters. It has to be taken by reference: that keeps the array
// type, so `sizeof` gives its full length instead of the size of a pointer.
void Morph(const Printer& out, const kfmorphkeywxs& name)
{
    // The precision limits how many characters are read, so a name that fills the whole array
    // without a terminating null doesn't run past its end. `printf` expects an int for the
    // asterisk, hence the cast.
    out.Line("Morph to %.*s\n", static_cast<int>(sizeof name), name);
}

constexpr Describe kColor = Lines<fcolorwxs, Color>;
constexpr Describe kColor24 = Lines<color24wxs, Color24>;
constexpr Describe kView = Lines<viewdatawxs, View>;
// The second argument is the distance between two values in memory, so it must be the size of the
// type that the first argument casts to.
constexpr Describe kPointTrack = Track<Point, sizeof(pointwxs)>;
constexpr Describe kAngleTrack = Track<kFloat, sizeof(float)>;

// A row of `kDescriptions`. `describe` must match the record type of `tag`, and `text` must be
// what that function expects. It stays null for functions that ignore it.
struct Description {
    ulongwxs tag;
    Describe describe;
    const char* text = nullptr;
};

/// Defines how records are printed. If the tag of a chunk has no row here, its record isn't printed.
// clang-format off
constexpr Description kDescriptions[] = {
    {INT_PERCENTAGE,    kShort, "Percentage of %i%%\n"},
    {FLOAT_PERCENTAGE,  kFloat, "Percentage of %f\n"},
    {COLOR_F,           kColor},
    {LIN_COLOR_F,       kColor},
    {COLOR_24,          kColor24},
    {LIN_COLOR_24,      kColor24},
    {M3D_VERSION,       Value<longwxs, unsigned>, "Version %u\n"},
    {MESH_VERSION,      Value<longwxs, unsigned>, "Version %u\n"},

    {MASTER_SCALE,      kFloat, "Master Scale %f\n"},
    {BIT_MAP,           kText,  "Bitmap name %s\n"},
    {V_GRADIENT,        kFloat, "Midpoint %f\n"},
    {LO_SHADOW_BIAS,    kFloat, "Bias of %f\n"},
    {HI_SHADOW_BIAS,    kFloat, "Bias of %f\n"},
    {RAY_BIAS,          kFloat, "Bias of %f\n"},
    {SHADOW_FILTER,     kFloat, "Filter of %f\n"},
    {SHADOW_RANGE,      kLong,  "Range of %i\n"},
    {SHADOW_MAP_SIZE,   kShort, "Size of %i\n"},
    {SHADOW_SAMPLES,    kShort, "Size of %i\n"},
    {O_CONSTS,          Point,  "Plane at"},
    {FOG,               Lines<fogdatawxs, Fog>},
    {DISTANCE_CUE,      Lines<fogdatawxs, Fog>},
    {LAYER_FOG,         Lines<layerfogdatawxs, LayerFog>},
    {VIEW_TOP,          kView},
    {VIEW_BOTTOM,       kView},
    {VIEW_LEFT,         kView},
    {VIEW_RIGHT,        kView},
    {VIEW_FRONT,        kView},
    {VIEW_BACK,         kView},
    {VIEW_USER,         Lines<userviewdatawxs, UserView>},
    {VIEW_CAMERA,       kText, "Camera name %s\n"},
    {VIEWPORT_LAYOUT,   Lines<viewportlayoutwxs, ViewportLayout>},
    {VIEWPORT_SIZE,     Lines<viewportsizewxs, ViewportSize>},
    {VIEWPORT_DATA,     Lines<viewportdatawxs, ViewportData>},

    {NAMED_OBJECT,      kText, "Name: %s\n"},
    {POINT_ARRAY,       Array<pointwxs, Vertex>, "Vertices"},
    {POINT_FLAG_ARRAY,  Array<ushortwxs, VertexFlag>, "Flags"},
    {FACE_ARRAY,        Array<facewxs, Face>, "Faces"},
    {TEX_VERTS,         Array<textvertwxs, TextureVertex>, "Vertices"},
    {MSH_MAT_GROUP,     Lines<matgroupdatawxs, MaterialGroup>},
    {MESH_MATRIX,       Lines<matrixdatawxs, MeshMatrix>},
    {MESH_COLOR,        Value<ubytewxs, int>, "Color index of %i\n"},
    {MESH_TEXTURE_INFO, Lines<meshmapwxs, MeshMap>},
    {PROC_NAME,         kText, "Procedure Name of %s\n"},
    {MSH_BOXMAP,        Lines<boxmapdatawxs, BoxMap>},

    {N_DIRECT_LIGHT,    Point,  "Light at"},
    {DL_SPOTLIGHT,      Lines<spotlightdatawxs, Spotlight>},
    {DL_LOCAL_SHADOW2,  Lines<localshadowdatawxs, LocalShadow>},
    {DL_EXCLUDE,        kText,  "Exclude %s.\n"},
    {DL_SPOT_PROJECTOR, kText,  "Filename of %s.\n"},
    {DL_SPOT_ROLL,      kFloat, "Roll angle of %f.\n"},
    {DL_SPOT_ASPECT,    kFloat, "Spot aspect of %f.\n"},
    {DL_RAY_BIAS,       kFloat, "Bias of %f.\n"},
    {DL_OUTER_RANGE,    kFloat, "Range of %f.\n"},
    {DL_MULTIPLIER,     kFloat, "Multiple of %f.\n"},
    {N_CAMERA,          Lines<cameradatawxs, Camera>},
    {CAM_RANGES,        Lines<rangesdatawxs, CameraRanges>},

    {MAT_NAME,          kText,  "Material name %s\n"},
    {MAT_MAPNAME,       kText,  "Map name %s\n"},
    {MAT_SHADING,       Value<shortwxs, unsigned>, "Shading value of %u\n"},
    {MAT_WIRESIZE,      kFloat, "Wire frame size of %f\n"},
    {MAT_BUMP_PERCENT,  kShort, "Percentage of %i%%\n"},
    {MAT_ACUBIC,        Lines<acubicdatawxs, CubicMap>},
    {MAT_MAP_TILING,    Lines<ushortwxs, Tiling>},
    {MAT_MAP_TEXBLUR,   kFloat, "Map bluring of %f\n"},
    {MAT_MAP_USCALE,    kFloat, "Map U scale of %f\n"},
    {MAT_MAP_VSCALE,    kFloat, "Map V scale of %f\n"},
    {MAT_MAP_UOFFSET,   kFloat, "Map U offset of %f\n"},
    {MAT_MAP_VOFFSET,   kFloat, "Map V offset of %f\n"},
    {MAT_MAP_ANG,       kFloat, "Map rotation angle of %f\n"},
    {MAT_MAP_COL1,      kColor24},
    {MAT_MAP_COL2,      kColor24},
    {MAT_MAP_RCOL,      kColor24},
    {MAT_MAP_GCOL,      kColor24},
    {MAT_MAP_BCOL,      kColor24},

    {KFHDR,             Lines<kfhdrdatawxs, KeyframerHeader>},
    {KFSEG,             Lines<kfsegdatawxs, Segment>},
    {KFCURTIME,         kLong,  "Current frame is %i\n"},
    {NODE_ID,           kShort, " Node ID: %d \n"},
    {NODE_HDR,          Lines<nodehdrdatawxs, NodeHeader>},
    {INSTANCE_NAME,     kText,  "Instance name: %s\n"},
    {PARENT_NAME,       Lines<textdatawxs, ParentName>},
    {PIVOT,             Point,  "Pivot at"},
    {BOUNDBOX,          Lines<boundboxdatawxs, Box>},
    {MORPH_SMOOTH,      kFloat, "Morph Smoothing Angle of %f\n"},
    {POS_TRACK_TAG,     kPointTrack, "Object at"},
    {SCL_TRACK_TAG,     kPointTrack, "Scale of"},
    {FOV_TRACK_TAG,     kAngleTrack, "Camera Fov of %f\n"},
    {ROLL_TRACK_TAG,    kAngleTrack, "Camera Roll of %f\n"},
    {HOT_TRACK_TAG,     kAngleTrack, "Hotspot angle of %f\n"},
    {FALL_TRACK_TAG,    kAngleTrack, "Falloff Angle of %f\n"},
    {ROT_TRACK_TAG,     Track<Lines<kfrotkeywxs, Rotation>, sizeof(kfrotkeywxs)>},
    {COL_TRACK_TAG,     Track<kColor, sizeof(fcolorwxs)>},
    {MORPH_TRACK_TAG,   Track<Lines<kfmorphkeywxs, Morph>, sizeof(kfmorphkeywxs)>},
    {HIDE_TRACK_TAG,    Track<nullptr, 0>},

    {XDATA_APPNAME,     kText, "Application name %s\n"},
    {XDATA_STRING,      kText, "String value of %s\n"},
};
// clang-format on

/// Prints the record of a chunk. Frees the record afterwards if it had to be read from the file, so that
/// printing a large file needs little memory.
void DumpRecord(const Printer& out, chunkwxs& chunk)
{
    // Searches from the top, so the first row with a tag wins. The search comes before the read,
    // which means that a record without a row is never loaded.
    const auto row =
        std::find_if(std::begin(kDescriptions), std::end(kDescriptions),
                     [&](const Description& description) { return description.tag == chunk.tag; });
    if (row == std::end(kDescriptions)) return;
    // This must be noted before the read, which can fill in `data`. A record that was already in
    // memory is kept, because the caller may still be using it.
    const bool wasLoaded = chunk.data != nullptr;
    // If the read returns null, nothing is printed here. `DumpChunkDatawxs` checks `ftkerrwxs`
    // before it goes on to each child.
    if (const void* record = ReadChunkDatawxs(&chunk)) row->describe(out, row->text, record);
    if (!wasLoaded) FreeFileChunkDatawxs(&chunk);
}

// Takes the result of `fputs` or `vfprintf`, which are both negative after a failure. While an
// error is pending, nothing is added, so the first cause isn't buried under write errors.
void CheckPrinted(int result)
{
    if (result < 0 && !ftkerrwxs) PushErrListwxs(ERR_WRITING_FILE);
}

}  // namespace

// Writes the indentation and then the formatted text. It adds no line break: the format must end
// with one, unless `Text` continues the line.
void Printer::Line(const char* format, ...) const
{
    CheckPrinted(std::fputs(IndentStringwxs(mLevel), mStream));
    va_list arguments;
    va_start(arguments, format);
    CheckPrinted(std::vfprintf(mStream, format, arguments));
    va_end(arguments);
}

// Like `Line`, but without the indentation, to continue a line that `Line` has started or to write
// an empty one.
void Printer::Text(const char* format, ...) const
{
    va_list arguments;
    va_start(arguments, format);
    CheckPrinted(std::vfprintf(mStream, format, arguments));
    va_end(arguments);
}

void Printer::Point(const char* words, const pointwxs& point) const
{
    Line("%s %f, %f, %f\n", words, point.x, point.y, point.z);
}

// Prints four lines of three numbers, each preceded by its index in the array; the third line
// starts with [6]. The parameter is a reference to an array, so only arrays of exactly 12 floats
// are accepted.
void Printer::Matrix(const float (&matrix)[12]) const
{
    for (int i = 0; i < 12; i += 3)
        Line("[%i] %f [%i] %f [%i] %f\n", i, matrix[i], i + 1, matrix[i + 1], i + 2, matrix[i + 2]);
}

void Printer::MeshMap(const meshmapwxs& map) const
{
    Line("Map Type of %i\n", map.maptype);
    Line("X Tiling of %f\n", map.tilex);
    Line("Y Tiling of %f\n", map.tiley);
    Point("Icon position of", {map.cenx, map.ceny, map.cenz});
    Matrix(map.matrix);
    Line("Scaling Value of %f\n", map.scale);
    Line("Planar Icon Width of %f\n", map.pw);
    Line("Planar Icon Height of %f\n", map.ph);
    Line("Cylinder Icon Height of %f\n", map.ch);
}

// `rflags` tells which spline parameters the key specifies, and the others are left out. A key at
// frame 10 that has just a bias of 0.5 prints as "Frame 10, Bias 0.50".
void Printer::Key(const keyheaderwxs& key) const
{
    Line("Frame %u", key.time);
    if ((key.rflags & WXS_KEY_TENSION) != 0) Text(", Tens %.2f", key.tension);
    if ((key.rflags & WXS_KEY_CONTINUITY) != 0) Text(", Cont %.2f", key.continuity);
    if ((key.rflags & WXS_KEY_BIAS) != 0) Text(", Bias %.2f", key.bias);
    if ((key.rflags & WXS_KEY_EASE_TO) != 0) Text(", Ease to %.2f", key.easeto);
    if ((key.rflags & WXS_KEY_EASE_FROM) != 0) Text(", Ease from %.2f", key.easefrom);
    Text("\n");
}

// Affects all later dumps. The level isn't checked: below WXS_DUMP_DATA, `DumpChunkDatawxs` prints
// just the headers, and below WXS_DUMP_ELEMENTS, arrays are reduced to their counts.
void SetDumpLevelwxs(ulongwxs level)
{
    gDumpLevel = level;
}

const char* IndentStringwxs(int level)
{
    // Skips the groups that aren't needed and returns the rest of the string. Level 2 yields the
    // last 6 characters, and level 0 points at the terminating null, an empty string. Negative
    // levels count as 0. The result is static, so the caller must not free it.
    return kIndents + (kMaxIndent - std::clamp(level, 0, kMaxIndent)) * kIndentWidth;
}

void DumpChunkHeaderwxs(FILE* stream, const chunkwxs* chunk, int level)
{
    // `DumpChunkDatawxs` passes its arguments on without checking them, and depends on `ftkerrwxs`
    // being set when this check fails.
    if (!Require(stream != nullptr && chunk != nullptr)) return;
    const Printer out(stream, level);
    // `Text` rather than `Line`, so that the empty line between chunks has no indentation bars.
    out.Text("\n");
    out.Line("Chunk %s (%xH) \n", ChunkTagToStringwxs(chunk->tag), chunk->tag);
    out.Line("Length is %d (%xH) \n", static_cast<int>(chunk->size), chunk->size);
}

void DumpKeyHeaderwxs(FILE* stream, const keyheaderwxs* key, int level)
{
    if (Require(stream != nullptr && key != nullptr)) Printer(stream, level).Key(*key);
}

void DumpChunkDatawxs(FILE* stream, chunkwxs* chunk, int level)
{
    DumpChunkHeaderwxs(stream, chunk, level);
    // Has to come before `*chunk` is used, because the header function is what checks for null. An
    // error that was already pending before the call also ends the dump here, after the header.
    if (ftkerrwxs) return;
    if (gDumpLevel >= WXS_DUMP_DATA) DumpRecord(Printer(stream, level), *chunk);
    for (chunkwxs* child : Children(chunk)) {
        // Tested for each child, because printing the record or an earlier child may have failed.
        // The remaining children are then skipped.
        if (!ftkerrwxs) DumpChunkDatawxs(stream, child, level + 1);
    }
}

// Unlike `DumpChunkDatawxs`, this also prints the siblings that follow `chunk`. A null `chunk` is
// an empty list and prints nothing, which is how the recursion ends at chunks without children.
void DumpChunkChecksumswxs(FILE* stream, chunkwxs* chunk, int level)
{
    if (!Require(stream != nullptr)) return;
    for (; chunk != nullptr && !ftkerrwxs; chunk = chunk->next) {
        DumpChunkHeaderwxs(stream, chunk, level);
        const longwxs checksum = ChunkChecksumwxs(chunk);
        // Computing the checksum can fail. Checking first keeps a meaningless number out of the
        // output.
        if (ftkerrwxs) return;
        Printer(stream, level).Line("Checksum Of %d\n", checksum);
        DumpChunkChecksumswxs(stream, chunk->children, level + 1);
    }
}

}  // namespace zemsdk_vq_infra
