#!/usr/bin/env python3
"""Writes and reads files of version 6 without the library.

    write FILE little|big|text SEED   writes a scene, and its take "wave" to a separate file. SEED determines the order
                                      of the records
    facts FILE                        prints the content of a scene file as facts, see scene_facts.h
"""
import os
import random
import sys

sys.dont_write_bytecode = True

from version7_program import SECOND, Letter, Long, P, R, as_binary, as_text, facts, moved, read_file, shuffled

# Writing a scene

# Records whose order matters. For example, a name refers to the first record with this name.
PLACED = ('ObjectType', 'Model', 'Connect', 'Property', 'PoseNode', 'Link', 'Channel')


def Property(name, kind, letters, *values):
    return R('Property', name, kind, letters, *values)


def make_keys(*keys):
    """Returns the records of a curve with constant interpolation. Each key is a pair of a time in seconds and a
    value."""
    return [R('Default', keys[0][1]), R('KeyVer', 4005), R('KeyCount', len(keys)),
            R('Key', *(v for time, value in keys for v in (Long(time * SECOND), value, Letter('C'), Letter('s'))))]


def make_moves(*channels):
    return R('Channel', 'Transform', block=[R('Channel', name, block=[
        R('Channel', axis, block=make_keys(*keys)) for axis, keys in zip('XYZ', axes)]) for name, axes in channels])


def make_scene():
    """Returns the records of the scene file, and those of the file with the take "wave"."""
    objects, connections = [], []

    def add(kind, name, sub_type, properties=(), body=()):
        objects.append(R(kind, f'{kind}::{name}', sub_type, block=[
            R('Remark', 'nobody knows this record'), R('Properties60', block=list(properties)), *body]))
        return f'{kind}::{name}'

    def connect(source, destination, *name):
        connections.append(R('Connect', 'OP' if name else 'OO', source, destination, *name))
        return source

    def node(name, parent, sub_type, properties=(), body=()):
        return connect(add('Model', name, sub_type, properties, [R('Version', 232), *body]), parent)

    def place(x, y, z, scale=1.):
        return [Property('Lcl Translation', 'Lcl Translation', 'A+', x, y, z),
                Property('Lcl Scaling', 'Lcl Scaling', 'A+', scale, scale, scale)]

    stage = node('stage', 'Model::Scene', 'Null', [*place(0., 1., 0., 2.), Property('Size', 'double', '', 7.)])
    pole = node('pole', stage, 'LimbNode', [*place(1., 0., 0.), Property('Size', 'double', '', 3.)])
    tip = node('tip', pole, 'LimbNode', [*place(0., 4., 0.), Property('Size', 'double', '', 4.)])
    links = [R('Link', bone, block=[R('Mode', 'Total1'), R('Indexes', *points), R('Weights', 1., 0.5),
                                    R('Transform', *moved(0.5, -i / 2, 0., 0.5)),
                                    R('TransformLink', *moved(2., 1. + 8 * i, 0., 2.))])
             for i, (bone, points) in enumerate([(pole, (0, 1)), (tip, (2, 1))])]

    def element(kind, mapping, reference, *body):
        return R('LayerElement' + kind, 0, block=[
            R('Version', 101), R('Name', 'set ' + kind), R('MappingInformationType', mapping),
            R('ReferenceInformationType', reference), *body])

    flag = node('flag', 'Model::Scene', 'Mesh', [
        *place(3., 0., -1.), Property('Wind', 'double', 'AU', 3., 0., 12.), Property('Cloth', 'enum', 'U', 1, 'silk~wool')], [
        R('Shading', Letter('T')), R('Culling', 'CullingOnCW'), R('GeometryVersion', 124),
        R('Vertices', 0., 0., 0., 1., 0., 0., 1., 1., 0.25, 0., 1., 0.), R('PolygonVertexIndex', 0, 1, -3, 0, 2, -4),
        R('Edges', 0, 1, 2, 4, 5),
        element('Normal', 'ByVertice', 'Direct', R('Normals', *[0., 0., 1.] * 4)),
        element('Material', 'ByPolygon', 'IndexToDirect', R('Materials', 1, 0)),
        element('UV', 'ByPolygonVertex', 'IndexToDirect', R('UV', 0., 0., 1., 0.5), R('UVIndex', 0, 1, 1, 0, 0, 1)),
        R('Layer', 0, block=[R('Version', 100)] + [R('LayerElement', block=[
            R('Type', 'LayerElement' + kind), R('TypedIndex', 0)]) for kind in ('Normal', 'Material', 'UV')]),
        R('Shape', 'billow', block=[R('Indexes', 1, 3), R('Vertices', 0., 0., 0.5, 1., 0., -2.)]), *links])
    red = connect(add('Material', 'red', '', [
        Property('Diffuse', 'Vector3D', 'A', 1., 0.5, 0.), Property('Shininess', 'double', 'A', 17.)],
        [R('ShadingModel', 'phong'), R('MultiLayer', 0)]), flag)
    connect(add('Material', 'grey', '', [Property('Opacity', 'double', 'A', 0.75)], [R('ShadingModel', 'lambert')]), flag)
    texture = connect(add('Texture', 'stripes', 'TextureVideoClip', [], [
        R('Media', 'Video::stripes'), R('FileName', '/maps/stripes.tif'), R('RelativeFilename', 'stripes.tif'),
        R('Cropping', 1, 2, 3, 4), R('ModelUVScaling', 2., 0.5)]), red, 'DiffuseColor')
    connect(add('Video', 'stripes', 'Clip', [Property('Path', 'XRefUrl', '', '/maps/stripes.tif')], [
        R('Filename', '/maps/stripes.tif'), R('RelativeFilename', 'stripes.tif')]), texture)

    node('sun', stage, 'Light', [*place(0., 9., 0.), Property('Intensity', 'Intensity', 'A+', 33.),
                                 Property('LightType', 'enum', '', 1)])
    eye = node('eye', 'Model::Scene', 'Camera', [*place(0., 0., 5.), Property('FarPlane', 'double', '', 750.)], [
        R('Position', 1., 2., 3.), R('Up', 0., 1., 0.), R('LookAt', 0., 0., 1.)])
    connect(flag, eye, 'LookAtProperty')
    seam = node('seam', flag, 'NurbsCurve')
    connect(add('Geometry', 'seam', 'NurbsCurve', body=[
        R('Order', 2), R('Dimension', 3), R('Form', 'Open'), R('Rational', 0),
        R('Points', 0., 0., 0., 1., 1., 0., 0., 1.), R('KnotVector', 0., 0., 2., 2.)]), seam)
    add('Pose', 'bound', 'BindPose', body=[R('Type', 'BindPose'), R('NbPoseNodes', 2)] + [
        R('PoseNode', block=[R('Node', bone), R('Matrix', *moved(2., 1. + 8 * i, 0., 2.))])
        for i, bone in enumerate([pole, tip])])
    puppet = add('Constraint', 'puppet', 'Character', body=[
        R('REFERENCE', block=[R('NAME', 'stage'), R('TOFFSETY', 2.5)]),
        R('NECK', block=[R('LINK', 'Neck2', block=[R('SOFFSETZ', 3.), R('PARENTROFFSETX', 90.)])])])
    connect(tip, puppet, 'Neck2Link')

    still = ((0, 0.),)
    wave = [R('Model', pole, block=[R('Version', 1.1), make_moves(
                ('T', (((0, 1.), (2, 5.)), ((0, 0.), (2, -1.)), still)))]),
            R('Model', 'Model::sun', block=[R('Version', 1.1), R('Channel', 'Intensity', block=make_keys((0, 8.), (3, 4.)))]),
            R('Material', red, block=[R('Version', 1.1), R('Channel', 'DiffuseColor', block=[
                R('Channel', axis, block=make_keys((0, 0.25), (1, i / 2))) for i, axis in enumerate('XYZ')])])]
    rest = [R('Model', flag, block=[R('Version', 1.1), make_moves(('T', (((0, 6.), (1, 7.)), still, still)))])]
    span = [R('LocalTime', Long(0), Long(3 * SECOND)), R('ReferenceTime', Long(0), Long(3 * SECOND))]

    kinds = list(dict.fromkeys(record.name for record in objects))
    definitions = [R('ObjectType', kind, block=[R('Count', sum(r.name == kind for r in objects))]) for kind in kinds]
    return [R('Definitions', block=[R('Version', 100), R('Count', len(objects)), *definitions]),
            R('Objects', block=objects), R('Connections', block=connections),
            R('Takes', block=[R('Current', 'wave'), R('Take', 'rest', block=[*span, *rest]),
                              R('Take', 'wave', block=[R('FileName', 'wave.tak'), *span])]),
            R('Version5', block=[R('AmbientRenderSettings', block=[R('AmbientLightColor', 0.25, 0., 0.5, 1.)])])], wave


def write(name, form, seed):
    random.seed(int(seed))
    scene, wave = make_scene()
    for path, records in (name, scene), (os.path.join(os.path.dirname(name), 'wave.tak'), wave):
        records = [R('ZEMHeaderExtension', block=[R('ZEMHeaderVersion', 1003), R('ZEMVersion', 6100),
                                                  R('Creator', 'another program')]), *shuffled(records, PLACED)]
        with open(path, 'wb') as file:
            if form == 'text':
                file.write(('; ZEM 6.1.0 project file\n\n' + as_text(records)).encode())
            else:
                file.write(as_binary(records, '>' if form == 'big' else '<', 6100))


# Reading a file

IN_NODES = {**dict.fromkeys(['Mesh', 'Nurb', 'Patch'], 'Geometry'), **dict.fromkeys(
    ['Null', 'Marker', 'OpticalMarker', 'FKEffector', 'IKEffector', 'Root', 'Limb', 'LimbNode', 'Effector', 'Light',
     'Camera', 'CameraSwitcher', 'LodGroup', 'Optical'], 'NodeAttribute')}
# Properties in the record of a node that belong to its attribute. Newer files mark them with the letter "N" instead.
OF_ATTRIBUTES = ['Size', 'Intensity', 'LightType', 'FarPlane']
OLD_MATERIALS = {'Diffuse': ('DiffuseColor', 'DiffuseFactor'), 'Shininess': ('ShininessExponent', ''),
                 'Opacity': ('TransparencyFactor', '')}


def list_properties(record, is_of_attribute=None):
    for layout, skipped in ('Properties60', 2), ('Properties70', 3):
        properties = record.one(layout).all('Property')
        has_letters = any('N' in p.values[skipped] for p in properties)
        for p in properties:
            name, letters = p.values[0], p.values[skipped]
            belongs = 'N' in letters if has_letters else name in OF_ATTRIBUTES
            if is_of_attribute in (None, belongs):
                kind = 'XRefUri' if p.values[1] in ('BaseURI', 'XRefUrl') else p.values[1]
                yield R('P', name, kind, '', letters.replace('N', ''), *p.values[skipped + 1:], block=p.block)


def list_old_properties(material):
    """Converts the properties of an old material to those of version 7."""
    for p in list_properties(material):
        if p.values[0] in OLD_MATERIALS:
            name, factor = OLD_MATERIALS[p.values[0]]
            values = [1. - p.values[4]] if name == 'TransparencyFactor' else p.values[4:]
            yield P(name, '', '', *values)
            if factor:
                yield P(factor, '', '', 1.)


def renew(file):
    """Converts a file to records of version 7. In these, objects have ids, and the attributes of nodes are separate
    objects."""
    objects, connections, kinds, attributes = [], [], {}, {}
    ids = {'Model::Scene': 0}

    def add(record, kind, full_name, sub_type, properties):
        own = len(objects) + 1
        kinds[own] = kind
        ids.setdefault(full_name or own, own)
        name = full_name.split('::', 1)[-1]
        if kind.startswith('AnimationCurve'):
            # Curves often have equal names, so files of version 6 add "_ncl1_" and a number.
            name = name.split('_ncl1_')[0]
        block = [r for r in record.block if not r.name.startswith('Properties')]
        objects.append(R(kind, own, f'{kind}::{name}', sub_type,
                         block=[*block, R('Properties70', block=list(properties))]))
        return own

    def connect(source, destination, *name):
        connections.append(R('C', 'OP' if name else 'OO', source, destination, *name))
        return source

    for record in file.one('Objects').block:
        if record.name == 'SceneInfo':
            continue
        if not record.values:
            objects.append(R(record.name, block=[R('Properties70', block=list(list_properties(record)))]))
            continue
        kind, (full_name, sub_type) = record.name, record.values[:2]
        is_old = kind == 'Material' and record.get('Version', 100)[0] < 102
        properties = list_old_properties(record) if is_old else list_properties(record, False if kind == 'Model' else None)
        own = add(record, kind, full_name, sub_type, properties)
        if kind != 'Model' or sub_type not in IN_NODES:
            continue
        name = record.get('NodeAttributeName', '')[0]
        is_none = [p for p in list_properties(record) if p.values[0] == 'DefaultAttributeIndex' and p.values[4] < 0]
        if name.endswith('::') or not name or name not in ids:
            if is_none and not name:
                continue
            attribute = add(record, IN_NODES[sub_type], '' if name.endswith('::') else name, sub_type,
                            list_properties(record, True))
            skin = record.all('Link') and connect(
                add(R('', block=[R('Link_DeformAcuracy', 50.)]), 'Deformer', '', 'Skin', []), attribute)
            for link in record.all('Link'):
                cluster = connect(add(link, 'Deformer', '', 'Cluster', []), skin)
                connect(ids[link.values[0]], cluster)
        else:
            attribute = ids[name]
        attributes[own] = connect(attribute, own)

    for code, *ends in (record.values for record in file.one('Connections').all('Connect')):
        if code not in ('OO', 'OP') or ends[0] not in ids or ends[1] not in ids:
            continue
        source, destination = ids[ends[0]], ids[ends[1]]
        if code == 'OO' and kinds.get(source) in ('Deformer', 'GeometryWeightedMap'):
            destination = attributes.get(destination, destination)
        connect(source, destination, *ends[2:])
    for pose in (r for r in objects if r.name == 'Pose'):
        for entry in pose.all('PoseNode'):
            entry.one('Node').values = [ids[entry.get('Node')[0]]]
    types = dict.fromkeys(r.name for r in objects if r.values)
    return R('', block=[R('Objects', block=objects), R('Connections', block=connections), file.one('Version5'),
                        R('Definitions', block=[R('ObjectType', kind, block=[]) for kind in types])])


if __name__ == '__main__':
    sys.stdout.reconfigure(encoding='utf-8')
    if sys.argv[1] == 'write':
        write(*sys.argv[2:])
    else:
        facts(renew(read_file(sys.argv[2])))
