"""page.py FILE [THINGS]: lays RTF out as LibreOffice does, and prints which of the things its first page lacks.

Paragraphs, cells of tables in any depth and shapes behind the text all become texts, lines and colours, so it doesn't
matter how a table is written. Places are in twips from the corner of the margins, across and then down:

    'Sum' 100.. x 300           a text that begins at 100, and whose letters begin 300 below the corner
    'Sum' ..900 x 300           one that ends at 900; ~500 is the middle of a centred one, and 100..900 its whole room
    'Sum' on FF8000 up          one with this colour behind it that runs up; others run "down"
    'Sum' high 240              one in lines of this exact height
    line 0..900 x 300           a line across; "line 300 x 0..900" runs down; "dotted", "dashed" or "double" may follow
    frame 0..900 x 0..300       lines at all four sides, which may go on beyond the corners
    colour FF8000 0..900 x 0..300   as hosts give it, with blue first; "white" is none
    picture 0..900 x 0..300

The end may be left out. "no" before a thing says that there is none, and "; " separates things. Without any, the whole
page is printed."""
import collections
import re
import sys

from rtf import Paragraph, Reader, Row

SLIGHTLY = 60  # three points, which few people see
PEN = 20  # of usual lines
MARKS_OF_DIRECTION = "[\u200e\u200f\u202a-\u202e\u2066-\u2069]"

Text = collections.namedtuple("Text", "left top right text align turned height rows")
Line = collections.namedtuple("Line", "left top right bottom style")
Colour = collections.namedtuple("Colour", "left top right bottom colour")
Picture = collections.namedtuple("Picture", "left top right bottom")


def measure(text, size):
    """Hardly wider than in Arial."""
    return size * 10 * sum(0.26 if letter in " .,:;'!|ijltfI\"(){}[]/\\-" else 0.82 if letter in "MW" else
                           0.64 if letter.isupper() else 1 if letter > "\u2fff" else 0.5 for letter in text)


def get_widest(row, side):
    return max((border.get_width() for column in row.columns for border in column["borders"] if border.side == side),
               default=0)


class Layout:
    """Collects what is seen, with colours and pictures in the order in which they are drawn."""

    def __init__(self, reader):
        blocks, shapes = reader.pages[0]
        self.colours, self.things, self.faults = reader.colours, [], set()
        left, top = reader.paper["margl"], reader.paper["margt"]
        for shape in shapes:
            self.draw(shape, shape["left"] - left, shape["top"] - top, shape["right"] - left, shape["bottom"] - top)
        self.lay(blocks.cells[0], 0, 0, reader.paper["paperw"] - left - reader.paper["margr"])

    def cover(self, left, top, right, bottom):
        """A later colour hides parts of lines."""
        things, self.things = self.things, []
        for thing in things:
            isDown = isinstance(thing, Line) and thing.left == thing.right
            if isinstance(thing, Line) and isDown and left + PEN < thing.left < right - PEN:
                parts = [thing._replace(bottom=min(thing.bottom, top)), thing._replace(top=max(thing.top, bottom))]
            elif isinstance(thing, Line) and not isDown and top + PEN < thing.top < bottom - PEN:
                parts = [thing._replace(right=min(thing.right, left)), thing._replace(left=max(thing.left, right))]
            else:
                self.things.append(thing)
                continue
            self.things += [part for part in parts if part.left < part.right or part.top < part.bottom]

    def draw(self, shape, left, top, right, bottom):
        if shape.get("fFilled") and min(right - left, bottom - top) > PEN:
            self.cover(left, top, right, bottom)
            self.things.append(Colour(left, top, right, bottom, shape["fillColor"]))
        elif shape.get("fFilled"):  # a part of a line
            isDown = right - left < bottom - top
            self.things.append(Line(left, top, left if isDown else right, bottom if isDown else top, "single"))
        if shape.get("fLine") and shape["shapeType"] == 20:
            self.things.append(Line(left, top, right, bottom, "single"))
        elif shape.get("fLine"):
            self.draw_lines("tlbr", left, top, right, bottom, "single")
        if "text" in shape:
            turned = {1: "down", 2: "up", 3: "down"}.get(shape.get("txflTextFlow"))
            self.lay(shape["text"].cells[0], left, top, right - left, turned)

    def draw_lines(self, sides, left, top, right, bottom, style):
        ends = {"t": (left, top, right, top), "b": (left, bottom, right, bottom),
                "l": (left, top, left, bottom), "r": (right, top, right, bottom)}
        self.things += [Line(*ends[side], style) for side in sides]

    def lay(self, blocks, left, top, width, turned=None):
        """Returns where the last block ends."""
        hanging = {}
        for above, block, below in zip([None, *blocks], blocks, [*blocks[1:], None]):
            if isinstance(block, Paragraph):
                hidden = isinstance(above, Row) and not below and block.form["itap"] or (
                    isinstance(above, Paragraph) and above.form["borders"] == block.form["borders"])
                top = self.lay_paragraph(block, left, top, width, turned, hidden)
            elif isinstance(below, Row):
                if below.columns[-1]["end"] != block.columns[-1]["end"]:
                    self.faults.add("Rows end at different edges. Some word processors stretch the last cells.")
                merged = {column["end"] for column in below.columns if "vmrg" in column}
                top = self.lay_row(block, merged, left, top, hanging)
            else:  # The last line takes room of its own.
                top = self.lay_row(block, (), left, top, hanging) + get_widest(block, "b")
        return top

    def lay_row(self, row, merged, left, top, hanging):
        """Some cells are merged with those below; "hanging" tells where the texts of such cells end."""
        edges = [left + row.form["trleft"], *(left + column["end"] for column in row.columns)]
        bottom, first = top + abs(row.form["trrh"]), len(self.things)
        for column, cell, start, end in zip(row.columns, row.cells, edges, edges[1:]):
            turned = "up" if "txbtlr" in column else "down" if "txtbrl" in column else None
            if "vmrg" in column:
                reach = hanging.pop(column["end"], top)
            else:
                reach = self.lay(cell, start, top + get_widest(row, "t"), end - start, turned)
            if column["end"] in merged:
                hanging[column["end"]] = reach
            elif not turned:
                bottom = max(bottom, reach)
        inner, self.things[first:] = self.things[first:], []
        for column, start, end in zip(row.columns, edges, edges[1:]):
            colour = self.colours[column["cbpat"]] if "cbpat" in column else None
            if colour is not None:
                self.things.append(Colour(start, top, end, bottom, colour))
            hidden = ("t" if "vmrg" in column else "") + ("b" if column["end"] in merged else "")
            if any(isinstance(thing, Picture) and start <= thing.left < start + PEN for thing in inner):
                hidden += "l"
            for border in column["borders"]:
                if border.side == "b" and colour is not None:  # It covers the room that the row leaves for its lines.
                    self.things.append(Colour(start, bottom, end, bottom + border.get_width(), colour))
                if border.style and border.side not in hidden and self.colours[border.colour] != colour:
                    self.draw_lines(border.side, start, top, end, bottom, border.style)
        for column, beside in zip(row.columns, row.columns[1:]):
            sides = [border.side == "r" for border in column["borders"]]
            sides += [border.side == "l" for border in beside["borders"]]
            if "cbpat" in column and column["cbpat"] == beside.get("cbpat") and not any(sides):
                self.faults.add("Cells of one colour have no border between them, and so perhaps a white hairline.")
        self.things += inner
        return bottom

    def lay_paragraph(self, paragraph, left, top, width, turned, areLinesHidden):
        """Word processors hide the lines of a last paragraph behind a table, and draw one for equal neighbours."""
        form, top = paragraph.form, top + paragraph.form["sb"]
        start, end = left + form["li"], left + width - form["ri"]
        if form["rtlpar"]:
            start, end = left + form["ri"], left + width - form["li"]
        borders = {border.side: border for border in form["borders"] if border.style}
        first, place = top, len(self.things)
        top += borders["t"].get_width() if "t" in borders else 0
        lines = [[]]
        for part, size in paragraph.parts:
            if part == "\n":
                lines.append([])
            else:
                lines[-1].append((part, size))
        for line in lines:
            top = self.lay_line(form, line, left, start, end, top, turned)
        bottom = top + (borders["b"].get_width() if "b" in borders else 0)
        if not areLinesHidden and bottom - first >= 10:  # Some hide a line in a paragraph of less than half a point.
            for side, border in borders.items():
                self.draw_lines(side, start, first, end, top, border.style)
        if form["cbpat"]:
            self.things.insert(place, Colour(start, first, min(end, left + width), top, self.colours[form["cbpat"]]))
        return bottom

    def lay_line(self, form, line, left, start, end, top, turned):
        largest = max([size for _, size in line] or [form["fs"]])
        height, base = largest * 11.5, largest * 9
        if form["sl"] < 0:
            height, base = -form["sl"], -form["sl"] * 0.8
        elif form["slmult"]:  # What is added stands above the letters.
            height, base = height * form["sl"] / 240, base + height * (form["sl"] / 240 - 1)
        parts = [["", 0]]
        for part, size in line:
            if part == "\t":
                parts.append(["", 0])
            elif isinstance(part, tuple):
                self.things.append(Picture(start, top, start + part[0], top + part[1]))
                height = max(height, part[1])
            else:
                parts[-1] = [parts[-1][0] + part, max(parts[-1][1], size)]
        rows = 1 if len(parts) > 1 or turned else self.count_rows(parts[0][0], largest, end - start)
        places = [(start + form["fi"] * (not form["rtlpar"]), end, form["align"])]
        places += [(left + stop, end if align == "l" else left + stop, align) for stop, align in form["stops"]]
        places += [(left, end, "l")] * len(parts)  # Word processors have stops of their own.
        for (part, size), (first, last, align) in zip(parts, places):
            part = re.sub(MARKS_OF_DIRECTION, "", part.encode("utf-16", "surrogatepass").decode("utf-16")).strip()
            if part:
                exactly = max(-form["sl"], 0)
                self.things.append(Text(first, top + base - size * 9, last, part, align, turned, exactly, rows))
        return top + height * rows

    @staticmethod
    def count_rows(text, size, width):
        rows, reach = 1, 0
        for word in text.split(" "):
            if reach and reach + measure(word, size) > width:
                rows, reach = rows + 1, 0
            reach += measure(word + " ", size)
        return rows + int(reach / max(width + 200, 1))  # The last word may be longer than a line.


def near(*pairs):
    return all(expected is None or abs(found - expected) <= SLIGHTLY for found, expected in pairs)


def join_lines(lines):
    """Makes one line of those that several cells draw, and a double one of two that are close."""
    joined = []
    for line in sorted(lines, key=lambda line: (line.left != line.right, line.left, line.top)):
        x, y = (0, 1) if line.left != line.right else (1, 0)  # along the line, and across it
        for number, other in enumerate(joined):
            if (other[x] == other[x + 2]) or other.style != line.style or abs(other[y] - line[y]) > 2.5 * PEN:
                continue
            if abs(other[y] - line[y]) > PEN:
                if near((other[x], line[x]), (other[x + 2], line[x + 2])):
                    joined[number] = other._replace(style="double")
                    break
            elif line[x] <= other[x + 2] + PEN and line[x + 2] >= other[x] - PEN:
                ends = {Line._fields[x]: min(line[x], other[x]), Line._fields[x + 2]: max(line[x + 2], other[x + 2])}
                joined[number] = other._replace(**ends)
                break
        else:
            joined.append(line)
    return joined


def join_colours(colours):
    """Makes one colour of those of neighbours in a row, and then of such rows."""
    joined = list(colours)
    for number in range(len(joined) - 1, 0, -1):
        one, other = joined[number - 1:number + 1]
        areLevel = (one.top, one.bottom, one.right) == (other.top, other.bottom, other.left)
        areInColumn = (one.left, one.right, one.bottom) == (other.left, other.right, other.top)
        if one.colour == other.colour and (areLevel or areInColumn):
            joined[number - 1:number + 1] = [Colour(*one[:2], *other[2:])]
    return joined


def show(thing):
    """Returns it in the words of THINGS."""
    def span(start, end):
        return f"{start:.0f}" if start == end else f"{start:.0f}..{end:.0f}"
    across = span(thing.left, thing.right)
    if isinstance(thing, Text):
        if thing.rows == 1 and thing.align != "j":
            middle = (thing.left + thing.right) / 2
            across = {"l": f"{thing.left:.0f}..", "r": f"..{thing.right:.0f}", "c": f"~{middle:.0f}"}[thing.align]
        return " ".join(filter(None, (f"'{thing.text}'", thing.turned, across, f"x {thing.top:.0f}")))
    kind = type(thing).__name__.lower() + (f" {thing.colour:06X}" if isinstance(thing, Colour) else "")
    style = f" {thing.style}" if isinstance(thing, Line) and thing.style != "single" else ""
    return f"{kind} {across} x {span(thing.top, thing.bottom)}{style}"


THING = re.compile(r"""(?P<no>no\ )?  (?: '(?P<text>.+?)' | (?P<kind>line|frame|colour|picture) )
                       (?: \ (?:on\ )?(?P<colour>[0-9A-F]{6}|white) )?  (?: \ (?P<turned>up|down) )?
                       (?: \ (?P<across>[0-9.~-]+) (?: \ x\ (?P<down>[0-9.-]+) )? )?
                       (?: \ high\ (?P<height>[0-9]+) )?  (?: \ (?P<style>dotted|dashed|double) )?$""", re.VERBOSE)


def read_span(span):
    """Returns both ends, and None for what may be anywhere."""
    start, _, end = (span or "..").partition("..")
    return int(start) if start else None, int(end) if end else None if ".." in (span or "..") else int(start)


class Page:
    def __init__(self, things):
        self.texts, self.colours, self.pictures, lines = (
            [thing for thing in things if isinstance(thing, kind)] for kind in (Text, Colour, Picture, Line))
        self.lines = join_lines(join_lines(lines))  # double ones at last

    def __str__(self):
        seen = join_colours(join_colours(self.colours)) + self.lines + self.texts + self.pictures
        return "\n".join(map(show, sorted(seen, key=lambda thing: (thing.top, thing.left))))

    def get_colour(self, x, y):
        found = 0xFFFFFF
        for left, top, right, bottom, colour in self.colours:
            if left <= x <= right and top <= y <= bottom:
                found = colour
        return f"{found:06X}" if found != 0xFFFFFF else "white"

    def has(self, wanted):
        """Whether the page shows what a match of THING names."""
        if wanted["text"]:
            return any(self.is_text(text, **wanted.groupdict()) for text in self.texts)
        (left, right), (top, bottom) = read_span(wanted["across"]), read_span(wanted["down"])
        if wanted["kind"] == "frame":
            across, down = [(left, y, right, y) for y in (top, bottom)], [(x, top, x, bottom) for x in (left, right)]
            return all(any(self.covers(line, *side) for line in self.lines) for side in across + down)
        if wanted["kind"] == "colour" and left is not None:
            return self.has_colour(wanted["colour"], left, top, right, bottom)
        return any(near((thing.left, left), (thing.top, top), (thing.right, right), (thing.bottom, bottom))
                   and wanted["style"] in (None, getattr(thing, "style", None))
                   for thing in getattr(self, wanted["kind"] + "s"))

    def is_text(self, found, text, colour, turned, across, down, height, **_):
        middle = (found.left + found.right) / 2
        start = {"r": found.right, "c": middle}.get(found.align, found.left)
        if across and across[0] == "~":
            isThere = found.align == "c" and near((middle, int(across[1:])))
        else:
            left, right = read_span(across)
            isThere = near((found.left, left), (found.right, right)) and (
                None not in (left, right) or left == right or found.align in ("r" if left is None else "lj"))
        return (isThere and found.text.startswith(text) and turned in (None, found.turned)
                and near((found.top, down and int(down)), (found.height, height and int(height)))
                and colour in (None, self.get_colour(start, found.top + 100)))

    @staticmethod
    def covers(line, left, top, right, bottom):
        if (left == right) != (line.left == line.right):
            return False
        return near((max(line.left, left), left), (max(line.top, top), top),
                    (min(line.right, right), right), (min(line.bottom, bottom), bottom)) and near(
                        *[(line.left, left)] if left == right else [(line.top, top)])

    def has_colour(self, colour, left, top, right, bottom):
        """Looks along the sides, where even a narrow strip without the colour is seen, and beyond them."""
        def look(inset):
            x, y = min(inset, (right - left) // 2), min(inset, (bottom - top) // 2)
            rows = range(top + y, bottom - y + 1, PEN // 2) if inset > 0 else (top + y, (top + bottom) // 2, bottom - y)
            places = [(column, row) for column in (left + x, right - x) for row in rows]
            places += [((left + right) // 2, row) for row in (top + y, bottom - y)]
            return [self.get_colour(*place) == colour for place in places]
        return all(look(SLIGHTLY)) and (colour == "white" or not any(look(-SLIGHTLY)))


def main(file, things=""):
    with open(file, encoding="latin-1") as rtf:
        layout = Layout(Reader(rtf.read()))
    page, missing = Page(layout.things), sorted(layout.faults)
    for thing in filter(None, things.split("; ")):
        wanted = THING.match(thing)
        if not wanted or page.has(wanted) == bool(wanted["no"]):
            missing.append(thing)
    if missing or not things:
        print(*missing, "", page, sep="\n")


main(*sys.argv[1:])
