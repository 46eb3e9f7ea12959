#include "dialogs/ProgressDialog.h"

#include "dialogs/ModalDialog.h"
#include "messages/datasource.h"
#include "messages/output.h"

ProgressDialog::ProgressDialog(
    ScreenSource getScreen, plat::WindowNumber parent, Kind kind, std::function<void()> cancel, Clock::duration delay)
    : m_getScreen(std::move(getScreen))
    , m_parent(parent)
    , m_cancel(std::move(cancel))
    , m_nextShowing(Clock::now() + delay)
{
    leastWidth = 44;
    if (kind == Kind::exporting)
        addExportLines();
    else
        addPrintLines();
    KTControl& row = root.add(KTControl::Kind::row);
    row.add(KTControl::Kind::gap);
    row.addButton(dialogText(kind == Kind::exporting ? codes::dialogCancel : codes::dialogCancelPrinting),
        [this] { onCancel(); });
    row.add(KTControl::Kind::gap);
}

void ProgressDialog::addExportLines()
{
    using enum KTControl::Kind;
    title = dialogText(codes::exportingRecords);
    m_lines[Line::status] = &root.add(text);
    KTControl& records = root.add(group, dialogText(codes::dialogRecords));
    const std::pair<Line, KTCode> counts[] = {{Line::current, codes::dialogCurrent}, {Line::total, codes::dialogTotal},
        {Line::percent, codes::dialogPercentComplete}};
    for (const auto& [count, label] : counts)
        m_lines[count] = &records.add({.kind = text, .label = dialogText(label)});
}

void ProgressDialog::addPrintLines()
{
    title = dialogText(codes::dialogPrintingRecords);
    const KTString firstPage = KTString::fromMessage(codes::statusPrintingPage, {1});
    m_lines[Line::copy] = &root.add(KTControl::Kind::text, dialogText(codes::dialogFirstCopy));
    m_lines[Line::page] = &root.add(KTControl::Kind::text, firstPage.string());
}

void ProgressDialog::setText(Line line, std::u16string_view text)
{
    if (const auto found = m_lines.find(line); found != m_lines.end())
        found->second->text = text;
    show();
}

void ProgressDialog::setBusy(bool busy)
{
    isBusy = busy;
    show();
}

void ProgressDialog::show()
{
    if (!m_window) {
        if (Clock::now() < m_nextShowing)
            return;
        KTScreen* screen = m_getScreen();
        if (!screen) {
            m_nextShowing = Clock::time_point::max();
            return;
        }
        m_window = screen->open(m_parent, *this);
    }
    m_window->refresh();
}
