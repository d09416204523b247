"""Checks a file against the schema of Collada 1.4.1, which also requires unique ids."""

import importlib.util
import os
import pathlib
import subprocess
import sys
import tempfile

schemas = pathlib.Path(importlib.util.find_spec("collada").origin).parent / "resources"
with tempfile.TemporaryDirectory() as folder:
    # The schema refers to this URL. The catalog says which local file to read instead.
    catalog = pathlib.Path(folder, "catalog.xml")
    catalog.write_text(f"""<catalog xmlns='urn:oasis:names:tc:entity:xmlns:xml:catalog'>
        <system systemId='http://www.w3.org/2001/03/xml.xsd' uri='{(schemas / "xsd.xml").as_uri()}'/></catalog>""")
    check = ["xmllint", "--huge", "--nonet", "--noout", "--schema", schemas / "schema-1.4.1.xml", sys.argv[1]]
    sys.exit(subprocess.call(check, env={**os.environ, "XML_CATALOG_FILES": str(catalog)}))
