#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/Forward.h"

enum class RDAreaPairKind : std::int32_t { page = 1, report = 2, group = 3, detail = 4 };
enum class RDAreaSide : bool { footer, header }; // the details count as a header

// The header and footer areas of the page, of the report or of a group, or the details area. Its dependents are
// notified when it is destroyed and, for a group, when groups are renumbered or its options are replaced. The four
// kinds are declared in containers/definition/RDAreaPairs.h.
class RDAreaPair : public KTObjectWithDependencies {
public:
    static constexpr std::uint16_t noLevel = 0xFFFF; // the level of the page and the details

    RDReportDefinition& getReport() const { return m_report; }
    RDAreaPairKind getKind() const { return m_kind; }
    bool isGroup() const { return m_kind == RDAreaPairKind::group; }
    std::uint16_t getGroupIndex() const { return m_groupIndex; } // counted from 0; 0 for a pair that is not a group
    // Returns 0 for the whole report, 1 for the outermost group, and noLevel for the details and the page.
    std::uint16_t getGroupLevel() const;
    virtual RDGroupOptions* getGroupOptions() { return nullptr; } // null for a pair that is not a group
    virtual bool isHierarchical() const { return false; }

    // The footer area of the details has no sections.
    virtual RDArea& getArea(RDAreaSide) const = 0;
    RDArea& getHeaderArea() const { return getArea(RDAreaSide::header); }
    RDArea& getFooterArea() const { return getArea(RDAreaSide::footer); }

    // These combine the results of both areas; see RDArea.
    virtual bool isSuppressed() const = 0;
    virtual bool isHiddenForDrillDown() const = 0;
    virtual bool isNeverHiddenForDrillDown() const = 0;
    virtual bool isHiddenOnlyForDrillDown() const = 0;

    virtual bool usesColumnLayout() const { return false; }
    virtual Twips getWidth() const = 0; // of the page without its margins, or of one column
    // Visits the fields of the group options, and the fields and formulas of both areas, their sections and objects.
    virtual void enumerateFormulas(RDFieldVisit&) const = 0;

    virtual KTString getDisplayName() const = 0;
    // Forms of the condition text that a group adds to its own name and to those of its sections.
    enum class ConditionForm : std::uint8_t { plain, formulaName, displayName };
    virtual KTString appendCondition(const KTString& name, ConditionForm) const { return name; }

protected:
    RDAreaPair(RDReportDefinition& report, RDAreaPairKind kind)
        : m_report(report)
        , m_kind(kind)
    {
    }

    std::uint16_t m_groupIndex = 0;

private:
    RDReportDefinition& m_report;
    RDAreaPairKind m_kind;
};
