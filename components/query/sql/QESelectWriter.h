#pragma once

#include "query/run/QEQueryPlan.h"
#include "query/sql/QESQLWriter.h"

// How the rows that pass a written condition compare with the rows that the query wants.
enum class QEFit : std::uint8_t { none, more, exact }; // none: the database can't evaluate it

// The part of a text that is compared with a value.
enum class QETextMatch : std::uint8_t { whole, beginning, pattern };

// A field whose values were copied into a table of the scratch database.
struct QELoadedField {
    QERef<QEField> field;
    KTString table;
    KTString column;
    bool isConstant = false; // the table has one row, and isn't joined
};

// A link for which the pairs of matching texts were copied into a table of the scratch database.
struct QELoadedLink {
    static constexpr std::u16string_view from = u"a", to = u"b"; // the columns

    const QETableLink* link;
    KTString table;
};

// Writes the parts of a SELECT statement for a query in the SQL dialect of one database.
//
// Values are compared by the engine's rules: texts without trailing blanks, letter case by the query's option, dates
// and times in whole seconds, nulls first. Where the database has other rules, a condition is written so that it passes
// extra rows, or is left out.
class QESelectWriter {
public:
    // Loaded fields are taken from the scratch database.
    QESelectWriter(QESQLWriter& out, const QEQuery& query, std::span<const QELoadedField> loaded = {},
        std::span<const QELoadedLink> loadedLinks = {});

    // --- What the database can do by the engine's rules
    bool canSelectFrom(const QETable&) const; // false for procedures and some commands
    bool canJoin(std::span<const QEJoinGroup>) const;
    bool hasLinksOfOneKind(std::span<const QEJoinGroup>) const; // a strict database may refuse others
    bool groupsRows() const { return m_groupsRows; } // whether the query has groups or summaries
    bool canCombineRows() const; // for the query's groups or distinct rows
    // Whether the database may remove duplicate rows of these fields in advance: it must keep all rows that the engine
    // considers different.
    bool canReduceRows(std::span<const QERef<QEField>>) const;
    bool canSort() const;

    // --- Parts of a statement
    void writeField(const QEField&); // its value
    void writeColumn(const QEField&); // the same for reading: null where the engine can't read it
    void writeResultFields();
    QECode writeFrom(std::span<const QEJoinGroup>);
    QECode writeTable(const QETable&); // as FROM names it
    // If a table is given, writes only conditions on that table alone which are also valid before an outer join.
    QEFit writeSelection(const QETable* onlyTable = nullptr);
    QEFit writeSelectionAnd(std::u16string_view condition); // that the host has written
    const QEField* getUnselected() const { return m_unselected; } // on which a condition was left out; or null
    void writeGroups();
    // Rows that sort alike keep the order of this table of the scratch database, however the others are joined to it.
    void keepOrderOf(const KTString& table) { m_leadingTable = table; }
    void writeSorts();
    void writeLimit();

    // --- Whole statements
    QECode writePairs(const QETableLink&); // selects the pairs of texts that match by the database's rules
    // Returns the statements that index loaded tables for a join, each after the name of its table.
    std::vector<std::pair<KTString, KTString>> writeIndexes(const QEJoinStep&) const;

private:
    enum class Rule : std::uint8_t { equality, order };
    // A condition may let more rows through than wanted, or fewer when its opposite is asked for.
    enum class Tolerance : std::uint8_t { more, fewer };
    using Match = QETextMatch;

    // Fields
    bool combinesRows() const; // by grouping or DISTINCT
    const KTString& getCollation() const;
    // The database functions that normalize values of a type or match texts; empty if it has none.
    const KTString& getFunction(QEType) const;
    const KTString& getFunction(Match) const;
    bool isMadeText(const QEField& field) const { return field.isMadeText() && m_loaded.empty(); }
    // The database compares and adds such numbers with other digits than those that the engine reads.
    bool isSingle(const QEField& field) const { return field.getType() == QEType::single && m_loaded.empty(); }
    bool isRounded(const QEField&) const;
    bool canCompare(const QEField&, Rule) const;
    void writeComparable(const QEField& field) { writeComparable(field, getCollation()); }
    void writeComparable(const QEField&, const KTString& collation); // in a form that compares by the engine's rules
    void writeSummary(const QESummary&);
    void writeResult(const QEField&);
    // Whether the column may hold dates, times or numbers that the engine reads as null.
    bool mayBeUnreadable(const QEField&) const;
    void writeIsReadable(const QEField&);
    void requireReadable(const QEField&);
    void writeReadable(const QEField&); // or null
    const QELoadedField* findLoaded(const QEField&) const;
    const QELoadedLink* findLoaded(const QETableLink&) const;
    std::u16string_view getCommonForm(const QETableLink&) const; // a function that gives it to both columns, or none
    void writeLink(const QETableLink&, const QETable& joined);

    // Conditions
    QEFit write(QESelection&);
    QEFit writeChildren(const QESelection&);
    QEFit writeChain(std::span<const QERef<QESelection>>, QESelection::Kind);
    QEFit writeCondition(const QESelection&);
    QEFit writeValues(const QEField&, QEComparison, std::span<const plat::Variant>, Tolerance);
    QEFit writeValue(const QEField&, QEComparison, const plat::Variant&, Tolerance);
    QEFit writeRange(const QEField&, const QERange&, Tolerance);
    void writeNumber(const QEField&); // to be compared with a number
    void writeOperand(const QEBoundValue&);
    QEFit writeOtherField(const QEField&, QEComparison, const QEField& other, Tolerance);
    QEFit writeOrder(const QEField&, QEComparison, const plat::Variant&, Tolerance);
    QEFit writeInexactNumber(const QEField&, const plat::Variant&, Tolerance);
    QEFit writeSecond(const QEField&, const plat::Variant&, Tolerance);
    QEFit writeText(const QEField&, Match, const plat::Variant&, Tolerance);
    void writeTextRange(const QEField&, std::u16string_view low, std::u16string_view lastSuffix);
    void writeCaselessRanges(const QETableField&, std::u16string_view text, std::u16string_view lastSuffix);
    void writeBetween(const QEField&, const KTString& low, const KTString& high);
    void writeComparison(const QEField&, std::u16string_view sign, std::span<const QEBoundValue>, Tolerance);
    std::optional<QEBoundValue> getPlainOperand(const QEField&, const plat::Variant&, Rule) const;
    bool collectValues(const plat::Variant&, std::vector<plat::Variant>&) const;
    bool isReadable(const QEField&) const;

    QESQLWriter& m_out;
    const QEDialect& m_dialect;
    const QEQuery& m_query;
    std::span<const QELoadedField> m_loaded;
    std::span<const QELoadedLink> m_loadedLinks;
    const bool m_groupsRows;
    const QETable* m_onlyTable = nullptr;
    const QEField* m_unselected = nullptr;
    KTString m_leadingTable;
    std::vector<const QEField*> m_filled; // which are never null in the rows that the selection lets through
};
