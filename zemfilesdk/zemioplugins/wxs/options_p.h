#pragma once

namespace zemsdk_vq_infra {

namespace wxs {

/// Import and export options for WXS files. `filter` and `smoothgroup` are used only by imports, and
/// `texUVByPoly` only by exports.
struct KOptions {
    bool texture = true;
    bool material = true;
    bool animation = true;
    bool mesh = true;
    bool light = true;
    bool camera = true;
    bool filter = true;
    bool ambientLight = true;
    bool smoothgroup = true;
    bool texUVByPoly = true;
    bool referenceNode = true;
    bool rescaling = true;
};

/// Reads the options from the IO settings. `direction` is "Import" or "Export".
KOptions ReadOptions(const char* direction);

}  // namespace wxs

}  // namespace zemsdk_vq_infra
