#!/usr/bin/env python3
"""Turns interface tables into C++: typed interfaces, the rows that late callers go by, and enumerations.

    generate_interfaces.py LIBRARY TABLE_FOLDER OUTPUT_FOLDER

TABLE_FOLDER holds

objects.txt       library NAME {id}, then a row for each interface, whether it has a table yet or not:
                      interface IName {id} Class {id} IEventsOfTheClass      (class and events may be missing)
                      events IName {id}                                      (called late only)
enumerations.txt  the name of each enumeration, below it its constants: VALUE NAME. A text about either may follow.
members.txt       a text about members, NAME TEXT, that serves all interfaces whose tables have none. Interface.NAME
                  serves that one alone.
defaults.txt      the values of properties in new objects: Interface.NAME VALUE
changes.txt       what a change tells the host: IName {id} CODES (NAME TYPE, ...), where Bounds has no type
documents.txt     the documents in which a property shows: Interface.NAME PDF HTML ..., or "elsewhere" if it needs
                  another report than that of the test
charts.txt        what the charts of each type show, which the file itself explains
IName.txt         the members of an interface, one row for each slot. Comment lines directly above a row, or above the
                  first one, are handed on.
                      get Count 0xA1 I4
                      get Item 0 (VARIANT index) IDispatch
                      put Name -800 BSTR
                      putref Font 0x76 IFontDisp
                      call Open 0x120 (BSTR name, optional VARIANT method, I4* count) -> IReport hidden
                      prop Height 0x69 I4 if changeable              (a get and a put; the guard is the put's)
                      prop Suppress 0x72 BOOL row                    (described by a row, without a body of its own)
                      same IReportObject Left Top Width              (takes the rows of these members from there)
                      same IReportObject Suppress if design          (likewise, with another guard for the puts)

Types are BSTR BOOL I2 I4 R8 CY DATE OLE_COLOR VARIANT IDispatch IUnknown, interfaces and enumerations. A "*" means that
the member changes the argument. "row", "if GUARD" and "restructures" matter to the interface's front (INameFront.h),
and are explained in src/automation/base/VCOMFront.h.
"""

import pathlib
import re
import sys
import textwrap
from dataclasses import dataclass, field, replace

GUID = r"\{[0-9A-F]{8}(?:-[0-9A-F]{4}){3}-[0-9A-F]{12}\}"
MEMBER = re.compile(
    r"(get|put|putref|prop|call)\s+(\w+)\s+(-?\w+)\s*(?:\(([^)]*)\))?\s*(?:->\s*)?"
    r"((?!(?:hidden|row|if|restructures)\b)\w+)?"
    r"\s*(row\b)?\s*(?:if\s+(\w+))?\s*(restructures\b)?\s*(hidden)?$"
)
PARAMETER = re.compile(r"(optional\s+)?(\w+)(\*?)\s+(\w+)$")

# In the tables: as an argument, as a result, and in type descriptions.
VALUES = {
    "BSTR": ("std::u16string_view", "plat::Bstr", "bstr"),
    "BOOL": ("bool", "bool", "boolean"),
    "I2": ("std::int16_t", "std::int16_t", "i2"),
    "I4": ("std::int32_t", "std::int32_t", "i4"),
    "R8": ("double", "double", "r8"),
    "CY": ("plat::Currency", "plat::Currency", "currency"),
    "DATE": ("plat::VariantDate", "plat::VariantDate", "date"),
    "OLE_COLOR": ("std::uint32_t", "std::uint32_t", "ui4"),
    "VARIANT": ("const plat::Variant&", "plat::Variant", "variant"),
    "IDispatch": ("plat::IDispatch*", "plat::Ref<plat::IDispatch>", "dispatch"),
    "IUnknown": ("plat::IUnknown*", "plat::Ref<plat::IUnknown>", "unknown"),
}
# The guards of members: the name in C++, and when the reference says that the member may be used.
GUARDS = {
    "always": ("none", ""),
    "alive": ("alive", ""),
    "idle": ("idle", "idle"),
    "design": ("design", "design"),
    "changeable": ("changeable", "event"),
    # With these two, the engine's function compares the values first, and then refuses.
    "regrouping": ("alive", "idle or same"),
    "changing": ("alive", "event or same"),
}
KINDS = {"get": "get", "put": "put", "putref": "putReference", "call": "method"}


@dataclass
class Parameter:
    type: str
    name: str
    optional: bool = False
    reference: bool = False


@dataclass
class Member:
    kind: str
    name: str
    id: int
    parameters: list
    result: str | None
    hidden: bool
    comment: list
    guard: str = "alive"
    is_row: bool = False
    restructures: bool = False

    def body_name(self):
        name = self.name.lstrip("_")
        if self.kind == "call" or self.is_row:
            return {"Delete": "remove", "Export": "exportReport"}.get(name) or lower_first(name)  # keywords of C++
        return ("get" if self.kind == "get" else "set") + name[0].upper() + name[1:]

    def cpp_name(self):
        return self.name if self.kind == "call" else f"{self.kind}_{self.name.lstrip('_')}"


@dataclass
class Interface:
    name: str
    id: str
    kind: str = "interface"  # or events
    comment: list = field(default_factory=list)
    members: list | None = None  # none without a table


@dataclass
class ObjectClass:
    name: str
    id: str
    interface: str
    events: str | None


@dataclass
class ChartType:
    number: int
    constant: str | None  # of hosts
    conditions: int
    fewest_values: int
    most_values: int | None


class Tables:
    def __init__(self, folder):
        self.interfaces, self.classes, self.enumerations = {}, [], {}
        self.texts = {}  # about enumerations and their constants
        self.library = None
        self.read_objects(folder / "objects.txt")
        self.read_enumerations(folder / "enumerations.txt")
        self.chart_types = [self.parse_chart_type(*row) for row in rows(folder / "charts.txt")]
        paths = sorted(folder.glob("I*.txt"))
        # Rows may be taken from other tables, which must be read first.
        self.paths = {path.stem: path for path in paths}
        for path in paths:
            self.read_members(path)
        if (folder / "members.txt").exists():
            self.describe_members(folder / "members.txt")

    def read_objects(self, path):
        ids = set()
        for place, line in rows(path):
            words = line.split()
            for guid in (word for word in words if word.startswith("{")):
                if not re.fullmatch(GUID, guid) or guid in ids:
                    fail(place, f"{guid} is no id, or is used already")
                ids.add(guid)
            if words[0] == "library" and len(words) == 3:
                self.library = words[1:]
            elif words[0] in ("events", "interface") and len(words) in (3, 5, 6):
                self.interfaces[words[1]] = Interface(words[1], words[2], words[0])
                if len(words) > 3:
                    self.classes.append(ObjectClass(words[3], words[4], words[1], (words + [None])[5]))
            else:
                fail(place, "expected: interface NAME {id} CLASS {id} EVENTS")

    def read_enumerations(self, path):
        constants = None
        for place, line in rows(path):
            value, name, text = re.fullmatch(r"(-?\d+\s+)?(\w+)\s*(.*)", line).groups()
            if name in self.texts or (value and constants is None):
                fail(place, "expected a new name, or a value and a new name")
            self.texts[name] = text
            if value:
                constants.append((name, int(value)))
            else:
                constants = self.enumerations.setdefault(name, [])

    def parse_chart_type(self, place, line):
        match = re.fullmatch(r"(\d+)\s+(\w+|-)\s+([12])\s+(\d)(\+?)", line) or fail(place, "expected: NUMBER NAME 1 2+")
        number, name, conditions, values, has_more = match.groups()
        if name != "-" and name not in self.texts:
            fail(place, f"{name} is no constant")
        most = None if has_more else int(values)
        return ChartType(int(number), name if name != "-" else None, int(conditions), int(values), most)

    def read_members(self, path):
        interface = self.interfaces.get(path.stem) or fail(path, "the interface has no row in objects.txt")
        if interface.members is not None:
            return
        interface.members = []
        comment = []
        for number, line in enumerate(path.read_text(encoding="utf-8").splitlines(), 1):
            place = f"{path}:{number}"
            if line.startswith("#"):
                comment.append(line[1:].strip())
            elif not line.strip():
                interface.comment = interface.comment or comment  # a paragraph of its own is about the interface
                comment = []
            elif line.startswith("same "):
                names, _, guard = line.partition(" if ")
                for member in self.members_of(names.split()[1], names.split()[2:], place):
                    is_guarded = guard and member.kind != "get"
                    interface.members.append(replace(member, guard=guard.strip()) if is_guarded else member)
            elif line.startswith("prop "):
                getter = self.parse_member("get" + line[4:], comment, place)
                interface.members += [replace(getter, guard="alive"), self.parse_member("put" + line[4:], [], place)]
                comment = []
            else:
                interface.members.append(self.parse_member(line.strip(), comment, place))
                comment = []
        names = {}
        for member in interface.members:
            key = member.cpp_name().lower()
            if key in names:
                fail(path, f"{member.cpp_name()} stands twice")
            names[key] = member
            if any(other.id == member.id and other.name != member.name for other in interface.members):
                fail(path, f"{member.name} shares its id with another member")

    def describe_members(self, path):
        """Gives the members without a comment the text that their name has in all interfaces."""
        texts = dict(line.split(None, 1) for _, line in rows(path))
        used = set()
        for interface in self.interfaces.values():
            described = {member.name for member in interface.members or [] if member.comment or member.hidden}
            for index, member in enumerate(interface.members or []):
                if member.name in described:
                    continue
                names = [f"{interface.name}.{member.name}", member.name]
                name = next((one for one in names if one in texts), None) or fail(path, f"{names[0]} needs a text")
                interface.members[index] = replace(member, comment=textwrap.wrap(texts[name], 112, break_on_hyphens=False))
                described.add(member.name)
                used.add(name)
        if texts.keys() - used:
            fail(path, f"no table needs the texts about {', '.join(sorted(texts.keys() - used))}")

    def members_of(self, name, wanted, place):
        if name not in self.paths:
            fail(place, f"{name} has no table")
        self.read_members(self.paths[name])
        members = self.interfaces[name].members
        found = [[member for member in members if member.name == one] for one in wanted]
        if not all(found):
            fail(place, f"{name} lacks one of these members")
        return [member for group in found for member in group]

    def parse_member(self, line, comment, place):
        match = MEMBER.match(line) or fail(place, "expected: get|put|putref|call NAME ID (PARAMETERS) TYPE")
        kind, name, number, parameters, type_name, is_row, guard, restructures, hidden = match.groups()
        if guard and guard not in GUARDS:
            fail(place, f"{guard} is no guard")
        parsed = []
        for text in filter(None, map(str.strip, (parameters or "").split(","))):
            one = PARAMETER.match(text) or fail(place, f"{text} is no parameter")
            parsed.append(Parameter(one[2], one[4], bool(one[1]), bool(one[3])))
        if kind.startswith("put"):
            parsed.append(Parameter(type_name, "value"))
            type_name = None
        if kind != "call" and not (type_name or kind.startswith("put")):
            fail(place, "the property has no type")
        for type_used in [one.type for one in parsed] + [type_name]:
            if type_used and type_used not in VALUES | self.interfaces | self.enumerations:
                fail(place, f"{type_used} is no type")
        restructures = bool(restructures) or (kind == "call" and guard in ("idle", "design"))
        return Member(kind, name, int(number, 0), parsed, type_name, bool(hidden), comment, guard or "alive",
            bool(is_row), restructures)

    def argument(self, parameter):
        if parameter.reference:
            return self.result(parameter.type)
        if parameter.type in VALUES:
            return VALUES[parameter.type][0]
        return parameter.type if parameter.type in self.enumerations else f"{parameter.type}*"

    def result(self, name):
        if name in VALUES:
            return f"{VALUES[name][1]}&"
        return f"{name}&" if name in self.enumerations else f"plat::Ref<{name}>&"

    def arguments(self, member):
        given = [f"{self.argument(one)} {one.name}" for one in member.parameters]
        return given + ([f"{self.result(member.result)} result"] if member.result else [])

    def description(self, name):
        if not name:
            return "{}"
        if name in VALUES:
            return f"{{plat::vt::{VALUES[name][2]}}}"
        return f"{{plat::vt::{'userDefined' if name in self.enumerations else 'pointer'}, &types::{name}}}"

    def types_used(self, interface):
        names = {one.type for member in interface.members for one in member.parameters}
        names |= {member.result for member in interface.members if member.result}
        return sorted(names - VALUES.keys() - {interface.name})


def rows(path):
    lines = path.read_text(encoding="utf-8").splitlines() if path.exists() else []
    for number, line in enumerate(lines, 1):
        if line.strip() and not line.startswith("#"):
            yield f"{path}:{number}", line


def fail(place, message):
    sys.exit(f"{place}: {message}")


def lower_first(name):
    """Name becomes name, and SQLText sqlText."""
    return re.sub(r"^[A-Z]+?(?=[A-Z][a-z]|[a-z0-9]|$)", lambda match: match[0].lower(), name)


def comment_text(lines, indent=""):
    return "".join(f"{indent}// {line}\n" for line in lines)


def declaration(head, arguments, tail):
    """A function whose arguments go on below when they are too many for one line."""
    glued = [argument.replace(" ", "\0") for argument in arguments]  # an argument stays whole
    lines = textwrap.wrap(f"{head}({', '.join(glued)}){tail}", 118, subsequent_indent=" " * 8, break_long_words=False)
    return "    " + "\n".join(lines).replace("\0", " ") + "\n"


def interface_header(tables, interface):
    """The typed interface. It names other types without their headers."""
    forward = []
    for name in tables.types_used(interface):
        if name in tables.enumerations:
            forward.append(f"enum {name} : std::int32_t;\n")
        else:
            forward.append(f"struct {name};\n")
    members = "".join(
        f"{comment_text(member.comment, '    ')}"
        + declaration(f"virtual plat::HResult {member.cpp_name()}", tables.arguments(member), " = 0;")
        for member in interface.members
    )
    return f"""#pragma once

#include "platform/com/Dispatch.h"

namespace plat {{
struct TypeDescription;
}}
namespace types {{
extern const plat::TypeDescription {interface.name};
}}
{''.join(forward)}
{comment_text(interface.comment)}struct {interface.name} : plat::IDispatch {{
    static constexpr plat::Guid iid {{"{interface.id}"}};
    static constexpr const plat::TypeDescription* description = &types::{interface.name};

{members}
protected:
    ~{interface.name}() = default;
}};
"""


def front_member(tables, member):
    arguments, names = tables.arguments(member), [one.name for one in member.parameters]
    body = member.body_name()
    if member.is_row:
        names = [f"Bodies::{body}"] + ["toRowValue(value)" for _ in names]
        body = "getRow" if member.kind == "get" else "setRow"
    result = "result, " if member.result else ""
    if member.result in tables.interfaces and tables.interfaces[member.result].members is None:
        result, arguments[-1] = "", tables.result(member.result)  # the body can only refuse
    refusal = ""
    if member.restructures and member.kind != "get":
        refusal = "        if (this->isInChange())\n"
        refusal += "            return toHostResult(this->iid, refusals::accessDenied);\n"
    return (
        declaration(f"plat::HResult {member.cpp_name()}", arguments, " override")
        + f"    {{\n{refusal}        return this->run(VCOMGuard::{GUARDS[member.guard][0]}, {result}"
        + f"[&](Bodies& bodies) {{ return bodies.{body}({', '.join(names)}); }});\n    }}\n"
    )


def front_header(tables, library, interface):
    """Implements the interface by calling plain functions. It is for the engine, not for hosts."""
    used = [name for name in tables.types_used(interface) if name in tables.interfaces]
    names = ["Enumerations", interface.name] + [name for name in used if tables.interfaces[name].members is not None]
    includes = "".join(f'#include "{library}/{name}.h"\n' for name in names)
    members = "".join(front_member(tables, member) for member in interface.members)
    return f"""#pragma once

#include "automation/base/VCOMFront.h"
{includes}
template <typename Bodies>
class {interface.name}Front final : public VCOMFront<{interface.name}, Bodies> {{
public:
    using VCOMFront<{interface.name}, Bodies>::VCOMFront;

{members}}};
"""


def events_header(interface):
    """Events are called late, so their numbers are all that C++ needs."""
    members = "".join(
        f"{comment_text(member.comment, '    ')}    static constexpr std::int32_t {member.name} = {member.id};\n"
        for member in interface.members
    )
    return f"""#pragma once

#include "platform/com/Guid.h"

{comment_text(interface.comment)}struct {interface.name} {{
    static constexpr plat::Guid iid {{"{interface.id}"}};

{members}}};
"""


def interface_source(tables, library, interface):
    """The rows of the late members, in the order of the table."""
    parameters, functions = [], []
    for index, member in enumerate(interface.members):
        given = "{}"
        if member.parameters:
            given = f"parameters{index}Of{interface.name}"
            listed = "".join(
                f'    {{u"{one.name}", {tables.description(one.type)}, '
                f"{str(one.optional).lower()}, {str(one.reference).lower()}}},\n"
                for one in member.parameters
            )
            parameters.append(f"static constexpr plat::ParameterDescription {given}[] = {{\n{listed}}};\n")
        late = ""
        if interface.kind == "interface":
            late_member = f"plat::LateMember<&{interface.name}::{member.cpp_name()}>"
            late = f",\n        {late_member}::decoder, &{late_member}::place"
        functions.append(
            f'    {{{member.id}, plat::CallKind::{KINDS[member.kind]}, u"{member.name}", {given}, '
            f"{tables.description(member.result)}, {str(member.hidden).lower()}, false{late or ', nullptr, nullptr'}}},\n"
        )
    return f"""#include "{library}/{interface.name}.h"

#include "{library}/Types.h"
#include "platform/com/LateCall.h"

{''.join(parameters)}
static constexpr plat::FunctionDescription functionsOf{interface.name}[] = {{
{''.join(functions)}}};

constinit const plat::TypeDescription types::{interface.name} {{plat::TypeKind::interface, u"{interface.name}",
    plat::Guid("{interface.id}"), functionsOf{interface.name}, {{}}, {{}}}};
"""


def enumerations_header(tables):
    blocks = []
    for name, constants in tables.enumerations.items():
        listed = "".join(f"    {constant} = {value},\n" for constant, value in constants)
        blocks.append(f"enum {name} : std::int32_t {{\n{listed}}};\n")
    return "#pragma once\n\n#include <cstdint>\n\n" + "\n".join(blocks)


def charts_header(tables, library):
    listed = "".join(
        f"    {{{one.number}, {one.constant or 'noChartConstant'}, {one.conditions}, {one.fewest_values}, "
        f"{one.most_values or 'UINT8_MAX'}}},\n"
        for one in tables.chart_types
    )
    return f"""#pragma once

#include "{library}/Enumerations.h"

// What the charts of a type show.
struct ChartTypeFields {{
    std::int32_t type; // in files
    std::int32_t constant; // of hosts
    std::uint8_t mostConditions; // beside two of them there is one value
    std::uint8_t fewestValues; // beside a single condition
    std::uint8_t mostValues;
}};

inline constexpr std::int32_t noChartConstant = -1;
inline constexpr ChartTypeFields chartTypes[] = {{
{listed}}};
"""


def classes_header(tables):
    listed = "".join(f'inline constexpr plat::Guid {one.name} {{"{one.id}"}};\n' for one in tables.classes)
    return f"""#pragma once

#include "platform/com/Guid.h"

// The ids of the classes of objects.
namespace classes {{
{listed}}}
"""


def type_names(tables):
    return [*tables.interfaces, *(one.name for one in tables.classes), *tables.enumerations]


def types_header(tables, library):
    listed = "".join(f"extern const plat::TypeDescription {name};\n" for name in type_names(tables))
    return f"""#pragma once

#include "platform/com/TypeInfo.h"

// The descriptions of all interfaces, classes and enumerations.
namespace types {{
{listed}}}

namespace {library} {{
inline constexpr plat::Guid libraryId {{"{tables.library[1]}"}};
inline constexpr std::u16string_view libraryName = u"{tables.library[0]}";
std::span<const plat::TypeDescription* const> getTypes();
}}
"""


def types_source(tables, library):
    """Descriptions of all that has no table of members of its own."""
    blocks = []
    for one in tables.interfaces.values():
        if one.members is None:
            blocks.append(
                f'constinit const plat::TypeDescription types::{one.name} {{plat::TypeKind::interface, u"{one.name}",\n'
                f'    plat::Guid("{one.id}"), {{}}, {{}}, {{}}}};\n'
            )
    for one in tables.classes:
        events = f", {{&types::{one.events}, true}}" if one.events else ""
        blocks.append(
            f"static constexpr plat::ImplementedInterface interfacesOf{one.name}[] = "
            f"{{{{&types::{one.interface}, false}}{events}}};\n"
            f'constinit const plat::TypeDescription types::{one.name} {{plat::TypeKind::object, u"{one.name}",\n'
            f'    plat::Guid("{one.id}"), {{}}, {{}}, interfacesOf{one.name}}};\n'
        )
    for name, constants in tables.enumerations.items():
        listed = "".join(f'    {{u"{constant}", {value}}},\n' for constant, value in constants)
        blocks.append(
            f"static constexpr plat::ConstantDescription constantsOf{name}[] = {{\n{listed}}};\n"
            f'constinit const plat::TypeDescription types::{name} {{plat::TypeKind::enumeration, u"{name}", {{}}, {{}}, '
            f"constantsOf{name}, {{}}}};\n"
        )
    listed = "".join(f"    &types::{name},\n" for name in type_names(tables))
    return f"""#include "{library}/Types.h"

{''.join(blocks)}
static constexpr const plat::TypeDescription* all[] = {{
{listed}}};

std::span<const plat::TypeDescription* const> {library}::getTypes() {{ return all; }}
"""


def all_header(tables, library):
    names = [one.name for one in tables.interfaces.values() if one.members is not None]
    return "#pragma once\n\n" + "".join(
        f'#include "{library}/{name}.h"\n' for name in ["Classes", "Enumerations", *names]
    )


def recorders_header(tables, library):
    """For tests: objects that record how each member is called, and a typed call of each member."""
    blocks = []
    described = [one for one in tables.interfaces.values() if one.kind == "interface" and one.members]
    for one in described:
        members, calls = "", ""
        for member in one.members:
            names = [parameter.name for parameter in member.parameters] + (["result"] if member.result else [])
            members += (
                f"    plat::HResult {member.cpp_name()}({', '.join(tables.arguments(member))}) override\n"
                f"    {{\n        return this->record({', '.join([f'u{chr(34)}{member.cpp_name()}{chr(34)}'] + names)});\n    }}\n"
            )
            calls += f"        [](Base& object) {{ callWithSamples(object, &{one.name}::{member.cpp_name()}); }},\n"
        blocks.append(
            f"template <typename Base>\nclass {one.name}Recorder final : public Base {{\npublic:\n{members}\n"
            f"    static constexpr void (*typedCalls[])(Base&) = {{\n{calls}    }};\n}};\n"
        )
    unknown = "".join(
        f"struct {one.name} : plat::IDispatch {{\n\nprotected:\n    ~{one.name}() = default;\n}};\n"
        for one in tables.interfaces.values()
        if one.kind == "interface" and one.members is None
    )
    visits = "".join(f"    visitor.template operator()<{one.name}, {one.name}Recorder>();\n" for one in described)
    return f"""#pragma once

#include "{library}/All.h"

// Those without a table.
{unknown}
{chr(10).join(blocks)}
template <typename Visitor>
void visitRecorders(Visitor&& visitor)
{{
{visits}}}
"""


def changes_header(tables, path):
    """The interfaces of changes, which are called early only, and the codes that they belong to."""
    blocks, names, listed, types, comment = [], [], "", set(), []
    for line in filter(None, path.read_text(encoding="utf-8").split("\n\n", 1)[1].splitlines()):
        if line.startswith("#"):
            comment.append(line[1:].strip())
            continue
        match = re.fullmatch(rf"(\w+) ({GUID}) ([\d,]+) \((.*)\)", line) or fail(path, f"expected a change: {line}")
        name, guid, codes, given = match.groups()
        members = ""
        for member, type_name in (one.partition(" ")[::2] for one in given.split(", ")):
            arguments = [f"std::int32_t& {side}" for side in ("left", "top", "right", "bottom")]
            if member != "Bounds":
                arguments = [f"{tables.result(type_name)} out"]
                types |= {type_name} - VALUES.keys()
            members += declaration(f"virtual plat::HResult get{member}", arguments, " = 0;")
        blocks.append(
            f"{comment_text(comment)}struct {name} : plat::IUnknown {{\n"
            f'    static constexpr plat::Guid iid {{"{guid}"}};\n{members}\nprotected:\n    ~{name}() = default;\n}};\n'
        )
        listed += "".join(f"    {{{code}, {name}::iid}},\n" for code in codes.split(","))
        names.append(name)
        comment = []
    return f"""#pragma once

#include "platform/com/Bstr.h"
#include "platform/com/Object.h"

{''.join(f"struct {name};{chr(10)}" for name in sorted(types))}
{chr(10).join(blocks)}
// The interfaces of each code. The first one is its main interface.
struct ChangeInterface {{
    std::int32_t code;
    plat::Guid id;
}};
inline constexpr ChangeInterface changeInterfaces[] = {{
{listed}}};

// An object with all of them.
template <typename Base>
using ImplementsChanges = plat::Implements<Base,
    {(',' + chr(10) + '    ').join(names)}>;
"""


def write_if_changed(path, text):
    if not path.exists() or path.read_text(encoding="utf-8") != text:
        path.write_text(text, encoding="utf-8")


def main():
    library, folder, output = sys.argv[1], pathlib.Path(sys.argv[2]), pathlib.Path(sys.argv[3])
    output.mkdir(parents=True, exist_ok=True)
    tables = Tables(folder)
    for interface in tables.interfaces.values():
        if interface.members is None:
            continue
        events = interface.kind == "events"
        header = events_header(interface) if events else interface_header(tables, interface)
        write_if_changed(output / f"{interface.name}.h", header)
        front = "" if events else front_header(tables, library, interface)
        write_if_changed(output / f"{interface.name}Front.h", front)
        write_if_changed(output / f"{interface.name}.cpp", interface_source(tables, library, interface))
    write_if_changed(output / "Enumerations.h", enumerations_header(tables))
    write_if_changed(output / "Classes.h", classes_header(tables))
    write_if_changed(output / "All.h", all_header(tables, library))
    if (folder / "changes.txt").exists():
        write_if_changed(output / "Changes.h", changes_header(tables, folder / "changes.txt"))
    write_if_changed(output / "Types.h", types_header(tables, library))
    write_if_changed(output / "Types.cpp", types_source(tables, library))
    write_if_changed(output / "Recorders.h", recorders_header(tables, library))
    if tables.chart_types:
        write_if_changed(output / "ChartTypes.h", charts_header(tables, library))


if __name__ == "__main__":
    main()
