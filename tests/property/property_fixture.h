#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/property/string_symbol.h"

/// Property names exist while the table of symbols does.
class PropertyFixture : public testing::Test {
protected:
    PropertyFixture() { zemsdk_vq_infra::KZemStringSymbol::AllocateGlobalStringSymbolMap(); }
    ~PropertyFixture() override { zemsdk_vq_infra::KZemStringSymbol::FreeGlobalStringSymbolMap(); }
};
