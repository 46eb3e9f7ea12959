#include "automation/fields/Fields.h"
#include "automation/fields/RDFieldDefinitionProxy.h"
#include "interfaces/ISortFieldFront.h"
#include "interfaces/ISortFieldsFront.h"
#include "ktlib/base/KTScope.h"
#include "messages/automation.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

namespace {

enum class Sorted : bool { records, groups };

KTCode checkDirection(VXSortDirection direction)
{
    return direction == vxAscendingOrder || direction == vxDescendingOrder ? success : refusals::invalidArgument;
}

KTCode checkField(const RDFieldDefinition& field, Sorted sorted)
{
    if (sorted == Sorted::records)
        return refusePrintTimeField(field);
    return isA<RDSummaryFieldDefinition>(field) ? success
                                                : KTRStoreErrorAt(field.getFormulaForm(), codes::invalidSummaryField);
}

class RDSortFieldProxy : public VCOMProxyOf<RDSortField> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    VXSortDirection getSortDirection() const { return getObject().direction; }
    KTCode setSortDirection(VXSortDirection direction)
    {
        TRY(checkDirection(direction));
        getObject().direction = direction;
        reportChanged(getReportDocument(), RDChange::sortFields);
        return success;
    }
    RDFieldDefinition* getField() const { return getObject().getField(); }
    KTCode setField(IDispatch* given)
    {
        const VCOMFieldArgument field = TRY(fieldDefinitionFromInterface(getReportDocument(), given));
        const bool sortsRecords = std::ranges::count(getDefinition().sorting.getRecordFields(), &getObject()) > 0;
        TRY(checkField(*field, sortsRecords ? Sorted::records : Sorted::groups));
        getObject().setField(field.get());
        reportChanged(getReportDocument(), RDChange::sortFields);
        return success;
    }
};

class CMSortFields : public VCOMCollection {
public:
    CMSortFields(RDReportDocument& document, Sorted sorted)
        : VCOMCollection(document)
        , m_sorted(sorted)
    {
    }

    std::size_t getCount() const { return getList().size(); }
    KTResult<RDSortField*> getItem(std::int32_t position) const
    {
        return getList()[TRY(indexOfPosition(position, getCount()))];
    }
    KTCode add(IFieldDefinition* given, VXSortDirection direction)
    {
        VCOMFieldArgument field = TRY(fieldDefinitionFromInterface(getReportDocument(), given));
        TRY(checkDirection(direction));
        TRY(checkField(*field, m_sorted));
        if (m_sorted == Sorted::records)
            getDefinition().sorting.addRecordField(*field, direction);
        else
            getDefinition().sorting.addGroupField(*field, direction);
        reportChanged(getReportDocument(), RDChange::sortFields);
        return success;
    }
    KTCode remove(std::int32_t position)
    {
        KTResult<std::size_t> index = indexOfPosition(position, getCount());
        if (index.failed())
            return refusals::invalidArgument;
        if (m_sorted == Sorted::records)
            getDefinition().sorting.deleteRecordField(*index);
        else
            getDefinition().sorting.deleteGroupField(*index, RDReportSorting::ResetGroup::yes);
        // A second call would delete another field, so a lack of memory is no failure any more.
        KTDoIfPossible([&] { reportChanged(getReportDocument(), RDChange::sortFields); });
        return success;
    }

private:
    std::span<RDSortField* const> getList() const
    {
        const RDReportDefinition& definition = getDefinition();
        return m_sorted == Sorted::records ? definition.sorting.getRecordFields() : definition.sorting.getGroupFields();
    }

    Sorted m_sorted;
};

} // namespace

void registerSortFieldProxy() { registerProxy<RDSortFieldProxy, ISortFieldFront>(); }

Ref<KTDualObject> createRecordSortFields(RDReportDocument& document)
{
    return makeAutomationObject<CMSortFields, ISortFieldsFront>(document, Sorted::records);
}

Ref<KTDualObject> createGroupSortFields(RDReportDocument& document)
{
    return makeAutomationObject<CMSortFields, ISortFieldsFront>(document, Sorted::groups);
}
