#!/usr/bin/env python3
"""A PostgreSQL server that sends without an end: endless.py

It does so during the logon to a database named "endless", and otherwise in the answer to a query that names the table
"orders". Prints its port.
"""
import struct
import sys

sys.dont_write_bytecode = True
from fake_server import listen, take

NEGOTIATIONS = (80877103, 80877104)  # of encryption
CANCEL = 80877102


def message(kind, content):
    return kind + struct.pack(">I", len(content) + 4) + content


READY = message(b"Z", b"I")
ENDLESS = message(b"S", b"application_name\0x\0") * 10000


def take_sized(connection):
    return take(connection, struct.unpack(">I", take(connection, 4))[0] - 4)


def answer(statement):
    word = statement.split()[0].upper()
    if word not in (b"SELECT", b"SHOW"):
        return message(b"C", word + b"\0")
    columns = statement.count(b",") + 1
    column = b"x\0" + struct.pack(">IHIhih", 0, 0, 25, -1, -1, 0)
    return message(b"T", struct.pack(">H", columns) + column * columns) + message(b"C", word + b" 0\0")


def serve(connection):
    while (start := take_sized(connection))[:4] in [struct.pack(">I", code) for code in NEGOTIATIONS]:
        connection.sendall(b"N")
    if start[:4] == struct.pack(">I", CANCEL):
        raise EOFError
    connection.sendall(message(b"R", bytes(4)))
    is_endless = b"\0database\0endless\0" in start
    if not is_endless:
        connection.sendall(message(b"S", b"server_version\x0015.0\0") + message(b"K", bytes(8)) + READY)
    while not is_endless:
        kind = take(connection, 1)
        query = take_sized(connection).strip(b"\0")
        if kind == b"X":
            raise EOFError
        is_endless = kind != b"Q" or b"orders" in query
        if not is_endless:
            connection.sendall(b"".join(answer(part) for part in query.split(b";") if part.strip()) + READY)
    while True:
        connection.sendall(ENDLESS)


listen(serve)
