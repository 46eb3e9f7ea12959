#pragma once

// The fields whose values the engine provides. The numbers are stored in reports.
struct FLSpecialField {
    enum Kind : std::int32_t {
        printDate = 0,
        printTime = 1,
        modificationDate = 2,
        modificationTime = 3,
        dataDate = 4,
        dataTime = 5,
        recordNumber = 6,
        pageNumber = 7,
        groupNumber = 8,
        totalPageCount = 9,
        reportTitle = 10,
        reportComments = 11,
        recordSelection = 12,
        groupSelection = 13,
        fileName = 14,
        fileAuthor = 15,
        fileCreationDate = 16,
        pageNofM = 17,
        horizontalPageNumber = 18, // from here on unknown to old readers
        currentUserName = 19,
        currentUserID = 20,
        currentTimeZone = 21,
        printTimeZone = 22,
        dataTimeZone = 23,
        contentLocale = 24,
        selectionLocale = 25,
    };
};
