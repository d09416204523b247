#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/renaming_strategy.h"

namespace zemsdk_vq_infra {

class KZemScene;

/// Gives the objects of a scene names that a format takes, or gives them their own names back.
class ZEMSDK_API KZemSceneRenamer {
public:
    /// Hosts store the numbers. Those that aren't listed leave the scene as it is.
    enum ERenamingMode : int32_t {
        eNone = 0,
        /// Letters and digits only, distinct whatever their case; unrelated branches get name spaces of their
        /// own.
        eEncodeStrict = 1,
        /// The same, but name spaces stay as they are.
        eEncodeStrictSharedNameSpaces = 2,
        /// What the WXS, HRL and OBJ writers ask for: as `eEncodeStrict`.
        eEncodeForExchange = 3,
        /// Any characters, and case counts; unrelated branches get name spaces of their own.
        eEncodeUnique = 4,
        eKeepNames = 5,
        /// As `eEncodeStrictSharedNameSpaces`.
        eEncodeAlphaNumeric = 6,
        eDecodeStrict = 7,
        /// From and to names whose name spaces end in '.'.
        eEncodeFromDotted = 10,
        eDecodeToDotted = 11,
        /// Repeated names only.
        eEncodeDuplicates = 12,
        eDecodeDuplicates = 13,
        eFromCollada = 16,
        eToCollada = 17,
    };

    /// The scene stays the caller's.
    explicit KZemSceneRenamer(KZemScene* scene);
    KZemSceneRenamer(const KZemSceneRenamer&) = delete;
    KZemSceneRenamer& operator=(const KZemSceneRenamer&) = delete;
    virtual ~KZemSceneRenamer();

    void RenameFor(ERenamingMode mode);
    /// The same for formats that take letters of all scripts, "-" and "." too. With the id that
    /// `KZemScene::GetFirstNewGeometryId` gave, only for what has come into the scene since: all else keeps
    /// its names. That holds for modes that leave name spaces as they are.
    void RenameWithLettersFor(ERenamingMode mode, uint64_t firstId = 0);
    /// What every mode comes down to.
    void ResolveNameClashing(bool fromZem, bool caseSensitive, bool replaceNonAlphaNum, bool firstNotNum,
                             KString inSymbol, KString outSymbol, bool unparentNameSpaces,
                             bool removeNameSpaceClashes);

private:
    KZemScene* mScene;
};

}  // namespace zemsdk_vq_infra
