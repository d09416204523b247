"""Prints the content of a Collada file as another library reads it.

First, prints a line for each polygon: its material, the image of its diffuse texture, and the global position
and the UV of each corner. Then prints a line for each camera and light with its position and direction, and a
line for each skin with the positions of its deformed points.
"""

import sys

import collada
import numpy


def numbers(values):
    return ",".join(f"{round(float(value), 3) + 0:g}" for value in values)


def find_uv_set(primitive, channel):
    """Returns the index of the UV set for a texture, which refers to it by the name `channel`."""
    semantic, number = primitive.inputmap[channel]
    return [source[3] for source in primitive.original.sources[semantic]].index(number)


document = collada.Collada(sys.argv[1])
for geometry in document.scene.objects("geometry"):
    for primitive in geometry.primitives():
        material = primitive.material
        texture = material.effect.diffuse if material else None
        if not isinstance(texture, collada.material.Map):
            texture = None
        image = texture.sampler.surface.image.path if texture else "none"
        for polygon in primitive.polygons():
            corners = [numbers(point) for point in polygon.vertices]
            if texture:
                uvs = polygon.texcoords[find_uv_set(primitive, texture.texcoord)]
                corners = [f"{corner}/{numbers(uv)}" for corner, uv in zip(corners, uvs)]
            print(material.id if material else "none", image, *corners)


def find_joints(nodes, above):
    joints = {}
    for node in nodes:
        if isinstance(node, collada.scene.Node):
            world = above @ node.matrix
            joints[node.xmlnode.get("sid")] = world
            joints.update(find_joints(node.children, world))
    return joints


for kind in ("camera", "light"):
    for item in document.scene.objects(kind):
        vectors = [getattr(item, name, None) for name in ("position", "direction")]
        print(kind, *[numbers(vector) for vector in vectors if vector is not None])
joints = find_joints(document.scene.nodes, numpy.identity(4))
for skin in document.scene.objects("controller"):
    points = []
    for point, influences in zip(skin.skin.geometry.primitives[0].vertex, skin.index):
        bound = skin.skin.bind_shape_matrix @ [*point, 1]
        moved = numpy.zeros(4)
        for joint, weight in influences:
            name = skin.getJoint(joint)
            moved += skin.getWeight(weight)[0] * (joints[name] @ skin.joint_matrices[name] @ bound)
        points.append(numbers(moved[:3] / moved[3]))
    print("skin", *points)
