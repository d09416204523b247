#pragma once

namespace zemsdk_vq_infra {

namespace wxs {

/// Import and export options for WXS files.
struct KOptions {
    bool texture = true;
    bool material = true;
    bool animation = true;
    bool mesh = true;
    bool light = true;
    bool camera = true;
    /// Whether imports remove unnecessary keys from animation curves. Exports ignore this option.
    bool filter = true;
    bool ambientLight = true;
    /// Whether imports read the smoothing groups of faces. Exports ignore this option.
    bool smoothgroup = true;
    /// Whether exports duplicate control points at which polygons have different UVs. Imports ignore this
    /// option.
    bool texUVByPoly = true;
    bool referenceNode = true;
    bool rescaling = true;
};

/// Reads the options from the IO settings. `direction` is "Import" or "Export".
KOptions ReadOptions(const char* direction);

}  // namespace wxs

}  // namespace zemsdk_vq_infra
