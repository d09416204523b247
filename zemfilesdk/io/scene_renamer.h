#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/renaming_strategy.h"

namespace zemsdk_vq_infra {

class KZemScene;

/// Changes the names of a scene's objects so that they are valid in a file format, or restores the original
/// names.
class ZEMSDK_API KZemSceneRenamer {
public:
    /// How the objects are renamed. Hosts store these values, so don't change them. Values that aren't listed
    /// here leave the scene unchanged.
    enum ERenamingMode : int32_t {
        eNone = 0,
        /// Replaces special and non-ASCII characters with "_", and adds suffixes to names that are equal or
        /// differ only in case. Unrelated branches of the tree get different name spaces.
        eEncodeStrict = 1,
        /// Like `eEncodeStrict`, but unrelated branches can have the same name space.
        eEncodeStrictSharedNameSpaces = 2,
        /// Same as `eEncodeStrict`. The writers for WXS, HRL and OBJ use this mode.
        eEncodeForExchange = 3,
        /// Adds suffixes to equal names. Keeps special characters, and names that differ only in case.
        /// Unrelated branches of the tree get different name spaces.
        eEncodeUnique = 4,
        eKeepNames = 5,
        /// Same as `eEncodeStrictSharedNameSpaces`.
        eEncodeAlphaNumeric = 6,
        eDecodeStrict = 7,
        /// `eEncodeFromDotted` encodes names that use "." as the separator of name spaces, and replaces this
        /// separator with ":". `eDecodeToDotted` decodes names, and replaces the separator ":" with ".".
        eEncodeFromDotted = 10,
        eDecodeToDotted = 11,
        /// Adds suffixes to equal names, and changes nothing else.
        eEncodeDuplicates = 12,
        eDecodeDuplicates = 13,
        eFromCollada = 16,
        eToCollada = 17,
    };

    /// The scene still belongs to the caller.
    explicit KZemSceneRenamer(KZemScene* scene);
    KZemSceneRenamer(const KZemSceneRenamer&) = delete;
    KZemSceneRenamer& operator=(const KZemSceneRenamer&) = delete;
    virtual ~KZemSceneRenamer();

    void RenameFor(ERenamingMode mode);
    /// Like `RenameFor`, but encoding keeps letters of all scripts, "-" and ".".
    ///
    /// To rename only the objects of an import, call `KZemScene::GetFirstNewGeometryId` before the import,
    /// and pass its result as `firstId`. Use a mode that doesn't change name spaces, since such changes
    /// always apply to the whole scene.
    void RenameWithLettersFor(ERenamingMode mode, uint64_t firstId = 0);
    /// Like `RenameFor`, but with separate settings instead of a mode. If `fromZem` is true, decodes names,
    /// otherwise encodes them. `KZemRenamingStrategy` describes the other settings.
    void ResolveNameClashing(bool fromZem, bool caseSensitive, bool replaceNonAlphaNum, bool firstNotNum,
                             KString inSymbol, KString outSymbol, bool unparentNameSpaces,
                             bool removeNameSpaceClashes);

private:
    KZemScene* mScene;
};

}  // namespace zemsdk_vq_infra
