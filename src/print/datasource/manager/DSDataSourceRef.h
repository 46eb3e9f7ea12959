#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "print/Forward.h"
#include "print/datasource/DSDataSourceBase.h"

// A run doesn't hold its data source directly, because a change of the report may replace it. It holds this reference,
// which owns the report parameters and finds the data source for them when it is needed.
class DSDataSourceRef final : public KTObjectWithDependencies {
public:
    explicit DSDataSourceRef(std::unique_ptr<DSReportParameters>);
    ~DSDataSourceRef() override;

    // Creates a reference with new, up-to-date parameters. Values that are missing come from `previous`, if given.
    static KTResult<std::unique_ptr<DSDataSourceRef>> create(
        RDReportDocument&, bool mayPrompt, const DSReportParameters* previous = nullptr);
    std::unique_ptr<DSDataSourceRef> createCopy() const;
    KTResult<std::unique_ptr<DSDataSourceRef>> createForGroupPath(const DSGroupPath&) const; // a drill-down view

    RDReportDocument& getReportDocument() const;
    DSReportParameters& getParameters() const { return *m_parameters; }
    KTCode updateParameters(bool mayPrompt);
    void setParameters(const DSDataSourceParameters&); // those of one document

    DSDataSourceBase* getDataSource(); // null when none exists for the parameters
    KTResult<DSDataSourceBase*> obtainDataSource(); // creates one if necessary
    DSDataSourceBase* getBoundDataSource() const { return m_source.get(); }
    void bindDataSource(DSDataSourceBase*);

    bool isDrillDownRef() const;
    bool hasAlerts() const; // it shows only the records that triggered certain alerts
    bool isPlainRef() const { return !isDrillDownRef() && !hasAlerts(); }
    bool isHeld() const { return m_isHeld; }

private:
    friend class DSDataSourceRefHold;

    DSDataSourceParameters* findOwnParameters() const; // of its own document
    bool isBindingCurrent() const;

    std::unique_ptr<DSReportParameters> m_parameters;
    DSDataSourceUse m_source;
    bool m_isResolving = false;
    bool m_isHeld = false;
};

// Keeps a reference in its list while a run uses it.
class DSDataSourceRefHold {
public:
    explicit DSDataSourceRefHold(DSDataSourceRef& reference)
        : m_reference(reference)
        , m_wasHeld(std::exchange(reference.m_isHeld, true))
    {
    }
    DSDataSourceRefHold(const DSDataSourceRefHold&) = delete;
    DSDataSourceRefHold& operator=(const DSDataSourceRefHold&) = delete;
    ~DSDataSourceRefHold() { m_reference.m_isHeld = m_wasHeld; }

private:
    DSDataSourceRef& m_reference;
    bool m_wasHeld;
};

// All references of a main report and its subreports. See DataSourceManager::getReferences.
class DSDataSourceRefList {
public:
    enum class Which { any, plain };

    std::span<const std::unique_ptr<DSDataSourceRef>> getAll() const { return m_references; }
    // These return null when nothing matches.
    DSDataSourceRef* findRef(const RDReportDocument&, Which = Which::plain) const;
    DSDataSourceRef* findByParameters(const DSReportParameters&) const;

    // Returns the listed reference that equals the given one, which is then destroyed, or else adds it.
    DSDataSourceRef& addOrReplace(std::unique_ptr<DSDataSourceRef>);
    void removeRef(DSDataSourceRef&); // destroys it unless it is held
    void removeIf(const std::function<bool(DSDataSourceRef&)>&); // likewise
    void purgeUnused(); // destroys all that are not held
    // After the data of a document was discarded, its references only keep the values of parameters for the next run.
    void keepParametersAlone(const RDReportDocument&);

    // Each set of report parameters has a number that is unique in the list.
    std::uint16_t allocateId() { return static_cast<std::uint16_t>(m_nextId++); }
    bool reserveId(std::uint16_t); // returns false when the numbers are exhausted
    bool idsNearLimit() const;
    void resetIds();

    // --- For designers
    DSDataSourceRef* findByDataSource(const DSDataSourceBase&) const;
    void unbindDataSource(const DSDataSourceBase&); // from all references

private:
    template <typename Test>
    DSDataSourceRef* findIf(Test) const;

    std::vector<std::unique_ptr<DSDataSourceRef>> m_references;
    std::uint32_t m_nextId = 0;
};
