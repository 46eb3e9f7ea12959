#include "query/sql/QESQLWriter.h"

#include "query/sql/QEMarkerTypes.h"

// Without quotes a name may hold only what no database takes for anything else.
static bool isPlainName(std::u16string_view name)
{
    auto isPlain = [](char16_t unit) {
        return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || (unit >= u'0' && unit <= u'9')
            || unit == u'_';
    };
    return !name.empty() && std::ranges::all_of(name, isPlain);
}

void QESQLWriter::writeName(std::u16string_view name)
{
    if (m_dialect.quotePrefix.isEmpty() || m_dialect.quoteSuffix.isEmpty()) {
        m_hasBadName |= !isPlainName(name);
        m_sql += name;
        return;
    }
    m_hasBadName |= name.find(u'\0') != name.npos; // where some databases stop reading
    const char16_t end = m_dialect.quoteSuffix[0];
    m_sql += m_dialect.quotePrefix;
    for (std::size_t quote; (quote = name.find(end)) != name.npos; name.remove_prefix(quote + 1))
        m_sql.append(name.substr(0, quote + 1)).append(1, end);
    m_sql.append(name);
    m_sql += m_dialect.quoteSuffix;
}

void QESQLWriter::writePlace(const QETableInfo& place)
{
    for (const KTString& qualifier : place.qualifiers) {
        if (qualifier.isEmpty())
            continue;
        writeName(qualifier);
        m_sql += m_dialect.qualifierSeparator;
    }
    writeName(place.name);
}

// --- Values

KTString QETextOf(const QEPlainValue::Content& value)
{
    struct {
        KTString operator()(std::monostate) const { return {}; }
        KTString operator()(std::int64_t number) const { return KTString::fromInteger(number); }
        KTString operator()(double number) const { return KTString::fromUtf8(QEWriteNumber(number)); }
        KTString operator()(const plat::Decimal& number) const
        {
            std::string text = QEWriteDecimal(number);
            if (text.find('.') != text.npos)
                text.resize(text.find_last_not_of("0") + 1);
            return KTString::fromUtf8(text.ends_with('.') ? text.substr(0, text.size() - 1) : text);
        }
        KTString operator()(const QEMoment& moment) const { return KTString::fromUtf8(QEWriteMoment(moment)); }
        KTString operator()(std::u16string_view text) const { return text; }
        KTString operator()(std::span<const std::byte> bytes) const
        {
            static constexpr std::u16string_view digits = u"0123456789ABCDEF";
            KTString text;
            for (const std::byte byte : bytes) {
                text += digits[static_cast<std::size_t>(byte >> 4)];
                text += digits[static_cast<std::size_t>(byte & std::byte {15})];
            }
            return text;
        }
    } writer;
    return std::visit(writer, value);
}

static KTString show(const QEBoundValue& bound, const QEDialect& dialect)
{
    QEResult<QEPlainValue> value = QEPlainValue::read(bound);
    if (value.failed() || std::holds_alternative<std::monostate>(value->getContent()))
        return u"NULL";
    KTString text = QETextOf(value->getContent());
    if (bound.type == QEType::boolean)
        return text == u"0" ? u"FALSE" : u"TRUE";
    const auto& content = value->getContent();
    if (std::holds_alternative<QEMoment>(content) || std::holds_alternative<std::u16string_view>(content)) {
        text.replace(u"'", u"''");
        if (dialect.hasBackslashEscapes)
            text.replace(u"\\", u"\\\\");
        return KTString(u"'") + text + u"'";
    }
    return text;
}

void QESQLWriter::writeValue(plat::Variant value, QEType type)
{
    QEBoundValue bound {std::move(value), type};
    ++m_valueCount;
    if (m_form == Values::shown) {
        m_sql += show(bound, m_dialect);
    } else {
        m_sql += u'?';
        m_values.push_back(std::move(bound));
    }
}

void QESQLWriter::cutBackTo(Mark mark)
{
    m_sql.resize(mark.length);
    m_valueCount = mark.valueCount;
    m_values.resize(std::min(m_values.size(), m_valueCount));
}

QEResult<QEStatementText> QESQLWriter::take()
{
    if (m_hasBadName)
        return QEFail(plat::E_INVALIDARG, u"The database has no way to write a name.");
    QEStatementText text {std::move(m_sql), std::move(m_values)};
    if (m_hasCommand && (m_dialect.hasStrictTypes || m_dialect.hasInexactMarkers) && !text.values.empty())
        QEAddMarkerTypes(text, m_dialect);
    return text;
}
