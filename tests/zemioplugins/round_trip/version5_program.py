#!/usr/bin/env python3
"""Writes binary files of version 5 without the library.

    write FILE little|big SEED   writes the scene of version5_scene.txt. SEED determines the order of the records
"""
import os
import random
import sys

sys.dont_write_bytecode = True

from version7_program import Long, as_binary, read_file, shuffled

# Records whose order matters.
PLACED = ('Model', 'Version', 'Type', 'Material', 'Link', 'LINK', 'Take', 'Channel')
TIMES = ('Key', 'LocalTime', 'ReferenceTime')


def typed(records):
    """Marks times as 64-bit numbers. The text file doesn't contain the types of numbers."""
    for record in records:
        if record.name in TIMES:
            record.values = [Long(value) if isinstance(value, int) else value for value in record.values]
        if record.block is not None:
            typed(record.block)
    return records


def write(name, order, seed):
    random.seed(int(seed))
    scene = read_file(os.path.join(os.path.dirname(__file__), 'version5_scene.txt'))
    with open(name, 'wb') as file:
        file.write(as_binary(shuffled(typed(scene.block), PLACED), {'big': '>', 'little': '<'}[order], 5800))


if __name__ == '__main__':
    write(*sys.argv[2:])
