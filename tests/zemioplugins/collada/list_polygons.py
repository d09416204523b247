"""Lists the polygons of a Collada document as another program sees them.

A line for each one: the material, the image of its diffuse texture, and for each corner the point in the world
and the UV.
"""

import sys

import collada


def numbers(values):
    return ",".join(f"{value:g}" for value in values)


def find_uv_set(primitive, channel):
    """The material says which of its channels is which set of the mesh."""
    semantic, number = primitive.inputmap[channel]
    return [source[3] for source in primitive.original.sources[semantic]].index(number)


document = collada.Collada(sys.argv[1])
for geometry in document.scene.objects("geometry"):
    for primitive in geometry.primitives():
        material = primitive.material
        texture = material.effect.diffuse if material else None
        if not isinstance(texture, collada.material.Map):
            texture = None
        image = texture.sampler.surface.image.path if texture else "-"
        for polygon in primitive.polygons():
            corners = [numbers(point) for point in polygon.vertices]
            if texture:
                uvs = polygon.texcoords[find_uv_set(primitive, texture.texcoord)]
                corners = [f"{corner}/{numbers(uv)}" for corner, uv in zip(corners, uvs)]
            print(material.id if material else "-", image, *corners)
