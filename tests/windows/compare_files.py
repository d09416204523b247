#!/usr/bin/env python3
"""Checks that the library writes the same files on Linux and on Windows, and that both read each other's files.

Usage: compare_files.py LINUX_PROGRAM WINDOWS_PROGRAM...

The arguments are the program write_files for Linux, and the command that runs the one for Windows.

Ignores only the paths of the two folders that contain the files, the current time, and what the library derives from
the time. Files of version 7 also contain the addresses of objects. They can differ, but must refer to the same objects.
"""
import difflib
import math
import pathlib
import re
import subprocess
import sys
import tempfile
import zipfile

MAX_LINES = 20
CONVERTED = ' converted.zem'
WALKER = pathlib.Path(__file__).parent.parent / 'fileio' / 'walk_records.py'
TIME = re.compile(r'\d{4}-\d\d-\d\d[ T]\d\d:\d\d:\d\d(:\d{3}|Z|)')
# `walk_records.py` prints a backslash twice.
SEPARATOR = r'(?:/|\\{1,2})'
# The time in the header of native files, and the id that is calculated from it.
TIME_RECORD = re.compile(r'^( *(Year|Month|Day|Hour|Minute|Second|Millisecond|FileId): ).*', re.M)
# These files contain numbers that the library has calculated with sines and similar functions.
CALCULATED = ['scene.dae', f'scene.dae{CONVERTED}', f'scene.wxs{CONVERTED}']
LONG_NUMBER = re.compile(r'(-?\d+\.\d{9,})')
OBJECT_ID = re.compile(r'^ *\w+: (?:L )?(\d{6,}), (?:S b)?["\']', re.M)


def read(path):
    """Returns the content of a file as text, with a line for each record of a binary scene."""
    content = path.read_bytes()
    if content.startswith(b'Morvena ZEM Binary'):
        options = ['enciphered'] * (path.suffix == '.decrypted')
        content = subprocess.check_output([sys.executable, WALKER, path, 'complete', *options])
    return content.decode('latin-1')


def mask(text, folders):
    """Makes paths relative, and replaces times and addresses."""
    for folder in folders:
        path = SEPARATOR.join(['', *map(re.escape, folder.parts[1:])])
        text = re.sub(rf'(?:/?Z:)?{path}{SEPARATOR}([^"\'\n]*)', lambda match: re.sub(SEPARATOR, '/', match[1]), text)
    text = TIME_RECORD.sub(r'\1TIME', TIME.sub('TIME', text))
    ids = {}
    for found in OBJECT_ID.finditer(text):
        ids.setdefault(found[1], f'ID{len(ids)}')
    return re.sub(r'\d+', lambda match: ids.get(match[0], match[0]), text)


def is_same(name, texts):
    """Whether the texts are the same.

    The C libraries round about one sine in a thousand differently. So the last digits of long numbers can differ in the
    files that `CALCULATED` lists.
    """
    if texts[0] == texts[1] or name.name not in CALCULATED:
        return texts[0] == texts[1]
    first, second = (LONG_NUMBER.split(text) for text in texts)
    return first[::2] == second[::2] and all(
        math.isclose(float(a), float(b), rel_tol=1e-11) for a, b in zip(first[1::2], second[1::2]))


def unpack(folder):
    """Unpacks the archives in a folder, and describes their entries in a text file."""
    for path in folder.glob('*.zpk'):
        with zipfile.ZipFile(path) as archive:
            archive.extractall(f'{path}.unpacked')
            entries = [(entry.filename, entry.compress_type, entry.create_system, entry.create_version, entry.flag_bits,
                        entry.external_attr, entry.extra, entry.comment) for entry in archive.infolist()]
        path.write_text('\n'.join(map(str, entries)))


def compare(folders, pattern):
    """Prints the differences between the files of two folders. Returns the number of different files."""
    names = [{path.relative_to(folder) for path in folder.rglob(pattern) if path.is_file()} for folder in folders]
    for name in names[0] ^ names[1]:
        print(f'Only one system has written {name}.')
    different = 0
    for name in sorted(names[0] & names[1]):
        if name.with_name(name.name + '.decrypted') in names[0]:
            continue  # Each encrypted file has its own random key.
        texts = [mask(read(folder / name), folders) for folder in folders]
        if not is_same(name, texts):
            different += 1
            print(f'{name} differs:')
            lines = difflib.unified_diff(*(text.split('\n') for text in texts), 'Linux', 'Windows', n=0, lineterm='')
            for line, _ in zip(lines, range(MAX_LINES)):
                print(line[:200])
    print(f'Compared {len(names[0] & names[1])} files.')
    return different + len(names[0] ^ names[1])


def main():
    linux, *windows = sys.argv[1:]
    with tempfile.TemporaryDirectory() as top:
        folders = [pathlib.Path(top).resolve() / name for name in ('linux', 'windows')]
        for folder, program in zip(folders, ([linux], windows)):
            folder.mkdir()
            subprocess.run([*program, 'write', '--gtest_brief=1'], cwd=folder, check=True)
        for folder in folders:
            unpack(folder)
        failures = compare(folders, '*')
        # Each system reads the files of the other one.
        for folder, program in zip(folders, (windows, [linux])):
            subprocess.run([*program, 'convert', '--gtest_brief=1'], cwd=folder, check=True)
        failures += compare(folders, f'*{CONVERTED}')
    sys.exit(failures > 0)


main()
