/*
 * Turns a print choice into controls and back. Page ranges travel as text such as "1-3, 5, 8-",
 * which writeRanges produces and readRanges parses, and an empty list of ranges stands for all
 * pages. update enables Print and Apply only while the copies and pages can be read, and onOk
 * depends on this because it takes their values without a further check. The paper controls change
 * m_mode directly, and onOk adds the copies to it before storing it.
 */
#include "dialogs/PFPrintDialog.h"

#include "platform/files/Text.h"

// Marks a range with an open end, written as "8-".
static constexpr std::uint32_t toLastPage = UINT32_MAX;

static std::u16string writeRanges(const std::vector<plat::PageRange>& ranges)
{
    std::u16string text;
    for (const auto& [first, last] : ranges) {
        text += (text.empty() ? u"" : u", ") + digitsOf(first);
        if (last != first)
            text += u"-" + (last == toLastPage ? u"" : digitsOf(last));
    }
    return text;
}

// Reads "1-3, 5, 8-".
static std::optional<std::vector<plat::PageRange>> readRanges(std::u16string text)
{
    constexpr std::size_t mostRanges = 50;
    std::vector<plat::PageRange> ranges;
    for (const std::u16string_view part : plat::splitAt(text, u',')) {
        // Without a dash, substr takes the whole part, and the range is a single page: "5" gives 5
        // to 5.
        const std::size_t dash = part.find(u'-');
        const std::optional<std::uint32_t> first = readDigits(part.substr(0, dash));
        std::optional<std::uint32_t> last = first;
        // Only blanks after the dash mean an open end. Other text there has to be a number.
        if (dash != part.npos)
            last = part.find_first_not_of(u' ', dash + 1) == part.npos ? toLastPage : readDigits(part.substr(dash + 1));
        // One bad part rejects the whole text: "0", "5-3", or "-3", which has no first page.
        if (!first || !last || *first == 0 || *last < *first)
            return std::nullopt;
        ranges.push_back({*first, *last});
    }
    if (ranges.empty() || ranges.size() > mostRanges)
        return std::nullopt;
    return ranges;
}

PFPrintDialog::PFPrintDialog(KTScreen& screen, plat::PrintChoice& choice)
    : ModalDialog(screen, dialogText(codes::dialogPrint))
    , m_choice(choice)
    , m_mode(getModeOf(choice.printer))
{
    m_printers = &addPrinterList(root.add(Kind::group, dialogText(codes::dialogPrinter)), choice.printer.name);
    // The disabled list marks the case of no printers for onOk, which then stores an empty name
    // instead of this placeholder entry.
    if (m_printers->items.empty()) {
        m_printers->items = {dialogText(codes::dialogNoPrinterEntry)};
        m_printers->selection = 0;
        m_printers->isEnabled = false;
    }
    addPaperControls(root, m_mode);

    KTControl& row = root.add(Kind::row);
    addPageRange(row.add(Kind::group, dialogText(codes::dialogPageRange)));
    KTControl& copies = row.add(Kind::group, dialogText(codes::dialogCopies));
    m_copies =
        &copies.add({.kind = Kind::edit, .label = dialogText(codes::dialogCopyCount), .text = digitsOf(choice.copies)});
    m_collate =
        &copies.add({.kind = Kind::checkBox, .text = dialogText(codes::dialogCollate), .isChecked = choice.collate});

    // applyOnly is set after onOk because onOk clears it.
    m_apply = &addButtons({}, codes::dialogPrintButton).addButton(dialogText(codes::dialogApply), [this] {
        onOk();
        m_choice.applyOnly = true;
    });
}

void PFPrintDialog::addPageRange(KTControl& group)
{
    m_allPages = &group.add(Kind::radioButton, dialogText(codes::dialogAllPages));
    m_currentPage = &group.add(Kind::radioButton, dialogText(codes::dialogCurrentPage));
    // A current page of 0 means that there is none to offer.
    m_currentPage->isEnabled = m_choice.currentPage != 0;
    KTControl& somePages = group.add(Kind::radioButton, dialogText(codes::dialogPages));
    (m_choice.pages.empty() ? *m_allPages : somePages).isChecked = true;
    m_ranges = &group.add(Kind::edit, writeRanges(m_choice.pages));
    // Typing a range selects the radio button that makes it count; readPages ignores the edit
    // otherwise.
    m_ranges->on(Event::changed, [this, &somePages] { click(somePages); });
    group.add(Kind::text, dialogText(codes::dialogPagesExample));
}

std::optional<std::vector<plat::PageRange>> PFPrintDialog::readPages() const
{
    if (m_allPages->isChecked)
        return std::vector<plat::PageRange>();
    if (m_currentPage->isChecked)
        return std::vector<plat::PageRange> {{m_choice.currentPage, m_choice.currentPage}};
    return readRanges(m_ranges->text);
}

void PFPrintDialog::update()
{
    // Unreadable text counts as 0 copies, which disables both buttons. The upper limit makes the
    // cast to 16 bits in onOk lossless.
    const std::uint32_t copies = readDigits(m_copies->text, UINT16_MAX).value_or(0);
    m_collate->isEnabled = copies > 1;
    m_ok->isEnabled = m_apply->isEnabled = copies > 0 && readPages();
}

void PFPrintDialog::onOk()
{
    m_choice.pages = readPages().value();
    m_choice.copies = static_cast<std::uint16_t>(readDigits(m_copies->text).value());
    m_choice.collate = m_collate->isChecked;
    m_choice.applyOnly = false;

    // The caller lets the printer's settings win, so they must say the same.
    m_mode.copies = static_cast<std::int16_t>(std::min<int>(m_choice.copies, INT16_MAX));
    // The mode's copy count is signed, so 40000 copies are stored there as 32767, while the choice
    // keeps 40000.
    m_mode.collate = m_choice.collate;
    m_mode.fields |= plat::modeField::copies | plat::modeField::collate;
    m_choice.printer = {m_printers->isEnabled ? m_printers->items[m_printers->selection] : u"", m_mode.toBytes()};
    ModalDialog::onOk();
}
