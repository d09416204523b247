#include "zemfilesdk/property/string_symbol.h"

#include <cstdlib>

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

namespace {

/// Call this only in a child process: it frees the strings that the whole process shares.
void UseTextsInAProcessOfItsOwn()
{
    KZemStringSymbol::FreeGlobalStringSymbolMap();
    const KZemStringSymbol early("text");
    EXPECT_EQ(static_cast<const char*>(early), nullptr);
    EXPECT_TRUE(early.IsEmpty());
    EXPECT_TRUE(KZemStringSymbol::Find("text").IsEmpty());

    KZemStringSymbol::AllocateGlobalStringSymbolMap();
    std::vector<const char*> texts;
    for (int i = 0; i < 1000; ++i) texts.push_back(KZemStringSymbol(std::to_string(i).c_str()));
    KZemStringSymbol::AllocateGlobalStringSymbolMap();
    for (int i = 0; i < 1000; ++i) {
        EXPECT_EQ(texts[i], std::to_string(i));
        EXPECT_EQ(static_cast<const char*>(KZemStringSymbol(std::to_string(i).c_str())), texts[i]);
        EXPECT_EQ(static_cast<const char*>(KZemStringSymbol::Find(std::to_string(i).c_str())), texts[i]);
    }
    EXPECT_EQ(static_cast<const char*>(KZemStringSymbol::Find("absent")), nullptr);

    KZemStringSymbol symbol("");
    EXPECT_NE(static_cast<const char*>(symbol), nullptr);
    EXPECT_TRUE(symbol.IsEmpty());
    symbol = "7";
    EXPECT_EQ(static_cast<const char*>(symbol), texts[7]);
    symbol = static_cast<const char*>(nullptr);
    EXPECT_EQ(static_cast<const char*>(symbol), nullptr);
    KZemStringSymbol::FreeGlobalStringSymbolMap();
    std::_Exit(testing::Test::HasFailure() ? 1 : 0);
}

}  // namespace

TEST(StringSymbol, SymbolsOfEqualStringsHaveTheSamePointerWhileGlobalMapExists)
{
    // The global map stores each string once, so the symbols of equal strings have the same pointer. Without
    // the map, symbols are empty. The function checks both. It runs in a child process, because it deletes
    // the map, and exits with 0 if all checks have passed.
    EXPECT_EXIT(UseTextsInAProcessOfItsOwn(), testing::ExitedWithCode(0), "");
}

TEST(Symbol, EachNewPairOfStringsGetsTheNextId)
{
    // `again` has the same strings as `ax`, so it gets no new id.
    const KZemSymbol ax("a", "test x"), bx("b", "test x"), again("a", "test x"), ay("a", "test y");
    EXPECT_GE(ax.GetID(), 1u);
    EXPECT_EQ(bx.GetID(), ax.GetID() + 1);
    EXPECT_EQ(ay.GetID(), ax.GetID() + 2);
    EXPECT_TRUE(again == ax);
    EXPECT_TRUE(bx != ax);
}
