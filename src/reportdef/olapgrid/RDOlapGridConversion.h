#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/olapgrid/Forward.h"

class KTString;
struct RDValueRangeList;

// These two act only on a grid of the older form, whose groups and conditions hold the selections of members.

// Moves the selections into the view, which must be bound to its cube.
KTCode applyOlapGridDefinitionToView(RDOlapGridDefinition&);
// Gives each report group in specified order on a level of a page dimension a range for each selected member.
KTCode addSelectedMembersToGroups(const RDOlapGridDefinition&);

// Gives this condition to the ranges whose own holds the quoted name after its start. If no range has the condition
// then, one with that name is put in front.
void replaceOrAddValueRange(const KTString& name, const KTString& condition, RDValueRangeList&);
