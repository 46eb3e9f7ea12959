#pragma once

#include "interfaces/Enumerations.h"

struct KTRecordLayout;

// How a report treats its database, and a few switches of its output.
struct RDReportOptions {
    bool useIndexForSpeed = true;
    VXConvertDateTimeType convertDateTimeType = vxKeepDateTimeType;
    bool convertNullFieldToDefault = false; // null values of the database
    bool convertOtherNullsToDefault = false;
    bool morePrintEngineErrorMessages = true; // see RDReportDefinition::setMorePrintEngineErrorMessages
    bool caseSensitiveSQLData = false; // see RDReportDefinition::setCaseInsensitiveCompare
    bool enableAsyncQuery = false;
    bool enableSelectDistinctRecords = false;
    bool browseDistinct = true;
    bool verifyOnEveryPrint = true;
    bool verifyStoredProcedures = false;
    std::int16_t queryOption = 0; // only loaded and stored again
    std::int16_t chartPictureMode = 1;
    bool includesGroupTree = true; // in what is written for viewers
    std::int16_t printSetupOption = 0;
    // These are only loaded and stored again.
    std::int16_t optionField10 = 0;
    std::int16_t optionField18 = 0;
    std::int16_t optionField19 = 1;
    std::int16_t optionField20 = 1;
    bool operator==(const RDReportOptions&) const = default;

    void setFromDefaults(); // the settings of "DatabaseOptions"
    static KTRecordLayout layout();

private:
    bool getStoredVerification() const { return verifyOnEveryPrint; }
    void setStoredVerification(bool);
};
