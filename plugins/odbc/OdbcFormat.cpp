#include "platform/files/Text.h"
#include "plugins/odbc/OdbcTable.h"
#include "plugins/records/RecordJob.h"

#include <set>

namespace {

constexpr std::uint32_t odbcIndex = 101;

// Writes the field objects of the details into a new table, one row for each record. It writes no file.
class OdbcJob final : public RecordJob {
public:
    OdbcJob(const QPFReportRecord& mainReport, const QPFOdbcOptions& options)
        : RecordJob(nullptr, mainReport)
        , m_options(options)
    {
        fileList.files.count = 0;
    }

private:
    void beginDocument() override
    {
        if (toUtf8(m_options.dataSource).empty() || toUtf8(m_options.table).empty())
            throw PluginError {u"No data source or no table name was given."};
        const QPFAreaRecord* details = findArea(QPFAreaKind::details);
        if (details && mayBeShown(*details->format)
            && (details->format->isNotHidden || details->format->hideForDrillDownFormula)) {
            for (const QPFSectionRecord* section : details->sections) {
                if (mayBeShown(*section->format))
                    addColumns(*section);
            }
        }
        if (m_columns.empty())
            throw PluginError {u"This format exports the fields in the details, and the report shows none."};
        m_table.emplace().create(m_options, m_columns);
    }

    void addColumns(const QPFSectionRecord& section)
    {
        for (const Line& line : getDesignedLines(section)) {
            for (const QPFObjectRecord* object : line) {
                if (object->kind != QPFObjectKind::field)
                    continue;
                const QPFFieldRecord& field = *object->field->field;
                // Only a column's declared length is reliable.
                const bool isBounded = field.kind == QPFFieldKind::database && field.valueType == QPFValueType::string;
                m_cells[&section].push_back({object, m_columns.size()});
                m_columns.push_back({makeUniqueName(getColumnName(field)), field.valueType,
                    isBounded ? std::max<std::size_t>(field.length / 2, 2) - 1 : UINT16_MAX});
            }
        }
    }

    std::u16string makeUniqueName(const std::u16string& wanted)
    {
        std::u16string name = wanted;
        for (int number = 2; name.empty() || !m_names.insert(plat::toLower(name)).second; ++number)
            name = wanted + plat::fromUtf8("_" + std::to_string(number));
        return name;
    }

    void writeSection(
        const QPFAreaRecord& area, const QPFSectionRecord& section, const QPFSectionFormatRecord&) override
    {
        m_hasRow = m_hasRow || area.kind == QPFAreaKind::details;
        for (auto [object, column] : m_cells[&section]) {
            if (getFormat(*object).isShown.value)
                m_table->setValue(column, readField(*object->field));
        }
    }

    std::function<void()> markPlace() override
    {
        return [this, hasRow = m_hasRow] { m_hasRow = hasRow; };
    }

    void endArea(const QPFSectionFormatRecord&) override
    {
        if (std::exchange(m_hasRow, false))
            m_table->addRow();
    }

    void endDocument() override { m_table->commit(); }

    struct Cell {
        const QPFObjectRecord* object;
        std::size_t column;
    };

    const QPFOdbcOptions m_options;
    std::vector<OdbcTable::Column> m_columns;
    std::set<std::u16string> m_names;
    std::unordered_map<const QPFSectionRecord*, std::vector<Cell>> m_cells;
    std::optional<OdbcTable> m_table;
    bool m_hasRow = false;
};

} // namespace

const QPFFormatList& getFormats()
{
    static const FormatList list("ODBC", {{.name = u"ODBC table", .index = odbcIndex}});
    return list;
}

std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord& report, std::uint32_t, const QPOptions* options)
{
    return createJob<OdbcJob, QPFOdbcOptions>(report, options);
}
