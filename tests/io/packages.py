"""Another program's view of the packages of asset libraries.

packages.py list PACKAGE               the entries, a line for each, once all of them have been read and checked
packages.py make PACKAGE [NAME FILE]...  packs files under any names; a name that ends in '/' is a folder's
"""
import sys
import zipfile

task, package, *entries = sys.argv[1:]
if task == "list":
    with zipfile.ZipFile(package) as archive:
        assert archive.testzip() is None
        assert not archive.comment
        for entry in archive.infolist():
            assert entry.compress_type == zipfile.ZIP_DEFLATED and not entry.extra and not entry.comment
            how = "pressed" if entry.compress_size < entry.file_size else "stored"
            print(entry.filename, how, "%d-%02d-%02d" % entry.date_time[:3])
else:
    with zipfile.ZipFile(package, "w") as archive:
        for name, file in zip(entries[::2], entries[1::2]):
            # The class itself makes names harmless.
            entry = zipfile.ZipInfo("x")
            entry.filename = name
            with open(file, "rb") as source:
                archive.writestr(entry, source.read())
