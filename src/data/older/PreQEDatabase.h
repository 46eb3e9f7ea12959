#pragma once

#include "data/older/PhysDbParamDescription.h"

// The database of an older report, as its records describe it.

bool isPreQENull(const KTString&); // a text that stands for none

struct DBServerLogonRecord {
    KTString serverType; // or the name of a driver
    KTString serverName;
    KTString databaseName;
    KTString userId;

    bool matches(const DBServerLogonRecord&) const; // ignores letter case and surrounding blanks

    // --- For designers
    KTString password = {}; // older files never have one
    // Takes over what is given. An empty text replaces only "New", the name of a server and of its database that nobody
    // has chosen yet.
    void update(const std::optional<KTString>& server, const std::optional<KTString>& database,
        const std::optional<KTString>& user, const std::optional<KTString>& newPassword);
};

// Data that a driver kept for a table or a connection.
struct PreQEBlob {
    std::uint32_t kind = 0;
    PreQERecord content;
    bool separatesServers = false; // tables whose blobs differ must not share a connection
};

struct PreQEConnection {
    DBServerLogonRecord logon;
    KTString driver;
    std::optional<PreQEBlob> blob = {};
};

struct PreQEField {
    KTString name;
    KTString description;
    std::uint16_t valueType = 0;
    std::uint32_t length = 0; // bytes, with texts in UTF-16
    std::array<std::uint16_t, 6> otherWords {0, 1}; // only the exchange text has them
};

struct PreQEIndex {
    std::vector<std::uint16_t> fields; // positions in the table; none for an index over an expression
    std::optional<KTString> name; // none for the table's default index

    // --- Only the exchange text has these.
    enum Word : std::size_t { kind, fieldCount, lacksName, lacksTag };
    std::array<std::uint16_t, 7> words {0, 0, 1, 1, 1, 1, 1};
    KTString expression;
    std::uint16_t keyLength = 0; // of the expression
    KTString tag;
};

struct PreQETable {
    KTString getQueryText() const; // empty unless the blob holds one

    std::optional<std::size_t> connectionIndex;
    KTString driver;
    KTString alias;
    KTString folder;
    KTString name;
    bool isProcedure = false;
    std::optional<KTString> alternateLocation;
    KTString location;
    KTString userId;
    KTString objectName;
    KTString subLocation;
    std::vector<PreQEField> fields;
    std::vector<PhysDbParamDescription> parameters;
    std::vector<PreQEIndex> indexes;
    std::optional<PreQEBlob> blob;
    std::array<std::uint16_t, 2> kindWords {1, 0}; // only the exchange text has them
};

// Joins fields of one table to the key of an index of another.
struct PreQELink {
    static constexpr std::uint16_t equalJoin = 3;

    KTString fromTable;
    std::vector<KTString> fromFields;
    KTString toTable;
    std::uint16_t index = 0;
    std::vector<std::uint16_t> indexOfField; // if there are any, they replace `index`
    std::uint16_t linkType = equalJoin;
    std::uint16_t lookupType = 0;
};

struct PreQEDatabaseOptions {
    PreQEDatabaseOptions(); // from the settings of "DatabaseOptions"
    void read(const PreQERecord&); // what a short record lacks stays as it is

    std::uint16_t useIndexForSpeed;
    std::uint16_t dateTimeConversion;
    std::uint16_t convertNullsToDefault;
    std::uint16_t moreErrorMessages = 0;
    std::uint16_t caseSensitive;
    std::uint16_t printSetupOption = 0;
    std::uint16_t includesGroupTree = 1;
    std::uint16_t asyncQuery;
    std::uint16_t selectDistinct = 0;
    std::uint16_t browseDistinct;
    bool verifyOnEveryPrint = false;
};

struct PreQESqlClause {
    bool isSet = false;
    KTString text;
    KTString secondText;
};

// What a report has in place of tables when it reads a query file or a dictionary.
struct PreQEFileReference {
    KTCode open(TLVDescriptor&) const; // the copy, or else the file

    KTString path;
    bool isQueryFile = false;
    std::optional<MemoryHandle> embeddedCopy; // of a query file that no longer exists
    MemoryHandle rawRecords; // those of a dictionary are the attributes of its connection
};

struct PreQEDatabaseInfo {
    // Returns the index of an equal connection, or else adds this one.
    std::size_t addConnection(PreQEConnection);
    PreQETable* findTable(const KTString& alias); // the first one

    std::uint32_t version = 5;
    std::uint8_t versionLetter = 0;
    PreQEDatabaseOptions options;
    std::array<PreQESqlClause, 3> clauses; // FROM, WHERE and ORDER BY
    std::vector<PreQEConnection> connections;
    std::vector<PreQETable> tables;
    std::vector<PreQELink> links;
    bool hasParameterValues = false; // a parameter had the oldest form, in which its value was kept here
    std::optional<PreQEFileReference> file;
};

// A stream without a known header gives an empty database.
KTResult<PreQEDatabaseInfo> readPreQEDatabaseInfo(TLVDescriptor&);
// The version letter, from 'A' to 'T', says which records a table has and how long they are.
KTCode readPreQETables(PreQERecordReader&, char versionLetter, PreQEDatabaseInfo&);

// --- For designers
// The text by which other query engines learn about a table: its fields, then its indexes. Each entry ends with ";".
KTString formatPreQETableText(const PreQETable&);
KTString formatPreQETableItem(const PreQEField&);
KTString formatPreQEIndexListText(std::span<const PreQEIndex>);
KTString formatPreQEIndexText(const PreQEIndex&);
