"""Translates all texts of an XLIFF file, as a translator's program would: "x" becomes "<é x>"."""
import sys

from translate.storage import factory

store = factory.getobject(sys.argv[1])
for unit in store.units:
    unit.target = "<é " + unit.source + ">"
store.save()
