#!/usr/bin/env python3
"""Writes docs/object-model.md from the tables in interfaces/.

    generate_reference.py            writes the file
    generate_reference.py --check    fails when the file is out of date
"""

import pathlib
import statistics
import sys
from dataclasses import replace
from typing import NamedTuple

sys.dont_write_bytecode = True

from generate_interfaces import GUARDS, Tables, rows, write_if_changed

ROOT = pathlib.Path(__file__).resolve().parent.parent
TABLES = ROOT / "interfaces"
REFERENCE = ROOT / "docs" / "object-model.md"

INTRODUCTION = """# The object model

This file is written by `tools/generate_reference.py` from the tables in `interfaces/`. Change those.

A host starts with an [Application](#iapplication), which opens or creates a [Report](#ireport). Every member can be
called through its typed interface, by its name or by its id. The [guide for hosts](hosts.md#calls-and-errors) says how
C++ writes that, and what the results mean.

- An interface's table shows its own members. "As in" names those that stand in the table of another one; brackets
  behind a name say what is different here, such as the default. What stands behind "all but" is missing here, or in the
  interface's own table.
- Lengths are twips, 1440 to the inch. Arguments in [brackets] may be left out; the member changes those with a `*`.
- A field that is given as a variant is its object, or its name as formulas write it: `{orders.amount}`, `{@Net}`.
- A use with an "if" is allowed only then. *idle*: while no job runs on the report. *design*: while the report isn't
  being formatted. *event*: the same, and in the section's format event. *or same*: at any time with the value that the
  property has.
- Where nothing else is said, a property shows in PDF, HTML, both forms of RTF and .xls. RTF alone is the exact form.
  "Shows in no document" is said of what serves hosts, viewers, people or a design.
- The default of new objects stands behind a property's type. One that differs from object to object isn't shown.
"""
CONDITIONS_LINK = "[Condition formulas](#condition-formulas)"
CONDITION_TYPES = "ConditionFormulaType"  # the end of the names of their enumerations
CONDITIONS = """## Condition formulas

The member `ConditionFormula` takes the name of a property, or the constant. Its formula is computed anew for each
record, and ends when the property itself is put. In the formula, `DefaultAttribute` is the property's own value. For
lines and boxes, those for alignment, growing, tool tip, hyperlink, `DeltaX` and `DeltaWidth` have no effect. The one
for `EnableTightHorizontal` works only for fields, and the one for `HorAlignment` not for picture columns and subreports.
A level line follows `TopLineStyle`, and an upright one `LeftLineStyle`; other sides are further lines. "All objects"
are those that a host can add.

| name | constant | the formula gives | for |
|---|---|---|---|
"""

OLD = "Kept for old hosts"
LISTS = "Lists"  # shown as if it were an interface
# These come first.
COMMON = {
    LISTS: "what lists have",
    "IReportObject": "what all objects on a page have",
    "IFieldDefinition": "what all fields have",
    "IFieldObject": "how values look, in objects of their own and inside texts",
}
# Others only name the members that one of these describes. Each may itself refer to those before it.
SHARED = [*COMMON, "ILineObject", "IVXOleObject", "ISummaryFieldDefinition", "IPageEngine"]

TYPE_NAMES = {
    "BSTR": "text",
    "BOOL": "Boolean",
    "I2": "int16",
    "I4": "int32",
    "R8": "double",
    "CY": "currency",
    "DATE": "date",
    "OLE_COLOR": "colour",
    "VARIANT": "variant",
    "IDispatch": "object",
    "IUnknown": "object",
}
LIKE_PAGES = ("PDF", "HTML", "RTF", "editable-RTF", ".xls")
PLACES = ("Left", "Top", "Right", "Bottom", "Width", "Height")
ACCESS = {"get": "get", "put": "put", "putref": "set", "call": "call"}


def link(name):
    return f"[{name}](#{name.lower()})"


def type_text(tables, name):
    is_described = name in tables.enumerations or (name in tables.interfaces and tables.interfaces[name].members)
    return link(name) if is_described else TYPE_NAMES.get(name, name or "")


def argument_text(tables, parameter):
    text = f"`{parameter.name}`{'*' if parameter.reference else ''}: {type_text(tables, parameter.type)}"
    return f"\\[{text}\\]" if parameter.optional else text


def documents_text(member, documents):
    """Says in which documents a property shows, if it doesn't in all that look like the pages. None is unknown."""
    if documents is None or documents == ["elsewhere"]:
        return None
    if not documents:
        return "shows in no document"
    missing = [document for document in LIKE_PAGES if document not in documents]
    if member in PLACES and ".xls" in missing:
        missing.remove(".xls")  # the table was made with steps that are smaller than a cell
    if len(missing) > 2:
        return f"shows only in {' and '.join(documents)}"
    return f"doesn't show in {' or '.join(missing)}".replace("-", " ") if missing else ""


def sentence(text):
    return f"{text[0].upper()}{text[1:]}." if text else ""


def use_text(slot):
    when = GUARDS[slot.guard][1]
    return ACCESS[slot.kind] + f" if {when}" * bool(when)


class Row(NamedTuple):
    """A method, or the getter and the setters of a property."""

    member: str
    arguments: str
    id: str
    text: str
    use: str
    type: str
    default: str
    documents: str | None

    def cells(self):
        return [
            self.member + f" ({self.arguments})" * bool(self.arguments),
            self.id,
            self.use,
            ", ".join(filter(None, [self.type, self.default])),
            " ".join(filter(None, [self.text, sentence(self.documents)])),
        ]

    def is_like(self, other):
        """Whether one can stand for both, with a few words about what differs."""
        return (
            self[:4] == other[:4]
            and other.type in (self.type, TYPE_NAMES["IDispatch"])
            and (self.default or not other.default)
        )

    def as_in(self, other):
        """The member's name, with the details that differ."""
        details = [
            self.use if self.use != other.use else "",
            self.type if self.type != other.type else "",
            self.default if self.default != other.default else "",
            self.documents or "shows in all documents" if self.documents not in (None, other.documents or "") else "",
        ]
        details = ", ".join(filter(None, details))
        return self.member + f" ({details})" * bool(details)


def member_row(tables, slots, default, documents):
    first = slots[0]
    is_put = first.kind.startswith("put")
    parameters = first.parameters[:-1] if is_put else first.parameters
    notes = dict.fromkeys(line for slot in slots for line in slot.comment)
    return Row(
        member=f"`{first.name}`",
        arguments=", ".join(argument_text(tables, one) for one in parameters),
        id=str(first.id),
        text=" ".join(notes).replace('"Condition formulas"', CONDITIONS_LINK),
        use=", ".join(map(use_text, slots)),
        type=type_text(tables, first.parameters[-1].type if is_put else first.result),
        default=default if not default or default.startswith("as in ") else f"`{default}`",
        documents=documents_text(first.name, documents),
    )


def interface_rows(tables, defaults, documents, interface):
    by_name = {}
    for member in interface.members:
        if not member.hidden:
            by_name.setdefault(member.name, []).append(member)
    return [
        member_row(tables, slots, defaults.get(f"{interface.name}.{name}", ""),
                   documents.get(f"{interface.name}.{name}"))
        for name, slots in by_name.items()
    ]


def lists_interface(tables):
    """What all lists have, which is what a plain one has. Items and parents are of many types."""
    names = ("Count", "Item", "Delete", "Parent", "_NewEnum")
    about = "Positions count from 1. A list shows the report as it is at the time of each call."
    plain = tables.interfaces["ISortFields"]
    members = [one for one in plain.members if one.name in names]
    members = [replace(one, result="IDispatch") if one.name in ("Item", "Parent") else one for one in members]
    return replace(plain, name=LISTS, comment=[about], members=members)


def usual_row(row, all_rows):
    """The row with the default and the documents that most interfaces have for the member."""
    alike = [one for listed in all_rows.values() for one in listed if one.is_like(row)]
    return row._replace(
        default=statistics.mode([one.default for one in alike if one.default] or [""]),
        documents=statistics.mode(one.documents or "" for one in alike),
    )


def table_text(table):
    lines = "".join(f"| {' | '.join(row.cells())} |\n" for row in table)
    return f"| member | id | use | type | |\n|---|---|---|---|---|\n{lines}"


def shared_text(same, shared):
    """The names of shared members, or of the few that are left out or differ."""
    names = [row.as_in(other) for row, other in same.items()]
    missing = [other.member for other in shared if other not in same.values()]
    different = [name for name, other in zip(names, same.values()) if name != other.member]
    if len(missing) > 5 or len(missing) + len(different) + 2 >= len(names):
        return ", ".join(names)
    text = "all" + f" but {', '.join(missing)}" * bool(missing)
    return text + f", with {', '.join(different)}" * bool(different)


def interface_text(tables, all_rows, interface):
    """The interface's own members, and the names of those that stand in other tables."""
    about = list(interface.comment)
    for one in tables.classes:
        if one.interface == interface.name and one.events:
            about.append(f"Its events are {type_text(tables, one.events)}.")
    parts = [f"### {interface.name}\n", "".join(f"{line}\n" for line in about)]
    own = all_rows[interface.name]
    for name in SHARED[: SHARED.index(interface.name)] if interface.name in SHARED else SHARED:
        same = {row: other for row in own for other in all_rows[name] if row.is_like(other)}
        if len(same) > 1:
            parts.append(f"As in {link(name)}: {shared_text(same, all_rows[name])}.\n")
            own = [row for row in own if row not in same]
    old = [row.member for row in own if row.text.startswith(OLD)]
    if old:
        parts.append(f"[{OLD}](#kept-for-old-hosts): {', '.join(old)}.\n")
    own = [row for row in own if not row.text.startswith(OLD)]
    if own:
        parts.append(table_text(own))
    return "\n".join(filter(None, parts)) + "\n"


def old_members_text(all_rows):
    """The members that do nothing, each with its interface."""
    table = []
    for name, listed in all_rows.items():
        for row in listed:
            if row.text.startswith(OLD):
                reason = sentence(row.text.removeprefix(f"{OLD}: ").rstrip("."))
                table.append(row._replace(member=f"`{name}.{row.member[1:]}", text=reason, documents=None))
    return f"## {OLD}\n\n{table_text(table)}\n"


def owners_text(interfaces, objects):
    """Names the interfaces that have a condition formula, and most of the objects by what they share."""
    missing = [one for one in objects if one not in interfaces]
    if len(missing) < 2:
        return " but ".join(["[all objects](#ireportobject)", *map(link, missing)])
    if interfaces == ["IFieldElement", "IFieldObject"]:
        return "[values](#ifieldobject)"
    return ", ".join(map(link, interfaces))


def conditions_text(tables, conditions):
    constants = {
        value: constant
        for name, listed in tables.enumerations.items()
        if name.endswith(CONDITION_TYPES)
        for constant, value in listed
    }
    objects = max((interfaces for _, _, *interfaces in conditions), key=len)
    text = CONDITIONS
    for number, name, *interfaces in conditions:
        constant = constants[int(number)]
        owners = owners_text(interfaces, objects)
        text += f"| `{name}` | `{constant}` {number} | {tables.texts[constant]} | {owners} |\n"
    set_by = {int(number) for number, *_ in conditions}
    unused = [f"`{constant}` {value}" for value, constant in sorted(constants.items()) if value not in set_by]
    return f"{text}\nThese can't be set: {', '.join(unused)}.\n"


def chart_types_text(tables):
    """The types of charts, by what they show."""
    by_fields = {}
    for one in tables.chart_types:
        if one.constant:
            fields = (one.conditions, one.fewest_values, one.most_values)
            by_fields.setdefault(fields, []).append(f"`{one.constant}`")
    text = "\n| summary fields beside one condition field | beside two | types |\n|---|---|---|\n"
    for (conditions, fewest, most), names in by_fields.items():
        values = str(fewest) if most else "any number" if fewest == 1 else f"{fewest} or more"
        text += f"| {values} | {'1' if conditions > 1 else 'refused'} | {', '.join(names)} |\n"
    return text


def enumeration_text(tables, name, constants):
    about = tables.texts[name] or sys.exit(f"{name} needs a text, in enumerations.txt")
    if any(tables.texts[constant] for constant, _ in constants):
        listed = "".join(
            f"- `{constant}` {value}" + f": {tables.texts[constant]}" * bool(tables.texts[constant]) + "\n"
            for constant, value in constants
        )
    else:
        listed = ", ".join(f"`{constant}` {value}" for constant, value in constants) + "\n"
    if name == "VXGraphType":
        listed += chart_types_text(tables)
    return f"\n### {name}\n\n{about}\n" + f"\n{listed}" * bool(constants)


def reference(tables):
    defaults = dict(line.split(None, 1) for _, line in rows(TABLES / "defaults.txt"))
    documents = {name: listed for name, *listed in (line.split() for _, line in rows(TABLES / "documents.txt"))}
    conditions = [line.split() for _, line in rows(TABLES / "conditions.txt")]
    interfaces = {one.name: one for _, one in sorted(tables.interfaces.items()) if one.members}
    interfaces[LISTS] = lists_interface(tables)
    all_rows = {name: interface_rows(tables, defaults, documents, one) for name, one in interfaces.items()}
    for name in ("IReportObject", "IMapObject", "IOlapGridObject"):  # new reports have none to read defaults from
        all_rows[name] = [usual_row(row, all_rows) for row in all_rows[name]]
    common = "".join(f"- {link(name)}: {text}\n" for name, text in COMMON.items())
    names = [name for name in interfaces if name not in COMMON]
    return (
        f"{INTRODUCTION}\n## What interfaces have in common\n\n{common}\n"
        + "".join(interface_text(tables, all_rows, interfaces[name]) for name in COMMON)
        + f"## Interfaces\n\n{', '.join(map(link, names))}\n\n"
        + "".join(interface_text(tables, all_rows, interfaces[name]) for name in names)
        + old_members_text(all_rows)
        + conditions_text(tables, conditions)
        + "\n## Enumerations\n"
        + "".join(
            enumeration_text(tables, *one)
            for one in sorted(tables.enumerations.items())
            if not one[0].endswith(CONDITION_TYPES)
        )
    )


def main():
    text = reference(Tables(TABLES))
    if sys.argv[1:] != ["--check"]:
        write_if_changed(REFERENCE, text)
    elif REFERENCE.read_text(encoding="utf-8") != text:
        sys.exit(f"{REFERENCE} is out of date: run tools/generate_reference.py")


if __name__ == "__main__":
    main()
