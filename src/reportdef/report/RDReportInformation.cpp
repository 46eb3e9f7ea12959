/*
 * Describes how the settings of label and multi-column reports are laid out in a record, as one
 * table of fields that names each member with its label.
 */
#include "reportdef/report/RDReportInformation.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"

KTRecordLayout RDReportInformation::layout()
{
    // The table is static because the returned layout still refers to it after the function has
    // ended.
    static constexpr KTRecordField fields[] = {
        stored<&RDReportInformation::labelName>("labelName"),
        stored<&RDReportInformation::labelDescription>("labelDescription"),
        stored<&RDReportInformation::detailWidth>("detailWidth"),
        stored<&RDReportInformation::detailHeight>("detailHeight"),
        stored<&RDReportInformation::horizontalGap>("horizontalGap"),
        stored<&RDReportInformation::verticalGap>("verticalGap"),
        stored<&RDReportInformation::direction>("direction"),
        stored<&RDReportInformation::formatsGroupsInColumns>("formatsGroupsInColumns"),
    };
    return {.type = RecordType::reportInformation, .level = 1, .fields = fields};
}
