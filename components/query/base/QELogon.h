#pragma once

#include "ktlib/base/KTString.h"
#include "platform/com/Variant.h"

class QEProperty;
class QEPropertyBag;
class QERoot;

// The location of a database and the user's credentials, gathered from the many property names that drivers and reports
// use for them.
struct QELogon {
    KTString server; // also the name of a data source
    KTString database; // for drivers of data files: the whole path
    KTString user;
    KTString password;
    // The keywords under which a connection text gave server and database, such as "FILEDSN" or "DBQ"; empty if it gave
    // none. Properties with the report engine's own names override those values.
    KTString serverKeyword;
    KTString databaseKeyword;
    // All other properties that are passed to the database, in order and under their own names.
    std::vector<std::pair<KTString, KTString>> options;
    plat::Ref<plat::IUnknown> dataObject; // given by the host in place of all this
    // For the query driver: the text of its definition, and what the definition's own connections need.
    struct StoredQuery {
        KTString text;
        QERoot* root = nullptr;
        KTString reportFolder;
    } storedQuery;

    static QELogon read(const QEPropertyBag&);
    // Gives a value that the host has changed to all properties that would hold in its place, so that it takes effect.
    static void followChange(QEPropertyBag&, const QEProperty& changed);

    // Whether a session opened with `opened` can serve this logon. Values that this logon leaves empty match anything.
    // With `withUser`, user and password must be the same; without it they are compared if this logon has a password. A
    // session of a named user that needed no password serves no other named user.
    bool matches(const QELogon& opened, bool withUser) const;
};

// Returns a property's value as it may be stored or shown: empty for a secret, and a connection text without its
// secrets.
plat::Variant QEWithoutSecrets(const QEProperty&);

// Read and write "NAME=value;NAME={a; b};NAME="c"". Secrets and internal properties aren't written.
void QEReadConnectionText(std::u16string_view text, QEPropertyBag&);
KTString QEWriteConnectionText(const QEPropertyBag&);
KTString QEQuoteConnectionValue(KTString); // puts it in braces if a connection text needs that
