/*
 * Fills a form from the connection and writes it back in onOk. The selected source decides which
 * of two boxes holds the data source, the file path or the ODBC name, and update enables the
 * controls to match. onOk relies on that enabled state when it stores the user and password.
 */
#include "dialogs/CubeConnectionDialog.h"

#include "platform/files/Text.h"

CubeConnectionDialog::CubeConnectionDialog(KTScreen& screen, plat::CubeConnection& connection)
    : ModalDialog(screen, dialogText(codes::dialogCubeConnection))
    , m_connection(connection)
{
    leastWidth = 60;
    KTControl& form = root.add(Kind::form);
    auto addBox = [&](Kind kind, KTCode label, const std::u16string& text) {
        return &form.add({.kind = kind, .label = dialogText(label), .text = text});
    };
    // Only the box of the connection's current source gets the stored text; the other starts
    // empty.
    auto dataSourceOf = [&](Source source) { return connection.source == source ? connection.dataSource : u""; };
    // The item's index is used as the Source value, here and in getSource, so the names in the
    // text must be in the order of the enumerators.
    m_source = &form.add({.kind = Kind::dropDownList,
        .label = dialogText(codes::dialogCubeSource),
        .items = plat::splitAt(dialogText(codes::dialogCubeSources), u';'),
        .selection = static_cast<int>(connection.source)});
    m_dataFile =
        &addPath(form, dialogText(codes::dialogCubeDataFile), dataSourceOf(Source::dataFile), KTScreen::FileUse::open);
    // addPath returns the box, but the row around it also holds the browse button, and both are to
    // be disabled together. The row is the last child only until the next control is added.
    m_dataFileLine = form.children.back().get();
    m_odbcName = addBox(Kind::edit, codes::dialogCubeOdbcName, dataSourceOf(Source::odbc));
    m_user = addBox(Kind::edit, codes::dialogCubeUser, connection.user);
    m_password = addBox(Kind::password, codes::dialogCubePassword, connection.password);
    m_description =
        &addPath(form, dialogText(codes::dialogCubeDescription), connection.descriptionFile, KTScreen::FileUse::open);
    root.add(Kind::gap);

    KTControl& buttons = addButtons();
    if (connection.showHelp)
        buttons.addButton(dialogText(codes::dialogHelp), connection.showHelp);
}

void CubeConnectionDialog::update()
{
    const bool isOdbc = getSource() == Source::odbc;
    m_dataFileLine->isEnabled = !isOdbc;
    m_odbcName->isEnabled = m_user->isEnabled = m_password->isEnabled = isOdbc;
    m_ok->isEnabled = !getDataSource().text.empty() && !m_description->text.empty();
}

void CubeConnectionDialog::onOk()
{
    m_connection.source = getSource();
    m_connection.dataSource = getDataSource().text;
    m_connection.descriptionFile = m_description->text;
    // The box is disabled for a data file, so text left in it from an ODBC choice isn't stored.
    m_connection.user = m_user->isEnabled ? m_user->text : u"";
    m_connection.password = m_password->isEnabled ? m_password->text : u"";
    ModalDialog::onOk();
}
