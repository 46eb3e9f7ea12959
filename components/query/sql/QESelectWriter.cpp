/*
 * Builds the clauses of a SELECT for a report's query, appending them to a QESQLWriter, so the
 * order of the calls is the order of the text. An empty m_loaded means that the source tables are
 * queried directly; otherwise fields and links are looked up in tables loaded beforehand, where
 * other comparisons and indexes apply. The can... methods write nothing and tell whether the
 * dialect can compare, join, combine or sort by the engine's rules, so they belong before the
 * writing. Fields end in writeField, around which writeComparable, writeReadable and writeSummary
 * put conversions. Result fields, groups and combined sorts share writeResult, so that an
 * expression reads alike in each clause.
 */
#include "query/sql/QESelectWriter.h"

#include "query/QEFieldSet.h"
#include "query/QETable.h"
#include "query/drivers/QEValues.h"
#include "query/sql/QECommandWriter.h"

static bool isSummary(const QERef<QEField>& field) { return QEFieldAs<QESummary>(field.get()) != nullptr; }

// Rows are grouped even without a group field once a summary is among the result fields: the whole
// selection is then one group. The answer is worked out once here, and the query's fields aren't
// looked at again for it.
QESelectWriter::QESelectWriter(QESQLWriter& out, const QEQuery& query, std::span<const QELoadedField> loaded,
    std::span<const QELoadedLink> loadedLinks)
    : m_out(out)
    , m_dialect(out.getDialect())
    , m_query(query)
    , m_loaded(loaded)
    , m_loadedLinks(loadedLinks)
    , m_groupsRows(!query.getGroupFields().empty() || std::ranges::any_of(query.getResultFields(), isSummary))
{
}

// --- What the database can do by the engine's rules

static bool isText(const QEField& field)
{
    return field.getType() == QEType::string || field.getType() == QEType::memo;
}

// Integers compare with this one, too, if the column's type has changed since the report was made.
static constexpr std::u16string_view notANumber = u"CAST('NaN' AS NUMERIC)";

static bool isMoment(const QEField& field) { return QEStorageOf(field.getType()) == QEStorage::moment; }

// DISTINCT merges rows just as grouping does, so both need values that compare by the engine's
// rules, and in both a sort can name only what is selected.
bool QESelectWriter::combinesRows() const { return m_query.getOptions().isDistinct || groupsRows(); }

const KTString& QESelectWriter::getCollation() const
{
    // An empty string means that the dialect has no such collation. canCompare then refuses most
    // texts, and writeComparable falls back to RTRIM.
    return m_query.getOptions().textCase == KTCase::exact ? m_dialect.exactCollation : m_dialect.caselessCollation;
}

const KTString& QESelectWriter::getFunction(QEType type) const
{
    // A reference is returned, so the empty answer needs a string that outlives the call. Callers
    // test for it with isEmpty() and write the field without a conversion.
    static const KTString none;
    switch (type) {
    case QEType::boolean:
        return m_dialect.flagFunction;
    case QEType::date:
        return m_dialect.dateFunction;
    case QEType::time:
        return m_dialect.timeFunction;
    case QEType::dateTime:
        return m_dialect.dateTimeFunction;
    default:
        break;
    }
    const QEStorage storage = QEStorageOf(type);
    const bool isNumber = storage == QEStorage::integer || storage == QEStorage::real || storage == QEStorage::decimal;
    return isNumber && m_loaded.empty() ? m_dialect.numberFunction : none; // Only numbers were loaded.
}

// Equality is what DISTINCT, groups and counts need; order is what sorts, MAX and MIN need. With
// an empty collation, exact case and comparesTextsExactly, a string passes for equality but not
// for order. A memo has no such exception, as it always needs the collation.
bool QESelectWriter::canCompare(const QEField& field, Rule rule) const
{
    if (isMadeText(field))
        return false;
    switch (field.getType()) {
    case QEType::string:
        return !getCollation().isEmpty()
            || (rule == Rule::equality && m_dialect.comparesTextsExactly
                && m_query.getOptions().textCase == KTCase::exact);
    case QEType::memo:
    case QEType::blob:
    case QEType::pointer:
    case QEType::object:
    case QEType::unknown:
        return !getCollation().isEmpty();
    case QEType::time:
    case QEType::dateTime:
        // Sorting by finer values keeps the coarser order, but 10:00:00.2 and 10:00:00.7 would
        // form two groups where one is wanted. Equality therefore needs the dialect's conversion.
        // This is also why canSortBy asks for equality as soon as another sort field follows.
        return rule == Rule::order || !getFunction(field.getType()).isEmpty(); // there may be parts of seconds
    default:
        return true;
    }
}

bool QESelectWriter::canSelectFrom(const QETable& table) const
{
    // writeTable puts a command's text in brackets as a derived table, so both the dialect and the
    // command itself must allow that. A procedure can't stand in FROM at all.
    if (table.getKind() == QETableKind::command)
        return m_dialect.hasSubqueries && QEIsSubquery(table);
    return table.getKind() != QETableKind::procedure;
}

bool QESelectWriter::canJoin(std::span<const QEJoinGroup> groups) const
{
    auto canJoin = [this](const QEJoinStep& step) {
        if (!canSelectFrom(*step.table))
            return false;
        // Inner joins need no support from the dialect. Left and right joins share one flag, and
        // full joins have their own, since a database may know the former without the latter.
        return step.join == QEJoin::inner
            || (step.join == QEJoin::fullOuter ? m_dialect.hasFullJoins : m_dialect.hasOuterJoins);
    };
    return std::ranges::all_of(groups, [&](const QEJoinGroup& group) { return std::ranges::all_of(group, canJoin); });
}

// Tells whether both ends of each link would be compared in the same way everywhere. Fields of one
// type pass if both or neither are made texts. Different types must both be numbers, both be
// texts, or both be neither: a date with a dateTime passes, a string with a decimal fails. A
// currency passes only with a currency.
bool QESelectWriter::hasLinksOfOneKind(std::span<const QEJoinGroup> groups) const
{
    auto isNumber = [](const QEField& field) {
        const QEStorage storage = QEStorageOf(field.getType());
        return storage == QEStorage::integer || storage == QEStorage::real || storage == QEStorage::decimal;
    };
    auto isOther = [](const QEField& field) { // money and flags are no numbers there
        return field.isMadeText() || field.getType() == QEType::currency || field.getType() == QEType::boolean;
    };
    auto isOfOne = [&](const auto& link) {
        const QEField& from = link->getFromField();
        const QEField& to = link->getToField();
        return from.getType() == to.getType()
            ? from.isMadeText() == to.isMadeText()
            : !isOther(from) && !isOther(to) && isNumber(from) == isNumber(to) && isText(from) == isText(to);
    };
    return std::ranges::all_of(groups, [&](const QEJoinGroup& group) {
        return std::ranges::all_of(
            group, [&](const QEJoinStep& step) { return std::ranges::all_of(step.links, isOfOne); });
    });
}

bool QESelectWriter::canCombineRows() const
{
    auto canCompareAll = [this](const auto& fields) {
        return std::ranges::all_of(fields, [this](const auto& field) {
            // A summary isn't compared itself; what counts is the field inside it. MAX and MIN
            // have to order its values, while the others are only asked for equality, which
            // COUNT(DISTINCT) depends on.
            const auto* summary = QEFieldAs<QESummary>(field.get());
            if (!summary)
                return canCompare(*field, Rule::equality);
            // Sums, averages and deviations of such a field depend on the conversion that
            // writeSummary makes only with hasShortSums. Extremes and counts do no arithmetic and
            // pass without it.
            if (isSingle(summary->getSummarized()) && !summary->isExtreme() && !summary->isCount()
                && !m_dialect.hasShortSums)
                return false;
            return canCompare(summary->getSummarized(), summary->isExtreme() ? Rule::order : Rule::equality);
        });
    };
    // Rows that stay single are not compared with each other, so the fields are of no concern
    // then.
    return !combinesRows() || (canCompareAll(m_query.getResultFields()) && canCompareAll(m_query.getGroupFields()));
}

// Tells whether dropping repeated rows in the database loses nothing the engine would still tell
// apart. A summary forbids it, because a sum or count changes with the number of repeated rows.
bool QESelectWriter::canReduceRows(std::span<const QERef<QEField>> fields) const
{
    auto keepsAll = [this](const auto& field) {
        const QEType type = field->getType();
        if (isMadeText(*field))
            return false;
        // The comparison relies on the order of QEType's enumerators: whatever stands before memo
        // passes, apart from string, which is handled first. A type inserted there would be
        // accepted without further notice.
        return type == QEType::string ? m_dialect.comparesTextsExactly
                                      : type < QEType::memo || type == QEType::dateTime;
    };
    return m_query.getOptions().isDistinct && std::ranges::none_of(m_query.getResultFields(), isSummary)
        && std::ranges::all_of(fields, keepsAll);
}

bool QESelectWriter::canSort() const
{
    const auto& sorts = m_query.getSorts();
    auto isShown = [this](const QESort& sort) {
        return std::ranges::any_of(
            m_query.getResultFields(), [&sort](const auto& field) { return QEIsSameField(*field, *sort.field); });
    };
    auto canSortBy = [this, &sorts](const QESort& sort) {
        // The next field decides among equal values only. A report keeps 15 digits of a floating-point number, so
        // values that differ in the database can be equal there.
        if (&sort != &sorts.back() && isRounded(*sort.field))
            return false;
        // Of two sorts A and B, A needs order and equality, because B decides only where A's
        // values are equal. B, being last, needs order alone. The last one is recognised by its
        // address, so sorts must stay a reference to the query's own list.
        return canCompare(*sort.field, Rule::order)
            && (&sort == &sorts.back() || canCompare(*sort.field, Rule::equality));
    };
    if (sorts.empty())
        return true;
    // Nulls have to come first in ascending order, either by the database's habit or by the words
    // NULLS FIRST that writeSorts adds. Once rows are combined, a sort field that isn't shown has
    // no single value per row.
    return (m_dialect.takesNullsFirst || m_dialect.sortsNullsFirst) && std::ranges::all_of(sorts, canSortBy)
        && (!combinesRows() || std::ranges::all_of(sorts, isShown)); // A row may represent several.
}

// --- Fields

const QELoadedField* QESelectWriter::findLoaded(const QEField& field) const
{
    // Null means that the field has no loaded column; writeField then goes on to write it from its
    // source.
    auto loaded = std::ranges::find_if(
        m_loaded, [&field](const QELoadedField& each) { return QEIsSameField(*each.field, field); });
    return loaded == m_loaded.end() ? nullptr : &*loaded;
}

void QESelectWriter::writeField(const QEField& field)
{
    // The loaded column is tried before the kinds of field, because after loading even an
    // expression or a summary is merely a column and must not be computed again.
    if (const QELoadedField* loaded = findLoaded(field)) {
        // A constant comes from a scalar subquery with its own FROM, so its table needs no place
        // among the joined ones. That table must hold no more than one row.
        m_out << (loaded->isConstant ? u"(SELECT " : u"");
        m_out.writeName(loaded->table);
        m_out << u".";
        m_out.writeName(loaded->column);
        if (loaded->isConstant) {
            m_out << u" FROM ";
            m_out.writeName(loaded->table);
            m_out << u")";
        }
    } else if (const auto* column = QEFieldAs<QETableField>(&field)) {
        m_out.writeName(column->getTable().getName());
        m_out << u".";
        m_out.writeName(column->getSourceName());
    } else if (const auto* expression = QEFieldAs<QESQLExpression>(&field)) {
        m_out << u"(" << expression->getText() << u"\n)"; // whose last line may be a comment
    } else if (const auto* summary = QEFieldAs<QESummary>(&field)) {
        writeSummary(*summary);
    } else if (const auto* parameter = QEFieldAs<QEParameter>(&field)) {
        // A value given with the query goes before the parameter's own, but the type is the
        // parameter's in both cases.
        const plat::Variant* value = m_query.getParameterValues().find(*parameter);
        m_out.writeValue(value ? *value : parameter->getValue(), parameter->getType());
    }
}

void QESelectWriter::writeComparable(const QEField& field, const KTString& collation)
{
    // A summary has already converted the field inside its brackets, and its result must not be
    // converted a second time.
    if (QEFieldAs<QESummary>(&field) || isMadeText(field))
        return writeField(field);
    const KTString& function = getFunction(field.getType());
    if (!function.isEmpty()) {
        m_out << function << u"(";
        writeField(field);
        m_out << u")";
    } else if (isText(field) && collation.isEmpty()) {
        // With no collation to apply, trailing spaces are cut off, so that 'ab' and 'ab ' fall
        // into one group.
        m_out << u"RTRIM(";
        writeField(field);
        m_out << u")";
    } else if (isText(field) && findLoaded(field)) { // in the form of the scratch table's index
        writeField(field);
        m_out << u" COLLATE " << collation;
    } else if (isText(field)) { // Some columns for texts keep those that read as numbers as such.
        m_out << u"CAST(";
        writeField(field);
        m_out << u" AS TEXT) COLLATE " << collation;
    } else {
        writeField(field);
    }
}

// The function texts passed around here already contain the opening bracket, and the helper that
// writes the field closes it. A new aggregate must follow this, or the brackets won't match.
void QESelectWriter::writeSummary(const QESummary& summary)
{
    const QEField& field = summary.getSummarized();
    auto writeNumeric = [&](std::u16string_view function, std::u16string_view type) {
        m_out << function << u"CAST(";
        writeField(field);
        m_out << u" AS " << type << u"))";
    };
    auto writeWith = [&](const KTString& collation, std::u16string_view function) {
        if (m_dialect.hasShortSums && summary.isExtreme() && field.getType() == QEType::boolean)
            return writeNumeric(function, u"INTEGER"); // PostgreSQL finds no greatest flag.
        m_out << function;
        // writeReadable turns an unreadable value into null, which aggregates skip. Otherwise a
        // single NaN would be the result of MAX in PostgreSQL, which ranks it above all numbers.
        mayBeUnreadable(field) ? writeReadable(field) : writeComparable(field, collation);
        m_out << u")";
    };
    auto write = [&](std::u16string_view function) { writeWith(getCollation(), function); };
    const bool isExact = m_query.getOptions().textCase == KTCase::exact;
    // Their texts are what the engine reads.
    auto writeNumber = [&](std::u16string_view function) {
        if (m_dialect.hasShortSums && field.getType() == QEType::currency)
            return writeNumeric(function, u"NUMERIC"); // Of its money it computes sums alone.
        if (!m_dialect.hasShortSums || QEStorageOf(field.getType()) != QEStorage::real)
            return write(function);
        // A real goes through its text to become a double: 0.1 stays 0.1, whereas a direct cast
        // gives 0.10000000149. The column's actual type is tested in the database, and one that is
        // already double takes the ELSE branch. NULLIF then drops NaN from the calculation.
        m_out << function << u"NULLIF(CASE WHEN PG_TYPEOF(";
        writeField(field);
        m_out << u") = CAST('real' AS REGTYPE) THEN CAST(CAST(";
        writeField(field);
        m_out << u" AS TEXT) AS DOUBLE PRECISION) ELSE ";
        writeField(field);
        m_out << u" END, 'NaN'))";
    };
    switch (summary.getAggregate()) {
    case QEAggregate::sum:
        return writeNumber(u"SUM(");
    case QEAggregate::average: // Some databases give whole numbers for whole numbers, or four decimals more.
        // The factor stands inside the brackets, as in AVG(1.0 * x). Whole numbers 1 and 2 thus
        // average 1.5 even where a database would keep to whole numbers and give 1.
        return writeNumber(m_dialect.hasInexactMarkers ? u"AVG(1.0000000000 * " : u"AVG(1.0 * ");
    case QEAggregate::maximum:
        return writeWith(isExact ? getCollation() : m_dialect.caselessMaximumCollation, u"MAX(");
    case QEAggregate::minimum:
        return writeWith(isExact ? getCollation() : m_dialect.caselessMinimumCollation, u"MIN(");
    case QEAggregate::count:
        return write(u"COUNT(");
    case QEAggregate::distinctCount:
        // The collation goes inside the brackets with the field, so 'Ann' and 'ANN' count once
        // when case is ignored and twice when it isn't.
        return write(u"COUNT(DISTINCT ");
    case QEAggregate::sampleDeviation:
        return writeNumber(u"STDDEV_SAMP(");
    case QEAggregate::populationDeviation:
        return writeNumber(u"STDDEV_POP(");
    case QEAggregate::sampleVariance:
        return writeNumber(u"VAR_SAMP(");
    case QEAggregate::populationVariance:
        return writeNumber(u"VAR_POP(");
    }
}

// Concerns values a source can hold but the engine can't take: NaN in fractions, and dates or
// times out of range. A summary answers no because writeSummary deals with them inside its
// brackets. Currency that isn't stored as a real and whole numbers answer no, as they have no NaN.
bool QESelectWriter::mayBeUnreadable(const QEField& field) const
{
    if (!m_loaded.empty() || QEFieldAs<QESummary>(&field))
        return false;
    const bool isFraction = field.getType() == QEType::decimal || QEStorageOf(field.getType()) == QEStorage::real;
    return isFraction ? m_dialect.hasNaN : m_dialect.hasUnreadableMoments && isMoment(field);
}

void QESelectWriter::writeIsReadable(const QEField& field)
{
    // PostgreSQL holds NaN equal to itself, so this comparison is false for NaN and true for any
    // other number.
    if (!isMoment(field)) {
        writeComparable(field);
        m_out << u" <> " << notANumber;
        return;
    }
    // A time has no day of the month, so only dates and dateTimes get the second test. The
    // brackets keep both tests together as one condition.
    const bool hasMissingDays = m_dialect.hasMissingDays && field.getType() != QEType::time;
    m_out << (hasMissingDays ? u"(" : u"");
    writeField(field);
    m_out << (field.getType() == QEType::date     ? u" BETWEEN '0001-01-01' AND '9999-12-31'"
            : field.getType() == QEType::dateTime ? u" BETWEEN '0001-01-01' AND '9999-12-31 23:59:59.999999'"
                                                  : u" BETWEEN '00:00:00' AND '23:59:59.999999'");
    if (!hasMissingDays)
        return;
    // A date such as 2023-02-00 has day 0 and fails the lower bound. Where LAST_DAY gives null,
    // COALESCE makes the range 1 to 0, which no day can meet, so the answer is false rather than
    // unknown.
    m_out << u" AND DAYOFMONTH(";
    writeField(field);
    m_out << u") BETWEEN 1 AND COALESCE(DAYOFMONTH(LAST_DAY(";
    writeField(field);
    m_out << u")), 0))";
}

// The text begins with AND, so a condition must already stand before it. Moments are tested in
// every query, numbers only where rows are combined. Rows in which the field is null don't pass
// either.
void QESelectWriter::requireReadable(const QEField& field)
{
    // Single rows with such a number don't pass the report's own test.
    if (!mayBeUnreadable(field) || !(isMoment(field) || combinesRows()))
        return;
    m_out << u" AND ";
    writeIsReadable(field);
}

void QESelectWriter::writeReadable(const QEField& field)
{
    if (!isMoment(field)) {
        // To compare a NUMERIC, PostgreSQL copies it, for which a sum would take a tenth longer or more. NaN has no
        // digits, and so no more than six bytes. The cast changes only what has become a column of another type.
        const bool hasSize = field.getType() == QEType::decimal && !QEFieldAs<QESQLExpression>(&field)
            && m_out.getForm() == QESQLWriter::Values::bound;
        // The field is written several times in this form, which is why expressions are left out:
        // each could be computed anew. A null has no size and takes the ELSE branch, where it
        // stays null. A zero has no digits either and goes the same way, and NULLIF leaves it 0.
        if (hasSize) {
            m_out << u"CASE WHEN PG_COLUMN_SIZE(CAST(";
            writeField(field);
            m_out << u" AS NUMERIC)) > 6 THEN ";
            writeField(field);
            m_out << u" ELSE ";
        }
        m_out << u"NULLIF(";
        writeField(field);
        m_out << u", " << notANumber << u")" << (hasSize ? u" END" : u"");
        return;
    }
    // CASE has no ELSE, so a moment that fails the test becomes null while its row remains.
    m_out << u"CASE WHEN ";
    writeIsReadable(field);
    m_out << u" THEN ";
    writeField(field);
    m_out << u" END";
}

void QESelectWriter::writeColumn(const QEField& field)
{
    const bool isRead = m_out.getForm() == QESQLWriter::Values::bound && mayBeUnreadable(field);
    // A date before the first year would arrive from such a driver as one of our era, and no later
    // test could notice. It has to become null in the database. Single rows of other unreadable
    // values can be written plainly, since they still show what they are when read.
    const bool isChangedByDriver = m_dialect.losesEra && isMoment(field) && field.getType() != QEType::time;
    isRead && (isChangedByDriver || combinesRows()) ? writeReadable(field) : writeField(field);
}

void QESelectWriter::writeResult(const QEField& field)
{
    // SELECT, GROUP BY and ORDER BY all come here when rows are combined. Databases match these
    // clauses by their expressions, so a change for one clause has to hold for all three.
    combinesRows() && !mayBeUnreadable(field) ? writeComparable(field) : writeColumn(field);
}

void QESelectWriter::writeResultFields()
{
    // DISTINCT is the first separator, so it is written once, before the first field, and commas
    // follow.
    std::u16string_view separator = m_query.getOptions().isDistinct ? u"DISTINCT " : u"";
    const bool hasSeveralCases = groupsRows() && m_query.getOptions().textCase == KTCase::ignore;
    for (const auto& field : m_query.getResultFields()) {
        m_out << separator;
        separator = u", ";
        // With case ignored, 'Ann' and 'ANN' are one group, and the bare column isn't what GROUP
        // BY names. An aggregate function therefore picks one spelling and shows it unchanged.
        if (hasSeveralCases && isText(*field) && !isSummary(field) && !m_dialect.firstFunction.isEmpty()) {
            m_out << m_dialect.firstFunction << u"(";
            writeField(*field);
            m_out << u")";
        } else {
            writeResult(*field);
        }
    }
}

// --- Tables

QECode QESelectWriter::writeTable(const QETable& table)
{
    // Loaded tables skip both branches and are written by name alone. For the others, the name at
    // the end serves as alias of the bracketed command or of the full place, and writeField puts
    // that same name before each column.
    if (m_loaded.empty() && table.getKind() == QETableKind::command) {
        m_out << u"(";
        TRY(QEWriteCommand(m_out, table, &m_query.getParameterValues()));
        m_out << u"\n) "; // whose last line may be a comment
    } else if (m_loaded.empty() && (!table.getPlace().qualifiers.empty() || table.getLocation() != table.getName())) {
        m_out.writePlace(table.getPlace());
        m_out << u" ";
    }
    m_out.writeName(table.getName());
    return {};
}

static std::u16string_view operatorOf(QELinkOperator linkOperator)
{
    switch (linkOperator) {
    case QELinkOperator::equal:
        break;
    case QELinkOperator::notEqual:
        return u" <> ";
    case QELinkOperator::less:
        return u" < ";
    case QELinkOperator::lessOrEqual:
        return u" <= ";
    case QELinkOperator::greater:
        return u" > ";
    case QELinkOperator::greaterOrEqual:
        return u" >= ";
    }
    return u" = ";
}

const QELoadedLink* QESelectWriter::findLoaded(const QETableLink& link) const
{
    // Links are compared by address, so the caller must pass the query's own link object; an equal
    // copy would not be found.
    auto loaded = std::ranges::find(m_loadedLinks, &link, &QELoadedLink::link);
    return loaded == m_loadedLinks.end() ? nullptr : &*loaded;
}

// A link may have been drawn in either direction. This tells which of its ends belongs to the
// table being joined.
static bool leadsTo(const QETableLink& link, const QETable& table)
{
    return link.getToField().getTable().getName().equalsNoCase(table.getName());
}

// A day is its midnight, and a text may be a day, a moment or a flag.
std::u16string_view QESelectWriter::getCommonForm(const QETableLink& link) const
{
    const QEField& from = link.getFromField();
    const QEField& to = link.getToField();
    const bool hasText = isText(from) || isText(to);
    const bool haveForms = isMoment(from) ? isMoment(to) || isText(to) : isMoment(to) && isText(from);
    if (m_loaded.empty() || from.getType() == to.getType())
        return {};
    // Flags have to be handled before the next test, as a flag is no moment and would leave there
    // without a conversion.
    if (hasText && (from.getType() == QEType::boolean || to.getType() == QEType::boolean))
        return m_dialect.flagFunction;
    if (!haveForms)
        return {};
    const bool hasTime = from.getType() == QEType::time || to.getType() == QEType::time;
    // A date with a dateTime gets the dateTime form, so 2024-05-01 equals 2024-05-01 00:00:00. A
    // time with a text gets the time form. A time with a date has no form in common, and the empty
    // result sends writeLink on to its plain comparison.
    return !hasTime ? m_dialect.dateTimeFunction.view() : hasText ? m_dialect.timeFunction.view() : u"";
}

// A database joins by its own rules and with its indexes. What came from several has only the engine's rules in common,
// and its dates have one form already.
void QESelectWriter::writeLink(const QETableLink& link, const QETable& joined)
{
    const QEField& from = link.getFromField();
    const QEField& to = link.getToField();
    // The pairs table already holds only values that meet the link's operator, so none is written
    // here. The row's value on the known side selects its partners, and the joined table's value
    // must be among them. writeIndexes indexes the column named in this WHERE.
    if (const QELoadedLink* pairs = findLoaded(link)) {
        const bool isForward = leadsTo(link, joined);
        writeField(isForward ? to : from);
        m_out << u" IN (SELECT " << (isForward ? pairs->to : pairs->from) << u" FROM ";
        m_out.writeName(pairs->table);
        m_out << u" WHERE " << (isForward ? pairs->from : pairs->to) << u" = ";
        writeField(isForward ? from : to);
        m_out << u")";
        return;
    }
    if (const std::u16string_view function = getCommonForm(link); !function.empty()) {
        m_out << function << u"(";
        writeField(from);
        m_out << u")" << operatorOf(link.getOperator()) << function << u"(";
        writeField(to);
        m_out << u")";
        return;
    }
    const bool hasForm = !getFunction(from.getType()).isEmpty() || !getFunction(to.getType()).isEmpty();
    // Loaded flags and moments of one type are compared as plain columns. A function around them
    // would change nothing in the result, but the index made by writeIndexes is on the bare column
    // and wouldn't serve.
    bool comparesHere = !m_loaded.empty() && !(hasForm && from.getType() == to.getType());
    auto write = [&](const QEField& field, const QEField& other) {
        if (!m_loaded.empty() && isText(field) && other.getType() == QEType::uint64) {
            m_out << m_dialect.unsignedFunction << u"("; // The other column has no type that says so.
            writeField(field);
            m_out << u")";
        } else {
            comparesHere ? writeComparable(field) : writeField(field);
        }
    };
    write(from, to);
    m_out << operatorOf(link.getOperator());
    write(to, from);
}

QECode QESelectWriter::writeFrom(std::span<const QEJoinGroup> groups)
{
    std::u16string_view separator = u"\nFROM ";
    for (const QEJoinGroup& group : groups) {
        // Some databases join the comma's two sides before an outer join that follows.
        const bool needsBrackets = &group != &groups.front()
            && std::ranges::any_of(group, [](const QEJoinStep& step) { return step.join != QEJoin::inner; });
        // Groups A and B LEFT OUTER JOIN C become FROM A, (B LEFT OUTER JOIN C ON ...). The first
        // group has nothing to its left that could be drawn into its join.
        m_out << separator << (needsBrackets ? u"(" : u"");
        for (const QEJoinStep& step : group) {
            // A step without links starts its group. It has to be the first there, because it
            // writes neither a join word nor a condition.
            if (step.links.empty()) {
                TRY(writeTable(*step.table));
                continue;
            }
            m_out << (step.join == QEJoin::inner      ? u" INNER JOIN "
                    : step.join == QEJoin::leftOuter  ? u" LEFT OUTER JOIN "
                    : step.join == QEJoin::rightOuter ? u" RIGHT OUTER JOIN "
                                                      : u" FULL OUTER JOIN ");
            TRY(writeTable(*step.table));
            std::u16string_view connective = u" ON ";
            for (const auto& link : step.links) {
                m_out << connective;
                writeLink(*link, *step.table);
                connective = u" AND ";
            }
        }
        m_out << (needsBrackets ? u")" : u"");
        separator = u", ";
    }
    return {};
}

// Lists which values of the two fields meet the link by the source database's own rules, for
// writeLink to look up later. Each side is reduced to its distinct values first, so repeated keys
// don't multiply the pairs.
QECode QESelectWriter::writePairs(const QETableLink& link)
{
    auto writeValues = [this](const QETableField& field, std::u16string_view alias) -> QECode {
        m_out << u"(SELECT DISTINCT ";
        writeField(field);
        // The bytes column is there for DISTINCT alone. A database that holds 'a' and 'A' equal
        // would otherwise keep just one of them, and loaded rows with the other spelling would
        // find no partner.
        m_out << u" AS k, " << m_dialect.textBytesFunction << u"(";
        writeField(field);
        m_out << u") AS bytes FROM ";
        TRY(writeTable(field.getTable()));
        m_out << u") " << alias;
        return {};
    };
    m_out << u"SELECT a.k, b.k\nFROM ";
    TRY(writeValues(link.getFromField(), u"a INNER JOIN "));
    TRY(writeValues(link.getToField(), u"b ON a.k"));
    m_out << operatorOf(link.getOperator()) << u"b.k";
    return {};
}

// Returns table names with their CREATE INDEX statements for one join step: first those of its
// pairs tables, then one for the joined table over all its link columns. A step without links
// gives none. Each key must have the form in which writeLink writes the column, or the database
// can't use the index.
std::vector<std::pair<KTString, KTString>> QESelectWriter::writeIndexes(const QEJoinStep& step) const
{
    struct Key {
        KTString column;
        bool isCollated = false;
        std::u16string_view function = {};
    };
    std::vector<std::pair<KTString, KTString>> statements;
    auto add = [&](const KTString& table, std::span<const Key> keys) {
        QESQLWriter out(m_dialect);
        out << u"CREATE INDEX ";
        out.writeName(KTString(u"{Index ") + table + u"}");
        out << u" ON ";
        out.writeName(table);
        for (const Key& key : keys) {
            out << (&key == &keys.front() ? u" (" : u", ") << key.function << (key.function.empty() ? u"" : u"(");
            out.writeName(key.column);
            out << (key.function.empty() ? u"" : u")");
            if (key.isCollated)
                out << u" COLLATE " << getCollation();
        }
        statements.emplace_back(table, (out << u")").getText());
    };

    std::vector<Key> keys;
    for (const auto& link : step.links) {
        const bool isForward = leadsTo(*link, *step.table);
        const QEField& field = isForward ? link->getToField() : link->getFromField();
        const QELoadedLink* pairs = findLoaded(*link);
        // The indexed column is the one for the side already known when this table is joined, the
        // opposite of the one that the subquery returns.
        if (pairs)
            add(pairs->table, std::array {Key {isForward ? pairs->from : pairs->to}});
        // An index serves no column after the first one that isn't compared for equality.
        auto place = link->getOperator() == QELinkOperator::equal ? keys.begin() : keys.end();
        const std::u16string_view function = pairs ? u"" : getCommonForm(*link);
        // Equality keys go to the front and the others to the end: links a =, b < and c = give the
        // key c, a, b. Only texts compared through writeComparable get the collation; those
        // matched through pairs or a function don't. Each link field must have been loaded, as its
        // column is taken without a test.
        keys.insert(place, {findLoaded(field)->column, isText(field) && !pairs && function.empty(), function});
    }
    if (!keys.empty())
        add(step.table->getName(), keys);
    return statements;
}

// --- What comes last

void QESelectWriter::writeGroups()
{
    std::u16string_view separator = u"\nGROUP BY ";
    // With ONLY_FULL_GROUP_BY, MariaDB doesn't see that an expression is the one that is selected. So the group is
    // named by its place there, except in texts for display, and where the first of several spellings is selected.
    const bool hasPlaces = m_out.getForm() == QESQLWriter::Values::bound && m_dialect.firstFunction.isEmpty();
    const auto& results = m_query.getResultFields();
    for (const auto& field : m_query.getGroupFields()) {
        m_out << separator;
        separator = u", ";
        const auto place =
            std::ranges::find_if(results, [&](const auto& result) { return QEIsSameField(*result, *field); });
        // Places count from 1, so grouping by the first result field gives GROUP BY 1. A field
        // that isn't selected has no place and is written in full.
        if (hasPlaces && place != results.end())
            m_out << KTString::fromInteger(place - results.begin() + 1);
        else
            writeResult(*field);
    }
}

void QESelectWriter::writeSorts()
{
    std::u16string_view separator = u"\nORDER BY ";
    for (const QESort& sort : m_query.getSorts()) {
        m_out << separator;
        // Databases use their indexes for a plain column, and for their own order of nulls.
        const bool isFilled =
            std::ranges::any_of(m_filled, [&](const QEField* field) { return QEIsSameField(*field, *sort.field); });
        // What an expression computes, maybe by a query of its own, isn't computed once more to find a NaN.
        const bool isPlain = !isMoment(*sort.field) && QEFieldAs<QESQLExpression>(sort.field.get());
        const bool mayDiffer = !isPlain && mayBeUnreadable(*sort.field);
        // For single rows, a readable form is written only in statements that are run, and not for
        // fields in m_filled. Those keep the plain column, which an index can serve.
        if (combinesRows()) // They can only be sorted by what is selected.
            writeResult(*sort.field);
        else if (mayDiffer && !isFilled && m_out.getForm() == QESQLWriter::Values::bound)
            writeReadable(*sort.field);
        else
            mayDiffer ? writeField(*sort.field) : writeComparable(*sort.field);
        const bool isDescending = sort.order == QESortOrder::descending;
        m_out << (isDescending ? u" DESC" : u"");
        // Null counts as the least value: first when ascending, last when descending. Databases
        // that do so by themselves need no words for it.
        if (!m_dialect.sortsNullsFirst && !isFilled)
            m_out << (isDescending ? u" NULLS LAST" : u" NULLS FIRST"); // the other way round as a whole
        separator = u", ";
    }
    // Rows with equal sort values follow the leading table's rowid, which makes their order
    // definite. Without any sort this starts the ORDER BY itself, since the separator still holds
    // those words. A combined row comes from several and has no rowid of its own.
    if (!m_leadingTable.isEmpty() && !combinesRows()) {
        m_out << separator;
        m_out.writeName(m_leadingTable);
        m_out << u".rowid";
    }
}

void QESelectWriter::writeLimit()
{
    const std::uint32_t rows = m_query.getOptions().maximumRows;
    // Zero means no limit. Where the dialect doesn't take LIMIT, nothing is written and the
    // statement returns all its rows. The clause belongs after the sorts, so that the rows kept
    // are the first in their order.
    if (rows == 0 || !m_dialect.takesLimit)
        return;
    KTString number;
    number.formatInt32u(rows);
    m_out << u"\nLIMIT " << number;
}
