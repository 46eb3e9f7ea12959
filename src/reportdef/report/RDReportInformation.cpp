#include "reportdef/report/RDReportInformation.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"

const KTRecordLayout& RDReportInformation::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDReportInformation::firstText>("firstText"),
        stored<&RDReportInformation::secondText>("secondText"),
        stored<&RDReportInformation::firstNumber>("firstNumber"),
        stored<&RDReportInformation::secondNumber>("secondNumber"),
        stored<&RDReportInformation::thirdNumber>("thirdNumber"),
        stored<&RDReportInformation::fourthNumber>("fourthNumber"),
        stored<&RDReportInformation::kind>("kind"),
        stored<&RDReportInformation::flag>("flag"),
    };
    static constexpr KTRecordLayout layout {
        .type = RecordType::reportInformation, .version = 0x0700, .level = 1, .fields = fields};
    return layout;
}
