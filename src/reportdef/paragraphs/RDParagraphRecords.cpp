#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/report/RDRecordFields.h"

const KTRecordLayout& RDTabStop::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDTabStop::position>("position"), stored<&RDTabStop::alignment>("alignment")};
    static constexpr KTRecordLayout layout {.type = 202, .version = 0x0700, .level = 1, .fields = fields};
    return layout;
}

KTCode RDParagraph::storeCounts(KTRecordArchive& archive) const
{
    auto isStored = [](const auto& element) { return !element->isTagElement(); };
    TRY(storeCount(archive, format.tabStops.size(), UINT16_MAX));
    return storeCount(archive, static_cast<std::size_t>(std::ranges::count_if(m_elements, isStored)), UINT16_MAX);
}

KTCode RDParagraph::loadCounts(KTRecordArchive& archive)
{
    TRY(archive.loadCountOfRecords(m_tabStopsToLoad));
    return archive.loadCountOfRecords(m_elementsToLoad);
}

const KTRecordKind RDParagraph::contentKind {
    .store =
        [](KTRecordArchive& archive, const void* value) {
            const auto& paragraph = *static_cast<const RDParagraph*>(value);
            for (const RDTabStop& stop : paragraph.format.tabStops)
                TRY(storeRecord(archive, stop));
            for (const std::unique_ptr<RDParagraphElement>& element : paragraph.m_elements)
                TRY(element->store(archive));
            return success;
        },
    .load =
        [](KTRecordArchive& archive, void* value) {
            auto& paragraph = *static_cast<RDParagraph*>(value);
            for (; paragraph.m_tabStopsToLoad > 0; --paragraph.m_tabStopsToLoad) {
                RDTabStop stop;
                TRY(loadRecord(archive, stop));
                paragraph.format.addTabStop(stop);
            }
            for (; paragraph.m_elementsToLoad > 0; --paragraph.m_elementsToLoad) {
                if (std::unique_ptr<RDParagraphElement> element = TRY(RDParagraphElement::loadNext(archive)))
                    paragraph.addElement(std::move(element));
            }
            return success;
        },
    .dump =
        [](KTString& out, const void* value) {
            const auto& paragraph = *static_cast<const RDParagraph*>(value);
            dumpValue(out, paragraph.format.tabStops);
            out += u'\n';
            for (const std::unique_ptr<RDParagraphElement>& element : paragraph.m_elements)
                element->dump(out);
        },
};

template <auto member>
static auto& findIn(RDParagraphFormat& format)
{
    return format.*member;
}
template <auto part, auto member>
static auto& findIn(RDParagraphFormat& format)
{
    return format.*part.*member;
}
// A value of the paragraph's format, or of a part of it.
template <auto... members>
static constexpr KTRecordField ofFormat(const char* name)
{
    using Value = std::remove_cvref_t<decltype(findIn<members...>(std::declval<RDParagraphFormat&>()))>;
    return {name, &storedKind<Value, Value>,
        [](void* paragraph) -> void* { return &findIn<members...>(static_cast<RDParagraph*>(paragraph)->format); }};
}

const KTRecordLayout& RDParagraph::layout()
{
    using Format = RDParagraphFormat;
    static constexpr KTRecordField fields[] = {
        ofFormat<&Format::indents, &RDIndents::left>("leftIndent"),
        ofFormat<&Format::indents, &RDIndents::right>("rightIndent"),
        ofFormat<&Format::indents, &RDIndents::firstLine>("firstLineIndent"),
        ofFormat<&Format::alignment>("alignment"),
        byHand<&RDParagraph::storeCounts, &RDParagraph::loadCounts>("counts"),
        ofFormat<&Format::lineSpacing, &RDLineSpacing::type>("lineSpacingType"),
        ofFormat<&Format::lineSpacing, &RDLineSpacing::value>("lineSpacing"),
        ofFormat<&Format::readingOrder>("readingOrder"),
    };
    static constexpr KTRecordField parts[] = {{"content", &contentKind, &findWhole}};
    static constexpr KTRecordLayout layout {
        .type = 192, .version = 0x0700, .level = 1, .fields = fields, .parts = parts, .end = 193};
    return layout;
}

KTCode RDParagraph::store(KTRecordArchive& archive) { return storeRecord(archive, layout(), this); }

KTResult<std::unique_ptr<RDParagraph>> RDParagraph::loadNext(KTRecordArchive& archive)
{
    auto paragraph = std::make_unique<RDParagraph>();
    TRY(loadRecord(archive, layout(), paragraph.get()));
    RDParagraphFormat& format = paragraph->format;
    if (format.alignment == vxDefaultAlign)
        format.alignment = vxLeftAlign;
    if (format.lineSpacing.type == vxMultipleSpacing && format.lineSpacing.value == 0)
        format.lineSpacing = {};
    return paragraph;
}

void RDParagraph::dump(KTString& out) const { dumpRecord(out, layout(), this); }
