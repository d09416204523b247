#pragma once

#include <cstdio>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/dump.h"

namespace zemsdk_vq_infra::wxsftk {

/// Prints in the "C" locale. A stream that refuses the text is ERR_WRITING_FILE.
class Printer {
public:
    explicit Printer(FILE* stream, int level = 0) : mStream(stream), mLevel(level) {}

    /// Starts with the indent of the level.
    [[gnu::format(printf, 2, 3)]] void Line(const char* format, ...) const;
    /// Goes on where the last text ended.
    [[gnu::format(printf, 2, 3)]] void Text(const char* format, ...) const;

    /// A line of the words and the three coordinates.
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
