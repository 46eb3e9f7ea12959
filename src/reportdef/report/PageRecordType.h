#pragma once

#include <cstdint>

// The types of the records in which formatted pages are sent to viewers. Viewers rely on the numbers.
enum class PageRecordType : std::uint16_t {
    // Formats
    fontColour = 13,
    objectFormat = 14,
    adornment = 15,
    fieldFormat = 16,
    endOfFieldFormat = 17,
    commonFormat = 18,
    numericFormat = 19,
    stringFormat = 21,
    dateFormat = 22,
    timeFormat = 23,
    dateTimeFormat = 24,
    booleanFormat = 25,
    sectionOptions = 92,

    // Fields
    databaseField = 600,
    formulaField = 603,
    summaryField = 604,
    specialVarField = 605,
    groupNameField = 606,
    promptingVarField = 607,
    runningTotalField = 610,

    // Objects
    fieldObject = 26,
    textObjectWithFields = 27,
    textObject = 28,
    endOfTextObject = 29,
    graphicObject = 39,
    blobFieldObject = 41,
    subreportObject = 42,
    lineObject = 43,
    boxObject = 44,
    oleObject = 45,
};
