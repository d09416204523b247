#!/usr/bin/env python3
"""The other process at a message pipe: pipe_peer.py client|server FOLDER NAME. Knows only what is on the wire.

It prints the message that it gets, sends it back with "north" for "south", and dies in the middle of another.
"""
import base64
import glob
import os
import re
import socket
import struct
import subprocess
import sys
import time

role, folder, name = sys.argv[1:]
socket.setdefaulttimeout(60)
pipe = socket.socket(socket.AF_UNIX)
if role == 'server':
    pipe.bind(f'{folder}/draft')
    pipe.listen()
    os.rename(f'{folder}/draft', f'{folder}/{name}.{os.getpid()}.0')
    pipe, _ = pipe.accept()
else:
    end = time.monotonic() + 30
    while not (servers := glob.glob(f'{folder}/{name}.*.*')) and time.monotonic() < end:
        time.sleep(0.01)
    pipe.connect(servers[0])

stream = pipe.makefile('rb')
length, = struct.unpack('=I', stream.read(4))
message = stream.read(length)
walker = os.path.join(os.path.dirname(__file__), '..', 'fileio', 'walk_records.py')
python = sys.executable or 'python3'  # empty where there is no PATH
records = subprocess.run([python, walker, '/dev/stdin'], input=message, stdout=subprocess.PIPE, check=True)
for record, value, text in re.findall(r"^(ClassName|Property): S b'(.*?)'(?:, S b'(.*)')?$",
                                      records.stdout.decode(), re.MULTILINE):
    print(record, value, base64.b64decode(text, validate=True), flush=True)

answer = struct.pack('=I', length) + message.replace(base64.b64encode(b'south\0'), base64.b64encode(b'north\0'))
for byte in answer[:6]:
    pipe.sendall(bytes([byte]))
    time.sleep(0.005)
pipe.sendall(answer[6:] + answer[:length // 2])
os._exit(0)
