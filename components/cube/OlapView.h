#pragma once

#include "cube/Forward.h"
#include "cube/OlapNames.h"

struct OlapLevels {
    std::uint16_t smallest = 0;
    std::uint16_t largest = 0;

    bool contains(int level) const { return smallest <= level && level <= largest; }
    bool operator==(const OlapLevels&) const = default;
};

// Which text a member shows. Stored views rely on the numbers.
enum class OlapDisplayKind : std::int32_t { caption = 1, name = 2, captionAndName = 3, uniqueName = 4 };

// A dimension in a view. Members are given by their unique names; those that the cube doesn't have are ignored.
//
// On the rows or columns it shows, in the order of its hierarchy: all members of `shownLevels`, the selected members,
// and the children of the shown members that are opened. Excluded members and their descendants are left out.
struct OlapDimension {
    KTString name;
    std::optional<OlapLevels> shownLevels = OlapLevels {1, 1};
    std::vector<KTString> selected = {};
    std::vector<KTString> excluded = {};
    std::vector<KTString> opened = {};
    KTString current = {}; // counts on the pages axis; see OlapView::getCurrentMember
    std::optional<OlapDisplayKind> displayKind = {};

    KTString getUniqueName() const { return bracketOlapName(name); }
    bool isNamed(std::u16string_view eitherName) const;
    void clearSelection(); // then it shows no member
    void selectLevels(OlapLevels); // in place of the selection
    void selectAll() { selectLevels({1, UINT16_MAX}); }
    bool operator==(const OlapDimension&) const = default;
};

// Filters and sorts belong to a heading: their target is a position of their own axis. By the cells of that position
// they choose or order the innermost members of the other axis.
struct OlapFilter {
    enum class Kind : std::uint8_t { less, atMost, equal, notEqual, atLeast, greater, top, bottom };

    std::vector<KTString> target;
    Kind kind = Kind::greater;
    double value = 0; // for top and bottom: how many are kept on each level
    bool operator==(const OlapFilter&) const = default;
};

struct OlapSortEntry {
    enum class Kind : std::int32_t { ascending = 1, descending = 2 };

    std::vector<KTString> target;
    Kind kind = Kind::ascending;
    bool isSuspended = false;
    bool operator==(const OlapSortEntry&) const = default;
};

// A further position in each group of an axis, with the total over the members of the innermost dimension.
struct OlapSubtotal {
    enum class Kind : std::int32_t { all = 1, displayed = 2, excluded = 3 }; // excluded: by a filter, or hidden
    enum class Placement : std::int32_t { last = 2, first = 4 };

    KTString name;
    Kind kind = Kind::displayed;
    Placement placement = Placement::last;
    bool operator==(const OlapSubtotal&) const = default;
};

struct OlapAxis {
    std::vector<OlapDimension> dimensions; // the innermost is first
    std::vector<OlapFilter> filters;
    std::vector<OlapTupleVisibility> visibility; // the last one that applies to a position decides
    std::vector<OlapSortEntry> sorts;
    std::vector<OlapSubtotal> subtotals;
    bool suppressesEmpty = false;

    bool operator==(const OlapAxis&) const = default;
};

// Asks for more than members and cells in the result.
struct OlapViewProperty {
    static constexpr std::u16string_view headingSorts = u"KW_SDK_HEADING_SORTS_FIELD";
    static constexpr std::u16string_view headingFilters = u"KW_SDK_HEADING_FILTERS_FIELD";
    static constexpr std::u16string_view subtotal = u"RZ_SDK_SUBTOTAL_FIELD";

    KTString name;
    std::int32_t type = -1;
    bool operator==(const OlapViewProperty&) const = default;
};

// A query on a cube. It is a value: to try something out, or to undo it, keep a copy.
//
// A view is linked either to a session or to a source view, from which it is then *derived*. A derived view uses the
// session of its source, and the source's current member of each dimension for which it has none of its own.
class OlapView {
public:
    static constexpr std::size_t atEnd = SIZE_MAX;

    KTString name; // isn't stored
    std::vector<OlapViewProperty> properties;
    bool appliesFilters = true;
    bool appliesSorts = true;

    const OlapViewProperty* findProperty(std::u16string_view name) const; // null when there is none

    // --- Axes and dimensions. A dimension is found by its name or its unique name. Pointers and references to
    // dimensions are valid until one is moved or the view is linked, so keep names. The operations that take a name
    // fail with olapMetaDataFailed when the view has no such dimension.
    OlapAxis& getAxis(OlapAxisNumber axis) { return m_axes[static_cast<std::size_t>(axis) - 1]; }
    const OlapAxis& getAxis(OlapAxisNumber axis) const { return m_axes[static_cast<std::size_t>(axis) - 1]; }

    struct Place {
        OlapAxisNumber axis;
        std::size_t index;
    };
    std::optional<Place> locate(std::u16string_view dimension) const; // on the rows, the columns, then the pages
    OlapDimension* findDimension(std::u16string_view); // null when there is none
    const OlapDimension* findDimension(std::u16string_view) const;
    KTCode moveDimension(const KTString&, OlapAxisNumber, std::size_t index = atEnd);
    void exchangeAxes(); // the rows and the columns

    // These put the entry on the axis that has the dimension of its target. Without such an axis it is dropped.
    void addFilter(OlapFilter);
    void addSort(OlapSortEntry);

    // --- Members. These need a session, and fail with olapCubeUnavailable without one. The members are valid until
    // the session is refreshed.
    KTResult<const OlapHierarchy*> getHierarchy(const KTString& dimension) const;
    KTResult<const OlapMember*> getMember(const KTString& dimension, const KTString& uniqueName) const;
    // When none was set, that is the member of level 0, or the first measure.
    KTResult<const OlapMember*> getCurrentMember(const KTString& dimension) const;
    KTString getCurrentMemberName(std::u16string_view dimension) const; // as it was set, here or in a source
    KTCode setCurrentMember(const KTString& dimension, const KTString& uniqueName);

    // --- Links
    // The dimensions of the cube that the view lacks are appended to the pages axis.
    void linkToSession(std::shared_ptr<OlapSession>);
    // A view without dimensions takes those of the source, without filters, visibility, sorts and subtotals. Fails with
    // olapCubeUnavailable if the source is derived from this view.
    KTCode linkToView(std::shared_ptr<OlapView> source);
    bool isDerived() const { return m_source != nullptr; }
    const std::shared_ptr<OlapView>& getSource() const { return m_source; }
    std::vector<OlapView*> getSources() const; // the nearest is first; no view is listed twice
    const std::shared_ptr<OlapSession>& getSession() const; // its own or that of its last source; may be null
    void addMissingDimensions();
    void removeUnknownPageDimensions(); // those that the cube no longer has

    // --- The stored form, without the links. The text of another provider's view is kept, and written back as it is;
    // such a view has no dimensions and can't be run.
    KTString toXml() const;
    KTCode readXml(const KTString&); // fails with olapLoadFailed unless it is well-formed and within the limits
    bool isForeign() const { return !m_foreignText.isEmpty(); }
    bool isUnderstood() const; // neither it nor one of its sources is foreign

    // Fails with olapCubeUnavailable. The result doesn't depend on the view any longer.
    KTResult<std::shared_ptr<OlapResult>> run() const;

private:
    std::optional<OlapAxisNumber> findAxisOf(const std::vector<KTString>& target) const;

    std::array<OlapAxis, 3> m_axes;
    KTString m_foreignText;
    std::shared_ptr<OlapView> m_source;
    std::shared_ptr<OlapSession> m_session;
};
