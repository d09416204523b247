#include "zemfilesdk/base/number_text.h"

#include <clocale>
#include <cmath>

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

TEST(NumberText, FormatsNumbersInFixedGeneralAndShortestForm)
{
    // `fixed` is the expected result of `FormatFixed`. It is null for 1e300 and -1e300, whose 301 digits come
    // from `snprintf`.
    const struct {
        double value;
        int decimals;
        const char* fixed;
    } cases[] = {
        {2.5, 6, "2.500000"},         {-0.0, 1, "-0.0"},    {1e300, 0, nullptr},
        {123456.789, 2, "123456.79"}, {INFINITY, 6, "inf"}, {-1e300, 6, nullptr},
    };
    for (const auto& c : cases) {
        char expected[512];
        std::snprintf(expected, sizeof expected, "%.*f", c.decimals, c.value);
        EXPECT_EQ(FormatFixed(c.value, c.decimals), c.fixed ? c.fixed : expected);
    }
    EXPECT_EQ(FormatGeneral(1234567.0, 6), "1.23457e+06");  // 6 significant digits, like "%g".
    // `FormatShortest` returns the shortest string that converts back to the same number.
    EXPECT_EQ(FormatShortest(0.1), "0.1");
    EXPECT_EQ(FormatShortest(0.1f), "0.1");
}

TEST(NumberText, FormatFixedRoundsExactly)
{
    // Values exactly halfway between two results are rounded to the one with the even digit. The table also
    // includes values next to them, and values on both sides of 1e12, where `FormatFixed` uses another
    // method.
    const struct {
        double value;
        std::string expected;
    } cases[] = {
        {0, "0.000000"},
        {0.0000005, "0.000000"},  // The nearest `double` is slightly smaller.
        {std::nextafter(0.0000005, 1), "0.000001"},
        {0.5078125, "0.507812"},
        {1.5234375, "1.523438"},
        {std::nextafter(1.5234375, 0), "1.523437"},
        {0.9999995, "1.000000"},  // The nearest `double` is slightly larger.
        {123456789.0078125, "123456789.007812"},
        {999999999999.9999, "999999999999.999878"},
        {1e12, "1000000000000.000000"},
        {5e-324, "0.000000"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FormatFixed(c.value), c.expected);
        EXPECT_EQ(FormatFixed(-c.value), "-" + c.expected);
    }
}

TEST(NumberText, FormatDigitsAddsDecimalsIfSignificantDigitsAreMissing)
{
    // The result has 6 decimals. If it then has fewer than `digits` significant digits, more decimals are
    // added, up to 18, but no zeros at the end.
    const struct {
        double value;
        int digits;
        const char* text;
    } cases[] = {
        {0.5, 7, "0.500000"},
        {0.1F, 7, "0.100000"},
        {1.23456789e-5, 7, "0.00001234568"},
        {-5e-7, 7, "-0.0000005"},
        {5411932.678, 7, "5411932.678000"},
        {0.99999999, 7, "1.000000"},
        {1e-13, 7, "0.000000"},  // Treated as a rounding error.
        {123.4567891234, 12, "123.456789123"},
        {1.23456789012e-12, 12, "0.000000000001234568"},
        {1e13, 12, "10000000000000.000000"},
        {INFINITY, 12, "inf"},
    };
    for (const auto& c : cases) EXPECT_EQ(FormatDigits(c.value, c.digits), c.text);
}

TEST(NumberText, ParsesNumberAtStartOfText)
{
    // `end` receives the address of the first character after the number. If there is no number, this is the
    // start of the text.
    const char* end = nullptr;
    const char* text = "  +2.5e1,7";
    EXPECT_EQ(ParseDouble(text, &end), 25.0);
    EXPECT_STREQ(end, ",7");
    text = "none";
    EXPECT_EQ(ParseDouble(text, &end), 0.0);
    EXPECT_EQ(end, text);
    const struct {
        const char* text;
        double value;
        const char* rest;
    } cases[] = {
        {"-.5e-3x", -0.0005, "x"},
        {"12e+", 12, "e+"},  // An exponent needs digits.
        {"-0", -0.0, ""},
        {"0x1.8p1 ", 3, " "},
        {"-Infinity", -INFINITY, ""},
        {"1e400 2", INFINITY, " 2"},
        {"1e-400", 0, ""},
        {"4e-324", 5e-324, ""},
        {"- 5", 0, "- 5"},
        {"+-5", 0, "+-5"},
    };
    for (const auto& c : cases) {
        const double value = ParseDouble(c.text, &end);
        EXPECT_EQ(value, c.value) << c.text;
        EXPECT_EQ(std::signbit(value), std::signbit(c.value)) << c.text;
        EXPECT_STREQ(end, c.rest) << c.text;
    }
    // Numbers that don't fit into 64 bits become the smallest or largest possible value.
    EXPECT_EQ(ParseInt64("-99999999999999999999"), INT64_MIN);
}

TEST(NumberText, FormatFixedAllocatesNoMemoryForShortResults)
{
    // An empty string has allocated no memory. If the result has the same capacity, its characters are stored
    // in the string object itself.
    EXPECT_EQ(FormatFixed(2.5).capacity(), std::string().capacity());
}
