#pragma once

#include <algorithm>
#include <string>

/// Replaces each `|` with a line break. The drawings in tests contain `|`, which makes them shorter.
inline std::string Lines(std::string text)
{
    std::replace(text.begin(), text.end(), '|', '\n');
    return text;
}

inline std::string Section(const std::string& name, const std::string& content)
{
    return "0|SECTION|2|" + name + "|" + content + "0|ENDSEC|";
}

inline std::string Drawing(const std::string& entities, const std::string& blocks = "",
                           const std::string& layers = "")
{
    return Section("TABLES", "0|TABLE|2|LAYER|" + layers + "0|ENDTAB|") + Section("BLOCKS", blocks) +
           Section("ENTITIES", entities) + "0|EOF|";
}

inline std::string Block(const std::string& name, const std::string& content)
{
    return "0|BLOCK|2|" + name + "|" + content + "0|ENDBLK|";
}

inline std::string Insert(const std::string& name, const std::string& groups = "")
{
    return "0|INSERT|2|" + name + "|" + groups;
}

/// Returns a 3DFACE entity with the unit square at (x, y, 0). `groups` is added at the end, so it can replace
/// coordinates of the corners.
inline std::string Square(const std::string& groups = "", int x = 0, int y = 0)
{
    const std::string x0 = std::to_string(x), x1 = std::to_string(x + 1);
    const std::string y0 = std::to_string(y), y1 = std::to_string(y + 1);
    return "0|3DFACE|10|" + x0 + "|20|" + y0 + "|11|" + x1 + "|21|" + y0 + "|12|" + x1 + "|22|" + y1 +
           "|13|" + x0 + "|23|" + y1 + "|" + groups;
}
