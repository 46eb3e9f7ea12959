#include "plugins/records/DetailsJob.h"

namespace {

// The Data Interchange Format. Each item of its header has three lines, and each value two.
class DifJob final : public DetailsJob {
public:
    DifJob(const QPFReportRecord& mainReport, const QPFNumberAndDateOptions& options)
        : DetailsJob(u"dif", mainReport, options)
    {
    }

private:
    void start() override
    {
        writeItem("TABLE", "0,1", toUtf8(report.title));
        writeItem("VECTORS", "0," + std::to_string(columns.size()), {});
        m_countPosition = out.size() + std::strlen("TUPLES\r\n0,");
        writeItem("TUPLES", "0," + getPaddedRowCount(), {});
        for (std::size_t i = 0; i < columns.size(); ++i)
            writeItem("LABEL", std::to_string(i + 1) + ",0", toUtf8(getColumnName(*columns[i]->field).c_str()));
        writeItem("DATA", "0,0", {});
    }

    void writeRow() override
    {
        ++m_rowCount;
        out += "-1,0\r\nBOT\r\n";
        for (const QPFFieldObjectRecord* column : columns) {
            const FieldValue value = readColumn(*column, m_text);
            if (!value.bytes) {
                out += "0,0\r\nNA\r\n";
            } else if (value.type == QPFValueType::boolean) {
                out += value.getBoolean() ? "0,1\r\nTRUE\r\n" : "0,0\r\nFALSE\r\n";
            } else if (isNumeric(value.type) && !style.formatsNumbers) {
                ((out += "0,") += m_text) += "\r\nV\r\n";
            } else {
                out += "1,0\r\n";
                writeString(m_text);
            }
        }
    }

    // The header gets the number of rows when it is known.
    void end() override
    {
        out += "-1,0\r\nEOD\r\n";
        flush();
        std::uint32_t position = 0;
        call(&QPFEngineCallbacks::seekOutputFile, 0, QPSeekOrigin::start, static_cast<std::int32_t>(m_countPosition),
            &position);
        out = getPaddedRowCount();
        flush();
    }

    std::string getPaddedRowCount() const
    {
        constexpr std::size_t digits = 10;
        const std::string count = std::to_string(m_rowCount);
        return std::string(digits - count.size(), '0') + count;
    }

    void writeItem(const std::string& topic, const std::string& numbers, std::string text)
    {
        out += topic + "\r\n" + numbers + "\r\n";
        writeString(text);
    }

    void writeString(std::string& text)
    {
        joinLines(text);
        appendQuoted(out, text, "\"");
        out += "\r\n";
    }

    std::string m_text;
    std::uint32_t m_rowCount = 0;
    std::size_t m_countPosition = 0;
};

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("DIF", {{.name = u"Data Interchange Format (DIF)", .sortsObjects = 1}});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* options)
{
    return createJob<DifJob, QPFNumberAndDateOptions>(report, options);
}
