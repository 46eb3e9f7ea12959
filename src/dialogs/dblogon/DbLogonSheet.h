#pragma once

#include "dialogs/ModalDialog.h"
#include "dialogs/dblogon/DbLogonPages.h"

#include <deque>

class QEConnectionInfo;

// The wizard in which the user edits logon properties. The properties describe its pages, and the driver's handlers
// react to the user with updates.
//
// Controls only queue their messages, and updates only name the next page. update() then works these off one at a
// time, so no control is destroyed while it is sending, and handlers that answer each other come to an end.
class DbLogonSheet final : public ModalDialog {
public:
    using Handlers = std::function<QERef<QEPropertyBag>(std::uint32_t handler, std::u16string_view message)>;

    DbLogonSheet(KTScreen&, const QEPropertyBag& edited, Handlers, std::u16string& sharedFolder);
    bool hasPages() const { return !m_shown.empty(); }

    // --- For its pages
    std::u16string& sharedFolder; // where file dialogs start
    KTScreen& getScreen() const { return m_screen; }
    std::set<char16_t> getAccessKeys() const; // of its own buttons
    void postRequest(std::uint32_t handler, std::u16string_view message) { m_requests.emplace_back(handler, message); }
    QERef<QEPropertyBag> sendRequest(std::uint32_t handler, std::u16string_view message);
    void processUpdates(const std::vector<logon::Update>&);

private:
    void addPages(const QEPropertyBag&);
    DbLogonPage* findPage(std::u16string_view name) const;
    std::ptrdiff_t getPosition(const DbLogonPage*) const; // among the shown pages; their count if it is hidden
    void showPage(DbLogonPage&);
    void hidePage(DbLogonPage&);
    void setActivePage(DbLogonPage&);
    void enterNextPage();
    void update() override;
    void onOk() override;

    const Handlers m_handlers;
    std::vector<std::unique_ptr<DbLogonPage>> m_pages; // the tab pages, then the advanced page
    DbLogonPage* m_advancePage = nullptr;
    std::vector<DbLogonPage*> m_shown;
    DbLogonPage* m_active = nullptr;
    DbLogonPage* m_next = nullptr; // becomes active in update()
    std::deque<std::pair<std::uint32_t, std::u16string_view>> m_requests; // of the active page
    KTControl* m_heading;
    KTControl* m_subtitle;
    KTControl* m_body;
    KTControl* m_back;
    KTControl* m_forward;
};

// Shows the connection's logon pages. Unless the user cancels, the edited properties replace those of the connection.
plat::LogonAnswer runLogonSheet(KTScreen&, plat::WindowNumber parent, QEConnectionInfo&, std::u16string& sharedFolder);
