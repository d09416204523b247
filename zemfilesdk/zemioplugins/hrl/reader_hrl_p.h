#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/base/renaming_strategy.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/zemioplugins/hrl/hrl_arrays_p.h"
#include "zemfilesdk/zemioplugins/hrl/hrl_colors.h"
#include "zemfilesdk/zemioplugins/hrl/reader_hrl.h"
#include "zemfilesdk/zemioplugins/text_lines_p.h"

namespace zemsdk_vq_infra {
class KZemMesh;
}

namespace zemsdk_vq_infra::hrl {

/// Returns the name in lower case, because layer names are case-insensitive.
std::string LayerKey(std::string_view name);

/// Reads a single drawing into a scene.
class KDrawingReader {
public:
    KDrawingReader(KZemReaderHrl& reader, KZemScene& scene);

    bool Read(FILE* file);

private:
    enum EDerivation : int { eByLayer = 0, eByEntity = 1, eByBlock = 2 };

    /// A group code and its value, which are on two consecutive lines of the file. If one of the lines is
    /// empty, the pair has the same code or value as the previous pair.
    struct KPair {
        int mCode = -1;
        /// The value without leading and trailing spaces. Names are the whole value. For keywords and
        /// numbers, only the first word counts.
        std::string_view mValue;
        /// Whether the next call of `GetLine` keeps this pair instead of reading another one.
        bool mIsHeld = false;

        std::string_view Word() const { return KLineScanner(mValue).Word(); }
        bool Is(EGroup code, std::string_view word) const { return mCode == code && Word() == word; }
        /// Sets `number` to the value. Does nothing if the value isn't a finite number.
        template <class T>
        void Scan(T& number) const
        {
            T read = 0;
            if (KLineScanner(mValue).Read(read) && std::isfinite(double(read))) number = read;
        }
    };

    struct KFilePosition {
        KTextLines::KPosition mPosition;
        KPair mPair;
    };

    /// An INSERT entity, which places a block in the drawing. The coordinates are in the axes of the file.
    struct KInsert {
        std::string_view mName;
        KZemVector4 mPoint{0, 0, 0, 1};
        KZemVector4 mScale{1, 1, 1, 1};
        double mRotation = 0;
        // An INSERT can repeat the block in columns and rows. A normal other than (0, 0, 1) mirrors or tilts
        // the block. The reader ignores both, but reports them in the message.
        int mColumnCount = 1;
        int mRowCount = 1;
        KZemVector4 mNormal{0, 0, 1, 0};
    };

    /// A named group of entities, which INSERT entities can place in the drawing several times. A block is
    /// read when it is first inserted.
    struct KBlock {
        /// The position after the name of the block.
        KFilePosition mStart;
        enum { eUnread, eRead, eUnreadable } mState = eUnread;
        KZemVector4 mBase{0, 0, 0, 1};
        /// The points and faces of the block. Has no value if the block contains neither a 3DFACE nor a
        /// POLYLINE.
        std::optional<KArrays> mArrays;
        std::vector<KInsert> mInserts;
        /// Whether the block is currently being inserted. If a nested INSERT names the same block, the block
        /// contains itself, so this INSERT is skipped.
        bool mIsBeingInserted = false;
    };

    struct KLayer {
        std::string_view mName;
        KArrays mArrays;
    };
    using KLayers = std::unordered_map<std::string, KLayer>;

    /// The corners and the color of a 3DFACE. The corners are in the axes and the winding order of the scene.
    struct KCorners {
        int mSize;
        int mColor;
        std::array<KZemVector4, kMaxCorners> mPoints;
    };

    // Pairs, sections and tables (reader_hrl.cpp).

    /// Reads the next pair into `mPair`. Returns false at the end of the file.
    bool GetLine();
    /// Reads the next pair of the current record. Returns false at the end of the record or of the file. The
    /// first pair of the next record isn't lost: the next call of `GetLine` or `GetRecord` finds it.
    bool GetGroup();
    /// Skips all pairs up to the first pair of the next record. Returns false at the end of the file.
    bool GetRecord();
    KFilePosition Tell() const { return {mLines.Tell(), mPair}; }
    void Seek(const KFilePosition& position);

    /// Whether the file is a binary drawing, which the reader doesn't support. Call this function before
    /// reading any lines.
    bool IsBinary();
    bool ReadDrawing(FILE* file);
    bool ReadSections(KZemNode& parent);
    void ReadTables();
    /// Returns the color index of a layer, or 0 if the layer is unknown. The index is negative if the layer
    /// is hidden.
    int GetLayerColor(std::string_view layer) const;
    void IndexBlocks();
    KBlock* FindBlock(std::string_view name);
    bool ReadBlockHeader(KZemVector4& base);

    /// Records an error with the reason and the current line number. Always returns false.
    bool Fail(const char* reason);
    /// Records an error with exactly this text. Always returns false.
    bool RecordError(const std::string& text);
    /// Adds a line to the message, unless the same line has been added before.
    void Report(std::string line);
    void ReportUnsupported(std::string_view keyword);

    // Entities, blocks and meshes (hrl_entities.cpp).

    /// Reads all entities up to the end of the section or block. Calls `readFace` for each 3DFACE,
    /// `readPolyline` for each POLYLINE, and `readInsert` for each INSERT. Returns false if `readInsert`
    /// returns false, or if the file ends too early.
    template <class Face, class Polyline, class Insert>
    bool WalkEntities(Face readFace, Polyline readPolyline, Insert readInsert);
    bool ReadEntities(KZemNode& parent);
    bool ReadEntitiesByLayer(KZemNode& parent);
    bool ReadEntitiesAsBlock(KZemNode& parent, const char* name);

    // `Read3DFace` and `ReadPolyline` set `layer` to the layer of the entity. If the entity names no layer,
    // `layer` keeps its value, and the entity belongs to that layer.

    std::optional<KCorners> Read3DFace(std::string_view& layer);
    void Read3DFaceByLayer(KLayers& layers);
    void Read3DFaceToArrays(std::optional<KArrays>& arrays);
    static void AddFace(const KCorners& corners, KArrays& arrays, bool weld);
    /// Reads a POLYLINE into the arrays that `getArrays` returns. Calls `getArrays` after setting `layer`,
    /// because the arrays can depend on the layer. Returns false if the POLYLINE has no VERTEX.
    template <class GetArrays>
    bool ReadPolyline(std::string_view& layer, GetArrays getArrays);
    void ReadPolylineByLayer(KLayers& layers);
    bool ReadPolylineToArrays(std::optional<KArrays>& arrays);
    /// Like `GetRecord`, but also returns false if the next record isn't a VERTEX. The next call of
    /// `GetRecord` then finds this record, which can be another entity if SEQEND is missing.
    bool GetVertexRecord();
    /// Reads a VERTEX, which is either a point or a face, and adds it to `arrays`. The point indices of the
    /// face are relative to the first point of the POLYLINE. `color` and `layer` are those of the POLYLINE.
    /// They also apply to the VERTEX, unless it contains its own.
    void ReadVertex(KArrays& arrays, int color, std::string_view layer);
    static KArrays& AddLayer(std::string_view name, KLayers& layers);
    int GetEntityColor(int ownColor, std::string_view layer) const;

    KInsert ParseInsert();
    bool ReadInsert(KZemNode& parent);
    bool ReadBlock(KBlock& block);
    /// Returns the block that `insert` places in the drawing. If the block can't be inserted, adds the reason
    /// to the message and returns null.
    KBlock* ChooseBlock(const KInsert& insert, int depth);
    /// Reads all blocks that an INSERT needs, so that `BuildInsert` can create their nodes. Returns false if
    /// a block is incomplete, or if there are too many nested INSERT entities.
    bool SurveyInsert(const KInsert& insert, int depth);
    /// Creates the nodes of an INSERT. Returns whether they have any polygons.
    bool BuildInsert(const KInsert& insert, int depth, KZemNode& parent);
    /// Adds the block to `mRepeatedBlocks` if `insert` repeats it, and to `mTiltedBlocks` if `insert` mirrors
    /// or tilts it.
    void CheckPlacement(const KInsert& insert);
    /// Adds a line to the message for `mRepeatedBlocks`, and another for `mTiltedBlocks`, unless they are
    /// empty.
    void ReportPlacements();

    std::string MakeUnique(std::string_view name);
    KZemNode& AddNode(const std::string& name, KZemNode& parent);
    KZemSurfaceMaterial* GetMaterial(int color);
    /// Creates a mesh for the node. For faces without a valid color, `getFallback` returns the material
    /// index.
    template <class GetFallback>
    void CreateMesh(const KArrays& arrays, KZemNode& node, GetFallback getFallback);
    void CreateMeshFromArrays(const KArrays& arrays, KZemNode& node);

    KZemReaderHrl& mReader;
    KZemScene& mScene;
    const int mDerivation;
    const bool mWeldVertices;
    const bool mReferenceNode;

    /// The text of the file. The `std::string_view` members in this class refer to this text.
    KTextLines mLines;
    KPair mPair;

    KNumberRenamingStrategy mNodeNames;
    /// The material for each color index, or null if it hasn't been needed yet.
    std::array<KZemWeakPointer<KZemSurfaceMaterial>, kHrlLastColor + 1> mMaterials;
    int mMaterialCount = 0;

    std::unordered_map<std::string, int> mLayerColors;
    std::string_view mLastLayer;

    std::optional<KFilePosition> mBlocksStart;
    bool mAreBlocksIndexed = false;
    std::unordered_map<std::string_view, KBlock> mBlocks;
    int mNestedInsertCount = 0;
    /// Whether any of the created meshes has polygons.
    bool mHasPolygons = false;
    bool mHasUnsupportedEntities = false;
    /// Blocks that are repeated in rows and columns. Only their first copies were read.
    std::set<std::string_view> mRepeatedBlocks;
    /// Blocks that are mirrored or tilted. The reader ignores this, so their position and direction are
    /// wrong.
    std::set<std::string_view> mTiltedBlocks;

    std::unordered_set<std::string> mReported;
    std::string mMessage;
};

}  // namespace zemsdk_vq_infra::hrl
