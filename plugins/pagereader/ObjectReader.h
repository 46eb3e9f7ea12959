#pragma once

#include "plugins/pagereader/SharedTables.h"

namespace pages {

// What all instances of a report object have in common.
struct DesignedObject {
    PageRecordType type;
    KTString name;
    TwipPoint position;
    TwipSize size;
    TwipRect insets;
    KTString toolTip;
    KTString contentName; // of its field or its subreport
    PageValueType valueType = PageValueType::blob;
    FieldKind fieldKind = FieldKind::other;
    Text text; // of a constant text
    static constexpr std::uint8_t groupData = 1;
    std::uint8_t dataKind = 0; // of a chart or map
};

// Reads the list of a report's objects, from the record after the one that begins it.
KTResult<std::vector<DesignedObject>> readDesignedObjects(RecordReader&, const SharedTables&);

// What an object refers to in later parts of the file.
struct ObjectReferences {
    std::int16_t pictureIndex = noPageIndex;
    std::int16_t embeddedPageIndex = noPageIndex;
    PageGridPlace place; // of an object in a grid
};

// Fills an object from the current record on, or from the given one, whose texts it may change. The object must be new;
// only a plain value may be filled again with another. `origin` is the corner of its section.
KTResult<ObjectReferences> readObject(RecordReader&, PageRecordType, const SharedTables&,
    std::span<const DesignedObject>, TwipPoint origin, Object&, PageObjectRecord* = nullptr);

TwipRect makeRect(TwipPoint origin, TwipPoint position, TwipSize);

} // namespace pages
