#include "query/sql/QESelectWriter.h"

#include "ktlib/base/KTText.h"
#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"
#include "query/QETable.h"

// The conditions of a selection.

static constexpr std::u16string_view lastCharacter = u"\U0010FFFF";

// How a condition on a field is written.
enum class Kind : std::uint8_t { number, text, moment, flag, other };

static Kind kindOf(QEType type)
{
    switch (QEStorageOf(type)) {
    case QEStorage::integer:
    case QEStorage::real:
    case QEStorage::decimal:
        return type == QEType::boolean ? Kind::flag : Kind::number;
    case QEStorage::moment:
        return Kind::moment;
    case QEStorage::text:
    case QEStorage::utf8:
        return type == QEType::string || type == QEType::memo ? Kind::text : Kind::other;
    case QEStorage::bytes:
        break;
    }
    return Kind::other;
}

// Trailing blanks don't count.
static std::u16string_view trimEnd(std::u16string_view text) { return text.substr(0, text.find_last_not_of(u' ') + 1); }

// Whether another text can differ from this one in letter case alone. Beyond ASCII it is taken for granted.
static bool hasCase(std::u16string_view text)
{
    return std::ranges::any_of(text, [](char16_t unit) { return unit >= 0x80 || KTIsAlpha(unit); });
}

// A report keeps 15 digits of a floating-point number, so 0.30000000000000004 in the database equals 0.3 there.
bool QESelectWriter::isRounded(const QEField& field) const
{
    const bool isDecimal = field.getType() == QEType::decimal || field.getType() == QEType::currency;
    return (field.getType() == QEType::number || (isDecimal && m_dialect.hasInexactDecimals))
        && !m_query.getOptions().isExact;
}

// --- The tree

QEFit QESelectWriter::writeSelection(const QETable* onlyTable)
{
    QESelection* selection = m_query.getSelection();
    if (!selection)
        return QEFit::exact;
    m_onlyTable = onlyTable;
    const QESQLWriter::Mark start = m_out.getMark();
    m_out << u"\nWHERE ";
    const QEFit fit = write(*selection);
    if (fit == QEFit::none)
        m_out.cutBackTo(start);
    return fit;
}

static bool hasOr(std::u16string_view condition, const QEDialect& dialect)
{
    return std::ranges::any_of(QEScanSQL(condition, dialect),
        [&](const QESQLToken& token) { return token.depth == 0 && token.isOr(dialect); });
}

QEFit QESelectWriter::writeSelectionAnd(std::u16string_view condition)
{
    const QESQLWriter::Mark start = m_out.getMark();
    const QESelection* selection = m_query.getSelection();
    const bool needsBrackets = selection && selection->getKind() == QESelection::Kind::any;
    m_out << (needsBrackets ? u"\nWHERE (" : u"\nWHERE ");
    const QEFit fit = selection ? write(*m_query.getSelection()) : QEFit::exact;
    if (!selection || fit == QEFit::none) {
        m_out.cutBackTo(start);
        if (!condition.empty())
            m_out << u"\nWHERE " << condition;
        return fit;
    }
    m_out << (needsBrackets ? u")" : u"");
    if (!condition.empty())
        hasOr(condition, m_dialect) ? m_out << u" AND (" << condition << u")" : m_out << u" AND " << condition;
    return fit;
}

QEFit QESelectWriter::write(QESelection& selection)
{
    const QESQLWriter::Mark start = m_out.getMark();
    const std::size_t filledBefore = m_filled.size();
    QEFit fit =
        selection.getKind() == QESelection::Kind::condition ? writeCondition(selection) : writeChildren(selection);
    if (m_loaded.empty() && m_out.getMark().valueCount > m_dialect.getMostValuesOfStatement())
        fit = QEFit::none;
    if (fit == QEFit::none || selection.getKind() == QESelection::Kind::any)
        m_filled.resize(filledBefore);
    if (fit == QEFit::none) {
        m_out.cutBackTo(start);
        selection.leaveOut();
        if (!m_unselected)
            m_unselected = selection.getField();
    } else {
        selection.setTaken(fit == QEFit::exact);
    }
    return fit;
}

QEFit QESelectWriter::writeChildren(const QESelection& selection)
{
    if (!selection.getChildren().empty())
        return writeChain(selection.getChildren(), selection.getKind());
    m_out << u"1 = 1";
    return QEFit::exact;
}

// Without a condition that can't be written, "and" lets more rows through, but "or" says nothing any more.
QEFit QESelectWriter::writeChain(std::span<const QERef<QESelection>> chain, QESelection::Kind kind)
{
    constexpr std::size_t longest = 100; // SQLite nests its operators, to 1000 levels at most.
    const bool isAny = kind == QESelection::Kind::any;
    const bool hasHalves = chain.size() > longest;
    const std::size_t length = hasHalves ? (chain.size() + 1) / 2 : 1;
    QEFit fit = QEFit::exact;
    std::u16string_view separator = u"";
    for (; !chain.empty(); chain = chain.subspan(std::min(length, chain.size()))) {
        const QESQLWriter::Mark start = m_out.getMark();
        QESelection& child = *chain.front();
        const bool needsBrackets = hasHalves || child.getKind() != QESelection::Kind::condition;
        m_out << separator << (needsBrackets ? u"(" : u"");
        const QEFit its = hasHalves ? writeChain(chain.first(std::min(length, chain.size())), kind) : write(child);
        m_out << (needsBrackets ? u")" : u"");
        if (its == QEFit::none) {
            if (isAny)
                return QEFit::none;
            m_out.cutBackTo(start);
            fit = QEFit::more;
            continue;
        }
        fit = std::min(fit, its);
        separator = isAny ? u" OR " : u" AND ";
    }
    return separator.empty() ? QEFit::none : fit;
}

// --- One condition

static bool isBound(const plat::Variant& end) { return !end.isMissing() && end.getType() != plat::vt::null; }

// A column or an expression of the tables that the statement reads.
bool QESelectWriter::isReadable(const QEField& field) const
{
    if (const auto* column = QEFieldAs<QETableField>(&field))
        return !m_onlyTable || column->getTable().getName().equalsNoCase(m_onlyTable->getName());
    return !m_onlyTable && QEFieldAs<QESQLExpression>(&field);
}

// False when the condition lets everything through: it has no value, or an empty one among others.
bool QESelectWriter::collectValues(const plat::Variant& value, std::vector<plat::Variant>& values) const
{
    if (const auto* parameter = QEObjectIn<QEParameter>(value)) {
        const plat::Variant* given = m_query.getParameterValues().find(*parameter);
        return collectValues(given ? *given : parameter->getValue(), values);
    }
    if (const plat::SafeArray* array = value.getArray()) {
        const auto* several = array->getIf<plat::Variant>();
        return several && !several->empty()
            && std::ranges::all_of(*several, [&](const plat::Variant& each) { return collectValues(each, values); });
    }
    if (value.getType() == plat::vt::empty || value.getType() == plat::vt::null)
        return false;
    values.push_back(value.dereferenced());
    return true;
}

QEFit QESelectWriter::writeCondition(const QESelection& selection)
{
    const QEField* field = selection.getField();
    if (!field || !isReadable(*field))
        return QEFit::none;

    QEComparison comparison = selection.getComparison();
    if (comparison == QEComparison::isNull || comparison == QEComparison::isNotNull) {
        const bool isNull = comparison == QEComparison::isNull;
        if (isNull && m_onlyTable)
            return QEFit::none; // It also finds the rows that an outer join makes up.
        if (!isNull)
            m_filled.push_back(field);
        if (mayBeUnreadable(*field)) {
            m_out << (isNull ? u"(" : u"");
            if (isNull) {
                writeComparable(*field);
                m_out << u" IS NULL OR NOT ";
            }
            writeIsReadable(*field);
            m_out << (isNull ? u")" : u"");
            return QEFit::exact;
        }
        if (getFunction(field->getType()).isEmpty())
            writeField(*field);
        else
            writeComparable(*field); // which is null for a text among numbers
        m_out << (isNull ? u" IS NULL" : u" IS NOT NULL");
        return QEFit::exact;
    }

    if (isMadeText(*field))
        return QEFit::none;

    std::vector<plat::Variant> values;
    if (!collectValues(selection.getValue(), values)) {
        m_out << u"1 = 1";
        return QEFit::exact;
    }
    if (values.size() > m_dialect.mostValues && m_loaded.empty())
        return QEFit::none;

    bool isOpposite = true;
    switch (comparison) {
    case QEComparison::notEqual:
        comparison = QEComparison::equal;
        break;
    case QEComparison::notLike:
        comparison = QEComparison::like;
        break;
    case QEComparison::notStartsWith:
        comparison = QEComparison::startsWith;
        break;
    default:
        isOpposite = false;
        break;
    }
    m_out << (isOpposite ? u"NOT (" : u"");
    const QEFit fit = writeValues(*field, comparison, values, isOpposite ? Tolerance::fewer : Tolerance::more);
    m_out << (isOpposite ? u")" : u"");

    // What the engine reads as null meets no condition, except a range without bounds.
    auto isUnbounded = [](const plat::Variant& value) {
        const auto* range = QEObjectIn<QERange>(value);
        return range && !isBound(range->getLow()) && !isBound(range->getHigh());
    };
    if (fit == QEFit::none || std::ranges::any_of(values, isUnbounded))
        return fit;
    const bool isEquality = comparison == QEComparison::equal && !isOpposite;
    auto isPlain = [](const plat::Variant& value) { return !QEObjectIn(value); };
    if (!isEquality || !canCompare(*field, Rule::equality) || !std::ranges::all_of(values, isPlain))
        requireReadable(*field);
    for (const plat::Variant& value : values) {
        if (const auto* other = QEObjectIn<QEField>(value); other && !isEquality)
            requireReadable(*other);
    }
    m_filled.push_back(field);
    return fit;
}

// True for one of the values. Those that plain equality finds share one list.
QEFit QESelectWriter::writeValues(
    const QEField& field, QEComparison comparison, std::span<const plat::Variant> values, Tolerance tolerance)
{
    std::vector<QEBoundValue> plain;
    std::vector<const plat::Variant*> others;
    for (const plat::Variant& value : values) {
        auto operand = comparison == QEComparison::equal ? getPlainOperand(field, value, Rule::equality) : std::nullopt;
        if (operand)
            plain.push_back(std::move(*operand));
        else
            others.push_back(&value);
    }
    const bool isOrder =
        comparison != QEComparison::equal && comparison != QEComparison::like && comparison != QEComparison::startsWith;
    if (isOrder && values.size() > 1)
        return QEFit::none;
    if (others.size() > QEDialect::fewValues && m_loaded.empty()) // Each has a condition of its own.
        return QEFit::none;

    const bool needsBrackets = !others.empty() && values.size() > 1 && tolerance == Tolerance::more;
    m_out << (needsBrackets ? u"(" : u"");
    std::u16string_view separator = u"";
    if (!plain.empty()) {
        writeComparison(field, u" = ", plain, tolerance);
        const plat::Bstr* text = plain.front().value.getIf<plat::Bstr>();
        if (text && plain.size() == 1 && others.empty() && tolerance == Tolerance::more)
            writeTextRange(field, text->view(), u"z");
        separator = u" OR ";
    }
    QEFit fit = QEFit::exact;
    for (const plat::Variant* value : others) {
        m_out << separator;
        fit = std::min(fit, writeValue(field, comparison, *value, tolerance));
        if (fit == QEFit::none)
            return fit;
        separator = u" OR ";
    }
    m_out << (needsBrackets ? u")" : u"");
    return fit;
}

QEFit QESelectWriter::writeValue(
    const QEField& field, QEComparison comparison, const plat::Variant& value, Tolerance tolerance)
{
    if (const auto* other = QEObjectIn<QEField>(value))
        return writeOtherField(field, comparison, *other, tolerance);
    if (const auto* range = QEObjectIn<QERange>(value))
        return comparison == QEComparison::equal ? writeRange(field, *range, tolerance) : QEFit::none;
    if (QEObjectIn(value))
        return QEFit::none;

    const Kind kind = kindOf(field.getType());
    switch (comparison) {
    case QEComparison::equal: // which plain equality doesn't find
        if ((isRounded(field) || isSingle(field)) && getPlainOperand(field, value, Rule::order)) {
            writeOrder(field, QEComparison::greaterOrEqual, value, tolerance);
            m_out << u" AND ";
            return writeOrder(field, QEComparison::lessOrEqual, value, tolerance);
        }
        if (kind == Kind::number)
            return writeInexactNumber(field, value, tolerance);
        if (kind == Kind::moment)
            return writeSecond(field, value, tolerance);
        return writeText(field, Match::whole, value, tolerance);
    case QEComparison::like:
        return writeText(field, Match::pattern, value, tolerance);
    case QEComparison::startsWith:
        return writeText(field, Match::beginning, value, tolerance);
    default:
        return writeOrder(field, comparison, value, tolerance);
    }
}

// --- Numbers

static std::optional<QEBoundValue> getNumber(const plat::Variant& value, QEType type, bool takesInexact)
{
    plat::Variant number = value;
    if (plat::failed(plat::changeType(number, plat::vt::r8)))
        return {};
    std::optional<double> decimal = QEToShortDecimal(*number.getIf<double>());
    const bool isShort = decimal && std::abs(*decimal) < QEFirstInexact;
    if (isShort && *decimal == std::trunc(*decimal)) // which suits the indexes of all columns with numbers
        return QEBoundValue {static_cast<std::int64_t>(*decimal), QEType::int64};
    if (isShort && QEStorageOf(type) == QEStorage::real) // Beside a decimal, 0.1 in single precision isn't 0.1.
        return QEBoundValue {*decimal, type};
    if (value.getDecimal() || value.getIf<plat::Currency>())
        return QEBoundValue {value, QEType::decimal};
    if (isShort)
        return QEBoundValue {*decimal, QEType::decimal};
    return takesInexact ? std::optional(QEBoundValue {std::move(number), QEType::number}) : std::nullopt;
}

// A number that databases know more exactly than the engine does.
QEFit QESelectWriter::writeInexactNumber(const QEField& field, const plat::Variant& value, Tolerance tolerance)
{
    plat::Variant converted = QEReadText(value, field.getType());
    if (plat::failed(plat::changeType(converted, plat::vt::r8)))
        return QEFit::none;
    const double number = *converted.getIf<double>();
    bool isWhole = std::abs(number) >= QEFirstInexact && std::abs(number) < 0x1p62;
    if (!isWhole && QEStorageOf(field.getType()) == QEStorage::integer && m_loaded.empty())
        return QEFit::none; // Some databases want to read the value as an integer.
    auto compare = [&](std::u16string_view sign, double bound) {
        writeNumber(field);
        m_out << sign;
        if (isWhole)
            m_out.writeValue(static_cast<std::int64_t>(bound), QEType::int64);
        else
            m_out.writeValue(bound, QEType::number);
    };
    const double distance = std::abs(number) * 4 * std::numeric_limits<double>::epsilon();
    if (tolerance == Tolerance::fewer) {
        compare(u" = ", number);
    } else {
        compare(u" >= ", number - distance);
        m_out << u" AND ";
        compare(u" <= ", number + distance);
    }
    return QEFit::more;
}

// --- Order

std::optional<QEBoundValue> QESelectWriter::getPlainOperand(
    const QEField& field, const plat::Variant& value, Rule rule) const
{
    if (QEObjectIn(value))
        return {};
    plat::Variant operand = QEReadText(value, field.getType());
    auto becomes = [&operand](plat::VariantType type) { return !plat::failed(plat::changeType(operand, type)); };
    switch (kindOf(field.getType())) {
    case Kind::number:
        if (rule == Rule::equality && (isRounded(field) || isSingle(field)))
            return {};
        // Rows from the scratch database aren't filtered again.
        return getNumber(operand, field.getType(), rule == Rule::order && !m_loaded.empty());
    case Kind::text: {
        if (!becomes(plat::vt::bstr))
            return {};
        const std::u16string_view text = trimEnd(operand.getIf<plat::Bstr>()->view());
        const bool isPlain = canCompare(field, rule)
            || (rule == Rule::equality && field.getType() == QEType::string && m_dialect.comparesTextsExactly
                && !hasCase(text));
        return isPlain ? std::optional(QEBoundValue {text, QEType::string}) : std::nullopt;
    }
    case Kind::moment:
        if (!canCompare(field, rule) || !becomes(plat::vt::date))
            return {};
        return QEBoundValue {std::move(operand), field.getType()};
    case Kind::flag:
        if (!becomes(plat::vt::boolean))
            return {};
        return QEBoundValue {std::move(operand), QEType::boolean};
    case Kind::other:
        break;
    }
    return {};
}

// The scratch database keeps the greatest whole numbers as texts, which aren't compared with numbers as such.
// PostgreSQL reads a number beside its money by the country of the server, where 1.5 may be fifteen.
void QESelectWriter::writeNumber(const QEField& field)
{
    const bool isCast = m_loaded.empty() ? m_dialect.hasShortSums && field.getType() == QEType::currency
                                         : field.getType() == QEType::uint64;
    m_out << (isCast ? u"CAST(" : u"");
    writeField(field);
    m_out << (isCast ? u" AS NUMERIC)" : u"");
}

// PostgreSQL takes a number for what stands beside it. A report knows whole numbers of 64 bits as any others, such as
// those that an SQL expression counts, and none of them can be compared with 2.000000000000005 unless that is a
// decimal.
void QESelectWriter::writeOperand(const QEBoundValue& value)
{
    constexpr double least = 1e-10, most = 1e15; // which a decimal has with all digits
    const double* number = value.type == QEType::number ? value.value.getIf<double>() : nullptr;
    const bool isDecimal = number && m_dialect.hasStrictTypes && std::abs(*number) >= least && std::abs(*number) < most;
    m_out.writeValue(value.value, isDecimal ? QEType::decimal : value.type);
}

// With several values equality is meant. Numbers are compared unconverted, so that databases use an index, unless the
// opposite is asked for: that would let through what is no number.
void QESelectWriter::writeComparison(
    const QEField& field, std::u16string_view sign, std::span<const QEBoundValue> values, Tolerance tolerance)
{
    const KTString& functionOfType = getFunction(field.getType());
    const bool isPlain =
        kindOf(field.getType()) == Kind::number && (tolerance == Tolerance::more || functionOfType.isEmpty());
    const KTString& function = isPlain ? KTString() : functionOfType;
    isPlain ? writeNumber(field) : writeComparable(field);
    m_out << (values.size() > 1 ? u" IN (" : sign);
    std::u16string_view separator = u"";
    for (const QEBoundValue& value : values) {
        m_out << separator << function << (function.isEmpty() ? u"" : u"(");
        writeOperand(value);
        m_out << (function.isEmpty() ? u"" : u")");
        separator = u", ";
    }
    m_out << (values.size() > 1 ? u")" : u"");
    if (isPlain && sign.starts_with(u" >") && !getFunction(field.getType()).isEmpty()) {
        m_out << u" AND "; // A text is greater than any number.
        writeComparable(field);
        m_out << u" IS NOT NULL";
    }
}

static std::u16string_view operatorOf(QEComparison comparison)
{
    switch (comparison) {
    case QEComparison::less:
        return u" < ";
    case QEComparison::greaterOrEqual:
        return u" >= ";
    case QEComparison::greater:
        return u" > ";
    case QEComparison::lessOrEqual:
        return u" <= ";
    default:
        return u" = ";
    }
}

// One second later, in which a time of a database with parts of seconds no longer lies. Nothing at the end of the day.
static std::optional<plat::Variant> getNextSecond(const plat::Variant& value, QEType type)
{
    KTDate date = noDate;
    KTTime time = noTime;
    COleToDateTime(value.getIf<plat::VariantDate>()->days, date, time);
    ++time;
    if (type == QEType::time)
        return time < secondsPerDay ? std::optional<plat::Variant>(plat::VariantDate {TimeToCOle(time)}) : std::nullopt;
    DateTime_normalize(date, time);
    return plat::VariantDate {DateTimeToCOle(date, time)};
}

// Moves a bound to the last number that is still rounded to it, on the side where the comparison draws its line.
static void allowForRounding(QEBoundValue& bound, QEComparison comparison)
{
    constexpr double firstUnrounded = 1e13;
    plat::Variant converted = bound.value;
    if (plat::failed(plat::changeType(converted, plat::vt::r8)))
        return;
    const double number = *converted.getIf<double>();
    if (number == 0 || std::abs(number) >= firstUnrounded)
        return;
    const bool isUp = comparison == QEComparison::lessOrEqual || comparison == QEComparison::greater;
    double magnitude = std::pow(10.0, std::floor(std::log10(std::abs(number))));
    if (std::abs(number) == magnitude && isUp == (number < 0)) // The numbers on that side have one more decimal.
        magnitude /= 10;
    const double halfDigit = magnitude * 5e-15;
    bound = {isUp ? number + halfDigit : number - halfDigit, QEType::number};
}

// Moves a bound to the number in single precision beside it, so that the database draws its line where the engine does.
// Returns nothing if there is none.
static std::optional<QEComparison> compareInSinglePrecision(QEBoundValue& bound, QEComparison comparison)
{
    plat::Variant converted = bound.value;
    if (plat::failed(plat::changeType(converted, plat::vt::r4)))
        return {};
    const float nearest = *converted.getIf<float>();
    const double read = plat::widen(nearest); // as the engine does
    converted = bound.value;
    if (plat::failed(plat::changeType(converted, plat::vt::r8)))
        return {};
    const double meant = *converted.getIf<double>();
    bound = {static_cast<double>(nearest), QEType::number};
    const bool isUpward = comparison == QEComparison::greaterOrEqual || comparison == QEComparison::greater;
    if (read < meant)
        return isUpward ? QEComparison::greater : QEComparison::lessOrEqual;
    if (read > meant)
        return isUpward ? QEComparison::greaterOrEqual : QEComparison::less;
    return comparison;
}

QEFit QESelectWriter::writeOrder(
    const QEField& field, QEComparison comparison, const plat::Variant& value, Tolerance tolerance)
{
    if (const auto* other = QEObjectIn<QEField>(value))
        return writeOtherField(field, comparison, *other, tolerance);
    std::optional<QEBoundValue> operand = getPlainOperand(field, value, Rule::order);
    if (!operand)
        return QEFit::none;
    if (isRounded(field))
        allowForRounding(*operand, comparison);
    if (isSingle(field)) {
        const std::optional<QEComparison> moved = compareInSinglePrecision(*operand, comparison);
        if (!moved)
            return QEFit::none;
        comparison = *moved;
    }
    const bool hasParts = kindOf(field.getType()) == Kind::moment && !canCompare(field, Rule::equality);
    if (hasParts && (comparison == QEComparison::lessOrEqual || comparison == QEComparison::greater)) {
        std::optional<plat::Variant> next = getNextSecond(operand->value, field.getType());
        if (!next)
            return QEFit::none;
        operand->value = *next;
        comparison = comparison == QEComparison::lessOrEqual ? QEComparison::less : QEComparison::greaterOrEqual;
    }
    writeComparison(field, operatorOf(comparison), {&*operand, 1}, tolerance);
    return QEFit::exact;
}

// Any moment within the second.
QEFit QESelectWriter::writeSecond(const QEField& field, const plat::Variant& value, Tolerance tolerance)
{
    if (writeOrder(field, QEComparison::greaterOrEqual, value, tolerance) == QEFit::none)
        return QEFit::none;
    const QESQLWriter::Mark start = m_out.getMark();
    m_out << u" AND ";
    if (writeOrder(field, QEComparison::lessOrEqual, value, tolerance) == QEFit::none)
        m_out.cutBackTo(start); // the last second of the day
    return QEFit::exact;
}

QEFit QESelectWriter::writeRange(const QEField& field, const QERange& range, Tolerance tolerance)
{
    const bool hasLow = isBound(range.getLow());
    const bool hasHigh = isBound(range.getHigh());
    QEFit fit = QEFit::exact;
    if (hasLow)
        fit = writeOrder(field, range.includesLow() ? QEComparison::greaterOrEqual : QEComparison::greater,
            range.getLow(), tolerance);
    m_out << (hasLow && hasHigh ? u" AND " : hasLow || hasHigh ? u"" : u"1 = 1");
    if (hasHigh)
        fit = std::min(fit,
            writeOrder(field, range.includesHigh() ? QEComparison::lessOrEqual : QEComparison::less, range.getHigh(),
                tolerance));
    return fit;
}

QEFit QESelectWriter::writeOtherField(
    const QEField& field, QEComparison comparison, const QEField& other, Tolerance tolerance)
{
    const bool hasPattern = comparison == QEComparison::like || comparison == QEComparison::startsWith;
    const Kind kind = kindOf(field.getType());
    const bool areAlike = kind == kindOf(other.getType()) && isSingle(field) == isSingle(other)
        && (kind != Kind::moment || field.getType() == other.getType());
    if (hasPattern || kind == Kind::other || !areAlike || !isReadable(other) || !canCompare(field, Rule::equality)
        || isMadeText(other) || (comparison != QEComparison::equal && !canCompare(field, Rule::order)))
        return QEFit::none;
    const bool areAmounts = field.getType() == QEType::currency || other.getType() == QEType::currency;
    auto write = [&](const QEField& each) { areAmounts ? writeNumber(each) : writeComparable(each); };
    auto compare = [&](QEComparison sign) {
        write(field);
        m_out << operatorOf(sign);
        write(other);
    };
    if (!isRounded(field) && !isRounded(other)) {
        compare(comparison);
        return QEFit::exact;
    }

    // Numbers that differ in the database can be equal in the report, but only in what follows its last digit.
    auto addRest = [&](std::u16string_view sign) {
        m_out << sign << u"2e-14 * ABS(";
        write(other);
        m_out << u")";
    };
    if (tolerance == Tolerance::fewer && comparison != QEComparison::equal)
        return QEFit::none;
    const bool isEqual = comparison == QEComparison::equal && tolerance == Tolerance::more;
    compare(isEqual ? QEComparison::greaterOrEqual : comparison);
    if (isEqual || comparison == QEComparison::greaterOrEqual)
        addRest(u" - ");
    if (isEqual) {
        m_out << u" AND ";
        compare(QEComparison::lessOrEqual);
    }
    if (isEqual || comparison == QEComparison::lessOrEqual)
        addRest(u" + ");
    return QEFit::more;
}

// --- Texts

// Says the same as the comparison before it, or less, in a way for which databases use an index.
void QESelectWriter::writeTextRange(const QEField& field, std::u16string_view low, std::u16string_view lastSuffix)
{
    constexpr std::u16string_view signsOfNumbers = u"0123456789+-.e";
    const auto* column = QEFieldAs<QETableField>(&field);
    if (low.empty() || !m_loaded.empty() || !column)
        return;
    const bool canBeNumber =
        !m_dialect.numberFunction.isEmpty() && low.find_first_not_of(signsOfNumbers) == std::u16string_view::npos;
    if (m_query.getOptions().textCase == KTCase::exact || !hasCase(low)) {
        m_out << (canBeNumber ? u" AND (" : u" AND ");
        writeBetween(field, low, KTString(low) + lastSuffix);
        if (canBeNumber) { // Numbers among the texts of a column are less than any text.
            m_out << u" OR ";
            writeField(field);
            m_out << u" < '')";
        }
    } else if (!m_dialect.caselessCollation.isEmpty() && !canBeNumber) { // which orders its indexes by code point
        writeCaselessRanges(*column, low, lastSuffix);
    }
}

void QESelectWriter::writeBetween(const QEField& field, const KTString& low, const KTString& high)
{
    writeField(field);
    m_out << u" >= ";
    m_out.writeValue(low.view(), QEType::string);
    m_out << u" AND ";
    writeField(field);
    m_out << u" <= ";
    m_out.writeValue(high.view(), QEType::string);
}

// Another spelling of the text agrees with it up to some letter, and has that one in the other case. So all spellings
// of "Ab1" begin with "a" or "AB", or are the text itself. Where a column spells its values alike, only that last range
// of the index has any rows.
void QESelectWriter::writeCaselessRanges(
    const QETableField& column, std::u16string_view text, std::u16string_view lastSuffix)
{
    constexpr std::size_t mostRanges = 16; // With many more, SQLite prefers reading the whole table.
    constexpr char16_t caseBit = 0x20;
    constexpr char16_t firstMark = 0x2BE; // It may have been folded out of one character with the letter before it.
    // From ligatures, the Turkish letters, the Kelvin sign and sharp s.
    constexpr std::u16string_view foldedFromBeyondAscii = u"fiks";
    auto beginsWithColumn = [&](const QEIndex& index) { return !index.fields.empty() && index.fields[0] == &column; };
    if (std::ranges::none_of(column.getTable().getIndexes(), beginsWithColumn))
        return;

    std::vector<std::pair<KTString, KTString>> ranges;
    std::size_t length = 0;
    for (; length < text.size() && text[length] < 0x80 && ranges.size() < mostRanges; ++length) {
        if (length + 1 < text.size() && text[length + 1] >= firstMark)
            break;
        if (!KTIsAlpha(text[length]))
            continue;
        const KTString before = text.substr(0, length);
        const KTString otherCase = before + KTString(static_cast<char16_t>(text[length] ^ caseBit));
        ranges.emplace_back(otherCase, otherCase + lastCharacter);
        if (foldedFromBeyondAscii.find(text[length] | caseBit) != std::u16string_view::npos)
            ranges.emplace_back(before + u"\u0080", before + lastCharacter);
    }
    if (length == 0)
        return;
    const KTString same = text.substr(0, length);
    ranges.emplace_back(same, same + (length == text.size() ? lastSuffix : lastCharacter));

    std::u16string_view separator = u" AND (";
    for (const auto& [low, high] : ranges) {
        m_out << std::exchange(separator, u" OR ");
        writeBetween(column, low, high);
    }
    m_out << u")";
}

struct LikePattern {
    KTString text;
    bool isExact = true; // else it matches more
};

// Whole texts are compared after folding, which can change their length: "ß" equals "ss", a ligature its letters, and
// "é" an "e" with an accent behind it. Returns whether this letter may be only a part of a character in an equal text.
static bool mayBePartOfCharacter(std::u16string_view text, std::size_t place)
{
    auto areOne = [](char16_t first, char16_t second) {
        static constexpr std::u16string_view pairs[] = {u"ss", u"st", u"ff", u"fi", u"fl"};
        const char16_t both[] = {static_cast<char16_t>(KTFoldCase(first)), static_cast<char16_t>(KTFoldCase(second))};
        constexpr char16_t firstMark = 0x2B0, lastMark = 0x36F; // modifier letters and combining accents
        auto isMark = [](char16_t unit) { return unit >= firstMark && unit <= lastMark; };
        return isMark(first) || isMark(second) || std::ranges::count(pairs, std::u16string_view(both, 2)) > 0;
    };
    return (place > 0 && areOne(text[place - 1], text[place]))
        || (place + 1 < text.size() && areOne(text[place], text[place + 1]));
}

// Builds the LIKE form of a pattern with * and ?, or of a text without them. Databases turn some letters into lower
// case in their own way: a wildcard replaces those.
static LikePattern makeLikePattern(std::u16string_view text, QETextMatch match, KTCase letterCase)
{
    static constexpr std::u16string_view doubtful = u"iIkKsS";
    LikePattern pattern;
    const bool hasWildcards = match == QETextMatch::pattern;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        const bool isDoubtful =
            unit == u'[' || (letterCase == KTCase::ignore && (unit >= 0x80 || doubtful.find(unit) != doubtful.npos));
        if (hasWildcards && unit == u'*') {
            pattern.text += u'%';
        } else if (hasWildcards && unit == u'?') {
            pattern.text += u'_';
        } else if (match == QETextMatch::whole && mayBePartOfCharacter(text, i)) {
            pattern.text += u'%';
            pattern.isExact = false;
        } else if (isDoubtful) {
            // A character beyond ASCII may count as several, and the Turkish one that equals "i" is such.
            pattern.text += unit >= 0x80 || KTFoldCase(unit) == U'i' ? u'%' : u'_';
            pattern.isExact = false;
        } else {
            if (unit == u'%' || unit == u'_' || unit == u'~')
                pattern.text += u'~';
            pattern.text += letterCase == KTCase::ignore ? static_cast<char16_t>(KTFoldCase(unit)) : unit;
        }
    }
    return pattern;
}

const KTString& QESelectWriter::getFunction(Match match) const
{
    static const KTString none;
    const bool isExact = m_query.getOptions().textCase == KTCase::exact;
    switch (match) {
    case Match::whole:
        break;
    case Match::beginning:
        return isExact ? m_dialect.startsFunction : m_dialect.caselessStartsFunction;
    case Match::pattern:
        return isExact ? m_dialect.likeFunction : m_dialect.caselessLikeFunction;
    }
    return none;
}

QEFit QESelectWriter::writeText(const QEField& field, Match match, const plat::Variant& value, Tolerance tolerance)
{
    plat::Variant converted = value;
    if (kindOf(field.getType()) != Kind::text || plat::failed(plat::changeType(converted, plat::vt::bstr)))
        return QEFit::none;
    const std::u16string_view text = converted.getIf<plat::Bstr>()->view();
    const KTCase letterCase = m_query.getOptions().textCase;
    if (const KTString& function = getFunction(match); !function.isEmpty()) {
        m_out << function << u"(";
        writeField(field);
        m_out << u", ";
        m_out.writeValue(text, QEType::string);
        m_out << u")";
        if (match == Match::beginning && tolerance == Tolerance::more)
            writeTextRange(field, text, lastCharacter);
        return QEFit::exact;
    }
    if (field.getType() == QEType::memo)
        return QEFit::none;

    // What is the same with regard to letter case is also the same without.
    const KTCase written = tolerance == Tolerance::fewer ? KTCase::exact : letterCase;
    if (match == Match::whole && written == KTCase::exact) {
        if (tolerance == Tolerance::fewer && !m_dialect.comparesTextsExactly)
            return QEFit::none;
        m_out << u"RTRIM(";
        writeField(field);
        m_out << u") = ";
        m_out.writeValue(trimEnd(text), QEType::string);
        if (tolerance == Tolerance::more)
            writeTextRange(field, trimEnd(text), u"z");
        return QEFit::more;
    }
    LikePattern pattern = makeLikePattern(match == Match::whole ? trimEnd(text) : text, match, written);
    const bool isExact = pattern.isExact && m_dialect.comparesTextsExactly;
    if (tolerance == Tolerance::fewer && !isExact)
        return QEFit::none;
    if (match == Match::beginning)
        pattern.text += u"%";
    m_out << (written == KTCase::ignore ? u"LOWER(RTRIM(" : u"RTRIM(");
    writeField(field);
    m_out << (written == KTCase::ignore ? u")) LIKE " : u") LIKE ");
    m_out.writeValue(pattern.text.view(), QEType::string);
    m_out << u" ESCAPE '~'";
    return isExact && letterCase == KTCase::exact ? QEFit::exact : QEFit::more;
}
