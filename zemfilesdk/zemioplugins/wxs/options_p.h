#pragma once

namespace zemsdk_vq_infra {

namespace wxs {

/// What a host can switch off. `filter` and `smoothgroup` are for reading, `texUVByPoly` is for writing.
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

/// The settings of "Import" or "Export".
KOptions ReadOptions(const char* direction);

}  // namespace wxs

}  // namespace zemsdk_vq_infra
