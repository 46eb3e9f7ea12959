#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olapgrid/Forward.h"

class FLRecordContext;

// What the record and the parameters say about an OLAP grid at one place of the report: the member of each page
// dimension, and the members that are opened. Finding it doesn't need the cube.
class DSOlapPlace {
public:
    static KTResult<DSOlapPlace> find(const RDOlapGridObject&, FLRecordContext&);
    static std::optional<DSOlapPlace> findOnly(const RDOlapGridObject&); // when no field or parameter changes it

    const std::vector<KTString>& getMemberNames() const { return m_memberNames; }
    bool isComplete() const; // false when a field or parameter has no value, so that there are no figures to show
    KTString getKeyText() const; // equal for places that show the same

    // These change a copy of the grid's view, or a view that is derived from it.
    using PageTexts = std::map<std::u16string, KTString>;
    KTResult<PageTexts> applyPageMembers(OlapView&) const; // returns the texts of those that parameters have named
    // The function returns the levels on which members of the link's dimension may be opened, or nothing to skip it.
    using FindLevels = std::function<std::optional<OlapLevels>(const RDOlapGridFieldLink&)>;
    KTCode applyDimensionStates(OlapView&, const FindLevels&) const;

private:
    explicit DSOlapPlace(const RDOlapGridDefinition& definition)
        : m_definition(definition)
    {
    }

    const RDOlapGridDefinition& m_definition;
    std::vector<KTString> m_memberNames; // by condition, without those that have none
    std::vector<OlapDrillState> m_drillStates; // by field link
};

// Returns the first value of these fields that isn't empty, as a text.
KTResult<KTString> findFirstText(std::span<const RDFieldUse<>>, FLRecordContext&);
