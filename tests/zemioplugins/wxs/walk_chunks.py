#!/usr/bin/env python3
"""Converts WXS files to text listings and back, independently of the library.

    walk_chunks.py list FILE      prints the listing of a file. Fails if the length of a chunk is wrong, or if
                                  a name is too long for the format
    walk_chunks.py write LISTING  prints the bytes of the file that a listing describes

A listing has a line for each chunk: two spaces for each level, the tag, and the values in the order of the
file. Tags without a name in `RECORDS` are hexadecimal numbers, and their values are single bytes.
"""

import re
import shlex
import struct
import sys

PARENT, LEAF = True, False

# Each row contains the fields of a record, whether child chunks can follow the record, and the tags of the
# chunks that contain such a record. A field is a format letter of `struct` or a kind of field that
# `walk_record` handles, such as "text". A number before a field repeats the field.
RECORDS = [
    ("", PARENT, """
        M3DMAGIC=4D4D CMAGIC=C23D MLIBMAGIC=3DAA MDATA=3D3D KFDATA=B000 N_TRI_OBJECT=4100 SOLID_BGND=1200
        AMBIENT_LIGHT=2100 DEFAULT_VIEW=3000 XDATA_SECTION=8000 XDATA_ENTRY=8001 MAT_ENTRY=AFFF
        MAT_AMBIENT=A010 MAT_DIFFUSE=A020 MAT_SPECULAR=A030 MAT_SHININESS=A040 MAT_SHIN2PCT=A041
        MAT_SHIN3PCT=A042 MAT_TRANSPARENCY=A050 MAT_XPFALL=A052 MAT_REFBLUR=A053 MAT_SELF_ILPCT=A084
        MAT_TEXMAP=A200 MAT_TEX2MAP=A33A MAT_SPECMAP=A204 MAT_OPACMAP=A210 MAT_REFLMAP=A220
        MAT_BUMPMAP=A230 MAT_SHINMAP=A33C MAT_SELFIMAP=A33D MAT_TEXMASK=A33E MAT_TEX2MASK=A340
        MAT_OPACMASK=A342 MAT_BUMPMASK=A344 MAT_SHINMASK=A346 MAT_SPECMASK=A348 MAT_SELFIMASK=A34A
        MAT_REFLMASK=A34C AMBIENT_NODE_TAG=B001 OBJECT_NODE_TAG=B002 CAMERA_NODE_TAG=B003
        TARGET_NODE_TAG=B004 LIGHT_NODE_TAG=B005 L_TARGET_NODE_TAG=B006 SPOTLIGHT_NODE_TAG=B007"""),
    ("h", PARENT, "INT_PERCENTAGE=0030 SHADOW_MAP_SIZE=1420 SHADOW_SAMPLES=1430 NODE_ID=B030"),
    ("h", LEAF, "MAT_SHADING=A100 MAT_BUMP_PERCENT=A252"),
    ("H", LEAF, "MAT_MAP_TILING=A351"),
    ("i", PARENT, "M3D_VERSION=0002 MESH_VERSION=3D3E KFCURTIME=B009"),
    ("i", LEAF, "SHADOW_RANGE=1440"),
    ("B", LEAF, "MESH_COLOR=4165"),
    ("f", PARENT, """
        FLOAT_PERCENTAGE=0031 MASTER_SCALE=0100 V_GRADIENT=1300 LO_SHADOW_BIAS=1400 HI_SHADOW_BIAS=1410
        MORPH_SMOOTH=B015"""),
    ("f", LEAF, """
        SHADOW_FILTER=1450 RAY_BIAS=1460 DL_SPOT_ROLL=4656 DL_SPOT_ASPECT=4657 DL_RAY_BIAS=4658
        DL_INNER_RANGE=4659 DL_OUTER_RANGE=465A DL_MULTIPLIER=465B MAT_WIRESIZE=A087 MAT_MAP_TEXBLUR=A353
        MAT_MAP_USCALE=A354 MAT_MAP_VSCALE=A356 MAT_MAP_UOFFSET=A358 MAT_MAP_VOFFSET=A35A
        MAT_MAP_ANG=A35C"""),
    ("3f", PARENT, "O_CONSTS=1500 N_DIRECT_LIGHT=4600 PIVOT=B013 COLOR_F=0010"),
    ("3f", LEAF, "LIN_COLOR_F=0013"),
    ("3B", PARENT, "COLOR_24=0011"),
    ("3B", LEAF, """
        LIN_COLOR_24=0012 MAT_MAP_COL1=A360 MAT_MAP_COL2=A362 MAT_MAP_RCOL=A364 MAT_MAP_GCOL=A366
        MAT_MAP_BCOL=A368"""),
    ("text:10", PARENT, "NAMED_OBJECT=4000 VIEW_CAMERA=3080 INSTANCE_NAME=B011"),
    ("text:10", LEAF, "DL_EXCLUDE=4654"),
    ("text:12", PARENT, "BIT_MAP=1100 PROC_NAME=4181 MAT_MAPNAME=A300"),
    ("text:12", LEAF, "DL_SPOT_PROJECTOR=4653"),
    ("text:16", PARENT, "MAT_NAME=A000"),
    ("text:", LEAF, "XDATA_APPNAME=8002 XDATA_STRING=8003"),
    ("4f", PARENT, """
        FOG=2200 DISTANCE_CUE=2300 VIEW_TOP=3010 VIEW_BOTTOM=3020 VIEW_LEFT=3030 VIEW_RIGHT=3040
        VIEW_FRONT=3050 VIEW_BACK=3060"""),
    ("3f I", PARENT, "LAYER_FOG=2302"),
    ("7f", PARENT, "VIEW_USER=3070"),
    ("7h", PARENT, "VIEWPORT_LAYOUT=7001"),
    ("7h 6f field:11", LEAF, "VIEWPORT_DATA=7011 VIEWPORT_DATA_3=7012"),
    ("4H", LEAF, "VIEWPORT_SIZE=7020"),
    ("2i", PARENT, "KFSEG=B008"),
    ("h text:512 i", PARENT, "KFHDR=B00A"),
    ("array:3f", LEAF, "POINT_ARRAY=4110"),
    ("array:h", LEAF, "POINT_FLAG_ARRAY=4111"),
    ("array:4H", PARENT, "FACE_ARRAY=4120"),
    ("text:16 array:H", LEAF, "MSH_MAT_GROUP=4130"),
    ("array:2f", LEAF, "TEX_VERTS=4140"),
    ("fill:I", LEAF, "SMOOTH_GROUP=4150"),
    ("12f", PARENT, "MESH_MATRIX=4160"),
    ("H 21f", LEAF, "MESH_TEXTURE_INFO=4170"),
    ("6text:16", LEAF, "MSH_BOXMAP=4190"),
    ("5f", PARENT, "DL_SPOTLIGHT=4610"),
    ("2f h", PARENT, "DL_LOCAL_SHADOW2=4641"),
    ("8f", PARENT, "N_CAMERA=4700"),
    ("2f", LEAF, "CAM_RANGES=4720"),
    ("2b h 2I", PARENT, "MAT_ACUBIC=A310"),
    ("text:10 2H h", PARENT, "NODE_HDR=B010"),
    ("6f", PARENT, "BOUNDBOX=B014"),
    ("track:3f", LEAF, "POS_TRACK_TAG=B020 SCL_TRACK_TAG=B022 COL_TRACK_TAG=B025"),
    ("track:4f", LEAF, "ROT_TRACK_TAG=B021"),
    ("track:f", LEAF, "FOV_TRACK_TAG=B023 ROLL_TRACK_TAG=B024 HOT_TRACK_TAG=B027 FALL_TRACK_TAG=B028"),
    ("track:text:10", LEAF, "MORPH_TRACK_TAG=B026"),
    ("track:", LEAF, "HIDE_TRACK_TAG=B029"),
    ("fill:B", LEAF, """
        PROC_DATA=4182 MAT_SXP_TEXT_DATA=A320 XDATA_SHORT=8006 XDATA_GROUP=8009 USE_V_GRADIENT=1301
        USE_LAYER_FOG=2303 FOG_BGND=2210 DCUE_BGND=2310 OBJ_HIDDEN=4010 OBJ_MATTE=4013
        OBJ_PROCEDURAL=4015 DL_OFF=4620 DL_ATTENUATE=4625 DL_SHADOWED=4630 DL_RAYSHAD=4627
        DL_LOCAL_SHADOW=4640 DL_SPOT_RECTANGULAR=4651 DL_SEE_CONE=4650 DL_SPOT_OVERSHOOT=4652
        CAM_SEE_CONE=4710 MAT_XPFALLIN=A08A MAT_TWO_SIDE=A081 MAT_ADDITIVE=A083"""),
]

# The names that are longer than the format allows. The library must not write them, so `list` fails. But it
# must read them from files of other programs, so `write` accepts them.
LONG_NAMES = []

NAMES, TAGS, LAYOUTS = {}, {}, {}
for fields, has_children, tags in RECORDS:
    for name, digits in (entry.split("=") for entry in tags.split()):
        tag = int(digits, 16)
        NAMES[tag], TAGS[name], LAYOUTS[tag] = name, tag, (fields, has_children)


def require(condition, complaint):
    if not condition:
        sys.exit(complaint)


def walk_record(fields, source):
    """Converts the values of a record. `source` is the `Reader` or `Writer` that converts single values."""
    for field in fields.split():
        repeats, kind, detail = re.fullmatch(r"(\d*)(\w+):?(.*)", field).groups()
        for _ in range(int(repeats or 1)):
            if kind == "text":
                text = source.text(None)
                if detail and len(text) > int(detail):
                    LONG_NAMES.append(text)
            elif kind == "field":
                source.text(int(detail))
            elif kind == "array":
                for _ in range(source.number("H")):
                    walk_record(detail, source)
            elif kind == "fill":
                while source.rest:
                    walk_record(detail, source)
            elif kind == "track":
                walk_record("H 2I", source)
                for _ in range(source.number("I")):
                    source.number("I")
                    spline_values = bin(source.number("H") & 0x1F).count("1")
                    walk_record(f"{spline_values}f {detail}", source)
            else:
                source.number(kind)


class Reader:
    """Converts the bytes of a chunk to the words of its line in the listing."""

    def __init__(self, content):
        self.rest, self.words = content, []

    def take(self, size):
        require(size <= len(self.rest), "a record is longer than its chunk")
        taken, self.rest = self.rest[:size], self.rest[size:]
        return taken

    def number(self, letter):
        (value,) = struct.unpack("<" + letter, self.take(struct.calcsize("<" + letter)))
        self.words.append(f"{value:.9g}" if letter == "f" else str(value))
        return value

    def text(self, width):
        text, end, filler = self.take(width or self.rest.index(0) + 1).partition(b"\0")
        require(end and not any(filler), f"no zeros after {text}")
        self.words.append('"' + text.decode("latin-1") + '"')
        return text


class Writer:
    """Converts the words of a line in the listing to the bytes of the record."""

    def __init__(self, words):
        self.rest, self.record = words, b""

    def number(self, letter):
        value = (float if letter == "f" else int)(self.rest.pop(0))
        self.record += struct.pack("<" + letter, value)
        return value

    def text(self, width):
        text = self.rest.pop(0).encode("latin-1")
        self.record += text.ljust(width or len(text) + 1, b"\0")
        return text


def layout_of(tag):
    return LAYOUTS.get(tag, ("fill:B", LEAF))


def list_chunks(content, level):
    while content:
        tag, length = struct.unpack_from("<HI", content)
        name = NAMES.get(tag, f"0x{tag:04X}")
        require(6 <= length <= len(content), f"{name} has the length {length} instead of 6 to {len(content)}")
        fields, has_children = layout_of(tag)
        reader = Reader(content[6:length])
        walk_record(fields, reader)
        print("  " * level + " ".join([name] + reader.words))
        require(has_children or not reader.rest, f"{name} is longer than its record")
        list_chunks(reader.rest, level + 1)
        content = content[length:]


def write_chunks(lines, level):
    content = b""
    while lines and lines[0].startswith("  " * level):
        name, *words = shlex.split(lines.pop(0))
        tag = TAGS[name] if name in TAGS else int(name, 16)
        writer = Writer(words)
        walk_record(layout_of(tag)[0], writer)
        require(not writer.rest, f"{name} has too many values")
        inside = writer.record + write_chunks(lines, level + 1)
        content += struct.pack("<HI", tag, 6 + len(inside)) + inside
    return content


if __name__ == "__main__":
    with open(sys.argv[2], "rb") as file:
        if sys.argv[1] == "list":
            list_chunks(file.read(), 0)
            require(not LONG_NAMES, f"These names are too long: {LONG_NAMES}")
        else:
            sys.stdout.buffer.write(write_chunks(file.read().decode("latin-1").splitlines(), 0))
