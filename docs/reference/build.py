"""Builds the HTML reference from the installed headers, the documents and the examples: see scripts/reference.

Doxygen reads copies of these files. They are changed where Doxygen would misunderstand them, but each line keeps its
number, so its warnings lead to the right place.
"""
import html
import json
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile

HERE = pathlib.Path(__file__).resolve().parent
ROOT = HERE.parents[1]
OUTPUT = ROOT / 'build/reference'
NAMESPACE = 'zemsdk_vq_infra'


def list_installed_headers():
    """Follows the install rules of CMakeLists.txt."""
    return [path for path in sorted((ROOT / 'zemfilesdk').rglob('*.h'))
            if not path.name.endswith('_p.h') and (path.parent.name != 'platform' or path.name == 'registry.h')]


def read_topics(text):
    """Returns the start page, the definitions of the topics, and the topic for each start of a path.

    In start.md, the paragraph `Headers:` ends a topic and lists where its headers are.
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


def mark_sections(lines, indent):
    """Turns each `//` comment that describes several declarations into a heading above them, on their page.

    Such a comment follows an empty line. If an empty line follows it too, the heading is for all declarations up to the
    next heading. Otherwise it is for those up to the next empty line.
    """
    is_comment = re.compile(indent + '//(?!/| clang-format)').match
    ends_scope = re.compile('(public|protected|private):|}' if indent else '(}  // )?namespace ').match
    result = []
    in_scope = not indent
    section = group = ''  # the heading that applies until the next one, and the heading in use

    def start(heading):
        nonlocal group
        closing = '/** @} */ ' if group else ''
        group = heading
        return closing + (heading and heading + ' /** @{ */')

    i = 0
    while i < len(lines):
        line = lines[i]
        follows_gap = i == 0 or not lines[i - 1].strip() or re.search('^[^ ].*[:{]$', lines[i - 1])
        i += 1
        if indent and re.match(r'(template.*> *)?(class|struct)\b[^;]*$', line):
            in_scope = True
        elif ends_scope(line):
            in_scope = not indent or line.endswith(':')
            line = start('') + line
            section = ''
        elif in_scope and follows_gap and is_comment(line):
            first = i - 1
            while is_comment(lines[i]):
                i += 1
            text = ' '.join(comment.strip(' /') for comment in lines[first:i])
            is_section = not lines[i].strip()
            if is_section:
                i += 1
            elif not indent:
                result += lines[first:i]
                continue
            has_room = i - first > 1
            title, _, details = text.partition('. ') if has_room else (text, '', '')
            title = '/** @name ' + title.rstrip('.').replace('`', '')
            result += start(title + ('\n' + details if has_room else '') + ' */').split('\n')
            result += [''] * (i - first - 2)
            if is_section:
                section = group = title + ' */'
            continue
        elif not line.strip() and group != section:
            line = start(section)
        result.append(line)
    return result + [start('')]


def mark_code(match):
    """Encloses the indented code of a comment in commands, since Doxygen overlooks code right after a summary."""
    code = match[0].rstrip('\n').replace('///     ', '///  ')
    return code.replace('///  ', '/// @code ', 1) + ' @endcode\n'


def convert_header(text, topic):
    """Assigns a header to a topic, and removes the namespace, with which every name would start."""
    text = re.sub(r'(?<=///\n)((?: *///     .*\n| *///\n(?= *///     ))+)', mark_code, text)
    text = re.sub(rf'^(namespace {NAMESPACE} {{|}}  // namespace {NAMESPACE})$', '', text, flags=re.M)
    text = re.sub(r'^(template.*(\n))?(class|struct) \w+;$', r'\2', text, flags=re.M)  # Doxygen would show them, too
    text = re.sub(rf'(::)?\b{NAMESPACE}::', '', text)
    lines = mark_sections(mark_sections(text.splitlines(), ' ' * 4), '')
    lines[0] = f'/** @addtogroup {topic} */ /** @{{ */'
    return '\n'.join(lines) + '/** @} */\n'


def convert_document(text, name, terms):
    """Makes the links of a document lead to the reference's own pages.

    Adds the headings and the bold terms, each with its address, to `terms`.
    """
    anchors = {}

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
    return ''.join(part if part.startswith('```') else convert(part) for part in parts)


def extend_search(terms):
    """Lets the search box find terms by each of their words.

    `terms` has pairs of a term and its address. Doxygen itself only finds symbols, and only by the start of their name.
    """
    letters = re.search('0: "(.*)"', (OUTPUT / 'search/searchdata.js').read_text())[1]
    entries = {letter: [] for letter in letters}
    for term, address in terms:
        for word in re.finditer(r'\b\w|(?<=[a-z])[A-Z]|(?<=[A-Z])[A-Z](?=[a-z])', term):
            key = re.sub('[^a-z0-9]', lambda m: f'_{ord(m[0]):02x}', term[word.start():].lower())
            if word.start() or ' ' in term:
                entry = [f'{key}_term{len(term)}', [html.escape(term), [f'../{address}', 1, '']]]
                entries.get(key[0], []).append(f'  {json.dumps(entry)},\n')
    for i, letter in enumerate(letters):
        path = OUTPUT / f'search/all_{i:x}.js'
        path.write_text(path.read_text().replace('[\n', '[\n' + ''.join(entries[letter]), 1))


def main():
    page, definitions, topics = read_topics((HERE / 'start.md').read_text())
    terms = []
    shutil.rmtree(OUTPUT, ignore_errors=True)
    OUTPUT.mkdir(parents=True)
    with tempfile.TemporaryDirectory() as folder:
        sources = pathlib.Path(folder)
        for header in list_installed_headers():
            path = str(header.relative_to(ROOT / 'zemfilesdk'))
            starts = [start for start in topics if path.startswith(start)]
            if not starts:
                sys.exit(f'docs/reference/start.md has no topic for zemfilesdk/{path}')
            copy = sources / 'zemfilesdk' / path
            copy.parent.mkdir(parents=True, exist_ok=True)
            copy.write_text(convert_header(header.read_text(), topics[max(starts, key=len)]))
        for document in sorted((ROOT / 'docs').glob('*.md')):
            (sources / document.name).write_text(convert_document(document.read_text(), document.stem, terms))
        (sources / 'start.md').write_text(page)
        examples = [f'/** @example {path.name} */\n' for path in sorted((ROOT / 'examples').glob('*.cpp'))]
        (sources / 'topics.dox').write_text(''.join(definitions + examples))
        configuration = (HERE / 'Doxyfile').read_text() + f'''
OUTPUT_DIRECTORY = "{OUTPUT}"
EXAMPLE_PATH = "{ROOT / 'examples'}"
HTML_EXTRA_STYLESHEET = "{HERE / 'style.css'}"
'''
        doxygen = subprocess.run(['doxygen', '-'], cwd=sources, input=configuration, stderr=subprocess.PIPE, text=True)
    problems = list(dict.fromkeys(doxygen.stderr.replace(f'{folder}/', '').split('\n')))  # each once
    classes = re.findall(r'href="((?:class|struct|union)[^"]+)"[^>]*>([^<]+)</a></td><td class="desc">(.*?)</td>',
                         (OUTPUT / 'annotated.html').read_text())
    if not classes:
        problems.append('No classes were found in annotated.html: has its form changed?')
    problems += [f'{name} has no description' for _, name, description in classes if not description]
    extend_search(sorted(((name, address) for address, name, _ in classes), key=lambda term: len(term[0])) + terms)
    if any(problems) or doxygen.returncode:
        sys.exit('\n'.join(filter(None, problems)) or 'Doxygen failed')
    print(f'Open {OUTPUT}/index.html')


main()
