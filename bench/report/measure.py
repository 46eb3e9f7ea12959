"""Measures whole reports for bench/run. Each measure_ function runs all that it compares once, one after the other, and
returns its figures by name. bench/run repeats that, so that a slow spell of the machine meets them all.
"""

import contextlib
import ctypes
import functools
import math
import os
import random
import re
import shutil
import sqlite3
import struct
import subprocess
import sys
import zlib
from pathlib import Path
from typing import NamedTuple


class Cost(NamedTuple):
    seconds: float  # of CPU time, for the whole process
    memory: float  # its peak, in MiB


def find_scratch_place():
    """Returns a folder in memory if there is room, since every export is flushed and would measure the disk."""
    needed = 1 << 30
    return "/dev/shm" if os.access("/dev/shm", os.W_OK) and shutil.disk_usage("/dev/shm").free > needed else None


def keep_font_cache(scratch):
    """Has all programs use a font cache of their own, and fills it.

    Whatever else runs on the machine can make the usual one invalid. A program that finds it so reads all fonts, which
    takes longer than 100,000 rows to PDF.
    """
    settings = re.sub("<cachedir.*?</cachedir>", "", Path("/etc/fonts/fonts.conf").read_text())
    settings = settings.replace(">conf.d<", ">/etc/fonts/conf.d<")
    own = scratch / "fonts.conf"
    own.write_text(settings.replace("</fontconfig>", f"<cachedir>{scratch}/fonts</cachedir></fontconfig>"))
    os.environ["FONTCONFIG_FILE"] = str(own)
    ctypes.CDLL("libfontconfig.so.1").FcInit()


def run_once(command):
    _, status, usage = os.wait4(os.posix_spawnp(command[0], command, os.environ), 0)
    if status != 0:
        raise subprocess.CalledProcessError(status, command)
    return Cost(usage.ru_utime + usage.ru_stime, usage.ru_maxrss / 1024)


def run_each(commands):
    return {name: run_once(command) for name, command in commands.items()}


def numbers_from(*command):
    return [float(word) for word in subprocess.check_output(command, text=True).split()]


count_by = functools.cache(numbers_from)  # for what is the same in each round


def get_sales(rows, scratch):
    database = scratch / f"sales{rows}.db"
    if not database.exists():
        subprocess.check_call([sys.executable, Path(__file__).with_name("make-data.py"), database, str(rows)])
    return database


def measure_sales(rows, programs, scratch):
    database, output = get_sales(rows, scratch), scratch / "out.pdf"
    costs = run_each({
        "plain loop": [programs / "plain-loop", database],
        "drawing": [programs / "draw-listing", database, output],
        "logo": [programs / "draw-listing", database, output, "logo"],
        "report": [programs / "sales-report", database, output],
        "counted": [programs / "sales-report", database, output, "--page-count"],
    })
    figures = {name: cost.seconds for name, cost in costs.items()}
    return figures | {"memory": max(costs["report"].memory, costs["counted"].memory)}


def measure_documents(programs, scratch):
    database = get_sales(100_000, scratch)
    commands = {name: [programs / "sales-report", database, scratch / f"out.{name}"]
                for name in ("pdf", "html", "rtf", "doc", "xls", "txt", "csv")}
    commands["cross-tab"] = [programs / "host-workloads", "cross-tab", database, scratch / "out.pdf"]
    costs = run_each(commands)
    counts = {f"{name} allocations": count_by(programs / "count-allocations", database, scratch / f"out.{name}")[0]
              for name in ("html", "rtf", "xls")}
    return counts | {name: cost.seconds for name, cost in costs.items()}


def measure_invoices(programs, scratch):
    subprocess.check_call([programs / "example-reports", scratch])
    command = programs / "host-workloads", "invoices", scratch / "invoice.rpt", scratch / "invoice.pdf"
    # The start of the programs, which `start` measures, hardly counts among 3,000 invoices.
    costs = run_each({"kept": [*command, "kept", "1000"], "tenth": [*command, "kept", "100"],
                     "opened": [*command, "opened", "3000"],
                     "plain loop": [programs / "plain-loop", scratch / "shop.db", "invoices", "3000"]})
    figures = {name: cost.seconds for name, cost in costs.items()}
    return figures | {name: figures[name] / 3 for name in ("opened", "plain loop")}


def measure_parameter(programs, scratch):
    database = get_sales(100_000, scratch)
    costs = run_each({count: [programs / "host-workloads", "parameter", database, scratch / "out.pdf", count]
                     for count in ("400", "4000")})
    return {count: cost.seconds for count, cost in costs.items()}


def measure_subreports(programs, scratch):
    database = get_sales(100_000, scratch)
    commands = {count: [programs / "host-workloads", "subreports", database, scratch / "out.pdf", count]
                for count in ("10000", "100000")}
    costs = run_each(commands | {"plain queries": [programs / "plain-loop", database, "10000"]})
    return {"memory": costs["100000"].memory, **{name: cost.seconds for name, cost in costs.items()}}


def measure_sorting(programs, scratch):
    database, output = get_sales(1_000_000, scratch), scratch / "out.pdf"
    costs = run_each({
        "engine": [programs / "host-workloads", "sorted", database, output, "engine"],
        "database": [programs / "host-workloads", "sorted", database, output, "database"],
        "groups": [programs / "host-workloads", "groups", database, output],
    })
    return {"memory": costs["groups"].memory, **{name: cost.seconds for name, cost in costs.items()}}


def measure_start(programs, scratch):
    whole, tiny = get_sales(100_000, scratch), get_sales(20, scratch)
    costs = run_each({name: [programs / "sales-report", database, scratch / "out.pdf"]
                     for name, database in (("whole", whole), ("tiny", tiny))})
    return {name: cost.seconds for name, cost in costs.items()}


def measure_first_page(programs, scratch):
    return {name: numbers_from(programs / "host-workloads", "first-page", get_sales(rows, scratch), scratch)[0]
            for name, rows in (("few", 1000), ("many", 1_000_000))}


def measure_small_reports(programs, scratch):
    output = scratch / "small"
    output.mkdir(exist_ok=True)
    command = programs / "host-workloads", "small", get_sales(1000, scratch), output
    return {"alone": numbers_from(*command, "1", "700")[0], "together": numbers_from(*command, "8", "500")[0],
            "growth": count_by(*command, "1", "10000")[1] / 1024}


def write_png(width, height, get_row):
    """Returns a PNG of RGB rows."""
    def chunk(name, content):
        body = name + content
        return struct.pack(">I", len(content)) + body + struct.pack(">I", zlib.crc32(body))

    header = struct.pack(">IIBBBBB", width, height, 8, 2, 0, 0, 0)
    rows = b"".join(b"\0" + get_row(y) for y in range(height))
    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", header) + chunk(b"IDAT", zlib.compress(rows, 1))
            + chunk(b"IEND", b""))


def make_pictures(scratch):
    """Writes 1,000 records that share 10 logos, 100 with a photo of their own, and 1,000 with a small picture each."""
    database = scratch / "pictures.db"
    if database.exists():
        return database

    def get_row(width, seed):
        shades = bytes(int(127 + 120 * math.sin(i / 211 + seed)) for i in range(width * 6))
        return lambda y: shades[3 * (y * 7 % width):][:3 * width]

    logos = [write_png(200, 100, get_row(200, seed)) for seed in range(10)]
    photos = (write_png(800, 600, get_row(800, seed)) for seed in range(100))
    noise = random.Random(0)
    small = (write_png(100, 100, lambda _: noise.randbytes(300)) for _ in range(1000))
    with contextlib.closing(sqlite3.connect(database)) as connection, connection:
        for table, pictures in ("logos", (logos[i % 10] for i in range(1000))), ("photos", photos), ("small", small):
            connection.execute(f"CREATE TABLE {table} (id INTEGER, picture BLOB)")
            connection.executemany(f"INSERT INTO {table} VALUES (?, ?)", enumerate(pictures))
    return database


def measure_pictures(programs, scratch):
    database = make_pictures(scratch)
    works = [(table, extension) for table in ("logos", "photos") for extension in ("pdf", "html", "xls", "rtf")]
    commands = {f"{table} {extension}": [programs / "host-workloads", "pictures", database, table,
                                         scratch / f"{table}.{extension}"]
                for table, extension in [*works, ("small", "xls")]}
    commands["small copied"] = [programs / "plain-loop", database, "small", scratch / "small.copy"]
    costs = run_each(commands)
    return {"memory": costs["small xls"].memory, **{name: cost.seconds for name, cost in costs.items()}}


def write_scan(side, seed, write_file):
    """Returns a square one-bit picture of what looks like lines of text."""
    noise = random.Random(seed)
    size = side // 8  # of a row; the sides are multiples of 32
    line = [b"".join(noise.choice((b"\xff", b"\xff", b"\xc3", b"\x0f", b"\x00")) for _ in range(size)) for _ in range(20)]
    blank = b"\xff" * size
    return write_file(side, b"".join(line[y % 40 // 2] if y % 80 < 40 else blank for y in range(side)))


def write_bitmap(side, rows):
    header = struct.pack("<IiiHHIIiiII", 40, side, side, 1, 1, 0, len(rows), 3780, 3780, 2, 2)
    return struct.pack("<2sIII", b"BM", 62 + len(rows), 0, 62) + header + struct.pack("<II", 0, 0xFFFFFF) + rows


def write_tiff(side, rows):
    width, height, bits, compression, meaning, start, rows_per_strip, length = 256, 257, 258, 259, 262, 273, 278, 279
    tags = ((width, side), (height, side), (bits, 1), (compression, 1), (meaning, 1), (start, 8),
            (rows_per_strip, side), (length, len(rows)))
    return (struct.pack("<2sHI", b"II", 42, 8 + len(rows)) + rows + struct.pack("<H", len(tags))
            + b"".join(struct.pack("<HHII", tag, 4, 1, value) for tag, value in tags) + bytes(4))


def make_scans(scratch):
    database = scratch / "scans.db"
    if database.exists():
        return database
    with contextlib.closing(sqlite3.connect(database)) as connection, connection:
        for table, write_file in ("bitmaps", write_bitmap), ("tiffs", write_tiff):
            connection.execute(f"CREATE TABLE {table} (id INTEGER, picture BLOB)")
            connection.executemany(f"INSERT INTO {table} VALUES (?, ?)",
                                   ((seed, write_scan(4000, seed, write_file)) for seed in range(4)))
        connection.execute("CREATE TABLE scans (scan1 BLOB, scan2 BLOB)")
        connection.execute("INSERT INTO scans VALUES (?, ?)",
                           [write_scan(8000, seed, write_bitmap) for seed in range(2)])
    return database


def measure_scans(programs, scratch):
    database = make_scans(scratch)
    workloads, output = programs / "host-workloads", scratch / "scans.html"
    costs = run_each({
        "bitmaps": [workloads, "pictures", database, "bitmaps", output],
        "tiffs": [workloads, "pictures", database, "tiffs", output],
        "libpng": [programs / "encode-scans", database, "bitmaps", scratch / "scans.png"],
        "one": [workloads, "scans", database, output, "1"],
        "two": [workloads, "scans", database, output, "2"],
    })
    memory = max(costs["bitmaps"].memory, costs["tiffs"].memory)
    return {"memory": memory, **{name: cost.seconds for name, cost in costs.items()}}


def measure_saving(programs, scratch):
    return {name: numbers_from(programs / "host-workloads", "save", get_sales(rows, scratch), scratch / "saved.rpt")[0]
            for name, rows in (("tenth", 100_000), ("whole", 1_000_000))}


def compare_csv(rows, programs, scratch):
    kinds = (("VARCHAR(60)", "customer"), ("INTEGER", "order_id"), ("DATE", "ordered_on"), ("VARCHAR(60)", "product"),
             ("DOUBLE", "amount")) * 4
    wide, output = scratch / "wide.db", scratch / "out.csv"
    subprocess.check_call(["sqlite3", wide, f"ATTACH '{get_sales(rows, scratch)}' AS source",
                           f"CREATE TABLE wide ({', '.join(f'c{i} {kind}' for i, (kind, _) in enumerate(kinds))})",
                           f"INSERT INTO wide SELECT {', '.join(column for _, column in kinds)} FROM source.sales"])
    costs = run_each({
        "shell": ["sqlite3", "-csv", wide, f".output '{output}'", "SELECT * FROM wide"],
        "export": [programs / "host-workloads", "csv", wide, output],
    })
    wide.unlink()
    output.unlink()
    return costs


def measure_csv(programs, scratch):
    tenth, whole = (compare_csv(rows, programs, scratch) for rows in (100_000, 1_000_000))
    return {"export": whole["export"].seconds, "shell": whole["shell"].seconds, "memory": whole["export"].memory,
            "memory of a tenth": tenth["export"].memory}
