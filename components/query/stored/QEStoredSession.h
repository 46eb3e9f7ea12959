#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "query/QEParameter.h"

// The stored form of the engine's objects. They refer to each other by ids, counted from 1 in the order of
// QEStoredSession: each table is followed by its fields, its former fields and its parameters.

struct QEStoredProperty {
    KTString name;
    KTString localizedName;
    KTString description;
    plat::Variant value;
    std::uint32_t type = 0;
    std::uint32_t flags = 0;
    std::vector<QEStoredProperty> children;

    static KTRecordLayout layout();
};

struct QEStoredConnection {
    KTString driverName;
    KTString extraText;
    std::vector<QEStoredProperty> logonProperties;
    std::vector<QEStoredProperty> capabilities;

    static KTRecordLayout layout();
};

struct QEStoredField {
    KTString name;
    KTString sourceName;
    KTString description;
    std::uint32_t type = 0;
    std::uint32_t length = 0;
    bool isConstant = false;
    bool isMadeText = false;
    bool isSingle = false; // a number in single precision, whose type older versions don't know

    static KTRecordLayout layout();
};

struct QEStoredParameter {
    QEStoredField field;
    std::uint32_t direction = 0;
    plat::Variant value;
    QEPrompting prompting;

    static KTRecordLayout layout();
};

struct QEStoredIndex {
    KTString name;
    std::vector<KTString> fields;
    bool isUnique = false;

    static KTRecordLayout layout();
};

struct QEStoredTable {
    std::uint32_t connection = 0;
    KTString name;
    std::uint32_t kind = 0;
    std::vector<KTString> qualifiers;
    KTString location;
    KTString description;
    bool isLocated = false;
    KTString extraText;
    KTString commandText;
    std::vector<QEStoredField> fields;
    std::vector<QEStoredField> formerFields; // fields of the report may still refer to them
    std::vector<QEStoredParameter> parameters;
    std::vector<QEStoredIndex> indexes;
    std::vector<QEStoredProperty> properties;
    bool fillsInDatabase = false; // as in QETableInfo

    static KTRecordLayout layout();
};

struct QEStoredLink {
    std::uint32_t from = 0;
    std::uint32_t to = 0;
    std::uint32_t linkOperator = 0;
    std::uint32_t join = 0;
    std::uint32_t flags = 0;

    static KTRecordLayout layout();
};

struct QEStoredSession {
    std::vector<QEStoredConnection> connections;
    std::vector<QEStoredTable> tables;
    std::vector<QEStoredLink> links;

    static KTRecordLayout layout();
};

// --- A query definition. An optional part is a vector with at most one element.

// A column or parameter by its id, or else an SQL expression; with an aggregate, the summary of that.
struct QEStoredTerm {
    std::uint32_t id = 0;
    std::uint32_t aggregate = 0;
    bool isDescending = false; // of a sort
    KTString name;
    KTString expression;
    std::uint32_t type = 0;
    std::uint32_t length = 0;
    std::vector<std::uint32_t> tables;

    static KTRecordLayout layout();
};

// A value, a field to compare with, or a range between two of these.
struct QEStoredOperand {
    plat::Variant value;
    std::vector<QEStoredTerm> field;
    bool isRange = false;
    bool includesLow = false;
    bool includesHigh = false;
    std::vector<QEStoredOperand> bounds;

    static KTRecordLayout layout();
};

struct QEStoredSelection {
    std::uint32_t kind = 0;
    std::uint32_t comparison = 0;
    QEStoredTerm field;
    std::vector<QEStoredOperand> operands;
    std::vector<QEStoredSelection> children;

    static KTRecordLayout layout();
};

struct QEStoredQuery {
    std::vector<std::byte> session; // a QEStoredSession, whose ids the rest uses
    std::vector<std::uint32_t> tables;
    std::vector<std::uint32_t> links;
    std::vector<QEStoredTerm> results;
    std::vector<QEStoredTerm> groups;
    std::vector<QEStoredTerm> sorts;
    std::vector<QEStoredSelection> selection;
    bool isDistinct = false;

    static KTRecordLayout layout();
};
