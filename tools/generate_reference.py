#!/usr/bin/env python3
"""Writes docs/object-model.md from the tables in interfaces/.

    generate_reference.py            writes the file
    generate_reference.py --check    fails when the file is out of date
"""

import pathlib
import sys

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

- Collections count from 1, and show the report as it is at the time of each call.
- Lengths are twips, 1440 to the inch. Arguments in [brackets] may be left out; the member changes those with a `*`.
- A field that is given as a variant is its object, or its name as formulas write it: `{orders.amount}`, `{@Net}`.
- Brackets behind a use say when it is allowed; without them, it always is. *idle*: while no job runs on the report.
  *design*: while the report isn't being formatted. *event*: the same, and in the section's format event. *or same*: at
  any time with the value that the property has.
- Where nothing else is said, a property shows in PDF, HTML, both forms of RTF and .xls. RTF alone is the exact form.
  "Shows in no document" is said of what serves hosts, viewers, people or a design.
- Defaults are those of new objects. A property that differs from object to object has none here.
"""
CONDITIONS_LINK = "[Condition formulas](#condition-formulas)"
CONDITIONS = """
## Condition formulas

The member `ConditionFormula` takes the name of a property, or the constant. Its formula is computed anew for each
record, and ends when the property itself is put. In the formula, `DefaultAttribute` is the property's own value. For
lines and boxes, those for alignment, growing, tool tip, hyperlink, `DeltaX` and `DeltaWidth` have no effect. The one
for `EnableTightHorizontal` works only for fields, and the one for `HorAlignment` not for picture columns and subreports.
A level line follows `TopLineStyle`, and an upright one `LeftLineStyle`; other sides are further lines.

| name | constant | the formula gives | for |
|---|---|---|---|
"""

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
    """Says in which documents a property shows, if it doesn't in all that look like the pages."""
    if documents is None or documents == ["elsewhere"]:
        return ""
    if not documents:
        return "Shows in no document."
    missing = [document for document in LIKE_PAGES if document not in documents]
    if member in PLACES and ".xls" in missing:
        missing.remove(".xls")  # the table was made with steps that are smaller than a cell
    if len(missing) > 2:
        return f"Shows only in {' and '.join(documents)}."
    return f"Doesn't show in {' or '.join(missing)}.".replace("-", " ") if missing else ""


def use_text(slot):
    when = GUARDS[slot.guard][1]
    return ACCESS[slot.kind] + f" ({when})" * bool(when)


def member_row(tables, slots, default, documents):
    """One row for a method, or for the getter and the setters of a property."""
    first = slots[0]
    is_put = first.kind.startswith("put")
    parameters = first.parameters[:-1] if is_put else first.parameters
    result = first.parameters[-1].type if is_put else first.result
    notes = [line for slot in slots for line in slot.comment]
    notes.insert(len(first.comment), documents_text(first.name, documents))
    cells = [
        f"`{first.name}`",
        str(first.id),
        ", ".join(map(use_text, slots)),
        ", ".join(argument_text(tables, one) for one in parameters),
        type_text(tables, result),
        default if not default or default.startswith("as in ") else f"`{default}`",
        " ".join(filter(None, dict.fromkeys(notes))).replace('"Condition formulas"', CONDITIONS_LINK),
    ]
    return f"| {' | '.join(cells)} |\n"


def interface_text(tables, defaults, documents, interface):
    by_name = {}
    for member in interface.members:
        if not member.hidden:
            by_name.setdefault(member.name, []).append(member)
    about = list(interface.comment)
    for one in tables.classes:
        if one.interface == interface.name and one.events:
            about.append(f"Its events are {type_text(tables, one.events)}.")
    return (
        f"\n### {interface.name}\n\n"
        + "".join(f"{line}\n" for line in about + [""] * bool(about))
        + "| member | id | use | arguments | type | default | |\n|---|---|---|---|---|---|---|\n"
        + "".join(
            member_row(tables, slots, defaults.get(f"{interface.name}.{name}", ""),
                       documents.get(f"{interface.name}.{name}"))
            for name, slots in by_name.items()
        )
    )


def conditions_text(tables):
    constants = {
        value: constant
        for name, listed in tables.enumerations.items()
        if name.endswith("ConditionFormulaType")
        for constant, value in listed
    }
    text = CONDITIONS
    for _, line in rows(TABLES / "conditions.txt"):
        number, name, *interfaces = line.split()
        constant = constants[int(number)]
        text += f"| `{name}` | `{constant}` {number} | {tables.texts[constant]} | {', '.join(map(link, interfaces))} |\n"
    return text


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
    if not tables.texts[name]:
        sys.exit(f"{name} needs a text, in enumerations.txt")
    if any(tables.texts[constant] for constant, _ in constants):
        listed = "".join(
            f"- `{constant}` {value}" + f": {tables.texts[constant]}" * bool(tables.texts[constant]) + "\n"
            for constant, value in constants
        )
    else:
        listed = ", ".join(f"`{constant}` {value}" for constant, value in constants) + "\n"
    if name == "VXGraphType":
        listed += chart_types_text(tables)
    return f"\n### {name}\n\n{tables.texts[name]}\n\n{listed}"


def reference(tables):
    defaults = dict(line.split(None, 1) for _, line in rows(TABLES / "defaults.txt"))
    documents = {name: listed for name, *listed in (line.split() for _, line in rows(TABLES / "documents.txt"))}
    described = [one for _, one in sorted(tables.interfaces.items()) if one.members]
    return (
        f"{INTRODUCTION}\n## Interfaces\n\n{', '.join(link(one.name) for one in described)}\n"
        + "".join(interface_text(tables, defaults, documents, one) for one in described)
        + conditions_text(tables)
        + "\n## Enumerations\n"
        + "".join(enumeration_text(tables, *one) for one in sorted(tables.enumerations.items()))
    )


def main():
    text = reference(Tables(TABLES))
    if sys.argv[1:] != ["--check"]:
        write_if_changed(REFERENCE, text)
    elif REFERENCE.read_text(encoding="utf-8") != text:
        sys.exit(f"{REFERENCE} is out of date: run tools/generate_reference.py")


if __name__ == "__main__":
    main()
