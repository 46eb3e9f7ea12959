"""Reads RTF as paragraphs, rows of cells, and shapes behind the text."""
import collections
import dataclasses
import re

WORDS = re.compile(r"\\([a-z]+)(-?\d+)? ?|\\'(..)|\\([^a-z])|([{}])|([^\\{}\r\n]+)")
SKIPPED = {"fonttbl", "info", "shprslt", "nonesttables", "fldinst"}
NO_FORM = {"li": 0, "ri": 0, "fi": 0, "sb": 0, "sl": 0, "slmult": 0, "cbpat": 0, "itap": 0, "align": "l",
           "stops": (), "borders": (), "rtlpar": False}
ALIGNMENTS = {"ql": "l", "qr": "r", "qc": "c", "qj": "j", "qd": "j", "tqr": "r", "tqc": "c"}
STYLES = {"brdrs": "single", "brdrdot": "dotted", "brdrdash": "dashed", "brdrdb": "double"}

Paragraph = collections.namedtuple("Paragraph", "form parts")  # A part is a text and its size, or a picture's.
Row = collections.namedtuple("Row", "form columns cells")


@dataclasses.dataclass
class Border:
    side: str
    style: str = ""
    pen: int = 0
    colour: int = 0

    def get_width(self):
        return self.pen * (3 if self.style == "double" else 1)


class Blocks:
    """The paragraphs and rows of a page or of a shape. Each depth of tables has an open cell and an open row."""

    def __init__(self):
        self.cells, self.rows, self.parts = [[] for _ in range(9)], [[] for _ in range(9)], []

    def end_paragraph(self, form):
        self.cells[form["itap"]].append(Paragraph(dict(form), self.parts))
        self.parts = []

    def end_cell(self, depth):
        self.rows[depth].append(self.cells[depth])
        self.cells[depth] = []

    def end_row(self, form):
        depth = form["itap"] or 1
        self.cells[depth - 1].append(Row(dict(form), form["columns"], self.rows[depth]))
        self.rows[depth] = []


class Reader:
    """Has the blocks and the shapes of each page."""

    def __init__(self, rtf):
        self.pages, self.colours, self.paper = [], [], {}
        self.begin_page()
        self.form, self.shape = NO_FORM | {"fs": 24}, None
        outer = []
        for word, number, code, sign, brace, text in WORDS.findall(rtf):
            if brace == "{":
                outer.append((self.form, self.blocks, self.shape))
                self.form = dict(self.form)
            elif brace:
                self.form, self.blocks, self.shape = outer.pop()
            elif self.form.get("skipped") or word in SKIPPED:
                self.form["skipped"] = True
            elif word:
                self.read(word, int(number or 0))
            elif sign != "*":
                self.add(text or sign or bytes.fromhex(code).decode("cp1252"))

    def begin_page(self):
        self.blocks, shapes = Blocks(), []
        self.pages.append((self.blocks, shapes))

    def add(self, text):
        place = self.form.get("place")
        if place == "sn":
            self.shape["name"] = text
        elif place == "sv":
            self.shape[self.shape["name"]] = int(text) if text.isdigit() else text
        elif not place:
            text = text[self.form.pop("substitutes", 0):]  # of a letter, for programs that don't know it
            self.blocks.parts.append((text, self.form["fs"]))

    def read(self, word, number):
        form = self.form
        if word in ("sn", "sv", "colortbl", "pict"):  # The letters in them belong to no paragraph.
            form["place"] = word
            self.colours += [0xFFFFFF] if word == "colortbl" else []
        elif word == "red":
            self.colours.append(number)
        elif word in ("green", "blue"):
            self.colours[-1] |= number << (8 if word == "green" else 16)
        elif word in ("paperw", "margl", "margr", "margt"):
            self.paper[word] = number
        elif word == "sect" or word == "pagebb" and self.blocks.cells[0]:
            self.begin_page()
        elif word in ("header", "headerf"):  # The first is that of pages that the section runs over to.
            self.blocks = Blocks()
            form["skipped"] = word == "header" and "titlepg" in form
        elif word == "shp":
            self.shape = {}
            self.pages[-1][1].append(self.shape)
        elif word == "shptxt":
            self.shape["text"] = self.blocks = Blocks()
        elif word.startswith("shp") and self.shape is not None:
            self.shape[word[3:]] = number
        elif word == "pard":
            form.update(NO_FORM)
        elif word in ("par", "cell", "nestcell"):
            self.blocks.end_paragraph(form)
            if word != "par":
                self.blocks.end_cell(form["itap"])
        elif word in ("row", "nestrow"):
            self.blocks.end_row(form)
        elif word == "trowd":
            form.update(columns=[], trleft=0, trrh=0)
            self.column = {"borders": ()}
        elif word == "cellx":
            form["columns"] = form["columns"] + [self.column | {"end": number}]
            self.column = {"borders": ()}
        elif word in STYLES:
            self.border.style = STYLES[word]
        elif word == "brdrw":
            self.border.pen = number
        elif word == "brdrcf":
            self.border.colour = number
        elif word.startswith(("brdr", "clbrdr")):
            self.border = Border(word[-1])
            place = self.column if word.startswith("cl") else form
            place["borders"] += (self.border,)
        elif word.startswith("cl"):
            self.column[word[2:]] = number
        elif word in ALIGNMENTS:
            form["stop" if word.startswith("t") else "align"] = ALIGNMENTS[word]
        elif word == "tx":
            form["stops"] += ((number, form.pop("stop", "l")),)
        elif word in ("tab", "line"):
            self.blocks.parts.append(("\t" if word == "tab" else "\n", form["fs"]))
        elif word == "u":
            self.blocks.parts.append((chr(number % 65536), form["fs"]))
            form["substitutes"] = 1
        elif word == "pichgoal":
            self.blocks.parts.append(((form["picwgoal"], number), 0))
        else:
            form[{"intbl": "itap"}.get(word, word)] = number or word in ("intbl", "rtlpar", "titlepg")
