#pragma once

#include "chart/ChartGraph.h"
#include "chart/ChartNumberFormat.h"
#include "chart/ChartPicture.h"

inline constexpr double textGap = 50; // between a text and what it belongs to
inline constexpr double labelSlant = 0.7071; // the sine and cosine of 45 degrees, at which long labels are written

// The font and colour of one kind of text.
struct ChartTextStyle {
    LogicalFont* font;
    plat::Colour colour;

    double height() const { return font->getHeight(); }
    double widthOf(std::u16string_view text) const { return font->getWidth(text); }
    // Many names begin or end with the same words, so that not every cut leaves them different.
    enum class Cut : std::uint8_t {
        atEnd, // University Hospital…
        inside, // Univer… Surgery
        inWords, // Univ. Hosp. Heid. Surg.
    };
    // Returns an empty text when nothing fits.
    KTString shortened(const KTString&, double width, Cut = Cut::atEnd) const;
    // Returns the first cut with which all names still differ, if there is one.
    using Shorten = std::function<KTString(const KTString& name, Cut)>;
    static std::optional<Cut> chooseCut(int count, const std::function<KTString(int)>& getName, const Shorten&);
    // Breaks between words, or else also inside of long ones. The last line that is allowed takes the rest, shortened.
    enum class LongWords : bool { shortened, broken };
    std::vector<KTString> wrapped(
        const KTString&, double width, std::size_t maxLines, LongWords = LongWords::shortened, Cut = Cut::atEnd) const;
};

bool isShortened(const KTString& line); // by one of the functions above

// Which point of a text lies on its anchor, as fractions of its width and height.
namespace chartAlign {
inline constexpr ChartPoint centre {0.5, 0.5}, left {0, 0.5}, right {1, 0.5}, top {0.5, 0}, bottom {0.5, 1};
}

enum class ChartSide : std::uint8_t { left, top, right, bottom };

// What the plots of all types share while a picture is made: the data, its colours, and the placing of texts.
class ChartCanvas {
public:
    static constexpr plat::Colour white = 0xFFFFFF;
    static constexpr ChartStroke axisLine {0x707070, 10};
    static constexpr ChartStroke majorLine {0xD0D0D0, 8};
    static constexpr ChartStroke minorLine {0xE8E8E8, 6};
    static constexpr ChartFill wallFill {0xF6F6F6};

    ChartCanvas(const ChartGraph&, ChartPicture&);

    const ChartGraph& graph;
    const ChartType type;
    const ChartSeries data;
    const ChartBox frame;
    const bool coloursGroups; // the palette and the legend go by groups, of which there are few enough
    const bool isVertical;
    bool namesSlices = false; // since there is no room for a legend

    // --- Looks
    ChartFill getPaletteFill(int index) const;
    ChartFill getFill(int series, int group) const;
    ChartStroke getLine(int series) const;
    ChartTextStyle getTextStyle(ChartObject) const;
    ChartNumberFormat getFormat(ChartAttribute) const;
    // Returns the format of the values that label the chart. If none was chosen, they all have as many decimals as one
    // of them needs.
    ChartNumberFormat getLabelFormat(ChartAttribute) const;
    double getMarkerSize() const;
    double getBarShare() const; // of the width of a group
    std::optional<ChartBox> findPlacement(ChartElement) const; // where it was moved to

    // --- Shapes. Areas get the edge that the graph asks for, or with Edge::white a gap to their neighbours.
    enum class Edge : std::uint8_t { usual, white, none };
    void add(ChartItem item) { m_picture.items.push_back(std::move(item)); }
    void addLine(ChartOutline, ChartStroke, std::optional<ChartElement> = {});
    void addArea(std::optional<ChartElement>, ChartOutline, ChartFill, Edge = Edge::usual);
    // Adds the front of a body, and the sides that lead to its back, which lies `depth` away.
    void addSolid(ChartElement, ChartOutline front, ChartPoint depth, ChartFill, Edge = Edge::usual);
    void addMarker(ChartElement, ChartPoint, ChartFill);
    void addHitArea(ChartElement element, ChartOutline outline) { add({element, std::move(outline)}); }

    // --- Texts. One that would overlap another or leave the frame is left out, and false is returned.
    bool addText(
        ChartElement, const ChartTextStyle&, const KTString&, ChartPoint anchor, ChartPoint align, int angle = 0);
    void addBacking(); // puts white behind the last text, which may lie on the data
    // Puts a title along one side of the room and takes that strip away. A long one is set smaller before it is cut.
    void addTitle(ChartElement, ChartTextStyle, const KTString&, ChartBox& room, ChartSide);
    // The same in two steps, for a title that is centred on something that is laid out in the remaining room.
    struct Title {
        ChartElement element;
        ChartTextStyle style;
        std::vector<KTString> lines;
        ChartBox room; // before the strip was taken
        ChartSide side;
    };
    Title reserveTitle(ChartElement, ChartTextStyle, const KTString&, ChartBox& room, ChartSide) const;
    void addTitle(const Title&, ChartPoint middle);

    // --- Data labels. They are placed last, wherever the other texts have left room.
    bool showsDataLabels() const { return m_showsDataLabels; }
    struct DataLabel {
        int series;
        int group;
        double value;
        ChartPoint anchor;
        ChartPoint align;
        std::optional<ChartBox> inside {}; // the bar that it must fit into
        std::optional<ChartBox> otherwiseInside {}; // the bar that it may lie in if there is no room beyond it
        double width = INFINITY; // that it has for itself; a wider name is cut, and a wider number turned upright
        double height = INFINITY; // the same; a higher text is set smaller
    };
    void addDataLabel(const DataLabel&);
    void finish(); // also moves and removes the elements that were edited

private:
    void placeDataLabel(const DataLabel&);
    void applyEdits();
    ChartTextStyle makeTextStyle(ChartObject) const;
    ChartTextStyle resized(ChartTextStyle, double factor) const;

    ChartPicture& m_picture;
    const double m_textScale;
    const bool m_isOutlined;
    const bool m_showsDataLabels;
    const std::optional<int> m_labelDecimals; // of values without a chosen format
    mutable std::map<ChartObject, ChartTextStyle> m_textStyles; // that were asked for
    std::vector<std::pair<ChartBox, ChartOutline>> m_texts;
    std::vector<DataLabel> m_dataLabels;
};

// Angles are radians, clockwise from the top.
ChartPoint onEllipse(ChartPoint centre, ChartPoint radius, double angle);
ChartOutline makeArc(ChartPoint centre, ChartPoint radius, double from, double to);
ChartOutline makeCircle(ChartPoint centre, double radius);
ChartOutline joinBackwards(ChartOutline first, const ChartOutline& second); // the band between two lines
ChartOutline moved(ChartOutline, ChartPoint by);
// Returns how a text is aligned that lies outside a circle at that angle.
ChartPoint alignOutside(double angle);
// Divides the room into cells, row by row, in the way that makes the largest circles fit.
std::vector<ChartBox> divideIntoCells(const ChartBox& room, int count, int maxPerRow = 0);
