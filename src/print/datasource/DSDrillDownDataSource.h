#pragma once

#include "print/datasource/DSDataSourceBase.h"

// Shows the records of one group of another data source as if they were a report of their own. It keeps nothing
// itself, and numbers the records from the first one of the group.
class DSDrillDownDataSource final : public DSDataSourceBase {
public:
    // The reader must outlive this object. It is null only until the data source is loaded.
    DSDrillDownDataSource(DataSourceManager&, const DSDataSet&, const DSDataSourceParameters&, DSDataSource* reader);

    DSDataSource& getReader() override { return *m_reader; }
    std::uint32_t getNSavedRecords() override { return findRecords().count; }
    std::uint32_t getNRecordsTotalled() override { return getNSavedRecords(); }
    std::uint32_t getFirstRecordNumber() override { return findRecords().first; }
    KTCode handleReportChanges(DSReportState&, const DSReportChanges&) override;
    KTCode getRecord(std::uint32_t& number, SRRecord&, DSStatusSink*, DSRecordWalk&) override;

private:
    struct Records {
        std::uint32_t first = 0;
        std::uint32_t count = 0;
    };

    Records findRecords(); // none when the group doesn't exist
    Kind getKind() const override { return Kind::drillDownView; }
    KTCode storeRecords(KTRecordArchive&) override;
    KTCode loadRecords(KTRecordArchive&) override;
    bool takeLoadedParent(DSDataSourceBase*) override;

    DSDataSource* m_reader;
    std::vector<std::uint32_t> m_storedValues; // only loaded and stored again
};
