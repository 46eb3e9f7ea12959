#pragma once

#include "data/older/PreQERecords.h"
#include "values/RDValueType.h"

// One value of a procedure's parameter, in the form in which ODBC takes it.
struct PhysDbParamValue {
    PreQERecord start;
    std::optional<PreQERecord> end = {}; // of a range
    std::uint8_t bounds = 0;
};

// A parameter of a stored procedure in an older report.
struct PhysDbParamDescription {
    static KTResult<PhysDbParamDescription> read(PreQERecordReader&);

    // Returns its only value in the layout of `getConvertedType`, or no bytes.
    std::vector<std::byte> convertValue() const;
    RDValueType getConvertedType() const; // Booleans become numbers

    KTString name;
    std::int16_t sqlType = 0;
    std::uint16_t valueType = 0;
    bool hasOldestForm = false;
    bool allowsNull = false;
    bool isNull = false;
    bool allowsMultipleValues = false;
    bool allowsDiscreteValues = true;
    bool allowsRangeValues = false;
    std::vector<PhysDbParamValue> values;

    // --- For designers
    bool hasPrompt(const KTString& dataSource) const; // of its connection
    std::optional<bool> promptFlag; // The older forms leave it to the driver.
};

// Whether the driver of an ODBC data source asks for its logon itself. The setting "NameOfDllHasPrompt" names more such
// drivers.
bool odbcDriverHasPrompt(const KTString& dataSource);
