#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// The numbers and small records that all of the WXS toolkit speaks in. They have the widths of the file.
//
// The toolkit consists of plain structures and free functions, which remember errors and open files for the
// whole process. Only one thread at a time may call these functions, and only while no other thread imports
// or exports WXS files.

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

/// Each channel from 0 to 1.
struct fcolorwxs {
    float r, g, b;
};

/// A triangle, as the indices of its vertices.
struct facewxs {
    ushortwxs va, vb, vc;
    ushortwxs flag;  ///< Carried unchanged.
};

/// How a texture is laid on a mesh.
struct meshmapwxs {
    ushortwxs maptype;
    float tilex, tiley;
    float cenx, ceny, cenz;  ///< The position of the icon.
    float scale;
    float matrix[12];  ///< Four rows of three.
    float pw, ph;      ///< Width and height of the planar icon.
    float ch;          ///< Height of the cylinder icon.
};

/// The bits of `keyheaderwxs::rflags`.
enum : ushortwxs {
    WXS_KEY_TENSION = 0x01,
    WXS_KEY_CONTINUITY = 0x02,
    WXS_KEY_BIAS = 0x04,
    WXS_KEY_EASE_TO = 0x08,
    WXS_KEY_EASE_FROM = 0x10,
};

/// The time of a key, and how the animation passes through it.
struct keyheaderwxs {
    ulongwxs time;     ///< The frame.
    ushortwxs rflags;  ///< Which of the five values below the file holds.
    float tension, continuity, bias, easeto, easefrom;
};

/// The flags of a track, and the number of its keys.
struct trackheaderwxs {
    ushortwxs flags;
    ulongwxs reserved1, reserved2;  ///< Carried unchanged; 0 in tracks made in memory.
    ulongwxs keys;
};

/// A turn about an axis, in radians.
struct kfrotkeywxs {
    float angle;
    float x, y, z;
};

/// The value of a morph key: the name of an object.
using kfmorphkeywxs = char[13];

}  // namespace zemsdk_vq_infra
