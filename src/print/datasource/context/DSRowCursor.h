#pragma once

#include "print/datasource/context/DSDataContext.h"

// Walks the records that a report shows, for a host that reads them as rows. It can be kept between the host's calls
// for as long as the design stays the same, so that a long report isn't walked from its start for each of them.
class DSRowCursor final : public KTObject {
public:
    using Columns = std::vector<RDFieldDefinition*>;

    DSRowCursor(DSDataSourceBase&, Columns);

    bool isFor(const DSDataSourceBase&, const Columns&) const;
    KTCode moveTo(std::uint32_t row); // also ends a pause
    KTCode moveToNext();
    KTCode pause(); // Other jobs may then use the formula variables.
    bool isAtEnd() const { return m_context->isEndOfData(); }
    KTResult<const void*> getValue(RDFieldDefinition& field) { return m_context->getValueBytes(field); }

    void dependeeChanged(KTObject& sender, const KTChange&) override;

private:
    KTResult<bool> canSkipRecords() const;
    KTCode start();
    KTCode computeFormulas();

    const Columns m_columns;
    const std::vector<RDFormulaFieldDefinition*> m_formulas; // computed once for each record, in this order
    const KTRef<DSDataContext> m_context;
    KTRef<FLFormulaVariableValueSet> m_variables; // during a pause
    std::uint32_t m_row = 0;
    bool m_isOutdated = false;
};
