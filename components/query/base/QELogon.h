#pragma once

#include "ktlib/base/KTString.h"
#include "platform/com/Variant.h"

#include <utility>
#include <vector>

class QEProperty;
class QEPropertyBag;

// What reaches a database and who asks, read from the many names by which drivers and reports know it.
struct QELogon {
    KTString server; // also the name of a data source
    KTString database; // for drivers of data files: the whole path
    KTString user;
    KTString password;
    // The names under which a connection text gave server and database, as "FILEDSN" or "DBQ"; empty when it gave none.
    // The report engine's own names have replaced those values, if they are there as well.
    KTString serverKeyword;
    KTString databaseKeyword;
    // Everything else that reaches the database, in its order, under its own names.
    std::vector<std::pair<KTString, KTString>> options;
    plat::Ref<plat::IUnknown> dataObject; // given by the host in place of all this

    static QELogon read(const QEPropertyBag&);

    // Whether a session that was opened with `opened` serves who asks with this one. What this one leaves out matches
    // anything. User and password count when this one brings a password, and when `withUser` says so.
    bool matches(const QELogon& opened, bool withUser) const;
};

// A property's value as it may be stored and shown: empty for a secret, and without those in a text of its own.
plat::Variant QEWithoutSecrets(const QEProperty&);

// "NAME=value;NAME={a; b};NAME="c"" in both directions. Secrets and what the engine keeps for itself aren't written.
void QEReadConnectionText(std::u16string_view text, QEPropertyBag&);
KTString QEWriteConnectionText(const QEPropertyBag&);
