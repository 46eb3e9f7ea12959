// The record of a chart's style, and the stream of its graph.
#include "charts/object/RDChartRecordFields.h"
#include "charts/object/RDChartStyle.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/chartdefinition.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "platform/locale/Locale.h"
#include "reportdef/containers/document/RDReportDocument.h"

using Font = plat::FontDescription;

// Names the stream on both sides: writeGraphStream creates it under this name and keepUnreadGraph
// looks for it there. Streams written under another name would no longer be found.
static constexpr char16_t graphStreamName[] = u"CHART";

// The options as the record holds them. The record has grown in steps, and an older one ends early.
struct RDChartStyle::Record : RDChartOptions {
    // What is written comes from here. Highlighting and graph are not part of the options, so
    // storeItems and storeGraph reach them through this reference.
    const RDChartStyle& style;
    // Null in a record made by of(), which serves storing and dumping only. loadGraph, loadItems
    // and keepUnreadGraph dereference it unchecked, so a record to be loaded must be set up as in
    // loadNew.
    RDChartStyle* loaded = nullptr; // the same style, when it is being loaded
    // A generated title is stored without "Percentage of", which is put back in the reader's language.
    std::array<bool, titleCount> lacksPrefix {};
    // Set by loadGraph. It tells loadNew whether the engine's graph came from the stream or has to
    // be built from the options.
    bool hasGraph = false;

    static Record of(const RDChartStyle&);
    void restorePrefixes();
    // The pointers lead into this very record, so they must not outlive it, and writing through
    // them leaves the style's options alone.
    std::array<VXNumberFormat*, 4> getNumberFormats()
    {
        return {&dataLabelFormat, &dataAxis.numberFormat, &data2Axis.numberFormat, &seriesAxis.numberFormat};
    }

    KTCode storeGraph(KTRecordArchive&) const;
    KTCode loadGraph(KTRecordArchive&);
    void keepUnreadGraph(KTDoc&, std::uint32_t streamNumber, const KTCipherVector&);
    void takeFromGraph(const DSChartBinding&, const RDReportDocument&);
    KTCode storeNamedValues(KTRecordArchive&) const;
    KTCode loadNamedValues(KTRecordArchive&);
    template <bool active>
    KTCode storeItems(KTRecordArchive&) const;
    template <bool active>
    KTCode loadItems(KTRecordArchive&);

    // The untyped pointer is taken for a Record here, but for an RDChartOptions in ofTitle, ofAxis
    // and ofFont. Both hold only while the options lie at the very start of Record, so give it no
    // virtual functions and no base ahead of them.
    template <RDChartTitle which>
    static constexpr KTRecordField prefixFlag()
    {
        return {"lacksPrefix", &storedKind<bool, bool>, [](void* record) -> void* {
                    return &static_cast<Record*>(record)->lacksPrefix[static_cast<std::size_t>(which)];
                }};
    }
    static KTRecordLayout layout();
};

// --- Titles, fonts and axes

template <RDChartTitle which, auto member>
static constexpr KTRecordField ofTitle(const char* name)
{
    // The title and its member are template arguments because the accessor is a lambda without
    // captures, which can't carry them as values.
    return {name, &storedKind<KTMemberType<member>, KTMemberType<member>>,
        [](void* options) -> void* { return &(static_cast<RDChartOptions*>(options)->title(which).*member); }};
}

// As is the type in the file, by default that of the member. The flags for automatic range and
// scale pass std::int32_t, so their width in the file doesn't depend on how RDChartAxis declares
// them.
template <RDChartAxis RDChartOptions::*axis, auto member, typename As = KTMemberType<member>>
static constexpr KTRecordField ofAxis(const char* name)
{
    return {name, &storedKind<KTMemberType<member>, As>,
        [](void* options) -> void* { return &(static_cast<RDChartOptions*>(options)->*axis.*member); }};
}

template <RDChartFont which>
static constexpr KTRecordField ofFont(const char* name, const KTRecordKind& kind)
{
    // Only the address of the kind is kept, so it has to be a constant with static storage, as
    // face, characters and fontStyle are.
    return {name, &kind, [](void* options) -> void* { return &static_cast<RDChartOptions*>(options)->font(which); }};
}

static const Font& asFont(const void* font) { return *static_cast<const Font*>(font); }

static constexpr KTRecordKind face {
    [](KTRecordArchive& archive, const void* font) { return archive.store(std::u16string_view(asFont(font).face)); },
    [](KTRecordArchive& archive, void* font) {
        // Applies to loading alone: a stored name of 40 characters comes back as its first 31,
        // while storing writes the name at its full length.
        constexpr std::size_t longest = 31;
        KTString name;
        TRY(archive.load(name));
        static_cast<Font*>(font)->face = name.view().substr(0, longest);
        return success;
    },
    [](KTString& out, const void* font) { dumpValue(out, KTString(asFont(font).face)); },
};

// Some members of a font, each as a number of the type that goes with it.
template <auto which, typename Stored = KTMemberType<which>>
struct FontMember {
    static constexpr auto member = which;
    using As = Stored;
};
// The order of the template arguments is the order in the file. Adding, removing or swapping a
// member changes the format of each field that uses the kind.
template <typename... Members>
static constexpr KTRecordKind fontMembers {
    [](KTRecordArchive& archive, const void* font) {
        KTCode code; // the archive repeats its first failure
        ((code = storeValue<typename Members::As>(archive, asFont(font).*Members::member)), ...);
        return code;
    },
    [](KTRecordArchive& archive, void* font) {
        // The comma fold runs from left to right. Once a member fails, the rest are not read and
        // keep the values they had, and the first failure is what the caller gets.
        KTCode code;
        ((code = code.failed() ? code
                               : loadValue<typename Members::As>(archive, static_cast<Font*>(font)->*Members::member)),
            ...);
        return code;
    },
    [](KTString& out, const void* font) { ((dumpValue(out, asFont(font).*Members::member), out += u';'), ...); },
};
static constexpr auto& characters = fontMembers<FontMember<&Font::characterSet>, FontMember<&Font::pitchAndFamily>>;
// Weight goes into 16 bits. Italic has a parameter because the group title stores it as
// std::int16_t, while the other fonts use std::uint8_t; giving them all one type would shift what
// follows in the record.
template <typename Italic = std::uint8_t>
static constexpr auto& fontStyle = fontMembers<FontMember<&Font::weight, std::int16_t>,
    FontMember<&Font::italic, Italic>, FontMember<&Font::underline>, FontMember<&Font::strikeOut>>;

// --- The record

KTRecordLayout RDChartStyle::Record::layout()
{
    using O = RDChartOptions;
    using A = RDChartAxis;
    using T = RDChartTitle;
    using F = RDChartFont;
    using Enum = std::int32_t;
    constexpr auto text = &Title::text;
    constexpr auto isDefault = &Title::isDefault;
    constexpr auto data = &O::dataAxis, data2 = &O::data2Axis, series = &O::seriesAxis;
    constexpr std::size_t colourEntrySize = 10, axisEntrySize = 24;
    // Holds a place open. Texts, default flags and prefix flags each run over the same eight
    // places: title, subtitle, footnote, two reserved ones, then the group, data and series axes.
    // Among the prefix flags the subtitle's place is reserved too, since Record::of never strips a
    // subtitle.
    constexpr auto zero = reserved<std::int16_t {0}>();

    // This order is the file format. Since older records end early, a new field belongs at the
    // end, and an abandoned one has to be replaced by a reserved field of the same size. Position
    // matters for loading too: a value read after the graph replaces what takeFromGraph set, and
    // one read before it may be replaced by the graph.
    static constexpr KTRecordField fields[] = {
        stored<&O::kind>("kind"),
        stored<&O::subtype>("subtype"),
        ofTitle<T::title, text>("title"),
        ofTitle<T::subtitle, text>("subtitle"),
        ofTitle<T::footnote, text>("footnote"),
        reservedText(),
        reservedText(),
        ofTitle<T::groupAxis, text>("groupAxisTitle"),
        ofTitle<T::dataAxis, text>("dataAxisTitle"),
        ofTitle<T::seriesAxis, text>("seriesAxisTitle"),
        ofFont<F::title>("titleFace", face),
        ofFont<F::subtitle>("subtitleFace", face),
        ofFont<F::footnote>("footnoteFace", face),
        ofFont<F::groupTitle>("groupTitleFace", face),
        ofFont<F::dataTitle>("dataTitleFace", face),
        ofFont<F::legend>("legendFace", face),
        ofFont<F::groupLabel>("groupLabelFace", face),
        ofFont<F::dataLabel>("dataLabelFace", face),
        stored<&O::showLegend>("showLegend"),
        stored<&O::legendPosition>("legendPosition"),
        stored<&O::direction, std::int16_t>("direction"),
        stored<&O::barSize>("barSize"),
        onlyIf<&O::isPieLike>(stored<&O::pieSize>("pieSize")), // the measure further down takes its place
        onlyIf<&O::isPieLike>(stored<&O::sliceDetachment>("sliceDetachment")),
        stored<&O::markerSize>("markerSize"),
        stored<&O::markerShape>("markerShape"),
        stored<&O::groupGridlines>("groupGridlines"),
        ofAxis<series, &A::gridlines>("seriesGridlines"),
        ofAxis<data, &A::gridlines>("dataGridlines"),
        ofAxis<data2, &A::gridlines>("data2Gridlines"),
        ofAxis<data, &A::minimum>("dataMinimum"),
        ofAxis<data, &A::maximum>("dataMaximum"),
        ofAxis<data2, &A::minimum>("data2Minimum"),
        ofAxis<data2, &A::maximum>("data2Maximum"),
        ofAxis<series, &A::minimum>("seriesMinimum"),
        ofAxis<series, &A::maximum>("seriesMaximum"),
        ofAxis<data, &A::numberFormat>("dataFormat"),
        ofAxis<data2, &A::numberFormat>("data2Format"),
        ofAxis<series, &A::numberFormat>("seriesFormat"),
        ofAxis<data, &A::autoRange, Enum>("dataAutoRange"),
        ofAxis<data2, &A::autoRange, Enum>("data2AutoRange"),
        ofAxis<series, &A::autoRange, Enum>("seriesAutoRange"),
        ofAxis<data, &A::divisionMethod>("dataDivisionMethod"),
        ofAxis<data2, &A::divisionMethod>("data2DivisionMethod"),
        ofAxis<series, &A::divisionMethod>("seriesDivisionMethod"),
        ofAxis<data, &A::divisionCount>("dataDivisions"),
        ofAxis<data2, &A::divisionCount>("data2Divisions"),
        ofAxis<series, &A::divisionCount>("seriesDivisions"),
        stored<&O::graphColor>("graphColor"),
        stored<&O::dataLabels>("dataLabels"),
        stored<&O::dataLabelFormat>("dataLabelFormat"),
        onlyIf<&O::isThreeD>(stored<&O::viewingAngle>("viewingAngle")),
        byHand<&Record::storeGraph, &Record::loadGraph>("graph"), // what follows overrides the fonts of the graph

        reservedBytes<8 * sizeof(std::int16_t)>(),
        reservedList<colourEntrySize>(),
        reservedList<colourEntrySize>(),
        zero,

        ofFont<F::seriesTitle>("seriesTitleFace", face),
        ofFont<F::seriesLabel>("seriesLabelFace", face),
        ofFont<F::title>("titleCharacters", characters),
        ofFont<F::subtitle>("subtitleCharacters", characters),
        ofFont<F::footnote>("footnoteCharacters", characters),
        ofFont<F::groupTitle>("groupTitleCharacters", characters),
        ofFont<F::dataTitle>("dataTitleCharacters", characters),
        ofFont<F::seriesTitle>("seriesTitleCharacters", characters),
        ofFont<F::legend>("legendCharacters", characters),
        ofFont<F::groupLabel>("groupLabelCharacters", characters),
        ofFont<F::dataLabel>("dataLabelCharacters", characters),
        ofFont<F::seriesLabel>("seriesLabelCharacters", characters),

        stored<&O::pieSizeValue>("pieSizeValue"),
        stored<&O::barWidthValue>("barWidthValue"),
        stored<&O::markerSizeValue>("markerSizeValue"),

        // The style of the data labels, and the sizes of all fonts, are in the graph alone.
        ofFont<F::title>("titleStyle", fontStyle<>),
        ofFont<F::subtitle>("subtitleStyle", fontStyle<>),
        ofFont<F::footnote>("footnoteStyle", fontStyle<>),
        ofFont<F::groupTitle>("groupTitleStyle", fontStyle<std::int16_t>),
        ofFont<F::dataTitle>("dataTitleStyle", fontStyle<>),
        ofFont<F::seriesTitle>("seriesTitleStyle", fontStyle<>),
        ofFont<F::legend>("legendStyle", fontStyle<>),
        ofFont<F::groupLabel>("groupLabelStyle", fontStyle<>),
        ofFont<F::seriesLabel>("seriesLabelStyle", fontStyle<>),

        ofTitle<T::title, isDefault>("titleIsDefault"),
        ofTitle<T::subtitle, isDefault>("subtitleIsDefault"),
        ofTitle<T::footnote, isDefault>("footnoteIsDefault"),
        zero,
        zero,
        ofTitle<T::groupAxis, isDefault>("groupAxisTitleIsDefault"),
        ofTitle<T::dataAxis, isDefault>("dataAxisTitleIsDefault"),
        ofTitle<T::seriesAxis, isDefault>("seriesAxisTitleIsDefault"),

        reservedList<axisEntrySize>(),

        stored<&O::legendLayout>("legendLayout"),
        ofAxis<data, &A::autoScale, Enum>("dataAutoScale"),
        ofAxis<data2, &A::autoScale, Enum>("data2AutoScale"),
        ofAxis<series, &A::autoScale, Enum>("seriesAutoScale"),
        stored<&O::graphOption>("graphOption"),

        prefixFlag<T::title>(),
        zero,
        prefixFlag<T::footnote>(),
        zero,
        zero,
        prefixFlag<T::groupAxis>(),
        prefixFlag<T::dataAxis>(),
        prefixFlag<T::seriesAxis>(),

        stored<&O::layoutOption>("layoutOption"),
        byHand<&Record::storeNamedValues, &Record::loadNamedValues>("namedValues"),
        byHand<&Record::storeItems<true>, &Record::loadItems<true>>("activeItems"),
        stored<&O::seriesColours, std::uint32_t>("seriesColours"),
        stored<&O::hasDepthEffect>("hasDepthEffect"),
        byHand<&Record::storeItems<false>, &Record::loadItems<false>>("inactiveItems"),
    };
    return {.type = RecordType::chartStyle, .level = 4, .fields = fields, .stopType = RecordType::endOfChartObject};
}

// The text comes from the string table and varies with the language, so Record::of measures its
// length instead of assuming one.
static KTString getPercentagePrefix() { return KTString::fromStringTable(codes::percentageOfPrefix); }

// Turns the options into the form they have in the file. All changes are made to a copy, so
// neither saving nor dumping alters the style.
RDChartStyle::Record RDChartStyle::Record::of(const RDChartStyle& style)
{
    Record record {style.options, style};
    const KTString prefix = getPercentagePrefix();
    for (std::size_t i = 0; i < titleCount; ++i) {
        Title& title = record.titles[i];
        // Only generated titles are cut. With the prefix "Percentage of ", a generated "Percentage
        // of Sales" is stored as "Sales" with its flag set, whereas a typed title with the same
        // words stays whole and would not be translated on loading.
        record.lacksPrefix[i] = static_cast<RDChartTitle>(i) != RDChartTitle::subtitle && title.isDefault
            && title.text.startsWith(prefix, KTCase::exact);
        if (record.lacksPrefix[i])
            title.text = title.text.mid(prefix.getCharCount());
    }
    // The record never holds labelAndValue. The real setting travels in the graph, from which
    // takeFromGraph reads it back.
    if (record.dataLabels == RDDataLabels::labelAndValue)
        record.dataLabels = RDDataLabels::unchanged;
    // A format that compares lower than vxNoDecimal is written as vxNoDecimal; higher ones go out
    // unchanged.
    for (VXNumberFormat* format : record.getNumberFormats())
        *format = std::max(*format, vxNoDecimal);
    return record;
}

// Undoes the cut made by Record::of. The flags are not cleared, so a second call would put the
// prefix in front twice.
void RDChartStyle::Record::restorePrefixes()
{
    for (std::size_t i = 0; i < titleCount; ++i) {
        if (lacksPrefix[i])
            titles[i].text = getPercentagePrefix() + titles[i].text;
    }
}

// --- Lists

KTCode RDChartStyle::Record::storeNamedValues(KTRecordArchive& archive) const
{
    // The count goes first, because loadNamedValues relies on it to know how many pairs follow.
    TRY(storeCount(archive, namedValues.size(), INT32_MAX));
    for (const auto& [key, value] : namedValues) {
        TRY(archive.store(std::u16string_view(key)));
        TRY(archive.store(value));
    }
    return success;
}

KTCode RDChartStyle::Record::loadNamedValues(KTRecordArchive& archive)
{
    std::uint32_t count = 0;
    TRY(archive.loadCount(count, 2 * sizeof(std::uint32_t)));
    for (KTString key; count > 0; --count) {
        TRY(archive.load(key));
        // The entry is created by the lookup and then filled, so if a key occurs twice, the later
        // value wins.
        TRY(archive.load(namedValues[std::u16string(key.view())]));
    }
    return success;
}

// Older readers know only the active items, so the inactive ones follow later, each with its position.
template <bool active>
KTCode RDChartStyle::Record::storeItems(KTRecordArchive& archive) const
{
    const auto& items = style.m_highlighting.items;
    // Must equal the number of items the loop writes, so both use the same test. With A active, B
    // inactive and C active, the first list is 2, A, C and the second is 1, position 1, B.
    TRY(archive.store(static_cast<std::uint32_t>(std::ranges::count(items, active, &ChartHighlightingItem::isActive))));
    for (std::uint32_t position = 0; position < items.size(); ++position) {
        if (items[position]->isActive != active)
            continue;
        // The position counts all items, active and inactive. Active items need none, as their
        // order in the list is enough.
        if (!active)
            TRY(archive.store(position));
        TRY(storeRecord(archive, *items[position]));
    }
    return success;
}

template <bool active>
KTCode RDChartStyle::Record::loadItems(KTRecordArchive& archive)
{
    // Both lists end up here, the active one first by the order of the fields. The inactive items
    // then go in by rising position, so each finds everything that belongs before it already in
    // place: B at position 1 lands between A and C.
    auto& items = loaded->m_highlighting.items;
    std::uint32_t count = 0;
    TRY(archive.loadCount(count, KTRecordArchive::headerSize));
    for (; count > 0; --count) {
        std::uint32_t position = UINT32_MAX;
        if (!active)
            TRY(archive.load(position));
        auto item = std::make_unique<ChartHighlightingItem>();
        TRY(loadRecord(archive, *item));
        // The list an item comes from decides whether it is active. This is set after loading the
        // item's record, so it has the last word.
        item->isActive = active;
        // A position past the end is cut to the size: 9 in a list of two items appends the item.
        // It joins the list only once it is completely loaded.
        items.insert(items.begin() + std::min<std::ptrdiff_t>(position, std::ssize(items)), std::move(item));
    }
    return success;
}

// --- The graph

static KTCode writeGraphStream(
    KTDoc& document, std::uint32_t number, std::span<const std::byte> bytes, const KTCipherVector* vectorToPackWith)
{
    const auto stream = document.openStream(
        number, plat::access::create | plat::access::write | plat::access::exclusive, graphStreamName);
    if (!stream)
        return KTRStoreError(codes::notSupported);
    // With a vector the bytes are plain and get compressed and enciphered on their way into the
    // stream. Without one they are already in their stored form and must not be packed again.
    if (vectorToPackWith) {
        KTMemFile content;
        std::uint32_t length = 0;
        TRY(content.write(bytes.data(), bytes.size()));
        TRY(KTZCompressor().compress(&content, 0, bytes.size(), *stream, length, KTZCompressor::Encipher::yes,
            document.getEncryptionKey(), *vectorToPackWith));
    } else {
        TRY(stream->write(bytes.data(), bytes.size()));
    }
    // Closing can fail as well, so its result is passed on instead of being dropped.
    return stream->close();
}

// Puts only the number of the stream into the record and the graph into the stream itself. It
// fails without a document or a chart interface, before anything is written.
KTCode RDChartStyle::Record::storeGraph(KTRecordArchive& archive) const
{
    KTDoc* document = archive.getDocument();
    DSChartInterface* charts = style.getChartInterface();
    if (!document || !charts)
        return KTRStoreError(codes::notSupported);
    const std::uint32_t number = document->assignStreamID();
    TRY(archive.store(number));
    const KTCipherVector& vector = archive.getEncryptionIV();
    // The kept bytes go out instead of the graph built as a substitute in loadNew; otherwise
    // saving would replace a graph that merely couldn't be read here.
    if (const auto& unread = style.m_unreadGraph)
        return writeGraphStream(*document, number, unread->bytes, unread->isUnpacked ? &vector : nullptr);
    // The style is const here, while the engine is given a graph it may change, so it gets a local
    // one. The binding is declared after the graph and therefore ends before it.
    ChartGraph graph = style.m_graph;
    const DSChartBinding bound = charts->setGraph(graph);
    bound->applyFont(ChartObject::legendText, font(RDChartFont::legend));
    return bound->storeGraph(*document, number, vector);
}

// Each save enciphers with another vector, so the bytes are kept unpacked if they can be.
void RDChartStyle::Record::keepUnreadGraph(KTDoc& document, std::uint32_t streamNumber, const KTCipherVector& vector)
{
    const auto stream = document.openStream(streamNumber, plat::access::exclusive, graphStreamName);
    // Nothing is kept then, and the next save writes the graph that loadNew builds from the
    // options.
    if (!stream)
        return;
    KTMemFile content;
    std::uint64_t length = 0;
    if (KTZCompressor()
            .decompress(*stream, 0, stream->getLength(), content, length, document.getEncryptionKey(), vector)
            .succeeded()) {
        // True marks the bytes as plain, so storeGraph packs them again with the vector of that
        // save.
        loaded->m_unreadGraph = {content.detach(), true};
        return;
    }
    // They can't be unpacked, so the raw content is kept as it stands. The stream has to be
    // rewound first, because the attempt above may have moved its position.
    std::vector<std::byte> bytes(stream->getLength());
    if (stream->seek(0).succeeded() && stream->read(bytes.data(), bytes.size()).succeeded())
        loaded->m_unreadGraph = {std::move(bytes), false};
    // Failing to keep the bytes doesn't fail the load: loadGraph still returns success and the
    // report opens with a substitute graph.
    KTRIgnoreError();
}

static bool isUserJapanese()
{
    // The low ten bits of a locale identifier are the primary language, so the region doesn't
    // matter: 0x0411 & 0x3FF is 0x11, while 0x0409 gives 0x09.
    constexpr std::uint32_t languageMask = 0x3FF, japanese = 0x11;
    return (plat::getUserLocale() & languageMask) == japanese;
}

// Brings options and graph into line in both directions while the record is still being read:
// type, data labels and fonts come from the graph, whereas the visibility of the legend, read
// earlier from the record, goes to it.
void RDChartStyle::Record::takeFromGraph(const DSChartBinding& graph, const RDReportDocument& document)
{
    // Older writers had no name for a bar, line or area chart with a numeric axis.
    const DSChartType type = graph->getChartType();
    const bool isUnnamed = (isBarOrLine() || kind == RDChartKind::area) && subtype == RDChartSubtype::none;
    // A bar chart without a subtype becomes a numeric axis chart only if the graph says so; if the
    // graph reports a plain bar chart, the record's kind stays. The kind fromGraph accepts
    // whatever the graph reports.
    if (kind == RDChartKind::fromGraph || (isUnnamed && type.kind == RDChartKind::numericAxis)) {
        kind = type.kind;
        subtype = type.subtype;
    }
    engineValue = graph->getEngineValue();
    // Replaces the value from the record, which can't tell labelAndValue from unchanged.
    dataLabels = graph->readDataLabels().shown;
    graph->readStyleFonts(*this);
    if (isUserJapanese())
        graph->applyStyleFonts(*this);
    graph->setLegendShown(showLegend);
    if (document.getVersion() < RDFileVersion {8})
        graph->adjustLegendLayout();
}

// A graph that can't be loaded is no failure of the record: hasGraph stays false, the bytes are
// kept, and the fields after it are still read. Only a missing document or an unreadable number
// ends the loading.
KTCode RDChartStyle::Record::loadGraph(KTRecordArchive& archive)
{
    RDReportDocument* document = RDReportDocument::of(archive.getDocument());
    if (!document)
        return KTRStoreError(codes::notSupported);
    std::uint32_t number = 0;
    TRY(archive.load(number));
    // The interface isn't checked here, since loadNew returns before reading the record if there
    // is none.
    const DSChartBinding graph = style.getChartInterface()->setGraph(loaded->m_graph);
    hasGraph = graph->loadGraph(*document, number, DSChartInterface::Compression::zlib, archive.getEncryptionIV());
    if (hasGraph)
        takeFromGraph(graph, *document);
    else
        keepUnreadGraph(*document, number, archive.getEncryptionIV());
    return success;
}

// --- The style

KTCode RDChartStyle::store(KTRecordArchive& archive) const { return storeRecord(archive, Record::of(*this)); }

// Shows the values as they would be stored, so a generated title appears without its percentage
// prefix.
KTString RDChartStyle::dump() const { return dumpRecord(Record::of(*this)); }

KTResult<std::shared_ptr<RDChartStyle>> RDChartStyle::loadNew(KTRecordArchive& archive, RDReportDefinition& report)
{
    auto style = std::make_shared<RDChartStyle>(report);
    DSChartInterface* charts = style->getChartInterface();
    if (!charts)
        return KTRStoreError(codes::notSupported);

    // Starts from the options of a new style, so whatever a short record doesn't contain keeps its
    // default. Graph, highlighting and unread bytes go straight into the style, but the options
    // stay in the record until it is complete.
    Record record {style->options, *style, style.get()};
    const std::array axes {&record.dataAxis, &record.data2Axis, &record.seriesAxis};
    for (RDChartOptions::Title& title : record.titles) // these two hold for records that end before them
        title.isDefault = false;
    for (RDChartAxis* axis : axes)
        axis->autoScale = true;
    TRY(loadRecord(archive, record));
    // Guarantees at least one division, whatever the record held: 0 becomes 1, and 5 stays 5.
    for (RDChartAxis* axis : axes)
        axis->divisionCount = std::max(axis->divisionCount, 1U);
    // Has to wait for the whole record, because pieSizeValue lies far behind the pieSize it
    // supersedes.
    record.setPieSizeValue(record.pieSizeValue);
    // The prefix flags come long after the texts, so the titles can be completed only now, and it
    // must happen before the options are copied into the style.
    record.restorePrefixes();
    charts->setGraph(style->m_graph)->readUnchosenFormats(record);

    // Copies only the RDChartOptions part of the record; the flags and references needed for
    // loading are left behind.
    style->options = record;
    // Nothing is fed to the graph yet. The changes wait until applyPendingChanges is called with a
    // source.
    style->m_pendingChanges = DSChartInterface::legendChanged | DSChartInterface::dataChanged;
    if (record.hasGraph) {
        style->m_arrangement = Arrangement::asLoaded;
    } else {
        const DSChartBinding graph = charts->setGraph(style->m_graph);
        // The template comes first because it sets the whole look; applied after the style, it
        // would wipe out the loaded options.
        graph->applyTemplate(record.kind, record.subtype, record.graphColor);
        graph->applyStyle(record);
    }
    return style;
}
