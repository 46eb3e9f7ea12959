#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"

class KTRecordArchive;
struct KTRecordLayout;

struct RDHistoryItem {
    KTString key;
    KTString value;

    static KTRecordLayout layout();
};

// One environment in which a report was saved, with the date of the last save there.
struct RDHistoryGroup {
    std::vector<RDHistoryItem> items;

    RDHistoryItem* findItem(const KTString& key); // null when there is none
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
};

struct RDDocumentSaveHistory {
    std::vector<RDHistoryGroup> groups; // the oldest first

    void recordSave();
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&); // a file without a history leaves it empty
    void log(const KTString& subreportName) const;
};
