#pragma once

#include "platform/locale/Locale.h"
#include "plugins/documents/PageParts.h"
#include "plugins/rtfwriter/RtfDistances.h"

// Pieces of RTF. They are ASCII throughout.
namespace rtf {

inline constexpr std::string_view tinyParagraph = "\\pard\\plain\\fs2\\sl-1"; // takes no room; end it with \par
inline constexpr Twips betweenTabStops = 360; // as on the pages, for texts without tab stops of their own

std::string word(std::string_view name, long value); // a control word with its number: \li720
void appendWord(std::string& out, std::string_view name, long value);
std::string escape(std::u16string_view);

std::string writePicture(const pages::Object&, TwipSize);
Twips getRoomForLines(const pages::Object&); // the width of its text's box
std::string writeAlignment(const pages::Paragraph&);
// Characters with spacing stand in the middle of their cells, while word processors add all of it behind them.
Twips getSpaceBesideText(const pages::Paragraph&);
// The indents and tab stops of a paragraph whose box has this width, and these distances from the edges of the page,
// cell or frame.
std::string writeIndents(const pages::Paragraph&, Twips width, Twips left, Twips right);
// Puts a tab between a fixed currency symbol and its number. Returns nothing for other paragraphs.
std::optional<pages::Paragraph> splitAtGap(const pages::Object&, const pages::Paragraph&, Twips width);
// Some word processors leave a space between Chinese, Japanese or Korean letters and figures or Latin letters beside
// them, and have wider blanks between Korean words. Returns by how much that makes a line wider than on the page.
Twips getAddedWidth(const pages::Line&);
// Returns by how much a frame is best made wider, or narrower, so that other programs break its lines as on the page.
Twips getRoomForSameLines(const pages::Object&, const pages::Paragraph&);
// Whether the letters of each line get the space that breaks it as on the page. Then the frame may keep its width,
// which justified lines fill.
bool hasSpacedLines(const pages::Paragraph&);
// Word processors have one exact height for all lines of a paragraph. Returns its parts with lines of the same height,
// or nothing if it is whole.
std::vector<pages::Paragraph> cutByHeight(const pages::Paragraph&);
Twips getLineDistance(const pages::Paragraph&); // as on the page
// Where the paragraph begins in its object, so that its first line stands as on the page. Word processors add the space
// above lines to the first one, too.
Twips getStart(const pages::Paragraph&);
bool hasHighLines(const pages::Paragraph&); // which other programs measure otherwise, as with a Japanese font
std::string writeLineHeight(Twips distance);
std::string writeLineHeight(const pages::Paragraph&); // exact, unless its lines need different ones
std::string linkTo(const pages::Object&, std::string content); // without a hyperlink it returns the content

// The fonts and colours of a document. They get their numbers as they are used, and are listed at its start.
class Tables {
public:
    enum class LineBreaks { kept, dropped };

    explicit Tables(plat::LocaleId user)
        : m_user(user)
    {
    }

    int numberOf(pages::Colour);
    const std::string& writeFont(const pages::Line&); // for the tabs and the paragraph mark beside that line
    // The object's hyperlink leads from all of the text.
    void appendRuns(std::string& out, const pages::Object&, const pages::Paragraph&, LineBreaks);

    std::string writeBorder(const pages::Box&, std::string_view side, VXLineStyle); // nothing if it has no line

    std::string writeTables() const;

private:
    int numberOf(const pages::Font&);
    const std::string& getLook(const pages::Run&);
    enum class LineEnd { here, later };
    void appendRun(std::string& out, const pages::Run&, std::u16string_view text, LineEnd);

    const plat::LocaleId m_user;

    // What comes before a run's text.
    struct Look {
        pages::Font font;
        std::pair<int, Twips> around; // the font that the paragraph begins with
        bool isRightToLeft;
        std::string words;
    };
    std::vector<Look> m_looks;
    std::pair<int, Twips> m_lastFont {-1, 0}; // its number and its size
    std::string m_lastFontWords;
    Twips m_lessSpace = 0; // behind each character of the current line
    std::vector<pages::Font> m_fonts; // one of each face
    std::unordered_map<pages::Colour, int> m_colourNumbers;
    std::vector<pages::Colour> m_colours;
};

} // namespace rtf
