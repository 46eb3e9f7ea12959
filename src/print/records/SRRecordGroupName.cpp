/*
 * Produces the text that names a record's group. A group of leftovers comes first, then the code
 * that a specified order formula returns, and otherwise the name is made from the record's own
 * value.
 */
#include "print/records/SRRecord.h"

#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDGroupValueNames.h"

static KTResult<KTString> makeOwnName(SRRecord& record, const RDGroupOptions& options)
{
    // Mode 0 ignores the formula. Without a formula the condition field gives the name, and with
    // neither the name is empty.
    RDFieldDefinition* formula = options.groupNameMode != 0 ? options.getGroupNameFormula() : nullptr;
    RDFieldDefinition* field = formula ? formula : options.getConditionField();
    if (!field)
        return KTString();
    const RDValueType type = field->getValueType();
    return makePeriodName(type, TRY(record.getValue(*field)),
        formula ? getFinestCondition(type) : options.getCondition(),
        options.useEndOfPeriod ? PFPeriodEnd::last : PFPeriodEnd::first);
}

KTCode SRRecord::getGroupNameText(const RDGroupOptions& options, KTString& name)
{
    std::int32_t code = RDGroupOptions::groupOfOwnValue;
    auto level = static_cast<std::uint16_t>(options.getGroupNumber() + 1);
    // Tested first, so that the order formula isn't evaluated for leftovers.
    if (options.getGroupKind() == RDGroupKind::report && isMarkedAsOthers(level)) {
        code = RDGroupOptions::othersOfGroupSort;
    } else if (RDFieldDefinition* formula = options.getSpecifiedOrderFormula()) {
        const void* value = TRY(getValue(*formula));
        // A null or a result that isn't numeric leaves the group named by its own value.
        if (value && isNumericType(formula->getValueType()))
            code = toGroupCode(valueToDouble(formula->getValueType(), value));
    }

    name =
        code == RDGroupOptions::groupOfOwnValue ? TRY(makeOwnName(*this, options)) : getNameOfGroupCode(options, code);
    return success;
}
