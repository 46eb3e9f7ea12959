#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDColumnSource.h"

RDSQLExpressionFieldDefinition::RDSQLExpressionFieldDefinition(RDFieldManager* manager, const KTString& name)
    : RDFieldDefinition(manager)
{
    storeName(name);
}

KTString RDSQLExpressionFieldDefinition::getDisplayName() const { return u"%" + getName(); }

void RDSQLExpressionFieldDefinition::setText(const KTString& text)
{
    if (text == m_text)
        return;
    const KTString oldText = std::exchange(m_text, KTString(text));
    m_isValidated = false;
    m_hasType = false;
    changed(TextChanged {oldText});
}

// --- Columns in the text

namespace {

struct ColumnName {
    KTString table;
    KTString column;
};

using Tables = std::vector<RDColumnSource::Table>;

} // namespace

static constexpr std::u16string_view identifierQuotes = u"\"[]`";

// The words outside texts. A quoted identifier belongs to the word around it, with its blanks and without its quotes.
// None when a quote isn't closed.
static std::optional<std::vector<KTString>> splitWords(std::u16string_view text)
{
    static constexpr std::u16string_view separators = u" \t\n\r!%&()*+,-/:;<=>^{|}~";
    std::vector<KTString> words;
    KTString word;
    auto endWord = [&] {
        word.trim();
        if (!word.isEmpty())
            words.push_back(std::exchange(word, {}));
    };
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool isText = text[i] == u'\'';
        if (isText || identifierQuotes.find(text[i]) != text.npos) {
            const std::size_t end = isText ? text.find(u'\'', i + 1) : text.find_first_of(identifierQuotes, i + 1);
            if (end == text.npos)
                return {};
            if (isText) // a doubled quote begins the next one at once
                endWord();
            else
                word += text.substr(i + 1, end - i - 1);
            i = end;
        } else if (separators.find(text[i]) != text.npos) {
            endWord();
        } else {
            word += text[i];
        }
    }
    endWord();
    return words;
}

static const RDColumnSource::Table* findTableWithColumn(const Tables& tables, const KTString& column)
{
    auto hasColumn = [&](const RDColumnSource::Table& table) {
        return std::ranges::any_of(table.columns, [&](const KTString& name) { return name.equalsNoCase(column); });
    };
    auto found = std::ranges::find_if(tables, hasColumn);
    return found == tables.end() ? nullptr : &*found;
}

// Other words are keywords, functions and numbers. A column that is qualified must belong to a table of the report.
static std::optional<std::vector<ColumnName>> findColumns(const KTString& text, const Tables& tables)
{
    std::optional<std::vector<KTString>> words = splitWords(text);
    if (!words)
        return {};
    std::vector<ColumnName> columns;
    for (const KTString& word : *words) {
        const std::int32_t dot = word.find(u".");
        const KTString column = word.mid(dot + 1);
        const RDColumnSource::Table* table = findTableWithColumn(tables, column);
        if (!table)
            continue;
        if (KTString name = word.left(std::max(dot, 0)); dot >= 0 && !table->name.equalsNoCase(name)) {
            auto named = std::ranges::find_if(tables, [&](auto& other) { return other.name.equalsNoCase(name); });
            if (named == tables.end())
                return {};
            table = &*named;
        }
        columns.push_back({table->name, column});
    }
    return columns;
}

// --- Checking

KTCode RDSQLExpressionFieldDefinition::check()
{
    if (!getFieldManager() || getFieldManager()->isCheckDeferred())
        return success;
    m_isValidated = false;
    const KTCode code = findFieldsAndType();
    if (code.failed())
        return KTRStoreError(codes::sqlExpressionInvalid, code, getName());
    m_isValidated = isUsed();
    return success;
}

KTCode RDSQLExpressionFieldDefinition::findFieldsAndType()
{
    RDColumnSource* source = getFieldManager()->getColumnSource();
    if (!source)
        return KTRStoreError(codes::notSupported);
    auto columns = findColumns(m_text, TRY(source->getTables()));
    if (!columns)
        return KTRStoreError(codes::sqlExpressionInvalid, {}, m_text);
    std::vector<RDDatabaseFieldDefinition*> fields;
    for (const ColumnName& name : *columns) {
        auto* field = TRY(getFieldManager()->getOrCreateDatabaseField(name.table, name.column));
        if (std::ranges::find(fields, field) == fields.end())
            fields.push_back(field);
    }
    const RDColumnSource::Expression expression = TRY(source->checkSQLExpression(m_text, fields));

    if (isUsed()) {
        std::vector<RDFieldUse<RDDatabaseFieldDefinition>> uses;
        uses.reserve(fields.size());
        for (RDDatabaseFieldDefinition* field : fields)
            uses.emplace_back(*this, field);
        m_fields.swap(uses);
    }
    m_hasType = true;
    setValueType(expression.valueType, expression.valueSize);
    return success;
}

void RDSQLExpressionFieldDefinition::clearReferences()
{
    m_isValidated = false;
    auto released = std::exchange(m_fields, {});
}

// A damaged file may refer to what is no column.
KTCode RDSQLExpressionFieldDefinition::finishLoading()
{
    if (std::erase_if(m_fields, [](const auto& field) { return !field; }) > 0)
        m_isValidated = false;
    return success;
}

void RDSQLExpressionFieldDefinition::onUse(bool isUsed)
{
    if (!isUsed)
        clearReferences();
    else if (!m_isValidated)
        (void)check(); // an error stays with the expression
}

void RDSQLExpressionFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldDefinition::dependeeChanged(sender, change);
    auto found = std::ranges::find_if(m_fields, [&](auto& field) { return field.getField() == &sender; });
    if (found == m_fields.end())
        return;
    if (change.code == KTChange::goingAway) {
        m_isValidated = false;
        auto released = std::move(*found);
        m_fields.erase(found);
    } else if (getFieldManager()->isCheckDeferred()) {
        m_isValidated = false;
        changed(KTChange::invalidated);
    } else {
        (void)check();
    }
}

// --- Storage

KTRecordLayout RDSQLExpressionFieldDefinition::layout()
{
    using Expression = RDSQLExpressionFieldDefinition;
    static constexpr KTRecordField fields[] = {
        baseRecord<Expression, RDFieldDefinition>("field"),
        stored<&Expression::m_text>("text"),
        stored<&Expression::m_isValidated>("isValidated"),
        fieldReferences<&Expression::m_fields>("fields"),
    };
    return {.type = RecordType::sqlExpressionField, .level = 4, .fields = fields};
}
