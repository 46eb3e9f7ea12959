#pragma once

#include "print/Forward.h"
#include "print/datasource/DSReadData.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportChanges.h"
#include "print/state/DSReportState.h"

// What the finished data sources of a subreport mostly have in common.
struct DSPackedForm {
    explicit DSPackedForm(const DSDataSourceParameters& first)
        : parameters(first)
        , valuesHash(first.getHash())
        , sharedValuesHash(first.getSharedValuesHash())
    {
    }
    // False once other parameters are used, or the shared variables are others: the hashes have then changed.
    bool isIndexed() const
    {
        return parameters.getHash() == valuesHash && parameters.getSharedValuesHash() == sharedValuesHash;
    }

    DSDataSourceParameters parameters; // the pattern of those of the others
    std::size_t valuesHash;
    std::optional<std::size_t> sharedValuesHash;
    DSDataSet* dataSet = nullptr;
    KTRef<DSReportState> state;
    DSRecordForm recordForm;
    DSRecordOrigin origin;
    SRSavedRecords::PackedColumns columns;
};

// A finished data source that nobody reads, in some 200 bytes. The DataSourceManager makes it again when it is asked
// for. A report may have one for each of its records, and most of them are printed once.
struct DSPackedDataSource {
    // What few of them have.
    struct Extras {
        std::shared_ptr<SRSavedRecords> records; // those that can't be packed
        DSDataView view;
        SRDataSourceRecord constants;
        KTRef<FLFormulaVariableValueSet> printingVariables;
        KTRef<FLFormulaVariableValueSet> readingVariables;
        KTRef<FLFormulaVariableValueSet> constantVariables;
        KTRef<FLFormulaVariableValueSet> runVariables;
    };

    std::shared_ptr<const DSPackedForm> form;
    std::vector<std::byte> bytes; // the values of the parameters, and the records
    std::unique_ptr<Extras> extras;
    DSDataSourceBase* owner = nullptr; // the data source of the main report that it is attached to
    DSReportChanges latestChanges;
    std::uint32_t serialNumber = 0;
    std::uint32_t reading = 0; // the owner's when it asked for this one last
    std::uint32_t recordsRead = 0;
    KTDate dataDate = noDate;
    KTTime dataTime = noTime;
};
