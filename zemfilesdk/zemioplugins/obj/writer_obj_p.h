#pragma once

#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/io/renaming_strategy.h"
#include "zemfilesdk/zemioplugins/export_material.h"
#include "zemfilesdk/zemioplugins/export_mesh.h"

namespace zemsdk_vq_infra {

/// The lines of an OBJ file or of its library.
struct KZemObjText {
    /// A line break in the name would begin a line that says whatever the name likes.
    void AddName(const char* keyword, const char* name)
    {
        (mBytes += keyword) += ' ';
        for (; *name; ++name) mBytes += *name == '\n' || *name == '\r' ? '_' : *name;
        mBytes += '\n';
    }

    void AddNumbers(const char* keyword, std::initializer_list<double> numbers)
    {
        mBytes += keyword;
        for (const double number : numbers) (mBytes += ' ') += FormatDigits(number);
        mBytes += '\n';
    }

    std::string mBytes;
};

struct KZemObjLibrary {
    using KPair = std::pair<const KZemSurfaceMaterial*, const KZemTexture*>;
    struct KPairHash {
        size_t operator()(const KPair& pair) const
        {
            const std::hash<const void*> hash;
            return hash(pair.first) * 31 + hash(pair.second);
        }
    };

    /// `wanted`, or that with the first number that makes it a name which nothing has had.
    std::string ReserveName(const std::string& wanted);

    /// Without the folder; empty until the library is begun.
    std::string mName;
    KZemObjText mText;
    /// The block of each pair, and the name of each block.
    std::unordered_map<KPair, int, KPairHash> mBlocks;
    std::vector<std::string> mBlockNames;
    KNumberRenamingStrategy mUniquifier;
    std::unordered_set<std::string> mTakenNames;
    KZemTextureNames mTextureNames;
};

struct KZemWriterObjPrivate {
    /// The path of a file in the OBJ file's folder.
    std::string GetPathBeside(const std::string& name) const { return KZemGetPathBeside(mFileName, name); }

    /// The name that a texture's file has there.
    const std::string& GetTextureName(const char* path);

    /// Hands the text to the file once there is enough of it. Failures stay in the stream's error flag.
    void FlushText(size_t enough = 1 << 16);

    KZemExporter* mExporter = nullptr;
    FILE* mFile = nullptr;
    std::string mFileName;
    KZemObjText mText;

    bool mTriangulate = false;
    bool mDeformation = true;
    bool mUsesMaterials = false;

    /// Readers call a group without a name "default", and would make one of all that are called so.
    std::string GetGroupName(const KZemNode& node);
    /// In lower case letters, since readers don't tell them apart.
    std::unordered_set<std::string> mGroupNames;

    // Faces count these lines over the whole file.
    int64_t mNextVertex = 1;
    int64_t mNextUV = 1;
    int64_t mNextNormal = 1;

    /// Of the node at hand.
    std::optional<KZemExportMesh> mMesh;
    /// Lives during `Write`.
    KZemSurfaceMaterial* mDefaultMaterial = nullptr;
    std::unique_ptr<KZemObjLibrary> mLibrary = std::make_unique<KZemObjLibrary>();
};

}  // namespace zemsdk_vq_infra
