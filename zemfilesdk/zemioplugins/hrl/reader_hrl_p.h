#pragma once

#include <array>
#include <cmath>
#include <optional>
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

/// Layers match whatever the case of their names.
std::string LayerKey(std::string_view name);

/// One reading of a drawing into a scene.
class KDrawingReader {
public:
    KDrawingReader(KZemReaderHrl& reader, KZemScene& scene);

    bool Read(FILE* file);

private:
    enum EDerivation : int { eByLayer = 0, eByEntity = 1, eByBlock = 2 };

    /// The pair that was read last. A line without a code, or without a value, leaves the one before.
    struct KPair {
        int mCode = -1;
        /// Without the blanks at its ends. Names are all of it, keywords and numbers its first word.
        std::string_view mValue;
        /// It was put back, and is also the next pair.
        bool mIsHeld = false;

        std::string_view Word() const { return KLineScanner(mValue).Word(); }
        bool Is(EGroup code, std::string_view word) const { return mCode == code && Word() == word; }
        /// A value that is no number, or no finite one, changes nothing.
        template <class T>
        void Scan(T& number) const
        {
            T read = 0;
            if (KLineScanner(mValue).Read(read) && std::isfinite(read)) number = read;
        }
    };

    struct KFilePosition {
        KTextLines::KPosition mPosition;
        KPair mPair;
    };

    /// In the file's axes.
    struct KInsert {
        std::string_view mName;
        KZemVector4 mPoint{0, 0, 0, 1};
        KZemVector4 mScale{1, 1, 1, 1};
        double mRotation = 0;
    };

    /// Read when it is first inserted.
    struct KBlock {
        /// Behind the name.
        KFilePosition mStart;
        enum { eUnread, eRead, eUnreadable } mState = eUnread;
        KZemVector4 mBase{0, 0, 0, 1};
        /// None unless it has a 3DFACE or a POLYLINE.
        std::optional<KArrays> mArrays;
        std::vector<KInsert> mInserts;
        /// It is among the blocks that are being inserted.
        bool mIsOpen = false;
    };

    struct KLayer {
        std::string_view mName;
        KArrays mArrays;
    };
    using KLayers = std::unordered_map<std::string, KLayer>;

    /// The corners of a 3DFACE that counts, in the scene's axes and winding.
    struct KCorners {
        int mSize;
        int mColor;
        std::array<KZemVector4, kMaxCorners> mPoints;
    };

    // Pairs, sections and tables (reader_hrl.cpp).

    /// False at the end of the file.
    bool GetLine();
    /// The next pair of the record at hand. False at the one that starts another record, which is put back,
    /// and at the end of the file.
    bool GetGroup();
    /// Goes on to the pair that starts the next record; false at the end of the file.
    bool GetRecord();
    KFilePosition Tell() const { return {mLines.Tell(), mPair}; }
    void Seek(const KFilePosition& position);

    bool ReadDrawing(FILE* file);
    bool ReadSections(KZemNode& parent);
    void ReadTables();
    /// Negative for a hidden layer, 0 for an unknown one.
    int GetLayerColor(std::string_view layer) const;
    void IndexBlocks();
    KBlock* FindBlock(std::string_view name);
    bool ReadBlockHeader(KZemVector4& base);

    /// Records the reason with the number of the line, as the error and in the message; always false.
    bool Fail(const char* reason);
    /// Adds a line to the message unless it is there.
    void Report(std::string line);
    void ReportUnsupported(std::string_view keyword);

    // Entities, blocks and meshes (hrl_entities.cpp).

    /// Hands each entity up to the end of the section or block to its reader.
    template <class Face, class Polyline, class Insert>
    bool WalkEntities(Face readFace, Polyline readPolyline, Insert readInsert);
    bool ReadEntities(KZemNode& parent);
    bool ReadEntitiesByLayer(KZemNode& parent);
    bool ReadEntitiesAsBlock(KZemNode& parent, const char* name);

    // An entity that names no layer leaves `layer` as it is, and lies on that.

    std::optional<KCorners> Read3DFace(std::string_view& layer);
    void Read3DFaceByLayer(KLayers& layers);
    void Read3DFaceToArrays(std::optional<KArrays>& arrays);
    static void AddFace(const KCorners& corners, KArrays& arrays, bool weld);
    /// `getArrays` is asked once the layer is known. False when no VERTEX follows.
    template <class GetArrays>
    bool ReadPolyline(std::string_view& layer, GetArrays getArrays);
    void ReadPolylineByLayer(KLayers& layers);
    bool ReadPolylineToArrays(std::optional<KArrays>& arrays);
    /// Its faces count their points from the polyline's first. True when another VERTEX follows.
    bool ReadVertex(KArrays& arrays, int color);
    static KArrays& AddLayer(std::string_view name, KLayers& layers);
    int GetEntityColor(int ownColor, std::string_view layer) const;

    KInsert ParseInsert();
    bool ReadInsert(KZemNode& parent);
    bool ReadBlock(KBlock& block);
    /// Null, with a message, for an INSERT that is skipped.
    KBlock* ChooseBlock(const KInsert& insert, int depth);
    /// Reads the blocks that an INSERT needs and counts the INSERTs in them, before any node is made.
    bool SurveyInsert(const KInsert& insert, int depth);
    void BuildInsert(const KInsert& insert, int depth, KZemNode& parent);

    std::string MakeUnique(std::string_view name);
    KZemNode& AddNode(const std::string& name, KZemNode& parent);
    KZemSurfaceMaterial* GetMaterial(int color);
    /// `getFallback` gives the material index for an index that is no colour.
    template <class GetFallback>
    void CreateMesh(const KArrays& arrays, KZemNode& node, GetFallback getFallback);
    void CreateMeshFromArrays(const KArrays& arrays, KZemNode& node);

    KZemReaderHrl& mReader;
    KZemScene& mScene;
    const int mDerivation;
    const bool mWeldVertices;
    const bool mReferenceNode;

    /// Every view of a name points into these.
    KTextLines mLines;
    KPair mPair;

    KNumberRenamingStrategy mNodeNames;
    /// By colour index.
    std::array<KZemWeakPointer<KZemSurfaceMaterial>, kHrlLastColor + 1> mMaterials;
    int mMaterialCount = 0;

    std::unordered_map<std::string, int> mLayerColors;
    std::string_view mLastLayer;

    std::optional<KFilePosition> mBlocksStart;
    bool mAreBlocksIndexed = false;
    std::unordered_map<std::string_view, KBlock> mBlocks;
    int mNestedInsertCount = 0;

    std::unordered_set<std::string> mReported;
    std::string mMessage;
};

}  // namespace zemsdk_vq_infra::hrl
