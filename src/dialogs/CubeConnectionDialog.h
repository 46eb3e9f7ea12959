#pragma once

#include "dialogs/ModalDialog.h"

// Asks where a cube's data and description are. OK writes the answers into the connection.
class CubeConnectionDialog final : public ModalDialog {
public:
    CubeConnectionDialog(KTScreen&, plat::CubeConnection&);

private:
    using Source = plat::CubeConnection::Source;

    Source getSource() const { return static_cast<Source>(m_source->selection); }
    const KTControl& getDataSource() const { return getSource() == Source::odbc ? *m_odbcName : *m_dataFile; }
    void update() override;
    void onOk() override;

    plat::CubeConnection& m_connection;
    KTControl* m_source;
    KTControl* m_dataFileLine;
    KTControl* m_dataFile;
    KTControl* m_odbcName;
    KTControl* m_user;
    KTControl* m_password;
    KTControl* m_description;
};
