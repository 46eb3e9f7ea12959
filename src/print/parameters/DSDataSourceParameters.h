#pragma once

#include "formulas/base/FLFormulaVariable.h"
#include "print/parameters/DSDrillDownParameters.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"

namespace plat {
class ByteReader;
class ByteWriter;
} // namespace plat
class RDReportAlert;
class RDReportDocument;

// Which values count when parameters are checked or brought up to date.
struct DSParameterRules {
    bool isStrict = false; // every parameter must have been given a value
    bool usesLinks = false; // a subreport's linked parameters get their values from the main report
    bool withDatabaseParameters = false; // those that the database asks for count even when they are unused
};

// Everything that identifies a data source of one document (the main report or a subreport): parameter values, the
// group of a drill-down, the shared variables that the main report hands down, and the alerts that it shows.
class DSDataSourceParameters final {
public:
    explicit DSDataSourceParameters(RDReportDocument* = nullptr, std::unique_ptr<DSDrillDownParameters> = nullptr);
    DSDataSourceParameters(const DSDataSourceParameters&);
    DSDataSourceParameters& operator=(const DSDataSourceParameters&);
    DSDataSourceParameters(DSDataSourceParameters&&) noexcept;
    DSDataSourceParameters& operator=(DSDataSourceParameters&&) noexcept;
    ~DSDataSourceParameters();

    RDReportDocument* getReportDocument() const { return m_document; }

    // --- Parameter values. Pointers to them are valid until the values are brought up to date or assigned.
    std::span<const std::unique_ptr<DSPromptingVarValue>> getPromptingVarValues() const { return m_values; }
    // Returns the values whose field is used or was lost in use, and optionally those that the database asks for.
    enum class Database : bool { usedOnly, all };
    std::vector<DSPromptingVarValue*> getUsedPromptingVarValues(Database = Database::usedOnly) const;
    DSPromptingVarValue* findPromptingVarValue(std::uint16_t parameterId) const;
    DSPromptingVarValue& getOrAddPromptingVarValue(RDPromptingVarFieldDefinition&);
    // Returns the first discrete value of a parameter, or empty bytes.
    std::span<const std::byte> getFirstPromptingValue(std::uint16_t parameterId) const;

    // --- Drill-down
    DSDrillDownParameters* getDrillDownParameters() const { return m_drillDown.get(); }
    void setDrillDownParameters(std::unique_ptr<DSDrillDownParameters>); // takes over its path; null keeps the path
    DSGroupPath groupPath;

    // --- Shared variables
    FLFormulaVariableValueSet* getSharedVariableValues() const { return m_sharedValues.get(); }
    void setSharedVariableValues(const FLFormulaVariableValueSet*); // keeps a copy
    bool sharedValuesNotCompared = false;

    // --- Alerts. Names are compared without regard to case.
    std::span<const KTRef<RDReportAlert>> getAlerts() const { return m_alerts; }
    RDReportAlert* findAlert(const KTString& name) const;
    void addAlert(RDReportAlert*);
    void markAlerts() { m_hasAlerts = true; } // a subreport has some
    void clearAlerts();
    bool hasAlerts() const { return m_hasAlerts || !m_alerts.empty(); }

    // --- Comparing
    struct Equivalence {
        bool ignoresDrillDown = false; // of this side; the other must have none
        bool alertsMustBeAbsent = false; // on the other side
    };
    bool isEquivalentTo(const DSDataSourceParameters& other, Equivalence) const;
    bool isEqual(const DSDataSourceParameters& other) const { return isEquivalentTo(other, {}); }
    // Returns a hash of the used parameter values, which is the same for all equivalent parameters. It changes when a
    // parameter field becomes used or unused.
    std::size_t getHash() const;
    std::optional<std::size_t> getSharedValuesHash() const; // nullopt if they aren't compared
    bool isComplete(DSParameterRules) const;

    // --- Bringing the values up to date with the parameter fields
    // Drops values that no longer fit and adds missing ones. A value that was given for an unused parameter stays.
    // Returns the values that the user still has to give.
    std::vector<DSPromptingVarValue*> collectPromptingValues(DSParameterRules);
    void takeValuesFrom(const DSDataSourceParameters&); // of the same document
    void forgetDefaultAnswers(); // so that the next collecting finds them missing
    // Returns those of a subreport's database parameters that are linked to parameters of the main report.
    std::vector<DSPromptingVarValue> collectLinkedPromptingValues(const DSDataSourceParameters& main) const;

    // --- Packing. The parameters of a subreport's data sources mostly differ in single values only.
    // Writes these values, and returns false if something else differs.
    bool pack(plat::ByteWriter&, const DSDataSourceParameters& pattern) const;
    void unpack(plat::ByteReader&); // into a copy of the pattern

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&); // replaces the content

private:
    bool hasSameDrillDown(const DSDataSourceParameters&) const;
    bool hasSameValues(const DSDataSourceParameters&) const;
    bool hasSameSharedValues(const DSDataSourceParameters&) const;
    bool hasSameAlerts(const DSDataSourceParameters&) const;
    KTCode storeRecords(KTRecordArchive&) const;
    KTCode loadRecords(KTRecordArchive&);
    KTCode loadSharedValues(KTRecordArchive&);
    KTCode loadAlerts(KTRecordArchive&);

    RDReportDocument* m_document;
    std::vector<std::unique_ptr<DSPromptingVarValue>> m_values;
    std::unique_ptr<DSDrillDownParameters> m_drillDown;
    KTRef<FLFormulaVariableValueSet> m_sharedValues;
    std::vector<KTRef<RDReportAlert>> m_alerts;
    bool m_hasAlerts = false;
};
