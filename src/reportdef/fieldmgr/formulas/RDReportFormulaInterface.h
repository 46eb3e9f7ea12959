#pragma once

#include "formulas/report/FLReportInterface.h"
#include "reportdef/Forward.h"

bool isGroupValue(const RDFieldDefinition*); // whether it is the total or the name of a group

// How the formulas of a report reach its fields, groups and alerts.
class RDReportFormulaInterface : public FLReportInterface {
public:
    explicit RDReportFormulaInterface(RDReportDefinition&);

    bool visitFields(const std::function<bool(FLField&)>&) override;
    KTResult<FLField*> findFieldByName(std::u16string_view name) override;
    FLAlert* findAlert(std::u16string_view name) override; // without regard to case
    std::int32_t getDayOfRun() override;
    KTResult<FLField*> getSummaryField(const FLSummaryRequest&) override;
    KTResult<FLField*> getSpecialVarField(int kind) override;
    KTResult<FLField*> getGroupNameField(int groupKind, RDAreaPair* group) override;

    RDAreaPair* getPageAreaPair() override;
    RDAreaPair* findGroupAreaPair(FLField& field, std::optional<std::uint32_t> condition) override;
    KTResult<std::uint16_t> getAreaPairLevel(RDAreaPair*) override;
    // Alerts are about records or about groups. Beside the total or name of a group, their two formulas may refer only
    // to what is constant over it: a field must fit to those that the formula has met so far, and to those of the other
    // formula.
    bool isEvaluatedWithin(FLField&, FLFormula&) override;
    bool isEvaluatedWithinList(FLField&, FLFormula&) override;
    bool isCancelled() override;
    bool isDefinitionFlagClear() override; // true when formulas compare text with regard to case
    bool getGridValueType(KTObject* formulaOwner, std::u16string_view name, RDValueType& out) override;

protected:
    FLFormulaInterface* getMainReport() override;
    const RDBusinessCalendar* getBusinessCalendar() override;
    bool hasDocumentFlag() override;

private:
    bool isConstantOver(const RDFieldDefinition& other, const RDFieldDefinition& field) const;
    bool fitsTo(RDFieldDefinition&, const std::vector<RDFieldDefinition*>& others) const;
    bool isKnownWith(RDFieldDefinition&, const std::vector<RDFieldDefinition*>& others) const;

    RDReportDefinition& m_report;
};
