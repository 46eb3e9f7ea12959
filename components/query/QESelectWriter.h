#pragma once

#include "query/QEQueryPlan.h"
#include "query/QESQLWriter.h"

// How the rows that a written condition lets through compare with those that the engine wants.
enum class QEFit : std::uint8_t { none, more, exact }; // none: the database can't judge

// A field whose values were copied into a table of the scratch database.
struct QELoadedField {
    QERef<QEField> field;
    KTString table;
    KTString column;
};

// Writes what a query asks for in the SQL of one database.
//
// Values are compared by the engine's rules: texts without their trailing blanks, letter case by the query's option,
// dates and times in whole seconds, nulls first. Where the database has other rules, a condition lets more rows through
// than are wanted, or isn't written at all.
class QESelectWriter {
public:
    // Loaded fields are taken from the scratch database.
    QESelectWriter(QESQLWriter& out, const QEQuery& query, std::span<const QELoadedField> loaded = {});

    // --- What the database does as the engine does
    bool canJoin(std::span<const QEJoinGroup>) const;
    bool canCombineRows() const; // for the query's groups or distinct rows
    // Whether repeated rows of these fields may go before the engine looks for them: the database keeps all of those
    // that the engine tells apart.
    bool canReduceRows(std::span<const QERef<QEField>>) const;
    bool canSort() const;

    // --- Parts of a statement
    void writeField(const QEField&); // its value
    void writeResultFields();
    QECode writeFrom(std::span<const QEJoinGroup>);
    QECode writeTable(const QETable&); // as FROM names it
    // With a table only what concerns no other one, and holds before an outer join as well as after it.
    QEFit writeSelection(const QETable* onlyTable = nullptr);
    void writeGroups();
    void writeSorts();
    void writeLimit();

private:
    enum class Rule : std::uint8_t { equality, order };
    // A condition may let more rows through than wanted, or fewer when its opposite is asked for.
    enum class Tolerance : std::uint8_t { more, fewer };
    // What a text has to do with a value.
    enum class Match : std::uint8_t { whole, beginning, pattern };

    // Fields
    bool combinesRows() const; // in groups, or equal ones
    const KTString& getCollation() const;
    // Those of the database that bring values into the engine's form, or match texts; empty when it has none.
    const KTString& getFunction(QEType) const;
    const KTString& getFunction(Match) const;
    bool isMadeText(const QEField& field) const { return field.isMadeText() && m_loaded.empty(); }
    bool canCompare(const QEField&, Rule) const;
    void writeComparable(const QEField&); // in the form that compares as the engine does
    void writeSummary(const QESummary&);
    void writeLink(const QETableLink&);

    // Conditions
    QEFit write(QESelection&);
    QEFit writeChildren(QESelection&);
    QEFit writeCondition(const QESelection&);
    QEFit writeValues(const QEField&, QEComparison, std::span<const plat::Variant>, Tolerance);
    QEFit writeValue(const QEField&, QEComparison, const plat::Variant&, Tolerance);
    QEFit writeRange(const QEField&, const QERange&, Tolerance);
    QEFit writeOtherField(const QEField&, QEComparison, const QEField& other);
    QEFit writeOrder(const QEField&, QEComparison, const plat::Variant&, Tolerance);
    QEFit writeInexactNumber(const QEField&, const plat::Variant&, Tolerance);
    QEFit writeSecond(const QEField&, const plat::Variant&, Tolerance);
    QEFit writeText(const QEField&, Match, const plat::Variant&, Tolerance);
    void writeTextRange(const QEField&, std::u16string_view low, std::u16string_view lastSuffix);
    void writeComparison(const QEField&, std::u16string_view sign, std::span<const QEBoundValue>, Tolerance);
    std::optional<QEBoundValue> getPlainOperand(const QEField&, const plat::Variant&, Rule) const;
    bool collectValues(const plat::Variant&, std::vector<plat::Variant>&) const;
    bool isReadable(const QEField&) const;

    QESQLWriter& m_out;
    const QEDialect& m_dialect;
    const QEQuery& m_query;
    std::span<const QELoadedField> m_loaded;
    const QETable* m_onlyTable = nullptr;
};
