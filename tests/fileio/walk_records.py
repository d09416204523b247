#!/usr/bin/env python3
"""Prints the records of a binary scene file, and checks its layout. Doesn't use the library.

Usage: walk_records.py FILE [enciphered] [complete]

By default, prints only a few items of each long array.
"""
import struct
import sys
import zlib

SCALARS = {'Z': 'b', 'Y': 'h', 'I': 'i', 'L': 'q', 'F': 'f', 'D': 'd', 'C': 'c'}
ARRAYS = {'c': 'b', 'b': '?', 'h': 'h', 'i': 'i', 'l': 'q', 'f': 'f', 'd': 'd'}
data = open(sys.argv[1], 'rb').read()
order = '>' if data[22] else '<'


def read(layout, at):
    return struct.unpack_from(order + layout, data, at)


def read_value(at):
    """Returns the value as text, and the position after the value."""
    code, at = chr(data[at]), at + 1
    if code in SCALARS:
        number, = read(SCALARS[code], at)
        return f'{code} {number}', at + struct.calcsize(SCALARS[code])
    if code in 'SR':
        length, = read('I', at)
        return f'{code} {data[at + 4:at + 4 + length]}', at + 4 + length
    count, encoding, size = *read('I', at), *struct.unpack_from('<I', data, at + 4), *read('I', at + 8)
    packed = data[at + 12:at + 12 + size]
    numbers = zlib.decompress(packed) if encoding == 1 else packed
    items = [item for item, in struct.iter_unpack(order + ARRAYS[code], numbers)]
    assert encoding < 2 and len(packed) == size and len(items) == count
    if 'complete' in sys.argv:
        shown = [*items, f'(checksum {zlib.crc32(packed)})']
    else:
        shown = items if count < 5 else [*items[:2], '...', items[-1]]
    return ' '.join([f'{code}*{count}', *['packed'] * encoding, *map(str, shown)]), at + 12 + size


def walk(at, depth=0):
    """Prints a list of records. Returns the position after the null record that ends the list."""
    while any(data[at:at + 13]):
        end, count, length = read('III', at)
        name = data[at + 13:at + 13 + data[at + 12]].decode()
        at += 13 + data[at + 12]
        values_end, values = at + length, []
        for _ in range(count):
            value, at = read_value(at)
            values.append(value)
        assert at == values_end
        print('  ' * depth + ': '.join([name, *[', '.join(values)] * bool(values)]))
        if at < end:
            at = walk(at, depth + 1)
        assert at == end
    assert len(data) >= at + 13
    return at + 13


assert data[:22] == b'Morvena ZEM Binary  \0\x1a'
print('version', *read('I', 23))
start = at = 27
if 'enciphered' in sys.argv:  # The file was encrypted, so the header has a separate list of records, followed by the key.
    start = at = walk(at) + 160
while len(data) - at >= 16:
    block = walk(at) + 16
    pad = 16 - block % 16
    distance, version = read('II', block + pad)
    assert not any(data[block:block + pad]) and not any(data[block + pad + 8:block + pad + 128])
    assert distance == (0 if at == start else block + pad - at)
    print('section', version)
    at = block + pad + 144
assert not any(data[at:])
