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

/// Builds the text of an OBJ file or a material library.
struct KZemObjText {
    /// Adds a line with a keyword and a name. Replaces line breaks in the name with "_". Otherwise the rest
    /// of the name would become a line of its own.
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

    /// Returns a material name that hasn't been used in the library yet: `wanted` if possible, otherwise
    /// `wanted` followed by a number.
    std::string ReserveName(const std::string& wanted);

    /// The file name of the library, without the folder. Empty until `InitMtlLib` starts the library.
    std::string mName;
    KZemObjText mText;
    /// Each combination of material and texture has an entry in the library. `mEntries` maps the combination
    /// to the index of its entry, and `mEntryNames` contains the names of the entries.
    std::unordered_map<KPair, int, KPairHash> mEntries;
    std::vector<std::string> mEntryNames;
    KNumberRenamingStrategy mUniquifier;
    std::unordered_set<std::string> mTakenNames;
    KZemTextureNames mTextureNames;
    /// The names, from `mTextureNames`, of the texture files that have been copied or reported as missing.
    /// Many materials can use the same file.
    std::unordered_set<std::string> mKnownTextures;
};

struct KZemWriterObjPrivate {
    /// Returns the path of the file `name` in the folder of the OBJ file.
    std::string GetPathBeside(const std::string& name) const { return KZemGetPathBeside(mFileName, name); }

    /// Returns the name that the copy of a texture file has in the folder of the OBJ file. Creates the copy
    /// if it doesn't exist yet, so that no other texture gets the same name.
    const std::string& GetTextureName(const char* path);

    /// Writes `mText` to the file and clears it, but only if it has at least `enough` bytes. If writing
    /// fails, the error flag of `mFile` is set.
    void FlushText(size_t enough = 1 << 16);

    KZemExporter* mExporter = nullptr;
    FILE* mFile = nullptr;
    std::string mFileName;
    KZemObjText mText;

    bool mTriangulate = false;
    bool mDeformation = true;
    bool mUsesMaterials = false;

    /// Returns the name of the node. If the node has no name, returns a unique one such as "default1",
    /// because programs that read the file would merge all groups without a name.
    std::string GetGroupName(const KZemNode& node);
    /// The names of all nodes, and those that `GetGroupName` has created. They are in lower case, because
    /// programs that read the file might treat names that differ only in case as equal.
    std::unordered_set<std::string> mTakenNames;

    // Indices of the next vertex, UV and normal. They increase over the whole file, and aren't reset for each
    // group.
    int64_t mNextVertex = 1;
    int64_t mNextUV = 1;
    int64_t mNextNormal = 1;

    /// The mesh of the node that is being written.
    std::optional<KZemExportMesh> mMesh;
    /// The material for faces that have no material. Exists only while `Write` runs.
    KZemSurfaceMaterial* mDefaultMaterial = nullptr;
    std::unique_ptr<KZemObjLibrary> mLibrary = std::make_unique<KZemObjLibrary>();
};

}  // namespace zemsdk_vq_infra
