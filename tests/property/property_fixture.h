#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/property/string_symbol.h"

/// Creates the table that stores the names of properties, and deletes the table after the test.
class PropertyFixture : public testing::Test {
protected:
    PropertyFixture() { zemsdk_vq_infra::KZemStringSymbol::AllocateGlobalStringSymbolMap(); }
    ~PropertyFixture() override { zemsdk_vq_infra::KZemStringSymbol::FreeGlobalStringSymbolMap(); }
};
