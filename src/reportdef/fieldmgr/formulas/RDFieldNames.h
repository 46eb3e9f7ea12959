#pragma once

#include "reportdef/containers/definition/RDReportDefinition.h"

// Names of fields, tables and parameters inside the texts of formulas. They are matched without regard to case.

// Returns the text with the new name in place of the old one, or nothing if it is unchanged or the old name is empty.
std::optional<KTString> renameInText(const KTString& text, const RDRenaming&, FLSyntax = FLSyntax::vortane);
// Returns what stands in braces, such as the "Orders.Country" of {Orders.Country}, also in comments, but not in texts.
std::vector<std::u16string_view> findReferences(std::u16string_view text, FLSyntax = FLSyntax::vortane);

// Returns the code of a database vendor whose parameters need special handling, and 0 for all others.
