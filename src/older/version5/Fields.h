/*
 * Declares the fields of a report as the archive holds them, together with the sort fields, group
 * options and formula variables. Field carries what the kinds have in common, and FieldManager
 * lists the fields by kind. Sort fields, summaries, parameters and group options point to fields
 * without deleting them. GroupOptions and FormulaInterface aren't KTObjects, so they are read in
 * place by whatever holds them.
 */
#pragma once

#include "older/version5/Archived.h"
#include "reportdef/fieldmgr/formulas/RDFormulaPurpose.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSummarySettings.h"
#include "reportdef/report/RDColumnSource.h"

namespace v5 {

struct Field : KTObject {
    KTString name;
    RDValueType type = RDValueType::string;
    // Counts bytes once loaded, for strings too, although the archive stores their length in
    // characters.
    std::uint32_t size = 0;
    KTString heading;

    KTCode serialize(KTArchive&) override;
};

struct DatabaseField final : Field {
    // Not null after a successful load, as a field whose column isn't found is refused.
    RDColumnPtr column;

    KTCode serialize(KTArchive&) override;
};

struct Formula final : Field {
    KTString text;
    FLFormulaKind kind = FLFormulaKind::formulaField;
    RDResultKind resultKind = RDResultKind::none;

    KTCode serialize(KTArchive&) override;
};

struct SpecialField final : Field {
    // The stored number as it is, without a check of its range.
    std::int32_t kind = 0;

    KTCode serialize(KTArchive&) override;
};

struct GroupName final : Field {
    RDGroupKind groupKind = RDGroupKind::none;
    std::uint16_t groupNumber = 0;

    KTCode serialize(KTArchive&) override;
};

struct Summary final : Field {
    // Held as a plain object, so a user has to cast it to reach the pair's members.
    KTObject* group = nullptr; // an AreaPair
    KTObject* crossTab = nullptr; // a CrossTab
    Field* field = nullptr;
    RDSummaryOperation operation = RDSummaryOperation::sum;

    KTCode serialize(KTArchive&) override;
};

struct Parameter final : Field {
    std::uint16_t id = 0;
    Field* linkedField = nullptr;
    // Stays a report parameter when there is no slip stream to say otherwise.
    VXParameterFieldType parameterType = vxReportParameter;
    RDParameterSettings settings; // without the name of the linked field

    KTCode serialize(KTArchive&) override;

private:
    // Reads from the slip stream and not from the archive given to serialize(), which has to
    // finish its own values first.
    KTCode loadAdditions(KTArchive& slip, std::uint16_t version);
};

// Keeps six lists, one for each kind. The additional field lists of the second version are read
// but not kept here.
struct FieldManager final : KTObject {
    List<DatabaseField> databaseFields;
    List<Formula> formulas;
    List<SpecialField> specialFields;
    List<Summary> summaries;
    List<GroupName> groupNames;
    List<Parameter> parameters;

    KTCode serialize(KTArchive&) override;
};

struct SortField final : KTObject {
    Field* field = nullptr;
    VXSortDirection direction = vxAscendingOrder;

    KTCode serialize(KTArchive&) override;
};

struct ValueRange final : KTObject {
    // A member and not a base, so the field list in serialize() describes this object and is given
    // its address.
    RDValueRange range;

    KTCode serialize(KTArchive&) override;
};

struct ValueRangeList final : KTObject {
    List<ValueRange> ranges;
    RDValueRangeList::Others others = RDValueRangeList::Others::oneGroup;

    KTCode serialize(KTArchive&) override;
};

// Filled from three places: the main part and two slip streams that may be absent. The last three
// members come from those streams, and their initial values stand for what isn't stored.
struct GroupOptions {
    Field* field = nullptr;
    std::uint32_t condition = 0;
    VXSortDirection direction = vxAscendingOrder;
    ValueRangeList* ranges = nullptr;
    KTString otherValuesName;
    std::int16_t topN = 0;
    bool discardsOthers = true;
    KTString otherGroupsName;
    std::int16_t sortSummary = -1; // of a cross-tab
    bool useEndOfPeriod = false;
    bool suppressSubtotal = false;

    KTCode serialize(KTArchive&);
};

struct Variable final : KTObject {
    KTString name;
    FLType type = FLType::none;

    KTCode serialize(KTArchive&) override;
};

struct VariableManager final : KTObject {
    List<Variable> variables;

    KTCode serialize(KTArchive&) override;
};

struct FormulaInterface {
    VariableManager* variables = nullptr;

    KTCode serialize(KTArchive&);
};

} // namespace v5
