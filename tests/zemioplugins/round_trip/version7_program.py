#!/usr/bin/env python3
"""Writes and reads files of version 7 without the library.

    write FILE little|big|text SEED   writes a scene. SEED determines the ids and the order of the records
    facts FILE                        prints the content of a scene file as facts, see scene_facts.h
    records FILE                      prints the sorted records of a file without ids and times
"""
import random
import re
import struct
import sys
import zlib

SECOND = 46186158000
NUMBERS = {'Z': 'b', 'Y': 'h', 'I': 'i', 'L': 'q', 'F': 'f', 'D': 'd'}
ARRAYS = {'c': 'B', 'b': 'B', 'h': 'h', 'i': 'i', 'l': 'q', 'f': 'f', 'd': 'd'}
ESCAPES = {'"': '&quot;', '\n': '&lf;', '\r': '&cr;'}
MAGIC = b'Morvena ZEM Binary  \0\x1a'


class Long(int):
    pass


class Letter(str):
    pass


class Record:
    def __init__(self, name, *values, block=None):
        self.name, self.values, self.block = name, list(values), block

    def all(self, name):
        return [record for record in self.block or [] if record.name == name]

    def one(self, name):
        return (self.all(name) + [Record(name)])[0]

    def get(self, name, *default):
        """Returns the values of the first record `name` in the block, or `default` if there is none. The elements of
        arrays are separate values."""
        if not self.all(name):
            return list(default)
        return [item for v in self.one(name).values for item in (v if isinstance(v, list) else [v])]


R = Record

# Binary and text files


def binary_value(value, order):
    if isinstance(value, list):
        code = 'd' if any(isinstance(item, float) for item in value) else 'i'
        data = struct.pack(f'{order}{len(value)}{code}', *value)
        deflated = random.random() < 0.5
        data = zlib.compress(data) if deflated else data
        return code.encode() + struct.pack(order + 'IB3xI', len(value), deflated, len(data)) + data
    if isinstance(value, Letter):
        return b'C' + value.encode()
    if isinstance(value, str):
        data = '\0\1'.join(reversed(value.split('::', 1))).encode()
        return b'S' + struct.pack(order + 'I', len(data)) + data
    if isinstance(value, bytes):
        return b'R' + struct.pack(order + 'I', len(value)) + value
    code = 'L' if isinstance(value, Long) else 'I' if isinstance(value, int) else 'D'
    return code.encode() + struct.pack(order + NUMBERS[code], value)


def write_list(out, records, order):
    for record in records:
        start, values = len(out), b''.join(binary_value(value, order) for value in record.values)
        out += struct.pack(order + 'IIIB', 0, len(record.values), len(values), len(record.name))
        out += record.name.encode() + values
        if record.block is not None:
            write_list(out, record.block, order)
        struct.pack_into(order + 'I', out, start, len(out))
    out += bytes(13)


def as_binary(records, order, version=7000):
    out = bytearray(MAGIC + struct.pack(order + 'BI', order == '>', version))
    write_list(out, records, order)
    out += b'stamp of our own'
    return out + bytes(16 - len(out) % 16) + struct.pack(order + 'II120x', 0, version) + b'and our own end.'


def text_value(value):
    if isinstance(value, list):
        return '*%d {\na: %s\n} ' % (len(value), ','.join(map(text_value, value)))
    if isinstance(value, str) and not isinstance(value, Letter):
        return '"%s"' % ''.join(ESCAPES.get(character, character) for character in value)
    return '%.15g' % value if isinstance(value, float) else str(value)


def as_text(records, level=0):
    out = ''
    for record in records:
        out += '    ' * level + record.name + ': '
        for i, value in enumerate(map(text_value, record.values)):
            out += ('' if i == 0 else ', ' if value[0] == '"' else ',') + value
            if i % 9 == 8 and i + 1 < len(record.values):
                out += '\n' + ' ' * (level * level + 4)
        if record.block is not None:
            out += ' {\n' + as_text(record.block, level + 1) + '    ' * level + '}'
        out += '\n'
    return out


def read_value(data, at, order):
    code, at = chr(data[at]), at + 1
    if code == 'C':
        return chr(data[at]), at + 1
    if code in NUMBERS:
        return struct.unpack_from(order + NUMBERS[code], data, at)[0], at + struct.calcsize(NUMBERS[code])
    if code in 'SR':
        end = at + 4 + struct.unpack_from(order + 'I', data, at)[0]
        raw = data[at + 4:end]
        return raw if code == 'R' else '::'.join(reversed(raw.decode().split('\0\1', 1))), end
    count, deflated, size = struct.unpack_from(order + 'IB3xI', data, at)
    raw = data[at + 12:at + 12 + size]
    numbers = struct.unpack(f'{order}{count}{ARRAYS[code]}', zlib.decompress(raw) if deflated else raw)
    return list(numbers), at + 12 + size


def read_list(data, at, order):
    records = []
    while data[at:at + 13] != bytes(13):
        end, count, size, length = struct.unpack_from(order + 'IIIB', data, at)
        records.append(Record(data[at + 13:at + 13 + length].decode()))
        start = at = at + 13 + length
        for _ in range(count):
            value, at = read_value(data, at, order)
            records[-1].values.append(value)
        assert at == start + size
        if at < end:
            records[-1].block, at = read_list(data, at, order)
        assert at == end
    return records, at + 13


def read_word(word):
    if re.fullmatch(r'-?\d+', word):
        return int(word)
    return Letter(word) if len(word) == 1 else float(word)


def read_text(text):
    lists = [[]]
    tokens = r'^ *;.*|^ *("[^"\n]*"|[^\s":,{}]+): |\*(\d+) \{\na: ([^}]*)\}|"([^"\n]*)"|([{}])|([^\s,]+)'
    for token in re.finditer(tokens, text, re.M):
        name, count, numbers, string, brace, word = token.groups()
        if name:
            lists[-1].append(Record(name.strip('"')))
        elif count:
            lists[-1][-1].values.append([read_word(item) for item in numbers.replace(',', ' ').split()])
            assert len(lists[-1][-1].values[-1]) == int(count)
        elif string is not None:
            for character, escape in ESCAPES.items():
                string = string.replace(escape, character)
            lists[-1][-1].values.append(string)
        elif brace == '{':
            lists[-1][-1].block = []
            lists.append(lists[-1][-1].block)
        elif brace:
            lists.pop()
        elif word:
            lists[-1][-1].values.append(read_word(word))
    assert len(lists) == 1
    return lists[0]


def read_file(name):
    data = open(name, 'rb').read()
    if data.startswith(MAGIC):
        return Record('', block=read_list(data, 27, '>' if data[22] else '<')[0])
    assert re.match(rb'; ZEM (7\.0|6\.1|5\.8)\.0 project file\n', data)
    return Record('', block=read_text(data.decode()))


# Writing a scene


def P(name, kind, letters, *values):
    return R('P', name, kind, '', letters, *values)


def moved(x, y, z, scale=1.0):
    return [scale, 0., 0., 0., 0., scale, 0., 0., 0., 0., scale, 0., x, y, z, 1.]


TEMPLATES = {
    'Model': {'KZemNode': [P('Lcl Scaling', 'Lcl Scaling', 'A', 2., 2., 2.), P('InheritType', 'enum', '', 1),
                           P('DefaultAttributeIndex', 'int', '', 0), P('Department', 'KString', 'U', 'props')]},
    'NodeAttribute': {'KZemLight': [P('Intensity', 'Number', 'A', 33.), P('LightType', 'enum', '', 1)],
                      'KZemCamera': [P('NearPlane', 'double', '', 0.5), P('OrthoZoom', 'double', '', 3.)],
                      'KZemSkeleton': [P('Size', 'double', '', 12.)]},
    'Material': {'KZemSurfacePhong': [P('SpecularFactor', 'double', '', 0.125)],
                 'KZemSurfaceLambert': [P('DiffuseFactor', 'double', '', 0.75)]},
    'Texture': {'KZemTexture': [P('UVSet', 'KString', '', 'skin')]},
    'Pose': {'KZemPose': [P('Approved', 'bool', 'U', 1)]},
    'AnimationLayer': {'KZemAnimLayer': [P('Weight', 'double', '', 50.)]},
    'Gadget': {'SomebodysGadget': [P('Teeth', 'int', '', 1)]},
}


def make_scene():
    objects, connections = [], []

    def add(kind, name, sub_type, properties=(), body=()):
        own = Long(random.choice([-1, -1, 1]) * random.randrange(2, 2 ** random.choice([30, 63])))
        block = [R('Remark', 'nobody knows this record', block=[R('Version', 1)]), *body]
        if properties:
            block.append(R('Properties70', block=list(properties)))
        objects.append(R(kind, own, f'{kind}::{name}', sub_type, block=block))
        return own

    def connect(source, destination, *name):
        connections.append(R('C', 'OP' if name else 'OO', source, Long(destination), *name))
        return source

    def node(name, parent, attribute, *properties, body=()):
        own = connect(add('Model', name, 'Null', properties, [R('Version', 232), *body]), parent)
        connect(attribute, own)
        return own

    def element(kind, number, mapping, reference, *body):
        return R(kind, number, block=[R('Version', 102 if 'Smooth' in kind else 101), R('Name', f'set {number}'),
                                      R('MappingInformationType', mapping),
                                      R('ReferenceInformationType', reference), *body])

    def layer(number, *entries):
        return R('Layer', number, block=[R('Version', 100)] + [
            R('LayerElement', block=[R('Type', 'LayerElement' + kind), R('TypedIndex', index)])
            for kind, index in entries])

    mesh = add('Geometry', 'flag', 'Mesh', body=[
        R('Vertices', [0., 0., 0., 1., 0., 0., 1., 1., 0.25, 0., 1., 0., 0.5, 2., -1e-7]),
        R('PolygonVertexIndex', [0, 1, 2, -4, 3, 2, -5]), R('Edges', [0, 1, 2, 3, 5, 6]), R('GeometryVersion', 124),
        element('LayerElementNormal', 0, 'ByPolygon', 'Direct', R('Normals', [0., 0., 1., 0., 0.6, 0.8])),
        element('LayerElementMaterial', 0, 'ByPolygon', 'IndexToDirect', R('Materials', [1, 0])),
        element('LayerElementSmoothing', 0, 'ByPolygon', 'Direct', R('Smoothing', [1, 6])),
        element('LayerElementColor', 0, 'AllSame', 'Direct', R('Colors', [1., 0.5, 0., 0.25])),
        element('LayerElementUV', 0, 'ByPolygonVertex', 'IndexToDirect', R('UV', [0., 0., 1., 0.5]),
                R('UVIndex', [0, 1, 1, 0, 0, 1, 0])),
        element('LayerElementUV', 1, 'ByVertice', 'Direct', R('UV', [i / 8 for i in range(10)])),
        layer(0, ('Normal', 0), ('Material', 0), ('UV', 1), ('Smoothing', 0)), layer(1, ('UV', 0), ('Color', 0))])
    red = add('Material', 'red', '', [P('DiffuseColor', 'Color', 'A+', 1., 0., 0.)],
              [R('Version', 102), R('ShadingModel', 'phong'), R('MultiLayer', 0)])
    grey = add('Material', 'grey', 'Lambert', body=[R('Version', 102)])
    flags = []
    for name, materials in ('left', (red, grey)), ('right', (grey, red)):
        flags.append(node(name, 0, mesh, P('Lcl Translation', 'Lcl Translation', 'A+', 1., -2., 3.5),
                          P('Wind', 'Number', 'AU', 3., 0., 12.), P('Cloth', 'enum', 'U', 1, 'silk~wool'),
                          P('Notes', 'Compound', 'U'), P('Notes|Text', 'KString', 'U', 'a "flag" für::all'),
                          body=[R('Shading', Letter('T')), R('Culling', 'CullingOnCW')]))
        for material in materials:
            connect(material, flags[-1])
    texture = connect(add('Texture', 'stripes', '', body=[
        R('Version', 202), R('FileName', '/maps/stripes.tif'), R('Cropping', 1, 2, 3, 4),
        R('ModelUVScaling', 2., 0.5)]), red, 'DiffuseColor')
    connect(add('Video', 'stripes', 'Clip', [P('Path', 'XRefUri', '', '/maps/stripes.tif')],
                [R('Filename', '/maps/stripes.tif'), R('RelativeFilename', 'stripes.tif')]), texture)

    grid = [v for i in range(6) for v in (float(i % 2), float(i // 2), 0., 1. + i / 4)]
    sail = add('Geometry', 'sail', 'NurbsSurface', body=[
        R('NurbsSurfaceOrder', 2, 3), R('Dimensions', 2, 3), R('Step', 4, 2), R('Form', 'Open', 'Closed'),
        R('Points', grid), R('KnotVectorU', [0., 0., 1., 1.]), R('KnotVectorV', [i / 2 for i in range(7)]),
        R('Shape', 'billow', block=[R('Indexes', [1, 4]), R('Vertices', [0., 0., 0.5, 1., 0., -2.])])])
    node('sail', 0, sail)
    seam = add('Geometry', 'seam', 'NurbsCurve', body=[
        R('Order', 2), R('Dimension', 3), R('Form', 'Open'), R('Points', grid[:8]), R('KnotVector', [0., 0., 2., 2.])])
    node('seam', 0, seam)
    stitches = add('GeometryWeightedMap', 'stitches', '', body=[
        R('SourceCount', 6), R('DestinationCount', 2), R('IndexMapping', 5, 2, 1, 0.25, 0, 0.75),
        R('IndexMapping', 0, 1, 0, 1.)])
    connect(sail, connect(stitches, seam))

    node('sun', 0, add('NodeAttribute', 'sun', 'Light'), P('Lcl Scaling', 'Lcl Scaling', 'A', 1., 1., 1.))
    node('spot', 0, add('NodeAttribute', 'spot', 'Light', [P('LightType', 'enum', '', 2),
                                                           P('Intensity', 'Number', 'A', 100.)]))
    eye = node('eye', 0, add('NodeAttribute', 'eye', 'Camera', [P('FarPlane', 'double', '', 750.)]))
    connect(flags[0], eye, 'LookAtProperty')
    connect(add('Gadget', 'winch', 'Brass', [P('Teeth', 'int', 'U', 17)]), eye)

    skin = connect(add('Deformer', 'skin', 'Skin', body=[R('Version', 100), R('Link_DeformAcuracy', 25.)]), mesh)
    bone, pose = 0, []
    for i, name in enumerate(['pole', 'tip']):
        bone = node(name, bone, add('NodeAttribute', name, 'LimbNode'))
        cluster = add('Deformer', name, 'Cluster', body=[
            R('Mode', 'Total1'), R('Indexes', [i, 2, 4 - i]), R('Weights', [1., 0.5, 0.75]),
            R('Transform', moved(0.5, -i / 2, 0., 0.5)), R('TransformLink', moved(0., float(i), 0., 2.))])
        connect(bone, connect(cluster, skin))
        pose.append(R('PoseNode', block=[R('Node', bone), R('Matrix', moved(0., float(i), 0., 2.))]))
    add('Pose', 'bound', 'BindPose', body=[R('Type', 'BindPose'), R('NbPoseNodes', len(pose)), *pose])

    puppet = add('Constraint', 'puppet', 'Character', body=[
        R('REFERENCE', block=[R('NAME', 'stage'), R('TOFFSETY', 2.5)]),
        R('NECK', block=[R('LINK', 'Neck2', block=[R('SOFFSETZ', 3.), R('PARENTROFFSETX', 90.), R('ROTATIONSPACE', block=[
            R('POST', 0., 45., 0.), R('AXISLEN', 2.), R('YMINENABLE', 1), R('MIN', 0., -30., 0.)])])])])
    connect(bone, puppet, 'Neck2Link')
    follow = add('Constraint', 'follow', 'Position From Positions', [P('tip.Weight', 'double', '', 40.)])
    connect(bone, follow, 'Source')
    connect(add('Cache', 'gusts', ''), connect(add('Deformer', 'gusts', 'VertexCacheDeformer'), mesh))
    add('GenericNode', 'cue', 'GenericNode', [P('Bar', 'int', 'U', 16)])
    connect(add('BindingTable', 'satin', '', body=[R('Entry', 'Shininess', 'ZemPropertyEntry', 'gloss', 'ZemSemanticEntry')]),
            add('Implementation', 'satin', ''))
    connect(texture, add('LayeredTexture', 'sheen', '', body=[R('BlendModes', 2)]))

    stack = add('AnimationStack', 'wave', '', [P('LocalStop', 'KTime', '', Long(2 * SECOND))])
    for i, name in enumerate(['base', 'gusts']):
        animation = connect(add('AnimationLayer', name, ''), stack)
        curves = connect(connect(add('AnimationCurveNode', 'T', ''), animation), flags[0], 'Lcl Translation')
        keys = [Long(-SECOND), 1. + i, Letter('L'), Long(0), 4., *map(Letter, 'Cs'),
                Long(SECOND), 2., *map(Letter, 'Us'), 1.5, -0.5, Letter('n'), Long(2 * SECOND), 0., *map(Letter, 'Uan')]
        channels = [connect(add('AnimationCurveNode', axis, ''), curves) for axis in 'XYZ']
        connect(add('AnimationCurve', '', '', body=[
            R('Default', 0.), R('KeyVer', 4005), R('KeyCount', 4), R('Key', *keys)]), channels[i])

    objects.append(R('GlobalSettings', block=[R('Version', 1000), R('Properties70', block=[
        P('UnitScaleFactor', 'double', '', 2.54), P('OriginalUpAxis', 'int', '', 2)])]))
    kinds = sorted({record.name for record in objects})
    definitions = [R('ObjectType', kind, block=[R('Count', sum(record.name == kind for record in objects))] + [
        R('PropertyTemplate', name, block=[R('Properties70', block=properties)])
        for name, properties in TEMPLATES.get(kind, {}).items()]) for kind in kinds]
    return [R('Documents', block=[R('Count', 1), R('Document', Long(-1), 'parade', 'Scene',
                                                   block=[R('RootNode', Long(0))])]),
            R('Definitions', block=[R('Version', 100), R('Count', len(objects)), *definitions]),
            R('Objects', block=objects), R('Connections', block=connections),
            R('Takes', block=[R('Current', 'wave'), R('Take', 'wave', block=[
                R('LocalTime', Long(0), Long(2 * SECOND)), R('ReferenceTime', Long(0), Long(2 * SECOND))])])]


def shuffled(records, placed_names=('C', 'P', 'PoseNode')):
    """Returns the records in random order. But records with the same name keep their order if the name is in
    `placed_names` or starts with "LayerElement"."""
    def is_placed(record):
        return record.name in placed_names or record.name.startswith('LayerElement')
    for record in records:
        record.block = record.block and shuffled(record.block, placed_names)
    placed = {record.name: iter([r for r in records if r.name == record.name]) for record in records}
    return [next(placed[r.name]) if is_placed(r) else r for r in random.sample(records, len(records))]


def write(name, form, seed):
    random.seed(int(seed))
    head = [R('ZEMHeaderExtension', block=[R('ZEMHeaderVersion', 1003), R('ZEMVersion', 7000),
                                           R('EncryptionType', 0), R('Creator', 'another program')]),
            R('CreationTime', '2001-02-03 04:05:06:007'), R('Creator', 'another program')]
    records = head + shuffled(make_scene())
    with open(name, 'wb') as file:
        if form == 'text':
            file.write(('; ZEM 7.0.0 project file\n\n' + as_text(records)).encode())
        else:
            records.insert(1, R('FileId', b'an id of our own'))
            file.write(as_binary(records, '>' if form == 'big' else '<'))


# Reading a file

CLASSES = {
    'Model': 'Node', 'Texture': 'Texture', 'Video': 'Video', 'Pose': 'Pose', 'Collection': 'Collection',
    'AnimationStack': 'AnimStack', 'AnimationLayer': 'AnimLayer', 'AnimationCurveNode': 'AnimCurveNode',
    'AnimationCurve': 'AnimCurveKFCurve', 'phong': 'SurfacePhong', 'lambert': 'SurfaceLambert', 'Mesh': 'Mesh',
    'Skin': 'Skin', 'Cluster': 'Cluster', 'Null': 'Null', 'Light': 'Light', 'Camera': 'Camera', 'Marker': 'Marker',
    'Thumbnail': 'Thumbnail',
    'IKEffector': 'Marker', 'Root': 'Skeleton', 'Limb': 'Skeleton', 'LimbNode': 'Skeleton',
}
SURFACES = ['Nurb', 'NurbsSurface', 'NurbsCurve', 'Patch', 'TrimNurbsSurface', 'Boundary', 'Subdiv']
CLASSES.update({word: word for word in SURFACES + ['GeometryWeightedMap']})
CLASSES.update({word: word for word in ['Character', 'ControlSetPlug', 'GenericNode', 'Cache', 'VertexCacheDeformer',
                                        'Implementation', 'BindingTable', 'BindingOperator', 'LayeredTexture']},
               **{'Parent-Child': 'ConstraintParent', 'Position From Positions': 'ConstraintPosition'})
SLOTS = {'Hips': 0, 'REFERENCE': 67, 'Neck1': 92, 'Neck2': 93}
FOR_OLD_READERS = ['Emissive', 'Ambient', 'Diffuse', 'Opacity', 'Specular', 'Shininess', 'Reflectivity']
MAPPINGS = ['NoMappingInformation', 'ByVertice', 'ByPolygonVertex', 'ByPolygon', 'ByEdge', 'AllSame']
ELEMENTS = {'Normal': ('Normals', 'NormalsIndex'), 'UV': ('UV', 'UVIndex'), 'Color': ('Colors', 'ColorIndex'),
            'Smoothing': ('Smoothing', ''), 'Visibility': ('Visibility', ''), 'Material': ('', 'Materials'),
            'PolygonGroup': ('', 'PolygonGroup')}


def class_of(record):
    sub_type = record.values[2]
    word = (sub_type or record.get('ShadingModel', 'phong')[0]).lower() if record.name == 'Material' else sub_type
    known = sub_type if sub_type == 'CharacterPose' else CLASSES.get(record.name) or CLASSES.get(word)
    return 'KZem' + known if known else f'{record.name}_{sub_type}'


def say(*words, values):
    print(' '.join(map(str, words)), *(str(value).replace('\n', ' ') for value in values), sep='\t')


def say_mesh(name, mesh):
    say(name, 'points', values=mesh.get('Vertices'))
    say(name, 'polygons', values=[v for i in mesh.get('PolygonVertexIndex') for v in ([i] if i >= 0 else [~i, ';'])])
    say(name, 'edges', values=mesh.get('Edges'))
    for layer in mesh.all('Layer'):
        for entry in layer.all('LayerElement'):
            kind = entry.get('Type')[0][len('LayerElement'):]
            if kind in ELEMENTS:
                e = mesh.all('LayerElement' + kind)[entry.get('TypedIndex')[0]]
                say(name, 'layer', layer.values[0], kind, values=[
                    *e.get('Name'), MAPPINGS.index(*e.get('MappingInformationType')),
                    *e.get(ELEMENTS[kind][0]), ';', *e.get(ELEMENTS[kind][1])])


def say_geometry(name, record):
    kind, forms = record.values[2], ['Periodic', 'Closed', 'Open']
    points = record.get('Vertices') + record.get('Points')
    width = 3 if kind in ('Mesh', 'Patch') else 4
    for shape in record.all('Shape'):
        moves = {point: shape.get('Vertices')[3 * i:3 * i + 3] for i, point in enumerate(shape.get('Indexes'))}
        say(name, 'shape', shape.values[0], values=[points[width * i + axis] + moves.get(i, [0, 0, 0])[axis]
                                                    for i in range(len(points) // width) for axis in range(3)])
    if record.all('Points'):
        say(name, 'points', values=points)
    if kind in ('Nurb', 'NurbsSurface'):
        say(name, 'grid', values=[*record.get('Dimensions'), *record.get('Step'), *record.get(kind + 'Order'),
                                  *map(forms.index, record.get('Form'))])
        say(name, 'knots', values=record.get('KnotVectorU') + record.get('KnotVectorV'))
    elif kind == 'NurbsCurve':
        say(name, 'grid', values=[*record.get('Order'), *record.get('Dimension'), 2 - forms.index(*record.get('Form'))])
        say(name, 'knots', values=record.get('KnotVector'))
    elif kind == 'Patch':
        types = ['Bezier', 'BezierQuadric', 'Cardinal', 'BSpline', 'Linear']
        say(name, 'grid', values=[*record.get('Dimensions'), *map(types.index, record.get('PatchType'))])
        say(name, 'ends', values=record.get('Closed') + record.get('UCapped') + record.get('VCapped'))
    elif kind == 'Subdiv':
        say(name, 'levels', values=record.get('LevelCount') + record.get('CurrentLevel') + record.get('Smoothness'))


def say_weighted_map(name, record):
    rows = [row.values for row in record.all('IndexMapping')]
    say(name, 'relations', values=record.get('SourceCount') + record.get('DestinationCount') + [
        v for source, count, *pairs in sorted(rows) for k in range(count) for v in [source, *pairs[2 * k:2 * k + 2]]])


def say_cluster(name, cluster):
    relative, link = cluster.get('Transform'), cluster.get('TransformLink')
    say(name, 'weights', values=[['', 'Additive', 'Total1'].index(*cluster.get('Mode', '')),
                                 *cluster.get('Indexes'), *cluster.get('Weights')])
    say(name, 'link', values=link)
    say(name, 'transform', values=[sum(relative[4 * row + k] * link[4 * k + column] for k in range(4))
                                   for row in range(4) for column in range(4)])


def say_character(name, character):
    links = [(link.values[0], link) for group in character.block for link in group.all('LINK')]
    for slot, link in links + [(r.name, r) for r in character.all('REFERENCE')]:
        say(name, 'slot', SLOTS[slot], values=link.get('NAME', '') + [
            link.get(f'{kind}OFFSET{axis}', int(kind == 'S'))[0] for kind in ('T', 'R', 'S', 'PARENTR') for axis in 'XYZ'])
        for space in link.all('ROTATIONSPACE'):
            numbers = ['AXISLEN', 'ORDER'] + [f'{axis}{end}ENABLE' for end in ('MIN', 'MAX') for axis in 'XYZ']
            say(name, 'slot', SLOTS[slot], 'space', values=[
                *space.get('PRE', 0, 0, 0), *space.get('POST', 0, 0, 0), *(space.get(n, 0)[0] for n in numbers),
                *space.get('MIN', 0, 0, 0), *space.get('MAX', 0, 0, 0)])


def facts(file):
    types = {record.values[0]: record for record in file.one('Definitions').all('ObjectType')}
    templates = {t.values[0]: t for record in types.values() for t in record.all('PropertyTemplate')}
    objects = {r.values[0]: r for r in file.one('Objects').block if r.values and r.name in types}
    names = {own: class_of(r) + ' ' + r.values[1].split('::', 1)[-1] for own, r in objects.items()}
    names[0] = 'root'
    sources = {}
    for code, *ends in (record.values for record in file.one('Connections').all('C')):
        if code in ('OO', 'OP') and ends[0] in objects:
            sources.setdefault(tuple(ends[1:]), []).append(ends[0])

    def is_curves(own):
        return own in objects and objects[own].name.startswith('AnimationCurve')

    def say_curves(path, own):
        for source in sources.get((own,), []):
            if objects[source].name == 'AnimationCurveNode':
                say_curves(path + ' ' + names[source].split(' ', 1)[1], source)
                continue
            # Each key starts with its time, its value and a capital letter for its interpolation. The other letters are
            # lower case.
            keys = objects[source].get('Key')
            say(path, 'keys', values=[v for i, w in enumerate(keys) if w in ('C', 'L', 'U') for v in keys[i - 2:i + 1]])

    def say_properties(name, *records):
        for path, p in {p.values[0]: p for r in records for p in r.one('Properties70').all('P')}.items():
            if p.block is None and 'XRefUri' not in p.values[1:3] and path not in FOR_OLD_READERS:
                say(name, 'property', path, values=p.values[3:])

    say_properties('settings', file.one('Objects').one('GlobalSettings'))
    for shadows in file.one('Version5').all('ShadowPlanes'):
        say('shadow planes', values=[v for plane in shadows.all('Plane') for v in plane.values])
        say('shadows', values=shadows.get('UseShadow') + shadows.get('ShadowIntensity'))
    say('objects', values=sorted(names[own] for own in objects if not is_curves(own)))
    for (own, *path), found in sources.items():
        if own in names and not is_curves(own):
            say(names[own], 'sources', *path, values=[names[source] for source in found if not is_curves(source)])
        for curves in filter(is_curves, found if path else []):
            layer = next(o for o in objects if objects[o].name == 'AnimationLayer' and curves in sources[o,])
            say_curves(f'{names[own]} {path[0]} in {names[layer]}', curves)
    for own, record in objects.items():
        name, kind = names[own], class_of(record)
        if not is_curves(own):
            say_properties(name, templates.get(kind, R('')), record)
        if record.name == 'Geometry':
            say_geometry(name, record)
        elif record.name == 'GeometryWeightedMap':
            say_weighted_map(name, record)
        if kind == 'KZemNode':
            say(name, 'display', values=[' WFYTU'.index(*record.get('Shading', ' ')), int(not record.get('Hidden')),
                                         ['CullingOff', 'CullingOnCCW', 'CullingOnCW'].index(*record.get('Culling', 'CullingOff'))])
        elif kind == 'KZemMesh':
            say_mesh(name, record)
        elif kind == 'KZemCluster':
            say_cluster(name, record)
        elif kind == 'KZemCharacter':
            say_character(name, record)
        elif kind in ('KZemBindingTable', 'KZemBindingOperator'):
            say(name, 'entries', values=[v for entry in record.all('Entry') for v in entry.values])
        elif kind == 'KZemLayeredTexture':
            say(name, 'modes', values=record.get('BlendModes'))
        elif kind == 'KZemSkin':
            say(name, 'accuracy', values=record.get('Link_DeformAcuracy'))
        elif kind == 'KZemTexture':
            say(name, 'image', values=record.get('FileName') + record.get('Cropping') + record.get('ModelUVScaling'))
        elif kind == 'KZemThumbnail':
            say(name, 'picture', values=[*record.get('Format'), *record.get('Size'), *record.get('ImageData')])
        elif kind == 'KZemVideo':
            say(name, 'file', values=record.get('Filename'))
        elif kind == 'KZemPose':
            say(name, 'entries', values=[v for e in record.all('PoseNode') for v in [names[e.get('Node')[0]], *e.get('Matrix')]])


def records(file_name):
    file = read_file(file_name)
    owners = file.one('Documents').all('Document') + [r for r in file.one('Objects').block if r.values]
    labels = {r.values[0]: f'{r.name} {r.values[1]}' for r in owners}
    # Curves and curve nodes don't have unique names, so their labels contain the objects that they animate.
    pairs = [c.values for c in file.one('Connections').all('C') if c.values[0] in ('OO', 'OP')]

    def label(own):
        if not labels[own].startswith('AnimationCurve'):
            return labels[own]
        return f'{labels[own]} of {sorted([label(pair[2]), *pair[3:]] for pair in pairs if pair[1] == own)}'

    def show(value):
        if isinstance(value, list):
            return str([show(item) for item in value])
        if isinstance(value, float):
            return str(round(value, 9) + 0.0)
        return label(value) if value in labels else str(value)

    def lines(path, block):
        for record in block or []:
            if record.name not in ('CreationTimeStamp', 'CreationTime', 'FileId'):
                line = f'{path}/{record.name} ' + ', '.join(map(show, record.values)).replace('\n', ' ')
                yield line
                yield from lines(line, record.block)

    print(*sorted(lines('', file.block)), sep='\n')


if __name__ == '__main__':
    sys.stdout.reconfigure(encoding='utf-8')
    verbs = {'write': write, 'facts': lambda name: facts(read_file(name)), 'records': records}
    verbs[sys.argv[1]](*sys.argv[2:])
