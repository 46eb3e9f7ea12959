#pragma once

#include "reportdef/containers/Forward.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/sections/RDObjectArranger.h"

class LogicalFont;

// The layout operations from which report styles are built. A row is a horizontal guideline with the objects on it.

// --- The whole report
bool acceptsFormatStyle(const RDReportDefinition&); // labels, columns and the output of some experts don't
void removeStyleObjects(RDReportDefinition&); // deletes all lines and boxes of a main report
struct RDArrangementModes {
    RDArrangement pageHeader;
    RDArrangement pageFooter;
    RDArrangement columns;
};
// Rebuilds all guidelines, arranges the objects in columns and fits the sections to them.
void resetLayout(RDReportDefinition&, const RDArrangementModes&);
// Does the same, and then removes the sections' guidelines.
void arrangeReport(RDReportDefinition&, const RDArrangementModes&);

// --- Rows
void ensureGuidelines(RDSection&, std::size_t count); // missing ones are added at the bottom
void attachToGuideline(RDReportObject&, RDGuideline&);
RDReportObject& placeOnGuideline(std::unique_ptr<RDReportObject>, RDGuideline&, Twips left);
std::vector<RDReportObject*> getAttachedObjects(const RDGuideline&);
bool showsSummary(const RDReportObject&);
RDGuideline* findBestFieldRow(const RDSection&); // the lowest of those with the most texts; null without texts
RDGuideline* findSummaryRow(const RDSection&); // null when no row shows a summary

// --- Lines and boxes
void drawLine(RDSection&, const RDDrawingObject::Shape&);
// A vertical range that may end in another section.
struct RDVerticalSpan {
    RDSection& section;
    Twips top;
    RDSection& endSection;
    Twips bottom;
};
struct RDTableEdges {
    Twips left = 0;
    Twips right = 0;
};
// These follow the objects of the fullest row of `rowSection`, and draw nothing when it has no row.
RDTableEdges drawTableGridForSection(const RDSection& rowSection, const RDVerticalSpan&);
void drawSummaryBoxesForSection(const RDSection& rowSection, const RDVerticalSpan&);

// --- Fonts
LogicalFont* getObjectFont(const RDReportObject&); // of a field or text object; otherwise null
void setObjectFont(RDReportObject&, LogicalFont&); // scales the object, and keeps it on its row
