"""Builds the HTML reference from the installed headers, the documents and the examples: see scripts/reference.

Doxygen reads changed copies of these files. The changes keep the number of each line, so that the line numbers in
Doxygen's warnings are right for the original files too.
"""
import html
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
from xml.etree import ElementTree

HERE = pathlib.Path(__file__).resolve().parent
ROOT = HERE.parents[1]
OUTPUT = ROOT / 'build/reference'
NAMESPACE = 'zemsdk_vq_infra'


def list_installed_headers():
    """Returns the paths of the installed headers. The conditions must be the same as in CMakeLists.txt."""
    return [path for path in sorted((ROOT / 'zemfilesdk').rglob('*.h'))
            if not path.name.endswith('_p.h') and (path.parent.name != 'platform' or path.name == 'registry.h')]


def read_topics(text):
    """Returns the start page, the definitions of the topics, and a dictionary that assigns headers to topics.

    In start.md, each topic ends with a paragraph that starts with `Headers:`. This paragraph lists the paths of the
    headers, or the start of their paths. These paths are the keys of the dictionary, and the ids of the topics are the
    values.
    """
    definitions = []
    topics = {}

    def end_topic(match):
        title, content, paths = match.groups()
        topic = 'topic_' + re.sub(r'\W+', '_', title.lower())
        definitions.append(f'/** @defgroup {topic} {title} */\n')
        topics.update((path, topic) for path in paths.split())
        return f'## {title}\n{content}[All classes for this topic](@ref {topic})\n' + '\n' * paths.strip().count('\n')

    page = re.sub(r'^## (.*)\n((?:(?!## |Headers:).*\n)*)Headers:((?:.+\n)+)', end_topic, text, flags=re.M)
    page = re.sub(r'`([KZ]\w+(::\w+)?|\w+wxs)`', r'[\1](@ref \1)', page)
    return page, definitions, topics


def add_headings(text, indent):
    """Turns `//` comments after an empty line into headings for the declarations that follow.

    If an empty line follows the comment, the heading applies until the next heading, otherwise until the next empty
    line. `indent` is the indentation of the declarations: four spaces for members of a class, none for the namespace.
    """
    start = r'(template.*> *)?(class|struct|public|protected)\b' if indent else 'namespace'
    end = '}|private:' if indent else '}  //'
    mark = '//heading '

    def join(match):
        lines = match[0].splitlines()
        return '\n' * (len(lines) - 1) + mark + ' '.join(line.strip(' /') for line in lines) + '\n'

    lines = re.sub(rf'(?<=\n\n|[:{{]\n)({indent}//(?!/| clang-format).*\n)+', join, text).split('\n')
    in_scope = False
    section = heading = ''  # `section` applies again when `heading` ends at an empty line
    for i, line in enumerate(lines):
        close = '/** @} */ ' if heading else ''
        if line.startswith(mark):
            lines[i] = ''
            is_section = not lines[i + 1]
            if in_scope and (is_section or indent):
                title, _, details = line[len(mark):].partition('. ')
                heading = title.rstrip('.').replace('`', '')
                section = heading if is_section else section
                lines[i - 1] += f' {close}/*! @name {heading}'
                lines[i] = f'{details} */ /** @{{ */'
        elif re.match(start, line) or re.match(end, line):
            in_scope = bool(re.match(start, line))
            section = heading = ''
            lines[i] = close + line
        elif not line and heading != section:
            heading = section
            lines[i] = close + (heading and f'/*! @name {heading} */ /** @{{ */')
    return '\n'.join(lines)


def convert_header(text, topic):
    """Returns a copy of a header for Doxygen, with headings and a topic, but without the namespace.

    With the namespace, every name in the reference would start with it.
    """
    # Remove forward declarations and friends, because Doxygen would show them too.
    text = re.sub(r'^ *(template.*\n)?((class|struct) \w+|friend [^;{\\]+);', lambda match: '\n' * match[0].count('\n'),
                  text, flags=re.M)
    text = add_headings(add_headings(text, ' ' * 4), '')
    text = re.sub(rf'^(namespace {NAMESPACE} {{|}}  // namespace {NAMESPACE}$)', '', text, flags=re.M)
    text = re.sub(rf'(::)?\b{NAMESPACE}::', '', text)
    return text.replace('#pragma once', f'/** @addtogroup {topic} */ /** @{{ */', 1) + '/** @} */\n'


def convert_document(text, name):
    """Converts the links in a document to links between the pages of the reference.

    Returns the converted text, and a list of the headings and the bold terms with their addresses.
    """
    anchors = {}
    terms = []

    def add_anchor(title):
        anchor = name + '-' + re.sub(r'[^\w -]', '', title.lower()).replace(' ', '-')
        anchors[anchor] = anchors.get(anchor, -1) + 1
        if anchors[anchor]:
            anchor += f'-{anchors[anchor]}'
        terms.append((title.replace('`', ''), f'{name}.html#{anchor}'))
        return anchor

    def convert_link(match):
        label, file, heading = match.groups()
        path = pathlib.Path(file or name)
        if path.suffix == '.h':
            return label
        target = (path.name if path.suffix == '.cpp' else path.stem) + heading.replace('#', '-')
        line_break = ''.join(re.findall(r'\n *', label))  # Doxygen needs the label on one line
        return f'{line_break}[{" ".join(label.split())}](@ref {target})'

    def convert(part):
        part = re.sub(r'\[([^]]+)\]\((?!http)([^)#]*)((?:#[^)]+)?)\)', convert_link, part)
        part = re.sub(r'^- (?=\*\*([^*\n]+)\*\*)', lambda m: f'- @anchor {add_anchor(m[1])} ', part, flags=re.M)
        part = re.sub(r'\*\*(.+?)\*\*', r'<b>\1</b>', part, flags=re.S)  # Doxygen has trouble with `**` before code
        part = re.sub(r'^(##+ (.*))$', lambda m: f'{m[1]} {{#{add_anchor(m[2])}}}', part, flags=re.M)
        return re.sub(r'^(# .*)$', rf'\1 {{#{name}}}', part, flags=re.M)

    parts = re.split('(```.*?```)', text, flags=re.S)
    return ''.join(part if part.startswith('```') else convert(part) for part in parts), terms


def write_layout(path):
    """Writes a layout file for Doxygen, in which class pages start with the description and the functions."""
    subprocess.run(['doxygen', '-l', path], check=True)
    layout = ElementTree.parse(path)
    page = layout.find('class')
    page.find('briefdescription').set('visible', 'no')  # the description repeats it
    page.find('detaileddescription').set('title', 'Description')
    members = page.find('memberdecl')
    for parent, name in ((page, 'detaileddescription'), (members, 'membergroups'), (members, 'publicmethods'),
                         (members, 'publicstaticmethods')):
        section = parent.find(name)
        parent.remove(section)
        parent.insert(0, section)
    layout.write(path)


def find_undescribed_classes(xml):
    """Returns a message for each class without a description."""
    paths = [path for kind in ('class', 'struct', 'union') for path in sorted(xml.glob(kind + '*.xml'))]
    records = [ElementTree.parse(path).find('compounddef') for path in paths]
    classes = [record for record in records if record.get('kind') != 'file']
    messages = [] if classes else ['Doxygen has found no classes']
    for record in classes:
        if record.get('prot') != 'private' and record.find('briefdescription/para') is None:
            location = record.find('location')
            messages.append(f'{location.get("file")}:{location.get("line")}: error: '
                            f'{record.findtext("compoundname")} has no description')
    return messages


def extend_search(terms):
    """Extends the search box: it finds names by each of their words, and also finds the terms in the documents.

    By default, it finds a name only by its start, which is "Get" for many functions.
    """
    folder = OUTPUT / 'search'
    letters = re.search('0: "(.*)"', (folder / 'searchdata.js').read_text())[1]
    paths = {letter: folder / f'all_{i:x}.js' for i, letter in enumerate(letters)}
    data = ''.join(path.read_text() for path in paths.values())
    items = re.findall(r"^  \['\w+',(\['(.+?)',\['\.\./(.+?)',.*\])\],?$", data, flags=re.M)
    if len(items) != data.count("\n  ['") or not items:
        sys.exit('The search data of this version of Doxygen has an unknown form')
    known = {address for _, _, address in items}
    items = {(content, html.unescape(name)) for content, name, _ in items if not re.match('~|.*&lt; ', name)}
    for term, address in terms:
        if address not in known:
            items.add((f"['{html.escape(term)}',['../{address}',1,'']]", term))

    def get_rank(item):
        """Returns the sort key of an item: members come last, and short names before long ones."""
        content, name = item
        return not re.search(r"\.html(#\w+-.*)?'", content), len(name), item

    results = {letter: [] for letter in letters}
    for content, name in sorted(items, key=get_rank):
        for start in re.finditer(r'\b\w|(?<=[a-z])[A-Z]|(?<=[A-Z])[A-Z](?=[a-z])', name):
            key = re.sub('[^a-z0-9]', lambda m: f'_{ord(m[0]):02x}', name[start.start():].lower())
            if key[0] in results:
                entries = results[key[0]]
                entries.append(f"  ['{key}_{len(entries)}',{content}]")
    for letter, path in paths.items():
        path.write_text('var searchData=\n[\n' + ',\n'.join(results[letter]) + '\n];\n')


def main():
    page, definitions, topics = read_topics((HERE / 'start.md').read_text())
    terms = []
    shutil.rmtree(OUTPUT, ignore_errors=True)
    OUTPUT.mkdir(parents=True)
    with tempfile.TemporaryDirectory() as folder:
        sources = pathlib.Path(folder, 'sources')
        (sources / 'docs/reference').mkdir(parents=True)
        (sources / 'docs/reference/start.md').write_text(page)
        for header in list_installed_headers():
            path = str(header.relative_to(ROOT / 'zemfilesdk'))
            starts = [start for start in topics if path.startswith(start)]
            if not starts:
                sys.exit(f'zemfilesdk/{path}:1: error: add the header to a topic in docs/reference/start.md')
            copy = sources / 'zemfilesdk' / path
            copy.parent.mkdir(parents=True, exist_ok=True)
            copy.write_text(convert_header(header.read_text(), topics[max(starts, key=len)]))
        for document in sorted((ROOT / 'docs').glob('*.md')):
            text, document_terms = convert_document(document.read_text(), document.stem)
            (sources / 'docs' / document.name).write_text(text)
            terms += document_terms
        examples = [f'/** @example {path.name} */\n' for path in sorted((ROOT / 'examples').glob('*.cpp'))]
        (sources / 'topics.dox').write_text(''.join(definitions + examples))
        write_layout(f'{folder}/layout.xml')
        configuration = (HERE / 'Doxyfile').read_text() + f"""
OUTPUT_DIRECTORY = "{OUTPUT}"
XML_OUTPUT = "{folder}/xml"
EXAMPLE_PATH = "{ROOT / 'examples'}"
HTML_EXTRA_STYLESHEET = "{HERE / 'style.css'}"
LAYOUT_FILE = "{folder}/layout.xml"
"""
        doxygen = subprocess.run(['doxygen', '-'], cwd=sources, input=configuration, stderr=subprocess.PIPE, text=True)
        problems = list(dict.fromkeys(doxygen.stderr.replace(f'{sources}/', '').splitlines()))  # without duplicates
        problems += find_undescribed_classes(pathlib.Path(folder, 'xml'))
    if problems or doxygen.returncode:
        sys.exit('\n'.join(problems) or 'Doxygen failed')
    extend_search(terms)
    print(f'Open {OUTPUT}/index.html')


main()
