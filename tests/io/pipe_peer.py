#!/usr/bin/env python3
"""Acts as the other process of a message pipe, without using the library.

Usage: pipe_peer.py client|server FOLDER NAME

Prints the first message that it receives, and sends it back with "south" replaced by "north". Then exits after sending
only half of another message.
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
python = sys.executable or 'python3'  # sys.executable is empty if PATH isn't set.
records = subprocess.run([python, walker, '/dev/stdin'], input=message, stdout=subprocess.PIPE, check=True)
for record, value, text in re.findall(r"^(ClassName|Property): S b'(.*?)'(?:, S b'(.*)')?$",
                                      records.stdout.decode(), re.MULTILINE):
    print(record, value, base64.b64decode(text, validate=True), flush=True)

answer = struct.pack('=I', length) + message.replace(base64.b64encode(b'south\0'), base64.b64encode(b'north\0'))
# Send the first bytes separately, so that the other process has to wait for the rest.
for byte in answer[:6]:
    pipe.sendall(bytes([byte]))
    time.sleep(0.005)
pipe.sendall(answer[6:] + answer[:length // 2])
os._exit(0)
