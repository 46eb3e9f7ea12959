/*
 * Builds the object graph of a report in memory and turns it into one sequence of bytes. An
 * ArchivedReport owns the nodes and links them by pointer, so nodes can name each other and can
 * get their values after others already point to them. Helper methods return nodes or lists of
 * values, and some also enter the node in a public list such as formulas or pairs. getContents
 * copies those lists into the root nodes and runs an ArchiveWriter over them, so the design has to
 * be finished before it is called. store then puts the bytes into a storage, and storeSavedSales
 * adds saved rows to a document.
 */
#pragma once

#include "older/OldReport.h"
#include "older/OldSavedData.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

#include <deque>
#include <variant>

// Writes reports of version 5 on the table "sales". In the lists of values an int has 32 bits, and 1_w has 16.

constexpr std::uint16_t operator""_w(unsigned long long number) { return static_cast<std::uint16_t>(number); }

struct ArchivedNode;
using ArchivedNodes = std::vector<ArchivedNode*>;
using ArchivedValues =
    std::vector<std::variant<std::uint16_t, int, double, std::string, ArchivedNode*, ArchivedNodes, Bytes>>;

// The values carry no field names into the bytes, so their order and their types are the format.
// Writing 1 instead of 1_w shifts everything behind it by two bytes.
struct ArchivedNode {
    std::string className;
    ArchivedValues values;
};

inline ArchivedValues operator+(ArchivedValues values, const ArchivedValues& more)
{
    // The left operand is a copy, so a list can be used in several sums, as fieldFormat does with
    // its block for numbers.
    values.insert(values.end(), more.begin(), more.end());
    return values;
}

// An object is written where it is first named.
class ArchiveWriter {
public:
    Bytes bytes;

    void write(const ArchivedValues& values)
    {
        // Each value goes to the overload of put for the type it holds. Nodes lead back here
        // through put(ArchivedNode*), so the graph is written depth first.
        for (const auto& value : values)
            std::visit([this](const auto& one) { put(one); }, value);
    }

private:
    void put(std::uint16_t number) { bytes.u16(number); }
    void put(int number) { bytes.u32(number); }
    void put(double number) { bytes.f64(number); }
    void put(const std::string& text) { bytes.name(KTString::fromUtf8(text)); }
    void put(const Bytes& raw) { bytes.add(raw); }
    void put(const ArchivedNodes& nodes)
    {
        // The count takes 16 bits, and an empty list is nothing but the count 0.
        bytes.u16(nodes.size());
        for (ArchivedNode* node : nodes)
            put(node);
    }
    // Numbers objects from 1 in the order in which they are reached, not in the order they were
    // made. The first node of the class "Printer" might give object 2, class 2, the name and the
    // values; another of that class gives a new object number and class 2 without the name; naming
    // the first one again gives just 2.
    void put(ArchivedNode* node)
    {
        // A null pointer becomes the 32-bit number 0, which no object has, because numbering
        // starts at 1.
        if (!node)
            return put(0);
        // The node gets its number before its values are written. Nodes that refer to each other,
        // such as a cross-tab and its cells, would otherwise recurse without end.
        const auto [object, isNew] = m_objects.try_emplace(node, m_objects.size() + 1);
        put(object->second);
        if (!isNew)
            return;
        // Classes have a numbering of their own, also from 1, and only the first object of a class
        // is followed by the class name.
        const auto [itsClass, isNewClass] = m_classes.try_emplace(node->className, m_classes.size() + 1);
        put(itsClass->second);
        if (isNewClass)
            put(node->className);
        write(node->values);
    }

    std::map<ArchivedNode*, int> m_objects;
    std::map<std::string, int> m_classes;
};

// Owns all nodes of one report. The pointers it hands out stay valid as long as the report lives,
// so it is passed by reference.
class ArchivedReport {
public:
    using Node = ArchivedNode*;
    using Nodes = ArchivedNodes;
    using Values = ArchivedValues;
    // A uint16_t, so it goes out in two bytes wherever it stands in a list of values.
    static constexpr std::uint16_t v = 0x500;
    static constexpr Node none = nullptr;

    explicit ArchivedReport(std::string database)
        : m_database(std::move(database))
    {
    }

    Node node(std::string className, Values values = {})
    {
        // A deque doesn't move its elements when it grows at the end, so pointers to earlier nodes
        // remain valid. A vector would break them.
        return &m_nodes.emplace_back(ArchivedNode {std::move(className), std::move(values)});
    }
    // Each null is written as a 32-bit 0, so nulls(13) fills 52 bytes.
    static Values nulls(std::size_t count) { return Values(count, none); }

    // --- Fields

    Values fieldPart(const std::string& name, int type, std::uint16_t size)
    {
        // The common start of the field definitions; callers append the part of their own class.
        // The type is written in 32 bits and the size in 16.
        return {v, name, type, size, manager, ""};
    }
    Node column(const std::string& name, int type, std::uint16_t size)
    {
        const Bytes reference = Tagged().text(0x1008, "sales." + name);
        return columns.emplace_back(
            node("RDDatabaseFieldDefinition", fieldPart(name, type, size) + Values {v, v, reference}));
    }
    // Makes a formula without entering it in formulas. getContents needs this for the selection,
    // which belongs to the report definition and not to the list of the field manager.
    Node ownFormula(const std::string& name, const std::string& text, int type, int kind, int resultKind = 0)
    {
        return node("RDFormulaFieldDefinition",
            fieldPart(name, type, 8) + Values {v, text, kind, resultKind, Bytes().zeros(10), Nodes {}, v});
    }
    Node formula(const std::string& name, const std::string& text, int type = 6, int kind = 0, int resultKind = 0)
    {
        return formulas.emplace_back(ownFormula(name, text, type, kind, resultKind));
    }
    // Totals the amount for either a pair of areas or a cross-tab; the callers pass null for the
    // other one.
    Node sum(Node pair, Node crossTab = none)
    {
        return summaries.emplace_back(
            node("RDSummaryFieldDefinition", fieldPart("", 6, 8) + Values {v, pair, crossTab, amount, 0, 0}));
    }
    // The callers pass kind 0 for a group of areas, 1 for the columns and 2 for the rows of a
    // cross-tab.
    Node groupName(int kind, std::uint16_t number)
    {
        return groupNames.emplace_back(
            node("RDGroupNameFieldDefinition", fieldPart("", 11, 6) + Values {v, kind, number, ""}));
    }
    // Shared by groups of areas and by the levels of a cross-tab. The level for the grand total
    // passes a null field.
    static Values groupOptions(Node field, int direction = 0, Node ranges = none)
    {
        return {v, field, 0, direction, 0_w, none, ranges, "Others", 0_w, 1_w, "Others", none, none};
    }

    // --- Formats

    Node font(Node colourFormula = none)
    {
        // The cast is needed because 0xA000000F doesn't fit in an int: the literal would be
        // unsigned, and the variant has no alternative for that.
        return node("RDFontColour", {v, v, "Arial", "", 0_w, 0, 200, int(0xA000000F), 0, 0, v, colourFormula});
    }
    Node fieldFormat()
    {
        // This block is written twice in a row below, so a change to its length moves everything
        // behind it by double the amount.
        const Values number = Values {v, v, 0_w, 1, 1_w, 1_w, 1_w, 10, 0, 0_w, 0, ",", ".", "$", 0_w, v} + nulls(13);
        return node("RDFieldFormat",
            Values {v, v, v, v, v, 0_w, 0_w, v, none} + number + number + Values {v, v, 0, v, none}
                + Values {v, v, 0, 0, 0, 0, 0, 2, "-", "-", "", v} + nulls(9)
                + Values {v, v, 0, 0, 0, 0, 0, "am", "pm", ":", ":", v} + nulls(9)
                + Values {v, v, 0, " ", v, none, none} + Values {v, v, 1, 0, 0, 0, 0_w, v} + nulls(5));
    }
    // Used for sections and, without a formula, for the areas around them.
    static Values sectionOptions(Node suppression = none)
    {
        return Values {v, v, 0, 0_w, 0_w, 1_w, 1_w, Bytes().zeros(14), -1, v, suppression} + nulls(9);
    }

    // --- Objects

    Values objectPart(TwipRect place, const std::string& name = "", int lineStyle = 0, Nodes connections = {})
    {
        // Every object gets a format and a border of its own, so changing one object's nodes
        // leaves the others as they are.
        const Node format = node("RDReportObjectFormat", Values {v, v, 1_w, 0, 0, 1_w, 0_w, 0_w, v} + nulls(6));
        const Node border = node("RDAdornmentType",
            Values {v, v, lineStyle, lineStyle, lineStyle, lineStyle, 0_w, 0_w, 0_w, 0, -1, 20, 1, 1_w, 0, v}
                + nulls(11));
        return {name, v, node("RDSectionContainerRef", {v, none, place.left, place.top}), connections, 0, place.width(),
            place.height(), Bytes().zeros(16), format, border};
    }
    static TwipRect at(Twips left) { return {left, 0, left + 1400, 240}; }
    Node field(Node shown, Twips left = 0, const std::string& name = "", Node colour = none, Nodes connections = {})
    {
        return node("RDFieldObject",
            objectPart(at(left), name, 0, connections) + Values {v, shown, font(colour), fieldFormat()});
    }
    Node text(const std::string& words, Node embedded = none)
    {
        // The embedded field becomes a second element of the same paragraph, directly after the
        // words. "Page " with a field thus gives one line of text.
        Nodes elements {node("RDTextElement", {v, none, font(), v, words})};
        if (embedded)
            elements.push_back(node("RDFieldElement", {v, none, font(), v, embedded, fieldFormat()}));
        const Node paragraph =
            node("RDParagraph", {v, none, elements, 0, 0, 0, Nodes {node("RDTabStop", {v, none, 700, 1})}, 0});
        return node("RDTextObject", objectPart(at(0)) + Values {v, Nodes {paragraph}, 0_w, 0_w});
    }
    // Changes the given node itself: "RDFieldObject" becomes "RDFieldObjectInCrossTab" and the
    // grid is added behind its values. Call it once per object, since a second call would append
    // both again.
    static Node inGrid(Node object, Node grid)
    {
        object->className += "InCrossTab";
        object->values = object->values + Values {v, grid};
        return object;
    }
    Values graphicPart(TwipRect place) { return objectPart(place) + Values {v, 0, 0, 0, 0, 1000, 1000}; }
    // The kind serves twice, as the class of the definition node and as a text among its values.
    // ownPart follows the common values and differs by kind.
    Node chart(const std::string& kind, TwipRect place, int type, Node summary, const Values& ownPart = {})
    {
        const Values common {v, 99, 0_w, 0xFFFF_w, type, 0, 0.0, 0.0, summary, kind, "", "", "", "", "", "", ""};
        return node("RDChartObject",
            graphicPart(place) + Values {v, node(kind, common + ownPart), place.width(), place.height()});
    }
    Node crossTab(Node rowField, Node columnField)
    {
        // The grid starts empty because its total, cells and levels all point to it. Its values
        // are set at the end, when those exist.
        const Node grid = node("RDCrossTabObject");
        const Node total = sum(none, grid);
        Nodes cells;
        // Two rows by two columns, kept row by row. Rows take the cells 0, 1 and 2, 3, columns
        // take 0, 2 and 1, 3. Cell 0 is therefore the grand total, and cell 3 belongs to one value
        // of each field.
        while (cells.size() < 4) {
            cells.push_back(node("RDCrossTabCell",
                {v, 50, 20, 0_w, 0, 0, 0, 0, v, 0, 0, 1_w, 1_w, Nodes {inGrid(field(total), grid)}, grid}));
        }
        // A level without a field is the one for the totals: it gets a grey background and a label
        // but no name field. The other gets the background -1 and the name of its group.
        auto level = [&](const char* kind, Nodes ofLevel, Node by, Node name, const char* label) {
            return node(kind,
                Values {v, by ? -1 : 0xC0C0C0, 0, 0, 0, 0, ofLevel, by ? inGrid(field(name), grid) : none}
                    + groupOptions(by) + Values {inGrid(text(label), grid), grid});
        };
        grid->values = objectPart(at(100))
            + Values {v, 1_w, 1_w, 0, 0, 0, 0, 0, cells,
                Nodes {level("RDCrossTabRow", {cells[0], cells[1]}, none, none, "All rows"),
                    level("RDCrossTabRow", {cells[2], cells[3]}, rowField, groupName(2, 0), "")},
                Nodes {level("RDCrossTabColumn", {cells[0], cells[2]}, none, none, "All columns"),
                    level("RDCrossTabColumn", {cells[1], cells[3]}, columnField, groupName(1, 0), "")}};
        return grid;
    }

    // --- Areas

    Node section(
        const std::string& kind, Nodes objects = {}, Twips height = 300, Node ruler = none, Node suppression = none)
    {
        // The kind is the middle of the class name, so "PageHeader" gives "RDPageHeaderSection".
        return node("RD" + kind + "Section",
            Values {"", v, none, v, 0, 0_w, v, 0_w, v, 0_w, height, ruler} + sectionOptions(suppression)
                + Values {objects, v});
    }
    // Gives a pair its two areas, which point back to it, and appends it to pairs. The calls set
    // the order of the pairs in the file, and a pair filled twice would be listed twice. An empty
    // list still makes an area, one without sections.
    void fill(Node pair, Nodes header, Nodes footer, const Values& ownPart = {})
    {
        auto area = [&](const Nodes& sections) {
            return node("RDArea", Values {"", v} + sectionOptions() + Values {pair, v, 0, 0_w, v, 0_w, sections, 0});
        };
        pair->values = Values {v, definition, v, 0, 0_w, area(header), area(footer), v} + ownPart;
        pairs.push_back(pair);
    }

    // --- The document

    Bytes getContents(const Values& childrenAndData = {1, 1, 0_w, 0, 0})
    {
        // The lists are copied here, so fields added after this call don't reach the bytes.
        manager->values = {v, v, definition, columns, formulas, specialFields, summaries, groupNames, parameters};
        const Node printer = node("Printer", {"", "", "", 0});
        definition->values = {0x502_w, 0, 0, 0, v, "", "", 0, 0, 0, 0, 1, printer, node("FontManager"),
            node("RDPaigeManager", {v, none}), node("RDOLAPCubeManager", {v, definition, Nodes {}}), manager,
            ownFormula("", selection, 8, 1), none, none, none, 720, 720, 720, 720, sortFields, Nodes {}, pairs, none,
            Nodes {}, Nodes {}, Nodes {}, Nodes {}};
        const Node variables = node("FLFormulaVariableManager", {v, Nodes {}});
        ArchiveWriter writer;
        // The definition is the first object reached and gets number 1. Its printer, font, Paige
        // and cube managers take 2 to 5 and the field manager 6, so the later mentions of
        // definition and manager here are only the numbers 1 and 6.
        writer.write(
            start + Values {name, 0, definition, -1, -1, 0_w, v, definition, manager, v, variables} + childrenAndData);
        keepSeed("Version5Report", writer.bytes);
        return writer.bytes;
    }
    void store(plat::IStorage& storage, const Bytes& contents) const
    {
        putNamedStream(storage, u"Contents", contents);
        putNamedStream(storage, u"Database (TLV)",
            Tagged().record(0x2044, Bytes().u16(5, 0).u8(release)).then(salesDatabase(m_database)));
    }
    static void putNamedStream(plat::IStorage& storage, std::u16string_view streamName, const Bytes& bytes)
    {
        using namespace plat::access;
        plat::Ref<plat::IStream> stream;
        // ASSERT_EQ returns from this function on failure, so nothing is written through a null
        // stream. It also requires the function to return void.
        ASSERT_EQ(storage.createStream(streamName, create | readWrite | exclusive, stream), plat::S_OK);
        EXPECT_EQ(stream->write(bytes.data(), bytes.size()), plat::S_OK);
    }

private:
    std::string m_database;
    // Declared before the nodes below because members are initialised in this order, and their
    // initialisers call node().
    std::deque<ArchivedNode> m_nodes;

public:
    Values start {v, 5_w, 0_w}; // schema and version
    char release = 'a';
    std::string name;
    std::string selection;
    // These lists must come before region, city and amount, whose initialisers append to columns.
    Nodes columns, formulas, specialFields, summaries, groupNames, parameters, sortFields, pairs;
    const Node definition = node("RDReportDefinition");
    // Must come before the columns: fieldPart stores this pointer in each of them.
    const Node manager = node("RDFieldManager");
    const Node region = column("region", 11, 6);
    const Node city = column("city", 11, 10);
    const Node amount = column("amount", 6, 8);
    const Node page = node("RDPageAreaPair");
    const Node whole = node("RDReportAreaPair");
    const Node details = node("RDDetailArea");
};

// Writes the streams of one data source with saved rows of the table "sales".
inline void storeSavedSales(
    KTDoc& document, int index, const std::vector<Bytes>& rows, const Bytes& parameters, int attachedCount = 0)
{
    // The offsets 1, 7 and 17 and the row length 25 follow the layout of savedSalesRow: one byte,
    // 6 for the region, 10 for the city and 8 for the amount. Change them together.
    const OldDataSource source {
        {{0, 1}, {1, 7}, {2, 17}}, 25, int(rows.size()), 0, parameters, true, index + 1, attachedCount};
    putStream(document, source.stream, KTString::fromUtf8("DataSource" + std::to_string(index)), source.write());
    putStream(document, source.stream, u"SavedRecordsStream", imploded(oldBatch(2, rows)));
}

// The data of a main report: two rows that the database doesn't have.
inline void storeSavedSales(KTDoc& document, int attachedCount = 0)
{
    storeSavedSales(document, 0, {savedSalesRow("South", "Lima", 2), savedSalesRow("North", "Oslo", 1.5)},
        oldParameters(), attachedCount);
    putStream(document, 0, u"ReportParametersStream", oldReportParameters());
}

// Sales by region, with formulas, totals, a picture, a box, a cross-tab and three kinds of charts.
inline void designSalesByRegion(ArchivedReport& r)
{
    using Values = ArchivedValues;
    using Nodes = ArchivedNodes;
    constexpr auto v = ArchivedReport::v;
    constexpr auto none = ArchivedReport::none;
    r.selection = "{sales.amount} > 10";
    r.sortFields = {r.node("RDSortField", {v, r.city, 1})};
    r.specialFields = {r.node("RDSpecialVarFieldDefinition", r.fieldPart("", 5, 4) + Values {v, 7})};
    // Made empty and filled near the end, because the subtotal needs the pointer before the
    // sections that show the subtotal can exist.
    const auto group = r.node("RDGroupAreaPair");
    const auto subtotal = r.sum(group);
    const auto grid = r.crossTab(r.city, r.region);

    RDOleItem logo;
    EXPECT_EQ(logo.createFromDIB(*KTDIB::fromBytes(smallBitmap())), success);
    const Bytes logoBytes = Bytes().add(logo.getObject()->toBytes());
    const auto picture = r.node("RDOleObject",
        r.graphicPart({9000, 2600, 9600, 3200}) + Values {v, r.node("RDOleItem", {int(logoBytes.size()), logoBytes})});
    // The charts stand side by side with gaps of 100: 0 to 3400, 3500 to 6900 and 7000 to 10400.
    // They end at 2500, the picture lies below from 2600 to 3200, and the section is 3300 high.
    const Nodes graphics {picture, r.chart("RDChartDefinition", {0, 0, 3400, 2500}, 0, subtotal),
        r.chart("RDDetailChartDefinition", {3500, 0, 6900, 2500}, 40, none, {v, 0_w, r.city, Nodes {r.amount}}),
        r.chart("RDCrossTabChartDefinition", {7000, 0, 10400, 2500}, 0, none, {v, grid})};

    // Kept in a variable because the box, which is placed in the group header, names this section
    // as the one where it ends.
    const auto groupFooter = r.section("GroupFooter", {r.field(subtotal, 1500)});
    const auto box =
        r.node("RDBoxObject", r.objectPart(r.at(0), "", 1) + Values {v, groupFooter, 4600, 280, 0_w, v, 1_w});
    // The guideline and its connection name each other, so the guideline is made first and gets
    // its values after the connection exists.
    const auto guideline = r.node("RDHorizontalGuideline");
    const auto connection = r.node("RDGuidelineConnection", {0x501_w, v, 0, 0, 0, 0, v, guideline});
    guideline->values = {v, none, 0, Nodes {connection}, v, 0, 0};
    // Computes a colour for each row: 80 for Yuma gives 255, while 40.5 for Salem gives 0.
    const auto colour = r.formula("", "if {sales.amount} > 50 then 255 else 0", 6, 6, 1);
    const Nodes row {r.field(r.city, 0, "Town", none, {connection}), r.field(r.amount, 1500, "", colour),
        r.field(r.formula("twice", "{sales.amount} * 2"), 3000)};
    const auto ruler = r.node("RDVerticalRulerDefinition", {v, Nodes {guideline}, v, none});
    // Suppresses the section wherever it is true, so "Nevada" shows below Reno alone.
    const auto onlyReno = r.formula("", "{sales.city} <> 'Reno'", 8, 6, 22);

    r.fill(r.page, {r.section("PageHeader", {r.text("Page ", r.specialFields[0])})}, {r.section("PageFooter")});
    r.fill(r.whole, {r.section("ReportHeader", graphics, 3300)},
        {r.section("ReportFooter", {r.text("Total"), r.field(r.sum(r.whole), 1500)}),
            r.section("ReportFooter", {grid}, 1000)});
    // The group adds its options as the pair's own part, which the other pairs don't have.
    r.fill(group, {r.section("GroupHeader", {r.field(r.groupName(0, 0)), box})}, {groupFooter},
        Values {0_w, 0_w} + r.groupOptions(r.region));
    r.fill(r.details,
        {r.section("Detail", row, 300, ruler), r.section("Detail", {r.text("Nevada")}, 300, none, onlyReno)}, {});
}
