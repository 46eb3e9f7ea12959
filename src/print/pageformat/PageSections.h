#pragma once

#include "print/pageformat/PageRecords.h"

// The sections of a page as values, for a reader in the same process. These are the records of sections and of the
// objects in them, which are most of a page. All other records are in the bytes. There, an empty `formattedSection`
// stands for the sections of a page, and behind it come the lines of their texts and the content of their grids.
struct PageSections {
    struct Object {
        PageRecordType type {};
        PageObjectRecord record;
    };
    struct Section {
        PageSectionRecord record;
        std::size_t endObject = 0;
    };

    std::vector<Object> objects;
    std::vector<Section> sections;
    std::vector<std::size_t> endSections; // of the main page, and of each embedded page in the order of the bytes

    void clear() // keeps the memory for the next page
    {
        objects.clear();
        sections.clear();
        endSections.clear();
    }
};
