#!/usr/bin/env python3
"""Prints the records of an ASCII scene file, and checks its syntax. Doesn't use the library.

Records with the name R contain raw bytes in Base64."""
import re
import subprocess
import sys

TOKEN = re.compile(r'''^[ ]*;.*|^[ ]*("[^"\n]*"|[^\s":,{}]*): |\*(\d+) \{\na: ([^}]*)\n\} |"([^"\n]*)"|([{}])|([^\s,]+)''', re.M)
ESCAPES = {'&quot;': '"', '&lf;': '\n', '&cr;': '\r'}
text = open(sys.argv[1], encoding='latin-1', newline='').read()
assert re.match(r'; ZEM \d\.\d\.\d project file\n;.*\n;.*\n; -{52}\n\n', text)

depth, record = 0, None
for token in TOKEN.finditer(text):
    name, count, numbers, string, brace, word = token.groups()
    if name is not None:
        assert token[0].startswith('    ' * depth + name)
        record = name.strip('"')
        print('\n' + '  ' * depth + record + ':', end='')
    elif count:
        items = numbers.replace('\n', '').split(',') if numbers else []
        assert len(items) == int(count)
        print(f' *{count}', *(items if len(items) < 5 else [*items[:2], '...', items[-1]]), end='')
    elif string is not None and record == 'R':
        print('', subprocess.check_output(['base64', '-d'], input=string.encode()), end='')
    elif string is not None:
        print('', re.sub('|'.join(ESCAPES), lambda escape: ESCAPES[escape[0]], string).encode('latin-1'), end='')
    elif brace:
        depth += 1 if brace == '{' else -1
        assert depth >= 0
    elif word:
        print('', ascii(word)[1:-1], end='')
assert depth == 0
print()
