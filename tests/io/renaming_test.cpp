#include <algorithm>
#include <random>
#include <set>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/io/format_renaming.h"
#include "zemfilesdk/io/scene_renamer.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_material.h"

using namespace zemsdk_vq_infra;

namespace {

using Names = std::vector<std::string>;
using Renamer = KZemSceneRenamer;
using Utilities = KZemRenamingStrategyUtilities;

class Renaming : public ManagerFixture {
protected:
    void StartOver()
    {
        scene->Destroy();
        scene = KZemScene::Create(manager, "");
        nodes.clear();
    }

    KZemNode* Add(const std::string& name, KZemNode* parent = nullptr)
    {
        nodes.push_back(KZemNode::Create(scene, name.c_str()));
        (parent ? parent : scene->GetRootNode())->AddChild(nodes.back());
        return nodes.back();
    }

    /// Creates a random tree. The names consist of a few similar words, so many names and name spaces are
    /// equal, differ only in case or contain each other.
    void CreateRandomTree(unsigned seed)
    {
        StartOver();
        std::mt19937 random(seed);
        const char* const words[] = {"ns", "NS", "n", "transform", "Transform", "hip", "hIp", "s"};
        for (int i = 0; i < 60; ++i) {
            std::string name = words[random() % 8];
            for (int depth = random() % 4; depth > 0; --depth) name = words[random() % 8] + (":" + name);
            Add(name, nodes.empty() || random() % 5 == 0 ? nullptr : nodes[random() % nodes.size()]);
        }
    }

    Names GetNames() const
    {
        Names names;
        for (const KZemNode* node : nodes) names.push_back(node->GetName());
        return names;
    }

    Names RenameFor(Renamer::ERenamingMode mode)
    {
        Renamer(scene).RenameFor(mode);
        return GetNames();
    }

    KZemScene* scene = KZemScene::Create(manager, "");
    std::vector<KZemNode*> nodes;
};

TEST_F(Renaming, RenameForEncodesOrDecodesNamesDependingOnMode)
{
    // Encoded names contain these markers:
    // "_ncl1_1": an earlier name is equal. The number 1 is increased for each further duplicate.
    // "_ncl2_": an earlier name differs only in case. The result is this earlier name, followed by the
    // differences: the letters after "ul" were lower case, and those after "lu" upper case. Both numbers are
    // bit masks: 1 is the first letter, 2 the second, 4 the third, and 6 the second and the third.
    // "_NSclash1": another branch of the tree already uses this name space.
    const std::string stem(31, 'x');
    // The names of all nodes before and after `RenameFor`.
    const struct {
        Renamer::ERenamingMode mode;
        Names before;
        Names after;
    } cases[] = {
        {Renamer::eEncodeForExchange,
         {"Abc", "aBC", "ABC", "aBC"},
         {"Abc", "Abc_ncl2_ul1lu6", "Abc_ncl2_lu6", "Abc_ncl2_ul1lu6_ncl1_1"}},
        {Renamer::eEncodeForExchange,
         {"A", "A", "A", "a b-c:d\xE9"},
         {"A", "A_ncl1_1", "A_ncl1_2", "a_b_c:d_"}},
        {Renamer::eEncodeForExchange, {"X_ncl1_1", "X", "X", "X"}, {"X_ncl1_1", "X", "X_ncl1_2", "X_ncl1_3"}},
        {Renamer::eEncodeForExchange, {"x_ncl1_1", "X", "X"}, {"x_ncl1_1", "X", "X_ncl1_2"}},
        {Renamer::eEncodeForExchange, {"X", "X", "x_ncl1_1"}, {"X", "X_ncl1_1", "x_ncl1_1_ncl1_1"}},
        // The bit of the 32nd letter makes the number negative, and "-" becomes "_". There is no bit for the
        // 33rd letter, so its case is lost.
        {Renamer::eEncodeForExchange,
         {stem + "aa", stem + "AA"},
         {stem + "aa", stem + "aa_ncl2_lu_2147483648"}},
        // The number -2147483647 is the first and the 32nd letter, and 255 the first eight letters.
        {Renamer::eDecodeStrict, {stem + "a_ncl2_lu_2147483647"}, {"X" + stem.substr(1) + "A"}},
        {Renamer::eDecodeStrict,
         {stem + "aa_ncl2_lu-2147483648", "ab_ncl2_lu255", "n s:a b"},
         {stem + "Aa", "AB", "n_s:a_b"}},
        {Renamer::eEncodeStrict, {"n:a", "n:b"}, {"n:a", "n_NSclash1:b"}},
        {Renamer::eEncodeStrictSharedNameSpaces, {"n:a", "n:A"}, {"n:a", "n:a_ncl2_lu4"}},
        {Renamer::eEncodeUnique, {"a b", "A b", "a b"}, {"a b", "A b", "a b_ncl1_1"}},
        {Renamer::eEncodeFromDotted, {"a.b.c"}, {"a:b:c"}},
        {Renamer::eDecodeToDotted, {"a:b"}, {"a.b"}},
        // This mode also removes a number in parentheses directly before the marker.
        {Renamer::eDecodeDuplicates,
         {"Box(2)_ncl1_1", "Box(a)_ncl1_1", "_ncl1_3", "Box(2)", "x(2)y_ncl1_1"},
         {"Box", "Box(a)_ncl1_1", "_ncl1_3", "Box(2)", "x(2)y"}},
        {Renamer::eDecodeDuplicates, {"ns_NSclash2:in_NSclash1:leg", "leg_NSclash1"}, {"ns:in:leg", "leg"}},
        {Renamer::eFromCollada, {"1 a", "1 A"}, {"1_a", "1_A"}},
        {Renamer::eToCollada, {"ns:leg 1", "12abc", "a_NSclash1:b"}, {"ns_leg_1", "_12abc", "a_b"}},
        {Renamer::eKeepNames, {"a b", "a b"}, {"a b", "a b"}},
        // An unknown mode.
        {Renamer::ERenamingMode(18), {"a b", "a b"}, {"a b", "a b"}},
    };
    for (const auto& c : cases) {
        StartOver();
        for (const std::string& name : c.before) Add(name);
        EXPECT_EQ(RenameFor(c.mode), c.after) << c.mode;
    }
}

TEST_F(Renaming, ResolveNameClashingAddsUnderscoreOnlyIfDigitIsFirst)
{
    for (const char* name : {"-x", ".x", "2nd"}) Add(name);
    // Encode the names. The third argument means to keep special characters, and the fourth one that names
    // must not start with a digit.
    KZemSceneRenamer(scene).ResolveNameClashing(false, true, false, true, ":", ":", false, false);
    EXPECT_EQ(GetNames(), (Names{"-x", ".x", "_2nd"}));
}

TEST_F(Renaming, RenameWithLettersForKeepsNonAsciiLetters)
{
    // "-" and "." are kept too, but each byte of other special characters becomes "_". Names that clash with
    // an earlier name get a marker such as "_ncl1_1". For Collada, "_" is added before "-" or a digit at the
    // start.
    const struct {
        KZemSceneRenamer::ERenamingMode mode;
        Names before;
        Names after;
    } cases[] = {
        {KZemSceneRenamer::eToCollada,
         {"木の板", "木の板", "لوح", "Tür 2", "leg.L-1", "-x", "2nd", "a\xE9×é"},
         {"木の板", "木の板_ncl1_1", "لوح", "Tür_2", "leg.L-1", "_-x", "_2nd", "a___é"}},
        {KZemSceneRenamer::eEncodeForExchange, {"Å:é b", "-x", "A", "a"}, {"Å:é_b", "-x", "A", "A_ncl2_ul1"}},
    };
    for (const auto& c : cases) {
        StartOver();
        for (const std::string& name : c.before) Add(name);
        KZemSceneRenamer(scene).RenameWithLettersFor(c.mode);
        EXPECT_EQ(GetNames(), c.after);
    }
}

TEST_F(Renaming, EncodeSceneMakesNamesUniqueAcrossClasses)
{
    Add("n:A");
    KZemObject* material = KZemSurfaceMaterial::Create(scene, "n:A");
    KZemObject* other = KZemObject::Create(scene, "n:A b");
    // First call `RenameFor`, which allows equal names for objects of different classes.
    EXPECT_EQ(RenameFor(Renamer::eEncodeForExchange), Names{"n:A"});
    EXPECT_STREQ(material->GetName(), "n:A");
    EXPECT_STREQ(material->GetNameSpaceOnly(), "n");

    // `EncodeScene` renames the material, because the node has the same name.
    KZemRenamingStrategyZem6 strategy;
    EXPECT_TRUE(strategy.EncodeScene(scene));
    EXPECT_STREQ(material->GetName(), "n:A_ncl1_1");
    EXPECT_STREQ(material->GetInitialName(), "n:A");
    // Plain objects aren't renamed.
    EXPECT_STREQ(other->GetName(), "n:A b");
    EXPECT_TRUE(strategy.DecodeScene(scene));
    EXPECT_STREQ(material->GetName(), "n:A");
    // There is nothing left to decode.
    EXPECT_FALSE(strategy.DecodeScene(scene));

    KName name("n:A");
    // Forget the names of the scene, so that "n:A" isn't a duplicate anymore.
    strategy.CleanUp();
    EXPECT_FALSE(strategy.EncodeString(name));
}

TEST_F(Renaming, RenameForReplacesNameSpaceThatOtherBranchAlreadyUses)
{
    // The nodes "ns:hip" and "ns:pelvis" are the roots of two branches, which must not share the name space
    // "ns". The second argument of `Add` is the parent. The variable `hip` is the node "ns:pelvis".
    Add("ns:knee", Add("ns:hip"));
    KZemNode* hip = Add("ns:pelvis");
    Add("ns:foot", Add("transform", hip));
    Add("lens:ns:ns", hip);
    // In "lens:ns:ns", only the second component changes: the last "ns" is the name of the node, and not a
    // name space.
    EXPECT_EQ(RenameFor(Renamer::eEncodeUnique),
              (Names{"ns:hip", "ns:knee", "ns_NSclash1:pelvis", "transform", "ns_NSclash1:foot",
                     "lens:ns_NSclash1:ns"}));
    EXPECT_STREQ(nodes.back()->GetNameSpaceOnly(), "lens:ns_NSclash1");
}

/// Gives unrelated branches different name spaces, like `KZemRenamingStrategy::RenameUnparentNameSpace`. But
/// this implementation is simpler and slower: for each node, it searches all ancestors and renames all
/// descendants.
void SeparateNameSpaces(KZemRenamingStrategy& strategy, KZemNode* node, std::map<std::string, int>& met)
{
    KArrayTemplate<KString*> above;
    strategy.GetParentsNameSpaceList(node, above);
    KArrayTemplate<KString*> own = node->GetNameSpaceArray(':');
    for (int i = 0; i < own.GetCount(); ++i) {
        bool inherited = false;
        for (int j = 0; j < above.GetCount(); ++j) inherited |= *above[j] == *own[i];
        if (inherited || met.emplace(own[i]->Buffer(), 0).second) continue;
        const KString replacement = *own[i] + "_NSclash" + ++met[own[i]->Buffer()];
        met.emplace(replacement.Buffer(), 0);
        strategy.PropagateNameSpaceChange(node, *own[i], replacement);
    }
    KDeleteArrayElements(above);
    KDeleteArrayElements(own);
    for (int i = 0; i < node->GetChildCount(); ++i) SeparateNameSpaces(strategy, node->GetChild(i), met);
}

TEST_F(Renaming, RenameForGivesSameResultAsSimpleReferenceImplementation)
{
    // Many names and name spaces in the random tree clash. `SeparateNameSpaces` is the reference
    // implementation: it gives unrelated branches of the tree different name spaces.
    for (unsigned seed = 0; seed < 30; ++seed) {
        CreateRandomTree(seed);
        // This mode doesn't change name spaces. `SeparateNameSpaces` then changes them.
        RenameFor(Renamer::eEncodeDuplicates);
        KZemRenamingStrategy strategy(KZemRenamingStrategy::eToZEM);
        std::map<std::string, int> met;
        SeparateNameSpaces(strategy, scene->GetRootNode(), met);
        const Names expected = GetNames();
        CreateRandomTree(seed);
        // This mode changes both names and name spaces.
        ASSERT_EQ(RenameFor(Renamer::eEncodeUnique), expected) << seed;
    }
}

TEST_F(Renaming, EncodingMakesNamesUniqueAndDecodingRestoresThem)
{
    // Each pair is a mode that encodes names, and the mode that decodes them.
    for (const auto& [encode, decode] : {std::pair(Renamer::eEncodeUnique, Renamer::eDecodeDuplicates),
                                         std::pair(Renamer::eEncodeForExchange, Renamer::eDecodeStrict)}) {
        for (unsigned seed = 0; seed < 30; ++seed) {
            // Create a random tree, in which many names are equal or differ only in case.
            CreateRandomTree(seed);
            const Names before = GetNames();
            // After eEncodeForExchange, names must differ in more than case.
            std::set<std::string> distinct;
            for (const std::string& name : RenameFor(encode)) {
                distinct.insert(encode == Renamer::eEncodeForExchange ? KString(name.c_str()).Lower().Buffer()
                                                                      : name.c_str());
            }
            ASSERT_EQ(distinct.size(), before.size()) << encode << " " << seed;
            ASSERT_EQ(RenameFor(decode), before) << encode << " " << seed;
        }
    }
}

TEST_F(Renaming, RenameForEncodesAndDecodesNameSpacesInVeryDeepTree)
{
    // In such a tree, a recursive function could overflow the stack.
    constexpr int kDepth = 100'000;
    // Build the tree from the leaf up. Otherwise `AddChild` would have to check all ancestors. Each name
    // space contains the same component twice, which counts as a clash.
    KZemNode* below = nullptr;
    for (int i = 0; i < kDepth; ++i) {
        const std::string component = "n" + std::to_string(i) + ":";
        nodes.push_back(KZemNode::Create(scene, (component + component + "a").c_str()));
        if (below) nodes.back()->AddChild(below);
        below = nodes.back();
    }
    scene->GetRootNode()->AddChild(below);
    const Names before = GetNames();
    EXPECT_EQ(RenameFor(Renamer::eEncodeUnique).front(), "n0_NSclash1:n0:a");
    EXPECT_TRUE(RenameFor(Renamer::eDecodeDuplicates) == before);
}

TEST(RenamingStrategy, RenameReplacesAllNameSpaceSeparatorsWithoutEndlessLoop)
{
    // The strategy replaces the separator `in` with `out`.
    const struct {
        const char* in;
        const char* out;
        const char* before;
        const char* after;
    } cases[] = {
        // The result of a replacement can contain the old separator again. Then it is replaced again:
        // "a::::b" becomes "a:::b", "a::b" and finally "a:b".
        {"::", ":", "a::::b", "a:b"},
        {":", "::", "a:b:c", "a::b::c"},
        {"", ":", "ab", "ab"},
        {":", "", "a:b", "ab"},
        // Here, each replacement creates another "ab". `Rename` must return anyway, whatever the result is.
        {"ab", "bbaa", "aabb", nullptr},
    };
    for (const auto& c : cases) {
        KZemRenamingStrategy strategy(KZemRenamingStrategy::eToZEM);
        strategy.SetReplaceNonAlphaNum(false);
        strategy.SetInNameSpaceSymbol(c.in);
        strategy.SetOutNameSpaceSymbol(c.out);
        KName name(c.before);
        EXPECT_FALSE(strategy.Rename(name));
        if (c.after) {
            EXPECT_STREQ(name.GetCurrentName(), c.after);
        }
    }
}

TEST(RenamingStrategy, SetClashSoverTypeForgetsEarlierNamesOnlyIfTypeChanges)
{
    // The type selects which names get a suffix: those that equal an earlier name, those that differ from it
    // only in case, or both.
    KZemRenamingStrategy strategy(KZemRenamingStrategy::eToZEM);
    const auto rename = [&](const char* text) {
        KName name(text);
        const bool clashed = strategy.Rename(name);
        // Despite its name, `IsRenamed` returns true if the name is unchanged.
        EXPECT_EQ(clashed, !name.IsRenamed());
        return std::string(name.GetCurrentName());
    };
    // By default, a name gets a suffix if it equals an earlier one, or differs from it only in case.
    EXPECT_EQ((Names{rename("a"), rename("A"), rename("a")}), (Names{"a", "a_ncl2_lu1", "a_ncl1_1"}));
    // The same type as before.
    strategy.SetClashSoverType(KZemRenamingStrategy::eClashAll);
    EXPECT_EQ(rename("a"), "a_ncl1_2");
    // A different type, so "a" counts as a new name.
    strategy.SetClashSoverType(KZemRenamingStrategy::eClashDuplicates);
    EXPECT_EQ((Names{rename("a"), rename("A")}), (Names{"a", "A"}));
}

TEST(FormatRenaming, DecodeFunctionsRemoveMarkersAndRestoreCharacters)
{
    const struct {
        bool (*decode)(KString&);
        const char* before;
        const char* after;
    } cases[] = {
        // `DecodeDuplicate` removes the marker "_ncl1_" and its number. Without this marker, it removes a
        // number in parentheses at the end, unless this is the whole name.
        {Utilities::DecodeDuplicate, "Arm(12)", "Arm"},
        {Utilities::DecodeDuplicate, "f()", "f()"},
        {Utilities::DecodeDuplicate, "Leg(a)", "Leg(a)"},
        {Utilities::DecodeDuplicate, "wheel (2) left", "wheel (2) left"},
        {Utilities::DecodeDuplicate, "(2)", "(2)"},
        {Utilities::DecodeDuplicate, "()", "()"},
        {Utilities::DecodeDuplicate, "Leg(2)_ncl1_1", "Leg(2)"},
        {Utilities::DecodeDuplicate, "Arm_ncl1_1_ncl2_lu2", "Arm_ncl2_lu2"},
        {Utilities::DecodeDuplicate, "Arm_ncl2_lu2_ncl1_1", "Arm_ncl2_lu2"},
        // The marker means that the first letter was lower case, and the second one upper case.
        {Utilities::DecodeCaseInsensitive, "Arm_ncl2_ul1lu2", "aRm"},
        {Utilities::DecodeCaseInsensitive, "Arm", "Arm"},
        // "ZEMASC" is followed by the decimal code of a character.
        {Utilities::DecodeNonAlpha, "aZEMASC06", "a\6"},
        {Utilities::DecodeNonAlpha, "aZEMASC", "a"},
        // The code 000 ends the name.
        {Utilities::DecodeNonAlpha, "aZEMASC000b", "a"},
        // 090 is "Z", which completes another code: -01 is the byte 0xFF.
        {Utilities::DecodeNonAlpha, "ZEMASC090EMASC-011",
         "\xFF"
         "1"},
        {Utilities::DecodeNonAlpha, "ZEMAS", "ZEMAS"},
    };
    for (const auto& c : cases) {
        KString name = c.before;
        EXPECT_EQ(c.decode(name), std::string(c.before) != c.after) << c.before;
        EXPECT_STREQ(name, c.after);
    }
}

TEST(FormatRenaming, EncodeCaseInsensitiveMarksNamesThatDifferOnlyInCase)
{
    KString name = "Abc";
    EXPECT_FALSE(Utilities::EncodeCaseInsensitive(name, "abd"));
    EXPECT_FALSE(Utilities::EncodeCaseInsensitive(name, "ab"));
    EXPECT_TRUE(Utilities::EncodeCaseInsensitive(name, "abC"));
    // The name becomes the other name, with a marker for the letters that differ. The numbers in the marker
    // are bit masks: 1 is the first letter, and 4 the third.
    EXPECT_STREQ(name, "abC_ncl2_ul1lu4");
}

TEST(FormatRenaming, ToviAndBrixStrategiesEncodeAndDecodeSpecialCharacters)
{
    // Special characters become "ZEMASC" with their decimal code, so a space becomes "ZEMASC032". The
    // strategy for Tovi keeps "_" and ":", but encodes a digit at the start. The one for Brix keeps "_" and
    // ".".
    // For Tovi, the functions return whether the name is a duplicate. For Brix, they always return true.
    KZemRenamingStrategyTovi tovi;
    KZemRenamingStrategyBrix brix;
    const struct {
        KZemRenamingStrategyBase& strategy;
        const char* plain;
        const char* encoded;
        bool result;
    } cases[] = {
        {tovi, "my node", "myZEMASC032node", false},
        // This name is already in use.
        {tovi, "my node", "myZEMASC032node_ncl1_1", true},
        {tovi, "1abc1", "ZEMASC049abc1", false},
        {tovi, "ns:a_b\xE9", "ns:a_bZEMASC233", false},
        // An empty name becomes the code of the null character.
        {tovi, "", "ZEMASC000", false},
        {brix, "1a.b:c", "1a.bZEMASC058c", true},
    };
    for (const auto& c : cases) {
        KName name(c.plain);
        EXPECT_EQ(c.strategy.EncodeString(name), c.result) << c.plain;
        EXPECT_STREQ(name.GetCurrentName(), c.encoded);
        EXPECT_EQ(c.strategy.DecodeString(name), c.result) << c.plain;
        EXPECT_STREQ(name.GetCurrentName(), c.plain);
    }
}

}  // namespace
