#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "print/records/DSFieldLayout.h"
#include "print/selection/PFAppliedSelection.h"
#include "print/state/DSDataView.h"
#include "print/state/DSReportState.h"
#include "print/totaller/DSTotaller.h"

class DSDataSourceParameters;
class DSFormulaContexts;
class DSRunConstants;
class DSReportChanges;
class FLFormulaVariableValueSet;
class SRSavedRecords;
class SRStoredRange;
struct DSQueriedRows;

// How records are laid out, sorted and totalled, as of the last change check.
struct DSRecordForm {
    std::shared_ptr<const DSRecordLayout> layout; // null before the first check
    std::shared_ptr<const DSTotallerInfo> totallerInfo;
    DSFieldLayout keys;
    bool operator==(const DSRecordForm&) const = default;
};

// What records were read for, as DSReadingPass::beginReading notes it. It is equal for most data sources of a
// subreport. What must be known after opening a report with its data is also a member of the StoredRecord in
// DSDataSourceStorage.cpp.
struct DSRecordOrigin {
    static constexpr std::uint32_t savedReading = 0;

    std::uint32_t reading = savedReading; // of the main report, also for the records of a subreport
    std::shared_ptr<const DSQueriedRows> rows; // the columns and tables; null before a reading
    std::shared_ptr<const PFAppliedSelection> selection; // likewise
    // What the formulas saw beside the records: the day, the locale, the file's name … See DSSurroundings.
    std::array<KTString, DSSurroundings::count> surroundings;
    KTString timeZone; // empty: that of the machine
    bool isPreSorted = false; // the database did the sorting
    bool lacksOriginalOrder = false; // the rows were saved in an order that the report asked for
    bool lacksRejectedRows = false; // a selection was applied before the records were saved
    bool lacksRowsBeyondLimit = false; // a setting says how many are read
    bool operator==(const DSRecordOrigin&) const = default;
};

// The report as a run would read it now.
struct DSPresentRun {
    RDReportDefinition& report;
    const DSReportState& state;
    const DSDataSourceParameters& parameters;
    const DSReportChanges& changes; // since the records were read or last checked
    DSRunConstants& constants;
    DSFormulaContexts& contexts;
    bool isOfSameReading = true; // as the main report
};

// What a data source has read and computed, and what stays valid between passes. Packing keeps it, storing describes
// it, and a new reading begins with an empty one.
struct DSReadData {
    enum class Source : std::uint8_t {
        none,
        database,
        file, // loaded with the report
        packed, // made again from a packed data source, whose totals have yet to be computed
    };
    // Which levels of the work are complete.
    struct Validity {
        bool records = false;
        bool formulas = false;
        bool filter = false;
        bool sort = false;
        bool totals = false;

        bool all() const { return records && formulas && filter && sort && totals; }
    };

    Source source = Source::none;
    Validity valid;
    bool lacksFormulaValues = false; // of the records that the filter leaves out
    bool isPartial = false; // the reading was ended by a cancel
    bool isDamaged = false; // a record couldn't be read again; see hasDamage
    bool hasNarrowTexts = false; // from a file of an older version
    DSRecordOrigin origin;
    KTDate date = noDate; // of the reading
    KTTime time = noTime;
    std::uint32_t recordsRead = 0; // from the database, rejected ones included
    std::uint32_t recordsTotalled = 0;
    std::shared_ptr<SRSavedRecords> records; // shared with alert views
    DSDataView view;
    KTRef<FLFormulaVariableValueSet> variables; // as the last record left them
    std::unique_ptr<DSTotaller> totaller;
    std::shared_ptr<SRStoredRange> storedTotaller; // in the report file, until it is needed

    // Whether the records can be given out, with nothing left to compute or to load.
    bool isReady() const { return valid.all() && !isDormant(); }
    // Whether the view or the totals wait to be loaded from the report file, or computed after packing.
    bool isDormant() const { return source == Source::packed || storedTotaller || view.isInFile(); }

    bool hasDamage() const; // a memo that is read late, or a save, finds damage too
    KTString getTimeZone() const; // of the reading
    DSReadData copyRecords() const; // without what was computed from them
    // Whether formulas have other values when other records are read before.
    static bool countsRecords(const DSReportState&);
    // Returns why the report needs other records than these, or null if they serve it. All conditions for reading the
    // database again stand here. Options of the query itself belong to DSQueriedRows, which is compared as a whole.
    const char16_t* findReasonToReadAgain(const DSPresentRun&) const;
    bool isSelectionCovered(const DSPresentRun&) const;
};
