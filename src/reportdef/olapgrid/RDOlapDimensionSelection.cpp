/*
 * Defines how selections of members and ranges of levels are laid out in a report's records. A
 * selection names its dimension and levels itself and leaves its members to an inner record, in
 * which each member stores and loads itself.
 */
#include "reportdef/olapgrid/RDOlapDimensionSelection.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/report/RDRecordFields.h"

KTCode RDOlapFieldInfo::store(KTRecordArchive& archive) const
{
    TRY(archive.store(memberName));
    return archive.storeEnum(kind);
}

// Must read in the order in which store writes: the name, then the kind.
KTCode RDOlapFieldInfo::load(KTRecordArchive& archive)
{
    TRY(archive.load(memberName));
    return archive.loadEnum(kind);
}

static KTRecordLayout selectedMembersLayout()
{
    static constexpr KTRecordField fields[] = {stored<&RDOlapDimensionSelection::members>("members")};
    return {RecordType::olapMembers, 0x0700, 4, fields};
}

KTRecordLayout RDOlapDimensionSelection::layout()
{
    using Selection = RDOlapDimensionSelection;
    static constexpr KTRecordField fields[] = {
        stored<&Selection::dimensionName>("dimensionName"),
        stored<&Selection::firstLevel>("firstLevel"),
        stored<&Selection::lastLevel>("lastLevel"),
        stored<&Selection::selectionKind>("selectionKind"),
    };
    // The members are a part with a record type of their own, not a field of the selection's
    // record.
    static constexpr KTRecordField parts[] = {innerRecord<&selectedMembersLayout>("members")};
    return {RecordType::olapSelection, 0x0700, 2, fields, parts, RecordType::endOfOlapSelection};
}

KTRecordLayout RDOlapLevelRange::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDOlapLevelRange::smallestLevel>("smallestLevel"),
        stored<&RDOlapLevelRange::largestLevel>("largestLevel"),
    };
    // The empty braces stand for the inner parts, which a range doesn't have.
    return {RecordType::olapLevelRange, 0x0700, 2, fields, {}, RecordType::endOfOlapLevelRange};
}
