/*
 * Stores and loads the XML name and attributes of a report element. A tag with a name is written
 * through its layout, with the attributes as parts; any other tag becomes an empty record of the
 * same type, which load tells by its length of 0. Loading and addAttribute both keep attribute
 * names unique, and the later attribute wins.
 */
#include "reportdef/report/RDXmlTag.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTText.h"
#include "reportdef/report/RDRecordFields.h"

#include <ranges>
#include <unordered_set>

KTRecordLayout RDXmlAttribute::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDXmlAttribute::name>("name"),
        stored<&RDXmlAttribute::valueKind>("valueKind"),
        stored<&RDXmlAttribute::text>("text"),
        stored<&RDXmlAttribute::secondText>("secondText"),
        stored<&RDXmlAttribute::option>("option"),
    };
    return {.type = RecordType::xmlAttribute, .level = 1, .fields = fields};
}

KTRecordLayout RDXmlTag::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDXmlTag::name>("name"),
        reserved<std::int32_t {0}>(),
        stored<&RDXmlTag::isLeftOut>("isLeftOut"),
        countOf<&RDXmlTag::attributes>("count"),
    };
    static constexpr KTRecordField parts[] = {elementsOf<&RDXmlTag::attributes>("attributes")};
    return {.type = RecordType::xmlTag, .level = 2, .fields = fields, .parts = parts, .end = RecordType::endOfXmlTag};
}

KTCode RDXmlTag::store(KTRecordArchive& archive) const
{
    // A name that is held while isNamed is off isn't written, and the attributes are left out with
    // it.
    if (isNamed && !name.isEmpty())
        return storeRecord(archive, layout(), this);
    TRY(archive.startRecord(layout().type, layout().version, 0));
    return archive.endRecord();
}

KTCode RDXmlTag::load(KTRecordArchive& archive)
{
    if (archive.isTSLVRecordOfType(layout().type)) {
        KTRecordType type;
        std::uint16_t version = 0;
        std::uint32_t length = 0;
        TRY(archive.loadTSLVHeader(type, version, length));
        if (length == 0)
            return archive.skipRestOfRecord();
    }
    TRY(loadRecord(archive, layout(), this));
    // The flag has no field of its own in the record, so it is derived from the name.
    isNamed = !name.isEmpty();

    // When attributes have the same name, the last one wins.
    std::unordered_set<KTString> names;
    std::vector<RDXmlAttribute> unique;
    // Going backwards meets the last of equal names first. From a=1, b=2, a=3 it collects a=3,
    // b=2, and the second reversal restores the order b=2, a=3.
    for (RDXmlAttribute& attribute : attributes | std::views::reverse) {
        if (names.insert(attribute.name).second)
            unique.push_back(std::move(attribute));
    }
    std::ranges::reverse(unique);
    attributes = std::move(unique);
    return success;
}

void RDXmlTag::addAttribute(RDXmlAttribute attribute)
{
    // Erasing has to come first, or the new attribute would be erased too. A replacement moves to
    // the end of the list.
    std::erase_if(attributes, [&](const RDXmlAttribute& present) { return present.name == attribute.name; });
    attributes.push_back(std::move(attribute));
}

// Judges a single UTF-16 unit without regard to its place in the name.
bool isXmlNameChar(char16_t unit)
{
    return KTIsAlphaDigit(unit) || unit == u'_' || unit == u'-' || unit == u':' || unit == u'.';
}
