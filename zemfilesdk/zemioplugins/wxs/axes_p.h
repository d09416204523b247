#pragma once

#include <cmath>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/math/quaternion.h"
#include "zemfilesdk/math/vector.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

/// Converts coordinates between WXS files, where Z points up, and scenes, where Y points up. Lengths keep
/// their unit. Also converts frame numbers of files to times.
namespace wxs {

// Points and directions.

inline KZemVector4 VectorToScene(double x, double y, double z)
{
    return {x, z, -y};
}

inline KZemVector4 PointToScene(const pointwxs& point)
{
    return VectorToScene(point.x, point.y, point.z);
}

inline KZemVector4 VectorToFile(const KZemVector4& v)
{
    return {v.x, -v.z, v.y};
}

inline pointwxs PointToFile(const KZemVector4& point)
{
    return {float(point.x), float(-point.z), float(point.y)};
}

// Scalings.

inline KZemVector4 ScaleToScene(const pointwxs& scale)
{
    return {scale.x, scale.z, scale.y};
}

inline KZemVector4 ScaleToFile(const KZemVector4& scale)
{
    return {scale.x, scale.z, scale.y};
}

// Rotations.

inline KZemQuaternion RotationToFile(const KZemQuaternion& q)
{
    return {q.x, -q.z, q.y, q.w};
}

/// Converts a rotation key of a file. The angle in the key is in radians and follows the left-hand rule.
/// Returns the identity if the rotation axis in the key is a zero vector.
inline KZemQuaternion RotationToScene(const kfrotkeywxs& key)
{
    const KZemVector4 axis = VectorToScene(key.x, key.y, key.z);
    const double length = std::sqrt(axis.x * axis.x + axis.y * axis.y + axis.z * axis.z);
    const double half = -double(key.angle) / 2;
    if (!(length > 0)) return {0, 0, 0, 1};
    const double factor = std::sin(half) / length;
    return {axis.x * factor, axis.y * factor, axis.z * factor, std::cos(half)};
}

/// Returns the time of a frame in a file. WXS files always have 30 frames per second, regardless of the
/// global time mode.
inline KTime FrameToTime(int frame)
{
    KTime time;
    time.SetTime(0, 0, 0, frame, 0, KTime::eRate30);
    return time;
}

}  // namespace wxs

}  // namespace zemsdk_vq_infra
