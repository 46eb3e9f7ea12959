#pragma once

#include "reportdef/report/RDReport.h"

// Names of fields, tables and parameters inside the texts of formulas. Letter case is no matter when they are found.

// The text with the new name in place of the old one; none when nothing changed. An empty old name changes nothing.
std::optional<KTString> renameInText(const KTString& text, const RDRenaming&);

// A database vendor whose parameters need care; 0 for all others.
std::int32_t getVendorCode(const KTString& vendor);
