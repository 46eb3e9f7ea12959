"""judge.py FILE EXPRESSION: reads a workbook with xlrd, and prints what the expression says about it."""
import struct
import sys

import xlrd

book = xlrd.open_workbook(sys.argv[1], formatting_info=True)
sheet = book.sheet_by_index(0)


def show(cell):
    """Texts are quoted, so that they can't be taken for numbers or dates."""
    if cell.ctype == xlrd.XL_CELL_DATE:
        return str(xlrd.xldate_as_datetime(cell.value, book.datemode)).removesuffix(" 00:00:00")
    if cell.ctype == xlrd.XL_CELL_NUMBER:
        return f"{cell.value:g}"
    return f"'{cell.value}'" if cell.ctype == xlrd.XL_CELL_TEXT else str(cell.value)


def row(number, of=sheet):
    return "|".join(map(show, of.row(number))).rstrip("|")


def rows():
    return " / ".join(map(row, range(sheet.nrows)))


def cells():
    """Those with a value, in reading order."""
    return [cell for r in range(sheet.nrows) for cell in sheet.row(r) if cell.value != ""]


def find(value):
    return next((r, c) for r in range(sheet.nrows) for c in range(sheet.ncols) if sheet.cell_value(r, c) == value)


def style(value):
    return book.xf_list[sheet.cell_xf_index(*find(value))]


def font(value):
    return book.font_list[style(value).font_index]


def code(value):
    return book.format_map[style(value).format_key].format_str


def height(value):
    """Of its cell in twips, with those that are merged with it."""
    row, column = find(value)
    last = next((r2 for r1, r2, c1, _ in sheet.merged_cells if (r1, c1) == (row, column)), row + 1)
    return sum(sheet.rowinfo_map[r].height for r in range(row, last))


def width(value):
    """Of its cell in twips, with those that are merged with it."""
    row, column = find(value)
    last = next((c2 for r1, _, c1, c2 in sheet.merged_cells if (r1, c1) == (row, column)), column + 1)
    return sum(sheet.colinfo_map[c].width * 105 // 256 for c in range(column, last))


def widths():
    """In tenths of an inch."""
    return [round(column.width * 105 / 256 / 144) for _, column in sorted(sheet.colinfo_map.items())]


def start(column):
    """In tens of twips."""
    return round(sum(sheet.colinfo_map[c].width for c in range(column)) * 105 / 2560)


def edges(side):
    """Where cells have a line at their left or at their right, in tens of twips."""
    return sorted({start(c + (side == "right")) for r in range(sheet.nrows) for c in range(sheet.ncols)
                   if getattr(book.xf_list[sheet.cell_xf_index(r, c)].border, side + "_line_style")})


def lines():
    """Where the lines across begin and end, in tens of twips."""
    drawn = ([c for c in range(sheet.ncols) if getattr(book.xf_list[sheet.cell_xf_index(r, c)].border, side)]
             for r in range(sheet.nrows) for side in ("top_line_style", "bottom_line_style"))
    return [(start(columns[0]), start(columns[-1] + 1)) for columns in drawn if columns]


def records(*wanted):
    """xlrd reads neither formulas nor pictures."""
    document = xlrd.compdoc.CompDoc(open(sys.argv[1], "rb").read())
    stream, at = document.get_named_stream("Workbook"), 0
    while at < len(stream):
        kind, length = struct.unpack_from("<HH", stream, at)
        if kind in wanted:
            yield stream[at + 4:at + 4 + length]
        at += 4 + length


def formulas():
    calls = (struct.unpack_from("<xHxHHB", body, 22) for body in records(0x06))
    return [f"{function}:{chr(65 + column)}{first + 1}-{last + 1}" for function, first, last, column in calls]


def pictures():
    """How many are placed, and how many are stored. Long records go on in CONTINUE records."""
    return len(list(records(0x5D))), b"".join(records(0xEB, 0x3C)).count(b"\x89PNG")


def end_of_picture():
    """The column in which it ends, and how many 1024ths of that it covers."""
    drawing = b"".join(records(0xEC))
    return struct.unpack_from("<10x2H", drawing, drawing.index(b"\x10\xf0\x12\0\0\0") + 6)


print(eval(sys.argv[2]), end="")
