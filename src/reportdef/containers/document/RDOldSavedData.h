#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/files/KTFileBase.h"
#include "reportdef/Forward.h"

// The saved data of a report from before version 5, as the converter finds it in the file.
struct RDOldSavedData {
    // Where a database field or a formula has its value in a record. A field may be listed more than once.
    struct Column {
        RDFieldDefinition* field;
        std::uint16_t size;
        std::uint16_t offset;
    };

    std::uint16_t headerSize = 0; // of the block before the first record, which holds the constant columns
    std::uint16_t recordSize = 0; // of the database part, which the formula values follow
    std::uint32_t recordCount = 0;
    KTDate date = noDate;
    KTTime time = noTime;
    std::vector<Column> columns;

    // These are already expanded. The last two may be null.
    std::unique_ptr<KTFileBase> records;
    std::unique_ptr<KTFileBase> memos;
    std::unique_ptr<KTFileBase> order;
    std::uint32_t orderCount = 0; // the entries of `order`
};
