#pragma once

#include "plugins/pagereader/Page.h"
#include "plugins/pagereader/RecordReader.h"

namespace pages {

struct ObjectFormat {
    bool leavesBorderOpen = false; // at a page break
    bool canGrow = false;
    VXAlignment alignment = vxDefaultAlign;
    std::uint16_t rotation = 0;
    KTString cssClass;
};

struct GridLineStyle {
    VXLineStyle style = vxLSSingleLine;
    Colour colour = 0;
};

// The formats that the objects of a page refer to by their indexes.
struct SharedTables {
    KTCode read(RecordReader&); // from the record after the one that begins them

    std::vector<KTString> texts;
    std::vector<ObjectFormat> objectFormats;
    std::vector<std::shared_ptr<const Font>> fonts;
    std::vector<std::shared_ptr<const FieldFormat>> fieldFormats;
    std::vector<Border> borders;
    std::vector<KTString> sectionClasses;
    std::vector<GridLineStyle> gridLineStyles;
    std::optional<View> view;

private:
    KTCode readObjectFormat(RecordReader&);
    KTResult<KTString> readTextIndex(RecordReader&) const;
};

} // namespace pages
