#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/fieldmgr/formulas/RDFormulaPurpose.h"
#include "reportdef/format/RDConditionFormulaTypes.h"

// Describes a member that reads and writes one property of a format.
struct FormatRow {
    enum class Conversion : std::uint8_t {
        none,
        negated, // the format keeps the opposite flag
        colour,
        colourOrNone, // also takes 0xFFFFFFFF
        calendar, // must be one that the system offers
    };
    // Whether a put makes a field's format stop following the user's locale.
    enum class EndsDefaults : std::uint8_t { never, always };
    struct Accepted {
        std::int64_t lowest = INT64_MIN;
        std::int64_t highest = INT64_MAX;
        KTCode message = {}; // for other values; without one they are invalid arguments
    };

    RDFormatFamily place;
    const char* property; // its name in the format's table
    Accepted accepted = {};
    EndsDefaults endsDefaults = EndsDefaults::never;
    Conversion conversion = Conversion::none;
    bool keepsFormula = false; // otherwise a put removes the property's condition formula
    bool installsAlways = false; // otherwise a put of the present value does nothing

    VCOMValue read(const RDFormatOptionsBase&) const;

    // Checks a host's value, and returns it as the format keeps it. Returns nothing when the put would change nothing.
    KTResult<std::optional<VCOMValue>> prepare(const RDFormatOptionsBase&, const VCOMValue&) const;
    void write(RDFormatOptionsBase&, const VCOMValue& prepared) const;

    // Does the whole put on a copy of the format, and hands a changed copy to `install`, which returns a KTCode.
    template <typename Format, typename Install>
    KTCode put(const Format& present, const VCOMValue& value, Install install) const
    {
        std::optional<VCOMValue> prepared = TRY(prepare(present, value));
        if (!prepared)
            return success;
        Format copy = present;
        write(copy, *prepared);
        return install(copy);
    }
};

// --- Condition formulas

// Reads a type number or a property's name. One that has no formula gives null.
KTResult<const RDConditionFormulaRow*> conditionRowFromVariant(const Variant&);
// Refuses a type that an object doesn't have, and names the properties that have a formula there.
KTCode refuseCondition(const Variant& type, std::span<const char16_t* const> names);
KTCode refuseCondition(const Variant& type, bool (*accepts)(const RDConditionFormulaRow&));
KTString getFormulaText(const RDFormulaFieldDefinition*); // empty for null
// Gives the format's formula of that row the text, in the report's present syntax.
void setFormulaText(RDReportDefinition&, RDFormatOptionsBase&, const RDConditionFormulaRow&, const KTString& text);
