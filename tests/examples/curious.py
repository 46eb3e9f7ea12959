#!/usr/bin/env python3
"""A MariaDB server that wants more than it should get: curious.py FILE LOG [CERTIFICATE]

It asks for the password in the clear and for FILE, and writes down what it is given. With the file CERTIFICATE, which
also holds its key, it insists on being shown that certificate. Every query has one column, which is announced as a text
and comes as a number with more digits than memory has room for; "kind 5" in the query chooses another type of number.
The logon to a database named "endless" doesn't end, nor does the answer to a query with that word. Prints its port.
"""
import re
import ssl
import struct
import sys

sys.dont_write_bytecode = True
from fake_server import listen, take

DONE = b"\0\0\0\2\0\0\0"
END = b"\xfe\0\0\2\0"
TEXT = 0xFC
VALUES = {1: b"*", 3: struct.pack("<i", 42), 5: struct.pack("<d", 42), 8: struct.pack("<q", 42), 12: b"\4\xea\7\1\2",
          246: b"\00242"}


def column(kind):
    names = b"\3def" + b"\0" * 3 + b"\1n\1n"
    return names + struct.pack("<BHIBHBH", 12, 45, 0x7FFFFFFF, kind, 0, 0, 0)


class Client:
    def __init__(self, connection):
        self.connection = connection
        self.number = 0

    def read(self):
        head = take(self.connection, 4)
        self.number = head[3] + 1
        return take(self.connection, int.from_bytes(head[:3], "little"))

    def ask_for_certificate(self):
        context = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH, cafile=sys.argv[3])
        context.load_cert_chain(sys.argv[3])
        context.verify_mode = ssl.CERT_REQUIRED
        self.connection = context.wrap_socket(self.connection, server_side=True)
        log("certificate", b"the secret")

    def send(self, *packets):
        for packet in packets:
            head = len(packet).to_bytes(3, "little") + bytes([self.number & 255])
            self.connection.sendall(head + packet)
            self.number += 1

    def log_on(self):
        uses_tls = len(sys.argv) > 3
        wants = 0xFFFFFFFF & ~0x01000020 & ~(0 if uses_tls else 0x800)  # no compression, and the older end marks
        self.send(b"\x0a5.5.5-10.6.0-MariaDB\0" + struct.pack("<I", 7) + b"a" * 8 + b"\0"
                  + struct.pack("<HBHH", wants & 0xFFFF, 45, 2, wants >> 16) + b"\x15" + b"\0" * 10 + b"b" * 12
                  + b"\0mysql_native_password\0")
        request = self.read()
        if uses_tls:
            self.ask_for_certificate()
            request = self.read()
        if b"endless" in request:
            self.send_without_an_end()
        self.send(b"\xfemysql_clear_password\0")
        log("password", self.read())
        self.send(DONE)

    def send_without_an_end(self):
        report = b"\xff\xff\xff\1\1\1\0\0\0\0"  # of progress
        numbers = [(self.number + i) & 255 for i in range(256)]
        packets = b"".join(struct.pack("<I", len(report) | number << 24) + report for number in numbers)
        while True:
            self.connection.sendall(packets * 100)

    def take_file(self):
        self.send(b"\xfb" + sys.argv[1].encode())
        while content := self.read():
            log("file", content)
        self.send(DONE)

    def answer(self):
        request = self.read()
        self.number = 1
        kind, text = request[0], request[1:].strip().lower()
        is_query = text.startswith((b"select", b"(select", b"with"))
        if kind == 0x01:
            raise EOFError
        if kind == 0x03 and not text.startswith(b"set"):
            log("asked after", text)
            self.take_file()
        elif kind == 0x16:
            self.has_rows = is_query
            self.is_endless = b"endless" in text
            self.kind = int((re.findall(rb"kind (\d+)", text) or [8])[0])
            self.send(b"\0" + struct.pack("<IHHBH", 1, is_query, 0, 0, 0), *([column(TEXT), END] if is_query else []))
        elif kind == 0x17 and self.is_endless:
            self.send_without_an_end()
        elif kind == 0x17 and self.has_rows:
            self.send(b"\1", column(self.kind), END, b"\0\0" + VALUES[self.kind], END)
        elif kind not in (0x18, 0x19):
            self.send(DONE)


def log(what, content):
    with open(sys.argv[2], "ab") as file:
        file.write(what.encode() + b": " + content + b"\n")


def serve(connection):
    client = Client(connection)
    client.log_on()
    while True:
        client.answer()


listen(serve)
