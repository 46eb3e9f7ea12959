// Formats in the records for readers of pages.
#include "ktlib/archive/PageRecordType.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/report/RDRecordFields.h"

// Gives the part records one version and level 2, which puts them beneath the level 0 marks of
// storeEncapsulated. The layout holds only a span, so the fields have to outlive this call; the
// field lists written out here are static for that reason.
static constexpr KTRecordLayout pageLayout(PageRecordType type, std::span<const KTRecordField> fields)
{
    return {.type = type, .version = pageFormatVersion, .level = 2, .fields = fields};
}

static KTCode storePart(KTRecordArchive& archive, const RDCommonFieldFormatInstance& format)
{
    using Common = RDCommonFieldFormatInstance;
    static constexpr KTRecordField fields[] = {flagBits<Common, &Common::useSystemDefaults>("flags")};
    return storeRecord(archive, pageLayout(PageRecordType::commonFormat, fields), &format);
}

// Serves both number and currency and writes the same record type for either. A reader can tell
// the two only by their order, number first.
static KTCode storePart(KTRecordArchive& archive, const RDNumericFieldFormatInstance& format)
{
    using Numeric = RDNumericFieldFormatInstance;
    static constexpr KTRecordField fields[] = {
        flagBits<Numeric, &Numeric::suppressIfZero, &Numeric::useThousandsSeparators, &Numeric::useLeadingZero,
            &Numeric::useOneSymbolPerPage, &Numeric::allowFieldClipping, &Numeric::auxiliaryFlag,
            &Numeric::displayReverseSign>("flags"),
        stored<&Numeric::negativeType>("negativeType"),
        compressed<&Numeric::decimalPlaces>("decimalPlaces"),
        stored<&Numeric::roundingType>("roundingType"),
        stored<&Numeric::currencySymbolType>("currencySymbolType"),
        stored<&Numeric::currencyPosition>("currencyPosition"),
        stored<&Numeric::thousandSymbol>("thousandSymbol"),
        stored<&Numeric::decimalSymbol>("decimalSymbol"),
        stored<&Numeric::currencySymbol>("currencySymbol"),
        stored<&Numeric::zeroValueString>("zeroValueString"),
    };
    return storeRecord(archive, pageLayout(PageRecordType::numericFormat, fields), &format);
}

static KTCode storePart(KTRecordArchive& archive, const RDStringFieldFormatInstance& format)
{
    using String = RDStringFieldFormatInstance;
    static constexpr KTRecordField fields[] = {
        reserved<std::uint8_t {0}>(),
        compressed<&String::leftIndent>("leftIndent"),
        compressed<&String::rightIndent>("rightIndent"),
        stored<&String::firstLineIndent>("firstLineIndent"),
    };
    return storeRecord(archive, pageLayout(PageRecordType::stringFormat, fields), &format);
}

// The others have the same values as in report files.
template <typename Part>
static KTCode storePart(KTRecordArchive& archive, PageRecordType type, const Part& format)
{
    // Only the field list comes from the part's own layout; type, version and level are those of
    // the pages. A field added to that layout therefore changes the page record too.
    return storeRecord(archive, pageLayout(type, Part::layout().fields), &format);
}

static KTCode storeMark(KTRecordArchive& archive, PageRecordType type)
{
    // Nothing is written between start and end: the type alone tells whether a format begins or
    // ends.
    TRY(archive.startRecord(type, pageFormatVersion, 0));
    return archive.endRecord();
}

KTCode storeEncapsulated(KTRecordArchive& archive, const RDFieldFormatInstance& format, bool withTypedParts)
{
    TRY(storeMark(archive, PageRecordType::fieldFormat));
    // With typed parts ten records are written: the opening mark, seven typed parts, the string
    // part and the closing mark. Without them there are three.
    if (withTypedParts) {
        TRY(storePart(archive, format.common));
        TRY(storePart(archive, format.number));
        TRY(storePart(archive, format.currency));
        TRY(storePart(archive, PageRecordType::booleanFormat, format.boolean));
        TRY(storePart(archive, PageRecordType::dateFormat, format.date));
        TRY(storePart(archive, PageRecordType::timeFormat, format.time));
        TRY(storePart(archive, PageRecordType::dateTimeFormat, format.dateTime));
    }
    TRY(storePart(archive, format.string));
    // A failed TRY returns before this, so the closing mark is written only after a complete set
    // of parts.
    return storeMark(archive, PageRecordType::endOfFieldFormat);
}
