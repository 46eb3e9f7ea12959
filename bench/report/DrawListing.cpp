// draw-listing DATABASE OUT [logo]
//
// Draws the pages of the example sales-report through a port onto the PDF writer, without the engine.

#include "PlainLoop.h"
#include "ktlib/drawing/KTPort.h"
#include "platform/pdf/PdfWriter.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Picture.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

// A twip is a twentieth of a point, so a line of 12 points is 240 twips high.
constexpr Twips points(int count) { return count * 20; }

KTFontDesc listingFont(std::int32_t weight)
{
    KTFontDesc font(KTFontDesc::everything, u"Arial", 0, 0);
    font.size = points(8);
    font.weight = weight;
    return font;
}

class Listing {
public:
    // At 720 dots an inch, 5953 by 8419 is an A4 page. The callback passes each chunk to fwrite as
    // one item, so a chunk that is written in part counts as a failure.
    Listing(FILE* file, std::shared_ptr<const plat::Picture> logo)
        : m_writer(plat::PdfWriter::create({.horizontalDpi = 720, .verticalDpi = 720, .physicalSize = {5953, 8419}},
            [file](std::span<const std::byte> bytes) { return std::fwrite(bytes.data(), bytes.size(), 1, file) == 1; }))
        , m_port(m_writer->getSurface())
        , m_logo(std::move(logo))
    {
    }

    // The sales must come sorted by customer, because a change of the name is what closes a group.
    void add(const Sale& sale)
    {
        if (sale.customer != m_customer) {
            // The total of the previous customer needs the old name and the old sums, so it is
            // drawn before either changes.
            endCustomer();
            // This copies the text. The view in the sale points into SQLite's row and is gone
            // after the next step.
            m_customer = sale.customer;
            startLine(m_bold);
            drawLeft(30, m_customer);
        }
        startLine(m_plain);
        drawRight(80, sale.order, 0);
        drawLeft(90, sale.day);
        drawLeft(170, sale.product);
        drawRight(380, sale.quantity, 0);
        drawRight(450, sale.price, 2);
        drawRight(565, sale.amount, 2);
        m_quantity += sale.quantity;
        m_amount += sale.amount;
    }

    bool finish()
    {
        // No further row follows to close the last customer, so its total is drawn here.
        endCustomer();
        return m_writer->finish({});
    }

private:
    void endCustomer()
    {
        // The name is empty before the first row, when there is nothing to total yet.
        if (m_customer.empty())
            return;
        startLine(m_bold);
        drawLeft(30, "Total " + m_customer);
        // The sums are drawn and set back to zero in one go, ready for the next customer.
        drawRight(380, std::exchange(m_quantity, 0), 0);
        drawRight(565, std::exchange(m_amount, 0), 2);
    }

    void startLine(LogicalFont& font)
    {
        // Lines start at 42 points and follow every 12. The line at 798 is the last, as the one
        // before it stood at 786, so a page takes 64 lines.
        if (m_top > points(790)) {
            m_writer->endPage();
            m_writer->startPage();
            m_top = points(30);
            m_port.selectFont(&m_plain);
            drawLeft(30, "Sales by region and customer");
            drawRight(565, ++m_page, 0);
            if (m_logo)
                m_logo->draw(m_port.getSurface(), {2400, 50, 2800, 250});
        }
        m_top += points(12);
        // The font is selected after the page break, because the heading has just selected the
        // plain one.
        m_port.selectFont(&font);
    }

    void draw(int x, std::string_view text, plat::TextAlign align)
    {
        // The buffer is a member, so its memory serves again for the next text. Each byte becomes
        // one UTF-16 unit, which is right for ASCII.
        m_text.resize(text.size());
        std::ranges::copy(text, m_text.begin());
        // The field reaches 280 points to both sides of x, so one rectangle serves texts that end
        // at x as well as those that begin there.
        TwipRect field {points(x - 280), m_top, points(x + 280), m_top + points(12)};
        m_port.drawText({points(x), m_top}, m_text, &field, align);
    }
    void drawLeft(int x, std::string_view text) { draw(x, text, plat::TextAlign::left); }
    void drawRight(int x, double number, int decimals)
    {
        // Decimals is 0 or 2, since the factor and the move below are fixed to two digits. One
        // character stays free for the point.
        char digits[32];
        char* end = std::to_chars(digits, std::end(digits) - 1, std::llround(decimals ? number * 100 : number)).ptr;
        if (decimals && end - digits > decimals) {
            // For 12.5 the digits are 1250. Moving the last two one place to the right and putting
            // the point into the gap gives 12.50.
            std::memmove(end - 1, end - 2, 2);
            end++ [-2] = '.';
        }
        draw(x, {digits, end}, plat::TextAlign::right);
    }

    std::unique_ptr<plat::PdfWriter> m_writer;
    // The port is built from the writer's surface, so it has to be declared after the writer.
    KTPort m_port;
    std::shared_ptr<const plat::Picture> m_logo;
    LogicalFont m_plain {listingFont(KTFontDesc::normalWeight)};
    LogicalFont m_bold {listingFont(KTFontDesc::boldWeight)};
    std::u16string m_text;
    // This lies beyond the end of any page, so the first line starts page 1.
    Twips m_top = INT32_MAX;
    int m_page = 0;
    std::string m_customer;
    double m_quantity = 0;
    double m_amount = 0;
};

std::shared_ptr<const plat::Picture> makeLogo()
{
    plat::Bitmap bitmap {.width = 400, .height = 200, .hasOpacity = true};
    // The column, halved, and the row both end at 199, so each stays within its own byte. The top
    // byte is the same for all pixels.
    for (std::uint32_t i = 0; i < 400 * 200; ++i)
        bitmap.pixels.push_back(0xC0000000 | (i % 400 / 2) << 16 | (i / 400) << 8 | (i * 7 % 13));
    return plat::Picture::load(plat::PackedBitmap::withOpacity(bitmap).toBytes());
}

} // namespace

int main(int argumentCount, char** arguments)
{
    FILE* file = argumentCount >= 3 ? std::fopen(arguments[2], "wb") : nullptr;
    if (!file)
        return 1;
    Listing listing(file, argumentCount > 3 ? makeLogo() : nullptr);
    // The listing is finished only if all rows were read.
    bool succeeded = readSales(arguments[1], [&](const Sale& sale) { listing.add(sale); }) && listing.finish();
    // The file is closed first, whatever happened before, and a failure to write out its last
    // buffer also makes the program fail.
    return std::fclose(file) == 0 && succeeded ? 0 : 1;
}
