#include "dialogs/dblogon/DbLogonSheet.h"

#include "query/QEConnectionInfo.h"

DbLogonSheet::DbLogonSheet(KTScreen& screen, const QEPropertyBag& edited, Handlers handlers, std::u16string& folder)
    : ModalDialog(screen, edited.getText(logon::dialogCaption).string())
    , sharedFolder(folder)
    , m_handlers(std::move(handlers))
{
    leastWidth = 72;
    leastHeight = 20;
    m_heading = &root.add(Kind::heading);
    m_subtitle = &root.add(Kind::text);
    root.add(Kind::line);
    m_body = &root.add(Kind::column);
    root.add(Kind::gap);
    root.add(Kind::line);

    KTControl& buttons = addButtons({}, codes::dialogFinish);
    m_back = &buttons.addButton(dialogText(codes::dialogBack), [this] { m_next = m_shown[getPosition(m_active) - 1]; });
    m_forward =
        &buttons.addButton(dialogText(codes::dialogNext), [this] { m_next = m_shown[getPosition(m_active) + 1]; });
    std::rotate(buttons.children.begin() + 1, buttons.children.end() - 2, buttons.children.end()); // before Finish

    addPages(edited);
    const std::optional<std::uint32_t> first = logon::readUIntValue(edited.find(logon::activePage));
    if (first && *first < m_pages.size())
        setActivePage(*m_pages[*first]);
    else if (hasPages())
        m_next = m_shown.front();
}

// Of several advanced pages only the first is used.
void DbLogonSheet::addPages(const QEPropertyBag& edited)
{
    std::unique_ptr<DbLogonPage> advancePage;
    for (const QERef<QEProperty>& property : edited.getProperties()) {
        if (const QEProperty* isShown = logon::findChildProperty(*property, logon::tab)) {
            DbLogonPage& page = *m_pages.emplace_back(std::make_unique<DbLogonTabPage>(*this, property));
            if (logon::readBoolValue(isShown).value_or(true))
                showPage(page);
        } else if (!advancePage && logon::findChildProperty(*property, logon::advanceTab)) {
            advancePage = std::make_unique<DbLogonAdvancePage>(*this, property);
            m_shown.push_back(m_advancePage = advancePage.get());
        }
    }
    if (advancePage)
        m_pages.push_back(std::move(advancePage));
}

std::set<char16_t> DbLogonSheet::getAccessKeys() const
{
    std::set<char16_t> keys;
    for (const auto& button : root.children.back()->children) {
        KTString text = button->text;
        text.makeUpper();
        if (const std::int32_t mark = text.find(u"&"); mark != KTString::notFound)
            keys.insert(text[mark + 1]);
    }
    return keys;
}

// --- The order of the pages

DbLogonPage* DbLogonSheet::findPage(std::u16string_view name) const
{
    const auto page = std::ranges::find_if(
        m_pages, [&](const auto& other) { return other->getProperty().getName().equalsNoCase(name); });
    return page != m_pages.end() ? page->get() : nullptr;
}

std::ptrdiff_t DbLogonSheet::getPosition(const DbLogonPage* page) const
{
    return std::ranges::find(m_shown, page) - m_shown.begin();
}

// The tab pages keep their order. The advanced page follows them, unless it comes first.
void DbLogonSheet::showPage(DbLogonPage& page)
{
    auto isShown = [this](const DbLogonPage* other) { return getPosition(other) < std::ssize(m_shown); };
    if (isShown(&page))
        return;
    logon::writeBoolValue(logon::findChildProperty(page.getProperty(), logon::tab), true);
    m_shown.push_back(&page);

    const bool isAdvancePageFirst = m_shown.front() == m_advancePage;
    std::vector<DbLogonPage*> order;
    for (const auto& other : m_pages) {
        if (other.get() != m_advancePage && isShown(other.get()))
            order.push_back(other.get());
    }
    if (isShown(m_advancePage))
        order.insert(isAdvancePageFirst ? order.begin() : order.end(), m_advancePage);
    m_shown = std::move(order);
}

void DbLogonSheet::hidePage(DbLogonPage& page)
{
    const std::ptrdiff_t position = getPosition(&page);
    if (std::erase(m_shown, &page) == 0)
        return;
    page.onRemoved();
    logon::writeBoolValue(logon::findChildProperty(page.getProperty(), logon::tab), false);
    if (&page != (m_next ? m_next : m_active))
        return;
    m_next = hasPages() ? m_shown[std::min(position, std::ssize(m_shown) - 1)] : nullptr;
}

void DbLogonSheet::setActivePage(DbLogonPage& page)
{
    showPage(page);
    m_next = &page == m_active ? nullptr : &page;
}

void DbLogonSheet::enterNextPage()
{
    if (m_active)
        m_active->commitAll();
    m_requests.clear();
    m_active = std::exchange(m_next, nullptr);
    m_heading->text = logon::getDisplayName(m_active->getProperty());
    m_subtitle->text = m_active->getProperty().getDescription().string();
    m_subtitle->isVisible = !m_subtitle->text.empty();
    m_body->children = {m_active->body};
    m_active->onSetActive();
}

// --- The handlers

QERef<QEPropertyBag> DbLogonSheet::sendRequest(std::uint32_t handler, std::u16string_view message)
{
    m_screen.showWaitCursor(true);
    QERef<QEPropertyBag> reply = m_handlers(handler, message);
    m_screen.showWaitCursor(false);
    return reply;
}

void DbLogonSheet::processUpdates(const std::vector<logon::Update>& updates)
{
    using Type = logon::Update::Type;
    for (const logon::Update& update : updates) {
        DbLogonPage* page = m_active->applyToControl(update) ? nullptr : findPage(update.item->getName());
        if (!page)
            continue;
        if (update.type == Type::activate) {
            setActivePage(*page);
        } else if (update.type == Type::forgetPage) {
            page->forgetContents();
        } else if (update.type == Type::show || update.type == Type::enable) {
            // Only the true of automation, -1, shows a page.
            if (const auto shows = logon::readBoolValue(update.value.get()))
                shows->value == plat::VariantBool(true).value ? showPage(*page) : hidePage(*page);
        }
    }
}

void DbLogonSheet::update()
{
    constexpr int mostSteps = 1000;
    for (int step = 0; step < mostSteps && (m_next || !m_requests.empty()); ++step) {
        if (m_next) {
            enterNextPage();
            continue;
        }
        const auto [handler, message] = m_requests.front();
        m_requests.pop_front();
        m_active->commitAll();
        processUpdates(logon::readUpdates(sendRequest(handler, message).get()));
    }
    m_requests.clear();
    m_next = nullptr;

    const std::ptrdiff_t position = getPosition(m_active);
    m_body->isVisible = position < std::ssize(m_shown);
    m_back->isEnabled = position > 0;
    m_forward->isEnabled = position + 1 < std::ssize(m_shown);
}

void DbLogonSheet::onOk()
{
    m_active->commitAll();
    ModalDialog::onOk();
}

plat::LogonAnswer runLogonSheet(
    KTScreen& screen, plat::WindowNumber parent, QEConnectionInfo& connection, std::u16string& sharedFolder)
{
    const QERef<QEPropertyBag> edited = connection.getEditableLogonProperties();
    auto ask = [&](std::uint32_t handler, std::u16string_view message) {
        return connection.handleUiRequest(handler, message, *edited);
    };
    DbLogonSheet sheet(screen, *edited, ask, sharedFolder);
    if (!sheet.hasPages())
        return plat::LogonAnswer::nothingToShow;
    if (!sheet.run(parent))
        return plat::LogonAnswer::cancelled;
    connection.takeEditedLogonProperties(*edited);
    return plat::LogonAnswer::done;
}
