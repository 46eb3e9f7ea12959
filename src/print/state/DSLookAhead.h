#pragma once

class DSReportDefinitionInterface;

// Whether a total may be printed as a placeholder that is filled in when its group is complete.
enum class DSPlaceholders : bool { no, yes };

// Returns the outermost level whose groups must be complete before a record can be printed, or 0xFFFF for none.
std::uint16_t computeLookAheadLevel(const DSReportDefinitionInterface&, DSPlaceholders);
