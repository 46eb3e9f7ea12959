#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/Forward.h"
#include "reportdef/report/RDXmlTag.h"

enum class RDAreaPairKind : std::int32_t { page = 1, report = 2, group = 3, detail = 4 };
enum class RDAreaSide : bool { footer, header }; // the details count as a header

// The header and footer areas of the page, of the report or of a group, or the details area. A new pair has one section
// in each area, except for the details' footer. Its dependents are notified when it is destroyed and, for a group, when
// groups are renumbered or its options are replaced. RDAreaPairs.h declares the four kinds.
class RDAreaPair : public KTObjectWithDependencies {
public:
    static constexpr std::uint16_t noLevel = 0xFFFF; // the level of the page and the details
    enum class Sections : bool { none, first }; // a pair that will be loaded starts with none

    ~RDAreaPair() override;

    RDReportDefinition& getReport() const { return m_report; }
    RDAreaPairKind getKind() const { return m_kind; }
    bool isGroup() const { return m_kind == RDAreaPairKind::group; }
    std::uint16_t getGroupIndex() const { return m_groupIndex; } // counted from 0; 0 for a pair that is not a group
    // Returns 0 for the whole report, 1 for the outermost group, and noLevel for the details and the page.
    std::uint16_t getGroupLevel() const;
    virtual RDGroupOptions* getGroupOptions() { return nullptr; } // null for a pair that is not a group
    virtual bool isHierarchical() const { return false; }

    // The footer area of the details has no sections.
    RDArea& getArea(RDAreaSide side) const { return side == RDAreaSide::header ? *m_header : *m_footer; }
    RDArea& getHeaderArea() const { return *m_header; }
    RDArea& getFooterArea() const { return *m_footer; }

    // These combine the results of both areas; see RDArea.
    bool isSuppressed() const;
    bool isHiddenForDrillDown() const;

    virtual bool usesColumnLayout() const { return false; }
    Twips getWidth() const; // of the page without its margins, or of one column
    // Visits the fields of the group options, and the fields and formulas of both areas, their sections and objects.
    virtual void enumerateFormulas(RDFieldVisit&) const;

    virtual KTString getDisplayName() const { return getDefaultName(); }
    virtual KTString getDefaultName() const;
    // Forms of the condition text that a group adds to its own name and to those of its sections.
    enum class ConditionForm : std::uint8_t { plain, formulaName, displayName };
    virtual KTString appendCondition(const KTString& name, ConditionForm) const { return name; }

    void ensureXmlTagName();
    KTCode store(KTRecordArchive&) final;
    // Loads the next pair of any kind. A group gets the given index, whatever the file says.
    static KTResult<std::unique_ptr<RDAreaPair>> load(KTRecordArchive&, RDReportDefinition&, std::uint16_t groupIndex);

    RDXmlTag xmlTag;

    // --- For designers
    bool isNeverHiddenForDrillDown() const;
    bool isHiddenOnlyForDrillDown() const;

protected:
    RDAreaPair(RDReportDefinition&, RDAreaPairKind, Sections);

    virtual KTRecordLayout getLayout() const = 0;
    KTCode storeAreas(KTRecordArchive&) const;
    KTCode loadAreas(KTRecordArchive&);

    std::uint16_t m_groupIndex = 0;

private:
    bool holdsForAreas(bool (RDArea::*test)() const) const;

    RDReportDefinition& m_report;
    const RDAreaPairKind m_kind;
    std::unique_ptr<RDArea> m_header;
    std::unique_ptr<RDArea> m_footer;
};
