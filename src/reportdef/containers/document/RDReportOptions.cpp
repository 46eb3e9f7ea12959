/*
 * Fills the database and output options of a report and describes how they are stored. New
 * settings are copied from the program's database options, while those of a stored report go
 * through the record layout. The layout lists the fields in the order of the file, and one of them
 * is exchanged through a pair of methods so that loading it also sets starting values for fields
 * behind it.
 */
#include "reportdef/containers/document/RDReportOptions.h"

#include "ktlib/archive/RecordType.h"
#include "main/OptionGroups.h"
#include "reportdef/report/RDRecordFields.h"

// Options without a counterpart in the group, such as chartPictureMode, keep their present values.
void RDReportOptions::setFromDefaults()
{
    const DatabaseOptionGroup& defaults = getDatabaseOptionGroup();
    useIndexForSpeed = defaults.indexSpeed;
    // This one doesn't follow the user's settings: it is the same for each report set up here.
    convertDateTimeType = vxKeepDateTimeType;
    convertNullFieldToDefault = defaults.convertDatabaseNullToDefault;
    convertOtherNullsToDefault = defaults.convertOtherNullsToDefault;
    caseSensitiveSQLData = defaults.caseSensitiveSQLData;
    enableAsyncQuery = defaults.doAsyncQuery;
    browseDistinct = defaults.browseDistinct;
    // The group calls these two a check on first refresh, while the report's own options have
    // other names for them.
    verifyOnEveryPrint = defaults.verifyOnFirstRefresh;
    verifyStoredProcedures = defaults.verifyStoredProceduresOnFirstRefresh;
}

// Older records end here, and the options that follow start from this one.
void RDReportOptions::setStoredVerification(bool verifies)
{
    // Runs while the field is loaded, before those behind it. A record that ends here with true
    // thus checks stored procedures as well. If it goes on, the values that follow replace the
    // ones set here.
    verifyOnEveryPrint = verifyStoredProcedures = verifies;
    convertOtherNullsToDefault = false;
    queryOption = 0;
}

KTRecordLayout RDReportOptions::layout()
{
    using Options = RDReportOptions;
    // The order is that of the file, so a field can't be moved or left out without shifting those
    // behind it. Of the two equal entries, the one loaded last counts.
    static constexpr KTRecordField fields[] = {
        stored<&Options::useIndexForSpeed>("useIndexForSpeed"),
        stored<&Options::convertDateTimeType>("convertDateTimeType"),
        stored<&Options::convertNullFieldToDefault>("convertNullFieldToDefault"),
        stored<&Options::morePrintEngineErrorMessages>("morePrintEngineErrorMessages"),
        stored<&Options::morePrintEngineErrorMessages>("morePrintEngineErrorMessages"), // the format has it twice
        stored<&Options::chartPictureMode>("chartPictureMode"),
        stored<&Options::caseSensitiveSQLData>("caseSensitiveSQLData"),
        stored<&Options::printSetupOption>("printSetupOption"),
        stored<&Options::includesGroupTree>("includesGroupTree"),
        stored<&Options::optionField10>("optionField10"),
        stored<&Options::enableAsyncQuery>("enableAsyncQuery"),
        stored<&Options::enableSelectDistinctRecords>("enableSelectDistinctRecords"),
        stored<&Options::browseDistinct>("browseDistinct"),
        exchanged<&Options::getStoredVerification, &Options::setStoredVerification>("verifyOnEveryPrint"),
        stored<&Options::convertOtherNullsToDefault>("convertOtherNullsToDefault"),
        stored<&Options::verifyStoredProcedures>("verifyStoredProcedures"),
        stored<&Options::queryOption>("queryOption"),
        stored<&Options::optionField18>("optionField18"),
        stored<&Options::optionField19>("optionField19"),
        stored<&Options::optionField20>("optionField20"),
        reserved<std::uint32_t {0}>(),
    };
    return {.type = RecordType::reportOptions, .level = 4, .fields = fields, .stopType = RecordType::endOfDefinition};
}
