#include "automation/base/VCOMBases.h"
#include "automation/output/Output.h"
#include "interfaces/IPrintingStatusFront.h"
#include "job/RDExportSettings.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

class CMPrintingStatus : public VCOMDualWrapper {
public:
    using VCOMDualWrapper::VCOMDualWrapper;

    std::uint32_t getNumberOfRecordRead() const { return getSettings().getRecordCounts().read; }
    std::uint32_t getNumberOfRecordSelected() const { return getSettings().getRecordCounts().selected; }
    std::uint32_t getNumberOfRecordPrinted() const { return getSettings().getRecordCounts().printed; }
    VXPrintingProgress getProgress() const { return getSettings().getProgress(); }

    KTResult<std::uint32_t> getNumberOfPages() const
    {
        if (getReportDocument().isSubreport())
            return refusals::notImplemented;
        return getSettings().getNumberOfPages();
    }

private:
    RDExportSettings& getSettings() const { return RDExportSettings::of(getReportDocument()); }
};

} // namespace

Ref<KTDualObject> createPrintingStatus(RDReportDocument& document)
{
    return makeAutomationObject<CMPrintingStatus, IPrintingStatusFront>(document);
}
