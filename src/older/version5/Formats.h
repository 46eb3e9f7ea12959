/*
 * Declares the formats of fields, borders, fonts, report objects and sections. Each pairs plain
 * values with Conditions, which list just the formulas that are present and point to them without
 * owning them.
 */
#pragma once

#include "ktlib/drawing/FontManager.h"
#include "older/version5/Fields.h"
#include "reportdef/format/RDAdornmentTypeInstance.h"
#include "reportdef/format/RDReportObjectFormat.h"
#include "reportdef/format/RDSectionOptions.h"
#include "values/RDFieldFormatInstance.h"

namespace v5 {

// The formulas that a format has.
using Conditions = std::vector<std::pair<RDFormattingKind, const Formula*>>;

struct FieldFormat final : KTObject {
    RDFieldFormatInstance values;
    // One list for each part of the values with the same name, so a formula's kind is looked up in
    // the list of its part.
    Conditions common, currency, number, boolean, date, time, dateTime, string;

    KTCode serialize(KTArchive&) override;
};

struct Border final : KTObject {
    RDAdornmentTypeInstance values;
    Conditions conditions;

    KTCode serialize(KTArchive&) override;
};

struct FontColour final : KTObject {
    KTFontDesc font;
    std::uint32_t colour = 0;
    Conditions conditions;

    KTCode serialize(KTArchive&) override;
};

struct ObjectFormat final : KTObject {
    RDReportObjectFormatInstance values;
    Conditions conditions;

    KTCode serialize(KTArchive&) override;
};

// Not a KTObject, so it is read in place as a member of a section or an area.
struct SectionOptions {
    RDSectionOptionsInstance values;
    Conditions conditions;

    KTCode serialize(KTArchive&);
};

// Reads a formula, or null, for each of the kinds.
KTCode loadConditions(KTArchive&, Conditions&, std::initializer_list<RDFormattingKind>);
std::uint32_t withoutFourthByte(std::uint32_t colour); // "no colour" stays

} // namespace v5
