#include "zemfilesdk/io/scene_renamer.h"

#include <algorithm>
#include <iterator>

#include "zemfilesdk/io/renaming_p.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

namespace {

using Renamer = KZemSceneRenamer;

struct KModeRow {
    Renamer::ERenamingMode mMode;
    bool mDecode;
    bool mCaseSensitive;
    bool mReplaceNonAlphaNum;
    bool mFirstNotNumeric;
    const char* mInSymbol;
    const char* mOutSymbol;
    bool mUnparentNameSpaces;
    bool mRemoveNameSpaceClashes;
};

// clang-format off
constexpr KModeRow kModes[] = {
    //                                       decode case   replace first  in   out  unparent remove
    {Renamer::eEncodeStrict,                 false, false, true,   false, ":", ":", true,    false},
    {Renamer::eEncodeStrictSharedNameSpaces, false, false, true,   false, ":", ":", false,   false},
    {Renamer::eEncodeForExchange,            false, false, true,   false, ":", ":", true,    false},
    {Renamer::eEncodeUnique,                 false, true,  false,  false, ":", ":", true,    false},
    {Renamer::eEncodeAlphaNumeric,           false, false, true,   false, ":", ":", false,   false},
    {Renamer::eDecodeStrict,                 true,  false, true,   false, ":", ":", false,   true},
    {Renamer::eEncodeFromDotted,             false, true,  true,   false, ".", ":", false,   true},
    {Renamer::eDecodeToDotted,               true,  false, true,   false, ":", ".", true,    false},
    {Renamer::eEncodeDuplicates,             false, true,  false,  false, ":", ":", false,   false},
    {Renamer::eDecodeDuplicates,             true,  true,  false,  false, ":", ":", false,   true},
    {Renamer::eFromCollada,                  false, true,  true,   false, ":", ":", false,   false},
    {Renamer::eToCollada,                    false, true,  true,   true,  ":", "_", false,   true},
};
// clang-format on

/// Removes markers such as "_NSclash1" from the name space of each name that also has a case marker, such as
/// "_ncl2_ul1". Call this function before decoding. The case marker contains positions of letters, and was
/// created before "_NSclash1" moved these letters. Otherwise decoding would change the case of the wrong
/// letters.
void UncoverCaseMasks(KZemNode* root, std::string_view symbol)
{
    for (KZemNodeWalk walk(root); KZemNode* node = walk.Next();) {
        const std::string_view name = node->GetName();
        const size_t marker = name.find(renaming::kCaseMarker);
        const size_t end = marker == renaming::kNowhere ? marker : name.rfind(symbol, marker);
        if (end == renaming::kNowhere) continue;
        std::string nameSpace(name, 0, end);
        if (renaming::RemoveNameSpaceMarkers(nameSpace, symbol)) {
            node->SetName(nameSpace.append(name, end).c_str());
        }
    }
}

const KModeRow* FindRow(Renamer::ERenamingMode mode)
{
    const auto row =
        std::find_if(std::begin(kModes), std::end(kModes), [&](auto& row) { return row.mMode == mode; });
    return row == std::end(kModes) ? nullptr : row;
}

/// Encodes or decodes the names of the scene's objects, as `mode` specifies. Skips objects whose id is below
/// `firstId`. But if the mode changes name spaces, this affects all nodes.
void ResolveClashes(KZemScene& scene, const KModeRow& mode, bool keepLetters, uint64_t firstId)
{
    KZemRenamingStrategy strategy(mode.mDecode ? KZemRenamingStrategy::eFromZEM
                                               : KZemRenamingStrategy::eToZEM);
    strategy.SetCaseSensibility(mode.mCaseSensitive);
    strategy.SetInNameSpaceSymbol(mode.mInSymbol);
    strategy.SetOutNameSpaceSymbol(mode.mOutSymbol);
    strategy.SetReplaceNonAlphaNum(mode.mReplaceNonAlphaNum);
    strategy.SetFirstNotNum(mode.mFirstNotNumeric);
    strategy.SetKeepLetters(keepLetters);

    KZemNode* root = scene.GetRootNode();
    if (mode.mDecode && mode.mRemoveNameSpaceClashes) UncoverCaseMasks(root, mode.mInSymbol);

    const auto rename = [&](KName& name) { return strategy.Rename(name); };
    renaming::ForEachClass([&](const kZemClassId& classId) {
        // Each change of the clash type makes the strategy forget all earlier names. So objects of different
        // classes can have the same name.
        if (!mode.mDecode) {
            strategy.SetClashSoverType(KZemRenamingStrategy::eClashCase);
            renaming::RenameObjects(scene, classId, rename, firstId);
            strategy.SetClashSoverType(KZemRenamingStrategy::eClashDuplicates);
        }
        renaming::RenameObjects(scene, classId, rename, firstId);
    });

    if (mode.mUnparentNameSpaces) strategy.RenameUnparentNameSpace(root, true);
    if (mode.mRemoveNameSpaceClashes) strategy.RemoveImportNameSpaceClash(root);
}

}  // namespace

KZemSceneRenamer::KZemSceneRenamer(KZemScene* scene) : mScene(scene) {}

KZemSceneRenamer::~KZemSceneRenamer() = default;

void KZemSceneRenamer::RenameFor(ERenamingMode mode)
{
    if (const KModeRow* row = FindRow(mode); row && mScene) ResolveClashes(*mScene, *row, false, 0);
}

void KZemSceneRenamer::RenameWithLettersFor(ERenamingMode mode, uint64_t firstId)
{
    if (const KModeRow* row = FindRow(mode); row && mScene) ResolveClashes(*mScene, *row, true, firstId);
}

void KZemSceneRenamer::ResolveNameClashing(bool fromZem, bool caseSensitive, bool replaceNonAlphaNum,
                                           bool firstNotNum, KString inSymbol, KString outSymbol,
                                           bool unparentNameSpaces, bool removeNameSpaceClashes)
{
    const KModeRow rules = {eNone,
                            fromZem,
                            caseSensitive,
                            replaceNonAlphaNum,
                            firstNotNum,
                            inSymbol.Buffer(),
                            outSymbol.Buffer(),
                            unparentNameSpaces,
                            removeNameSpaceClashes};
    if (mScene) ResolveClashes(*mScene, rules, false, 0);
}

}  // namespace zemsdk_vq_infra
