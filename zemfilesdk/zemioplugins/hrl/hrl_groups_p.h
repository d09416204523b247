#pragma once

namespace zemsdk_vq_infra::hrl {

/// The code in the first line of a pair, which tells what the value in the second one means.
enum EGroup : int {
    /// Begins a section, a table, an entry or an entity, and ends the one before.
    eStart = 0,
    eText = 1,
    eName = 2,
    eDescription = 3,
    eLineType = 6,
    eLayer = 8,
    eVariable = 9,
    /// Of the first point; further points take the following codes.
    eX = 10,
    eY = 20,
    eZ = 30,
    ePatternLength = 40,
    eScaleX = 41,
    eScaleY = 42,
    eScaleZ = 43,
    eRotation = 50,
    eColor = 62,
    eVerticesFollow = 66,
    eFlags = 70,
    /// In a face record, followed by the codes of the other corners.
    eFirstCorner = 71,
    // In a POLYLINE.
    ePointCount = 71,
    eFaceCount = 72,
    // In a line type.
    eAlignment = 72,
    eDashCount = 73,
    eComment = 999,
};

/// The flags of a POLYLINE and of its VERTEX records.
enum EPolyfaceFlags : int {
    ePolyface = 64,
    eFaceRecord = 128,
    ePointRecord = 192,
};

/// Of a 3DFACE and of a face record.
inline constexpr int kMaxCorners = 4;

}  // namespace zemsdk_vq_infra::hrl
