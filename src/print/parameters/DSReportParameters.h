#pragma once

#include "ktlib/objects/KTObjectWithDependencies.h"
#include "print/parameters/DSDataSourceParameters.h"

// How DSReportParameters::update treats parameters without a value.
struct DSParameterUpdate {
    bool prompts = false; // the user is asked for them
    bool isDatabaseOnly = false; // but only for those of the database
    bool withDatabaseParameters = false; // see DSParameterRules
    RDReportDocument* onlyDocument = nullptr; // null: the report and all its subreports
};

// The run-time parameters of a whole report: one DSDataSourceParameters for the document and for each subreport.
class DSReportParameters final : public KTObjectWithDependencies {
public:
    static constexpr std::uint16_t noId = 0xFFFF;

    explicit DSReportParameters(RDReportDocument* = nullptr);
    DSReportParameters(const DSReportParameters&); // with the same id
    DSReportParameters& operator=(const DSReportParameters&) = delete;
    ~DSReportParameters() override;

    std::uint16_t id = noId; // given by the document's DSDataSourceRefList

    RDReportDocument* getReportDocument() const { return m_document; }
    std::span<const std::unique_ptr<DSDataSourceParameters>> getDataSourceParameters() const { return m_parameters; }
    DSDataSourceParameters* findDataSourceParameters(const RDReportDocument*) const;
    void replaceParameters(const DSDataSourceParameters&); // of the same document, by a copy
    void removeParametersOf(const RDReportDocument*);
    void forgetDefaultAnswers();
    bool hasAlerts() const { return std::ranges::any_of(m_parameters, &DSDataSourceParameters::hasAlerts); }
    void markAlerts(); // in the parameters of the main document

    bool isEqual(const KTObject&) const override; // ids are not compared
    bool isComplete(DSParameterRules) const; // links are used exactly when the document is a main report
    // Brings all values up to date with the documents and their parameter fields.
    KTCode update(DSParameterUpdate = {});

    KTCode store(KTRecordArchive&) override;
    // `reserveId` returns false when the stored id is out of range. The load then fails, and the caller renumbers.
    KTCode load(KTRecordArchive&, const std::function<bool(std::uint16_t)>& reserveId);

private:
    void matchDocuments();

    RDReportDocument* m_document;
    std::vector<std::unique_ptr<DSDataSourceParameters>> m_parameters;
    std::int16_t m_reserved = 0; // stored and compared
};
