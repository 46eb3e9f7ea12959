#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

enum class FLSyntax : std::uint16_t;

class KTObjectWithProxy;

// The subject of a notification from a report to its host. It is valid only during the call.
//
//   report.sendChangeHint(RDChange::sectionHeight, {.section = this, .oldHeight = 220});
struct RDChange {
    // Hosts see these numbers. Each comment names the members that are set.
    enum Code : std::uint16_t {
        untold = 0, // hosts aren't told
        unmarked = 1, // likewise, and the report isn't marked as modified
        sectionHeight = 1000, // section, oldHeight
        objectInserted = 1001, // section, object, newBounds, isMove
        objectDeleted = 1002, // object
        objectBounds = 1003, // object, section (the old one), oldBounds, wasSizeVariable, followsPicture
        objectChanged = 1004, // object
        tableAlias = 1008,
        tables = 1009,
        formulaAdded = 1010,
        formulaDeleted = 1011,
        formulaText = 1012, // field, oldText
        parameterChanged = 1014, // field, oldText, secondOldText
        parametersAdded = 1015,
        parameterRemoved = 1016,
        parameterRenamed = 1017, // field, oldText
        fieldFormat = 1018, // object
        layout = 1019, // guidelines changed, or all objects were arranged anew
        conditionalFormats = 1020, // object
        objectAttribute = 1021, // object, canGrow
        sortFields = 1022,
        textContent = 1025, // object
        summariesOrGroups = 1027,
        sections = 1028, // section and isSuppression for an option; nothing when sections were added or arranged
        sectionDeleted = 1029, // section
        groupDeleted = 1030, // areaPair
        areaOptions = 1031, // area
        subreportLinks = 1033,
        printer = 1034,
        pageMargins = 1035,
        savedDataDiscarded = 1038,
        formatStyle = 1040,
        subreportRemoved = 1042, // object, subreport
        tableLocation = 1043,
        aboutToSave = 1044,
        stringComparison = 1046,
        totallerDropped = 1048,
        sectionSuppression = 1049, // section
        suppressIfNoRecords = 1051,
        subreportResized = 1052,
        pathName = 1053,
        runningTotalDeleted = 1056,
        runningTotalAdded = 1057,
        runningTotalChanged = 1058,
        sqlExpressionAdded = 1060,
        sqlExpressionDeleted = 1061,
        sqlExpressionText = 1062, // field, oldText
        groupingOnServer = 1064,
        parameterValues = 1065,
        fieldUsed = 1067, // field
        fieldUnused = 1068, // field
        drillDownHeaders = 1070,
        regeneration = 1072, // sent before saved data is generated anew, and again afterwards
        formulaReplaced = 1075, // field, oldText, oldSyntax
        alertRenamed = 1079, // alert, oldText
        alerts = 1080,
        renamed = 2000, // named, oldText
        subreportRenamed = 2002, // named, oldText
        reportOptions = 2003,
        reportProperties = 2004, // such as the title
    };

    struct Effects {
        bool tellsHost = true;
        bool marksReport = true; // as modified
        bool outdatesPages = true; // those that were formatted before
    };
    static constexpr Effects getEffects(Code code)
    {
        switch (code) {
        case untold:
            return {.tellsHost = false};
        case unmarked:
            return {.tellsHost = false, .marksReport = false};
        case aboutToSave:
        case regeneration:
        case alerts:
        case alertRenamed:
            return {.marksReport = false, .outdatesPages = false};
        default:
            return {};
        }
    }

    RDFieldDefinition* field = nullptr;
    RDAreaPair* areaPair = nullptr;
    RDArea* area = nullptr;
    RDSection* section = nullptr;
    RDReportObject* object = nullptr;
    RDNamedObjectWithProxy* named = nullptr;
    KTObjectWithProxy* alert = nullptr;
    Twips oldHeight = 0;
    TwipRect newBounds;
    bool isMove = false; // the object was in the report before
    TwipRect oldBounds; // with the border
    bool wasSizeVariable = false;
    bool followsPicture = false; // the object took the size of its picture, and nobody placed it
    bool canGrow = false; // the object
    bool isSuppression = false; // the option that changed
    KTDoc* subreport = nullptr;
    KTString oldText;
    KTString secondOldText;
    FLSyntax oldSyntax {};
};
