#pragma once

#include "print/datasource/DSRowExaminer.h"
#include "print/totaller/DSTotaller.h"

#include <chrono>

class DSDataSource;
class DSDataSourceBase;
class DSRowSource;
class DSStatusSink;
class PFObjectInstanceManager;
struct DSReadData;

// The pass in progress: the work that is left until all records of a data source can be given out. It reads the rows of
// the database, or makes what is missing again from the saved records. It may be interrupted after any record, so that
// a one-pass run prints its pages meanwhile. Reading creates it, and it is destroyed when all is done or given up.
class DSReadingPass {
public:
    explicit DSReadingPass(DSDataSource&);
    DSReadingPass(const DSReadingPass&) = delete;
    DSReadingPass& operator=(const DSReadingPass&) = delete;
    ~DSReadingPass(); // closes the query, and restores the former pictures if the reading failed

    // Works until the record with that number is totalled. Returns earlier, without an error, if it is stopped.
    KTCode run(DSStatusSink*, std::uint32_t stopRecord);
    bool isReadingRows() const { return m_rows != nullptr; } // of the database
    bool hasRecycled() const { return m_hasRecycled; } // records that an earlier pass has read from it
    bool isCurrentRecord(const SRRecord& record) const { return &record == m_record.get(); }

private:
    // DSReadingPass.cpp
    KTCode loadSavedData(DSStatusSink*);
    KTCode beginReading(DSStatusSink*);
    void setPicturesAside();
    KTCode regenerateSavedRecords(DSStatusSink*, std::uint32_t stopRecord);
    KTCode takeRow();
    KTCode finishReading(DSStatusSink*);
    void closeRows();
    KTCode createTotaller(DSTotaller::Input);
    KTCode totalRecord();
    KTCode finishFormulas();
    KTCode evaluateAlert(RDReportAlert&, DSDataContext&);
    KTCode evaluateGroupAlerts();
    bool isProgressDue();

    // DSReadingPassRecycling.cpp
    enum class Formulas : bool { saved, evaluated };
    KTCode readParent(DSStatusSink*);
    KTCode recycleRows(DSStatusSink*);
    KTResult<std::vector<bool>> applyBurstingFilter();
    KTCode recycleRow(SRRow, Formulas);
    KTCode sortSavedRecords(DSStatusSink*);
    KTCode totalInViewOrder(DSStatusSink*, std::uint32_t stopRecord);
    void showRecyclingProgress(DSStatusSink*, std::uint32_t position, std::uint32_t total);

    DSDataSource& m_source;
    DSReadData& m_data; // of the source
    KTRef<SRRecord> m_record; // the one that is being read
    std::unique_ptr<DSRowSource> m_rows;
    // The pictures of the records that this reading replaces, each set with its owner.
    std::vector<std::pair<std::weak_ptr<PFObjectInstanceManager>, std::unique_ptr<PFObjectInstanceManager>>>
        m_formerPictures;
    std::optional<DSRowExaminer> m_examiner;
    bool m_hasRecycled = false;
    std::chrono::steady_clock::time_point m_lastProgress;
    std::uint32_t m_progressPollCount = 0;
};
