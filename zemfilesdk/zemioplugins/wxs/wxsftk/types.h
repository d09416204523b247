#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Basic types of the WXS toolkit. The integers have the same sizes as in WXS files.
//
// The toolkit consists of plain structures and free functions, which keep errors and open files in global
// variables. So only one thread at a time may call these functions, and only while no other thread imports or
// exports WXS files.

using bytewxs = int8_t;
using ubytewxs = uint8_t;
using shortwxs = int16_t;
using ushortwxs = uint16_t;
using longwxs = int32_t;
using ulongwxs = uint32_t;

/// A point or a vector.
struct pointwxs {
    float x, y, z;
};

/// Texture coordinates.
struct textvertwxs {
    float u, v;
};

/// A color, with channels from 0 to 1.
struct fcolorwxs {
    float r, g, b;
};

/// A triangle, defined by the indices of its vertices.
struct facewxs {
    ushortwxs va, vb, vc;
    ushortwxs flag;  ///< The toolkit stores and returns this value, but doesn't interpret it.
};

/// How a texture is projected onto a mesh. Editors show the projection as an icon, such as a plane or a
/// cylinder.
struct meshmapwxs {
    ushortwxs maptype;
    float tilex, tiley;
    float cenx, ceny, cenz;  ///< The position of the icon.
    float scale;
    float matrix[12];  ///< Four rows of three values.
    float pw, ph;      ///< The width and height of a planar icon.
    float ch;          ///< The height of a cylindrical icon.
};

/// The bits of `keyheaderwxs::rflags`, one for each optional value of a key.
enum : ushortwxs {
    WXS_KEY_TENSION = 0x01,
    WXS_KEY_CONTINUITY = 0x02,
    WXS_KEY_BIAS = 0x04,
    WXS_KEY_EASE_TO = 0x08,
    WXS_KEY_EASE_FROM = 0x10,
};

/// The header of a key: its time, and parameters for the interpolation.
struct keyheaderwxs {
    ulongwxs time;     ///< In frames.
    ushortwxs rflags;  ///< Which of the values from `tension` to `easefrom` the file contains.
    float tension, continuity, bias, easeto, easefrom;
};

/// The header of an animation track, with the number of its keys.
struct trackheaderwxs {
    ushortwxs flags;
    ulongwxs reserved1, reserved2;  ///< 0 in new tracks. The toolkit keeps the values from files.
    ulongwxs keys;
};

/// The value of a rotation key: a rotation about an axis, relative to the previous key. The angle is in
/// radians.
struct kfrotkeywxs {
    float angle;
    float x, y, z;
};

/// The value of a morph key: the name of the object into which the mesh morphs.
using kfmorphkeywxs = char[13];

}  // namespace zemsdk_vq_infra
