#!/usr/bin/env python3
"""The other program in its first days, when it spoke version 5.

    write FILE little|big SEED   writes the scene of oldest_scene.txt, in an order of records that SEED decides
"""
import os
import random
import sys

sys.dont_write_bytecode = True

from other_program import Long, as_binary, read_file, shuffled

# The place of these has a meaning.
PLACED = ('Model', 'Version', 'Type', 'Material', 'Link', 'LINK', 'Take', 'Channel')
TIMES = ('Key', 'LocalTime', 'ReferenceTime')


def typed(records):
    """Times are long, which a text doesn't tell."""
    for record in records:
        if record.name in TIMES:
            record.values = [Long(value) if isinstance(value, int) else value for value in record.values]
        if record.block is not None:
            typed(record.block)
    return records


def write(name, order, seed):
    random.seed(int(seed))
    scene = read_file(os.path.join(os.path.dirname(__file__), 'oldest_scene.txt'))
    with open(name, 'wb') as file:
        file.write(as_binary(shuffled(typed(scene.block), PLACED), {'big': '>', 'little': '<'}[order], 5800))


if __name__ == '__main__':
    write(*sys.argv[2:])
