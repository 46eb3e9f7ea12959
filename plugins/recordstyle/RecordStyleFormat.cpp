/*
 * Exports a line of text for each record, with its values padded to the widths of their columns.
 * The widths follow from the fields and the options, not from the values, so rows can be written
 * at once without measuring the data first. Values pass one by one through a buffer that the rows
 * share.
 */
#include "plugins/records/DetailsJob.h"

namespace {

// Writes columns of fixed widths with a blank between them. A longer value is written whole, and shifts the rest of
// its row.
class RecordStyleJob final : public DetailsJob {
public:
    RecordStyleJob(const QPFReportRecord& mainReport, const QPFNumberAndDateOptions& options)
        : DetailsJob(u"rec", mainReport, options)
    {
    }

private:
    std::size_t getWidth(const QPFFieldRecord& field) const
    {
        constexpr std::size_t ofNumbers = 20;
        constexpr std::size_t ofFormattedValues = 32;
        constexpr std::size_t widestString = 255;
        if (style.formats(field.valueType))
            return ofFormattedValues;
        if (isText(field.valueType)) {
            // A length of 42 gives 20 characters here, while that of a text field is taken as it
            // is.
            const std::size_t characters = field.kind == QPFFieldKind::text ? field.length : field.length / 2 - 1;
            return std::min(characters, widestString);
        }
        return field.valueType == QPFValueType::boolean ? std::strlen("false")
            : field.valueType == QPFValueType::date     ? std::strlen("2000-01-01")
            : field.valueType == QPFValueType::time     ? std::strlen("12:00:00")
            : field.valueType == QPFValueType::dateTime ? std::strlen("2000-01-01 12:00:00")
                                                        : ofNumbers;
    }

    void writeRow() override
    {
        for (const QPFFieldObjectRecord* column : columns) {
            const FieldValue value = readColumn(*column, m_text);
            // A line break within a value would split the row.
            joinLines(m_text);
            const std::size_t width = getWidth(*column->field);
            // The minimum keeps the unsigned difference from wrapping: in a column of 20, a value
            // of 7 characters gets 13 blanks, and one of 25 gets none.
            const std::size_t padding = width - std::min(width, countCharacters(m_text));
            // Numbers are aligned to the right, other values to the left.
            if (isNumeric(value.type))
                out.append(padding, ' ') += m_text;
            else
                (out += m_text).append(padding, ' ');
            out += column == columns.back() ? "\r\n" : " ";
        }
    }

    void end() override { flush(); }

    std::string m_text;
};

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("REC", {{.name = u"Record style (columns of values)", .sortsObjects = 1}});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* options)
{
    return createJob<RecordStyleJob, QPFNumberAndDateOptions>(report, options);
}
