#pragma once

#include "formulas/base/FLFunctionId.h"
#include "ktlib/base/KTCode.h"
#include "values/RDValueType.h"

// One of the fields whose values the engine provides.
struct FLSpecialField {
    // The numbers are stored in reports.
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
    static constexpr std::size_t kindCount = 26;

    // In the order on which references in report files rely. New ones belong at the end.
    static std::span<const FLSpecialField> getAll();
    // Both return null where there is none. Numbers from files may be unknown.
    static const FLSpecialField* find(std::int32_t kind);
    static const FLSpecialField* find(FLFunctionId);

    Kind kind;
    const char16_t* name; // in formulas
    std::optional<FLFunctionId> function; // by which a formula gets the value
    KTCode displayName;
    RDValueType type;
    bool isPrintTime = false; // else known before records are read
    bool needsPageCount = false; // so all pages are counted before it is shown
    std::uint32_t size = 0; // of texts that are shorter than any other
};
