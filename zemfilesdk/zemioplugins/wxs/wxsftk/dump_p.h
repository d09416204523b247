#pragma once

#include <cstdio>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump.h"

namespace zemsdk_vq_infra::wxsftk {

/// Prints text to a stream, with a decimal point in every locale. Records ERR_WRITING_FILE if writing fails.
class Printer {
public:
    explicit Printer(FILE* stream, int level = 0) : mStream(stream), mLevel(level) {}

    /// Starts a line: prints the indentation, then the formatted text.
    void Line(const char* format, ...) const ZEMSDK_PRINTF(2, 3);
    /// Continues a line: prints the formatted text without an indentation.
    void Text(const char* format, ...) const ZEMSDK_PRINTF(2, 3);

    /// Prints a line with `words` and then the three coordinates.
    void Point(const char* words, const pointwxs& point) const;
    void Matrix(const float (&matrix)[12]) const;
    void MeshMap(const meshmapwxs& map) const;
    void Key(const keyheaderwxs& key) const;

private:
    const KCLocaleScope mLocale;
    FILE* mStream;
    int mLevel;
};

}  // namespace zemsdk_vq_infra::wxsftk
