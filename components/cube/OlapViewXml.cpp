/*
 * Turns a view into its stored XML and back. The writer and the reader mirror each other from the
 * view down to its axes and their dimensions, filters, visibility, sorts and subtotals, so a
 * change to one side needs the same change to the other. They share the names of the root and the
 * axes and the table of member lists. Well-formed text with another root or version is kept whole
 * as foreign text and written back unchanged.
 */
#include "cube/OlapView.h"
#include "cube/OlapXml.h"
#include "ktlib/base/KTError.h"
#include "messages/olap.h"

#include <charconv>
#include <unordered_set>

static constexpr const char* viewElement = "CubeView";
// In the order of `m_axes`: the entry at i belongs to the axis with the number i + 1, as in
// OlapView::getAxis.
static constexpr const char* axisElements[] = {"Columns", "Rows", "Pages"};
static constexpr int viewVersion = 1; // a higher one is kept like another provider's view

static constexpr std::pair<const char*, std::vector<KTString> OlapDimension::*> memberLists[] = {
    {"Selected", &OlapDimension::selected},
    {"Excluded", &OlapDimension::excluded},
    {"Opened", &OlapDimension::opened},
};

// --- Writing

static void writeMemberNames(pugi::xml_node parent, const char* element, const std::vector<KTString>& members)
{
    for (const KTString& member : members)
        OlapXml::setText(OlapXml::add(parent, element), "Member", member);
}

// The stored number is the enumerator's value. OlapFilter::Kind has no explicit values, so its
// order is part of the format: `less` is 0, `greater` 5 and `bottom` 7, and a new kind belongs at
// the end.
template <typename Enum>
static void writeEnum(pugi::xml_node node, const char* attribute, Enum value)
{
    OlapXml::set(node, attribute, static_cast<int>(value));
}

static void writeDimension(pugi::xml_node node, const OlapDimension& dimension)
{
    OlapXml::setText(node, "Name", dimension.name);
    if (dimension.shownLevels) {
        OlapXml::set(node, "FirstLevel", dimension.shownLevels->smallest);
        OlapXml::set(node, "LastLevel", dimension.shownLevels->largest);
    }
    if (!dimension.current.isEmpty())
        OlapXml::setText(node, "Current", dimension.current);
    if (dimension.displayKind)
        writeEnum(node, "MemberDisplayValue", *dimension.displayKind);
    for (const auto& [element, list] : memberLists)
        writeMemberNames(node, element, dimension.*list);
}

static void writeAxis(pugi::xml_node parent, const OlapAxis& axis, OlapAxisNumber number)
{
    OlapXml::set(parent, "SuppressEmpty", axis.suppressesEmpty);
    for (const OlapDimension& dimension : axis.dimensions)
        writeDimension(OlapXml::add(parent, "Dimension"), dimension);
    for (const OlapFilter& filter : axis.filters) {
        const pugi::xml_node node = OlapXml::add(parent, "Filter");
        writeEnum(node, "Kind", filter.kind);
        // As a text, since the library would write the number by the C locale of the host.
        char digits[32];
        *std::to_chars(digits, std::end(digits) - 1, filter.value).ptr = 0;
        // The shortest form that reads back to the same number, such as 0.1, has at most 24
        // characters, so it fits, with one byte kept for the closing zero.
        OlapXml::set(node, "Value", digits);
        writeMemberNames(node, "Target", filter.target);
    }
    for (const OlapTupleVisibility& tuple : axis.visibility) {
        // A tuple for which no expression can be built is left out, and the rest of the axis is
        // still stored.
        if (KTResult<KTString> expression = buildTupleVisibilityExpression(tuple, number); expression.succeeded())
            OlapXml::setText(OlapXml::add(parent, "Visibility"), "Expression", *expression);
    }
    for (const OlapSortEntry& sort : axis.sorts) {
        const pugi::xml_node node = OlapXml::add(parent, "Sort");
        writeEnum(node, "Kind", sort.kind);
        OlapXml::set(node, "Suspended", sort.isSuspended);
        writeMemberNames(node, "Target", sort.target);
    }
    for (const OlapSubtotal& subtotal : axis.subtotals) {
        const pugi::xml_node node = OlapXml::add(parent, "Subtotal");
        OlapXml::setText(node, "Name", subtotal.name);
        writeEnum(node, "Kind", subtotal.kind);
        writeEnum(node, "Placement", subtotal.placement);
    }
}

KTString OlapView::toXml() const
{
    if (isForeign())
        return m_foreignText;
    OlapXml xml;
    const pugi::xml_node root = xml.createRoot(viewElement);
    OlapXml::set(root, "Version", viewVersion);
    OlapXml::set(root, "Filters", appliesFilters);
    OlapXml::set(root, "Sorts", appliesSorts);
    for (std::size_t i = 0; i < m_axes.size(); ++i)
        writeAxis(OlapXml::add(root, axisElements[i]), m_axes[i], static_cast<OlapAxisNumber>(i + 1));
    for (const OlapViewProperty& property : properties) {
        const pugi::xml_node node = OlapXml::add(root, "Property");
        OlapXml::setText(node, "Name", property.name);
        OlapXml::set(node, "Type", property.type);
    }
    return xml.toText();
}

// --- Reading

static std::vector<KTString> readMemberNames(pugi::xml_node parent, const char* element)
{
    std::vector<KTString> members;
    for (const pugi::xml_node node : parent.children(element))
        members.push_back(OlapXml::getText(node, "Member"));
    return members;
}

template <typename Number>
static std::optional<Number> readAttributeNumber(pugi::xml_node node, const char* attribute)
{
    const std::string_view text = node.attribute(attribute).value();
    Number number {};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text has to be the number. For a level, 2 is taken, but 2x, -1 and 70000 give
    // nothing; so does a missing attribute, whose value is an empty text.
    return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

template <typename Enum>
static KTResult<Enum> readEnum(pugi::xml_node node, const char* attribute, std::initializer_list<Enum> known)
{
    // Only listed values are returned. A subtotal's placement of 3 fails, since 2 and 4 are the
    // known ones, and a missing attribute fails too.
    for (Enum value : known) {
        if (readAttributeNumber<int>(node, attribute) == static_cast<int>(value))
            return value;
    }
    return KTRStoreError(codes::olapLoadFailed);
}

static OlapDimension readDimension(pugi::xml_node node)
{
    // The levels must be emptied here, because a new dimension would otherwise show level 1 even
    // where the text has no levels.
    OlapDimension dimension {.name = OlapXml::getText(node, "Name"), .shownLevels = {}};
    auto first = readAttributeNumber<std::uint16_t>(node, "FirstLevel");
    if (auto last = readAttributeNumber<std::uint16_t>(node, "LastLevel"); first && last)
        dimension.shownLevels = {*first, *last};
    dimension.current = OlapXml::getText(node, "Current");
    if (auto kind = readAttributeNumber<std::int32_t>(node, "MemberDisplayValue"))
        dimension.displayKind = static_cast<OlapDisplayKind>(*kind);
    for (const auto& [element, list] : memberLists)
        dimension.*list = readMemberNames(node, element);
    return dimension;
}

static KTResult<OlapFilter> readFilter(pugi::xml_node node)
{
    using enum OlapFilter::Kind;
    auto kind = TRY(readEnum(node, "Kind", {less, atMost, equal, notEqual, atLeast, greater, top, bottom}));
    // A missing or unreadable value becomes 0 and doesn't fail the load, unlike the kind.
    return OlapFilter {readMemberNames(node, "Target"), kind, readAttributeNumber<double>(node, "Value").value_or(0)};
}

static KTResult<OlapSubtotal> readSubtotal(pugi::xml_node node)
{
    using enum OlapSubtotal::Kind;
    using enum OlapSubtotal::Placement;
    auto kind = TRY(readEnum(node, "Kind", {all, displayed, excluded}));
    auto placement = TRY(readEnum(node, "Placement", {last, first}));
    return OlapSubtotal {OlapXml::getText(node, "Name"), kind, placement};
}

static KTResult<OlapAxis> readAxis(pugi::xml_node parent)
{
    // A null node has no children or attributes, so it gives an axis with nothing in it. readXml
    // relies on this for missing axes and for foreign text.
    OlapAxis axis;
    axis.suppressesEmpty = parent.attribute("SuppressEmpty").as_bool();
    for (const pugi::xml_node node : parent.children("Dimension"))
        axis.dimensions.push_back(readDimension(node));
    for (const pugi::xml_node node : parent.children("Filter"))
        axis.filters.push_back(TRY(readFilter(node)));
    // The order of the entries has to be kept, because the last one that applies decides. The
    // parser's own error is replaced, since readXml promises olapLoadFailed.
    for (const pugi::xml_node node : parent.children("Visibility")) {
        KTResult<OlapTupleVisibility> tuple = parseTupleVisibilityExpression(OlapXml::getText(node, "Expression"));
        if (tuple.failed())
            return KTRStoreError(codes::olapLoadFailed);
        axis.visibility.push_back(tuple.take());
    }
    for (const pugi::xml_node node : parent.children("Sort")) {
        auto kind = TRY(readEnum(node, "Kind", {OlapSortEntry::Kind::ascending, OlapSortEntry::Kind::descending}));
        axis.sorts.push_back({readMemberNames(node, "Target"), kind, node.attribute("Suspended").as_bool()});
    }
    for (const pugi::xml_node node : parent.children("Subtotal"))
        axis.subtotals.push_back(TRY(readSubtotal(node)));
    return axis;
}

KTCode OlapView::readXml(const KTString& text)
{
    OlapXml xml;
    if (!xml.load(text))
        return KTRStoreError(codes::olapLoadFailed);
    pugi::xml_node root = xml.getRoot();
    // A missing version reads as 0, so such text is foreign, as is one of version 2.
    const bool isOurs = OlapXml::isNamed(root, viewElement) && root.attribute("Version").as_int() == viewVersion;
    // Foreign text is read on through a null node, which gives empty axes, no properties and the
    // default flags. It thus takes the same path as a view of ours, and also clears what this view
    // held before.
    if (!isOurs)
        root = {};

    std::array<OlapAxis, 3> axes;
    // One set serves all three axes, so a dimension can stand neither twice on one axis nor on
    // two. The searches by name would reach only the first.
    std::unordered_set<KTString> names;
    for (std::size_t i = 0; i < axes.size(); ++i) {
        axes[i] = TRY(readAxis(root.child(axisElements[i])));
        if (!std::ranges::all_of(axes[i].dimensions, [&](const auto& each) { return names.insert(each.name).second; }))
            return KTRStoreError(codes::olapLoadFailed);
    }
    // Nothing from here on fails, so a text that is refused leaves the view as it was. The links
    // to a session or source aren't touched either way.
    m_axes = std::move(axes);
    m_foreignText = isOurs ? KTString() : text;
    appliesFilters = root.attribute("Filters").as_bool(true);
    appliesSorts = root.attribute("Sorts").as_bool(true);
    properties.clear();
    for (const pugi::xml_node node : root.children("Property"))
        properties.push_back({OlapXml::getText(node, "Name"), node.attribute("Type").as_int(-1)});
    return success;
}
