#pragma once

#include "data/reading/DBRowset.h"
#include "query/QESelection.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// Reads the values of some database fields or SQL expressions outside any run of the report.
class DBDataBrowser {
public:
    struct Options {
        bool isDistinct = false;
        std::uint32_t maximumRows = 0; // 0: all
        bool isSorted = false; // by the first field
        QERef<QESelection> selection = {}; // applied exactly
        std::span<const DSPromptingVarValue* const> parameterValues = {}; // take precedence over the current ones
    };
    DBDataBrowser(DBDatabaseDefinition&, Options);

    KTCode addField(const RDFieldDefinition&);
    KTCode open(); // commands and procedures get the report's current parameter values
    KTResult<bool> fetchNext(); // false after the last row
    // Returns the value of the current row, valid until the next one. It is empty for null.
    std::span<const std::byte> getValue(std::size_t column);

private:
    DBDatabaseDefinition& m_database;
    Options m_options;
    std::vector<DBFieldPlace> m_places;
    std::vector<std::byte> m_record;
    std::vector<std::uint8_t> m_presenceBits;
    std::optional<DBRowset> m_rowset;
    DBBoundFields m_fields;
    std::vector<DBLongText> m_longTexts; // of the current row
    RDValueBytes m_text; // of the last text that was asked for
    bool m_hasRead = false;
};

// Returns the first picture among the first 100 values of a blob field. It is empty if there is none or the query
// fails.
RDValueBytes findSamplePicture(DBDatabaseDefinition&, const RDFieldDefinition&);
