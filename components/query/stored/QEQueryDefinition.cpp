#include "query/stored/QEQueryDefinition.h"

#include "ktlib/files/KTMemFile.h"
#include "platform/com/SafeArray.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"
#include "query/sql/QESQLWriter.h"
#include "query/stored/QESessionFile.h"
#include "query/stored/QEStoredSession.h"

#include <charconv>

KTString QEQueryDefinition::getSQLText() const
{
    return tables.size() == 1 ? tables.front()->getCommandText() : KTString();
}

std::vector<QEParameter*> QEQueryDefinition::getParameters() const
{
    std::vector<QEParameter*> parameters;
    for (const auto& table : tables) {
        for (QEParameter* parameter : table->getParameters()) {
            auto isNamesake = [&](const QEParameter* other) {
                return other->getName().equalsNoCase(parameter->getName());
            };
            if (parameter->isInput() && std::ranges::none_of(parameters, isNamesake))
                parameters.push_back(parameter);
        }
    }
    return parameters;
}

// --- Into the stored form: the session of its tables and links, then a QEStoredQuery

static QEResult<QEStoredTerm> toStored(const QEField& field, const QESessionWriter& session)
{
    if (const auto* summary = QEFieldAs<QESummary>(&field)) {
        QEStoredTerm term = TRY(toStored(summary->getSummarized(), session));
        term.aggregate = static_cast<std::uint32_t>(summary->getAggregate());
        return term;
    }
    const auto* expression = QEFieldAs<QESQLExpression>(&field);
    if (!expression)
        return QEStoredTerm {.id = TRY(session.getId(field))};
    QEStoredTerm term {
        .name = field.getName(),
        .expression = expression->getText(),
        .type = static_cast<std::uint32_t>(field.getType()),
        .length = field.getLength(),
    };
    for (const auto& table : expression->getTables())
        term.tables.push_back(TRY(session.getId(*table)));
    return term;
}

static QEResult<QEStoredOperand> toStored(const plat::Variant& value, const QESessionWriter& session)
{
    if (const auto* range = QEObjectIn<QERange>(value)) {
        QEStoredOperand stored {
            .isRange = true, .includesLow = range->includesLow(), .includesHigh = range->includesHigh()};
        for (const plat::Variant& bound : {range->getLow(), range->getHigh()})
            stored.bounds.push_back(TRY(toStored(bound, session)));
        return stored;
    }
    if (const auto* field = QEObjectIn<QEField>(value))
        return QEStoredOperand {.field = {TRY(toStored(*field, session))}};
    return QEStoredOperand {.value = value};
}

static QEResult<QEStoredSelection> toStored(const QESelection& selection, const QESessionWriter& session)
{
    QEStoredSelection stored {
        .kind = static_cast<std::uint32_t>(selection.getKind()),
        .comparison = static_cast<std::uint32_t>(selection.getComparison()),
    };
    for (const auto& child : selection.getChildren())
        stored.children.push_back(TRY(toStored(*child, session)));
    if (!selection.getField())
        return stored;
    stored.field = TRY(toStored(*selection.getField(), session));
    const plat::SafeArray* array = selection.getValue().getArray();
    const auto* several = array ? array->getIf<plat::Variant>() : nullptr;
    for (const plat::Variant& value : several ? *several : std::vector {selection.getValue()})
        stored.operands.push_back(TRY(toStored(value, session)));
    return stored;
}

QEResult<KTString> QEQueryDefinition::toText() const
{
    KTMemFile sessionFile;
    auto session = plat::makeObject<QESessionWriter>();
    TRY(session->write(sessionFile, tables, query->getLinks()));

    QEStoredQuery stored {.session = sessionFile.detach(), .isDistinct = query->getOptions().isDistinct};
    for (const auto& table : tables)
        stored.tables.push_back(TRY(session->getId(*table)));
    for (const auto& link : query->getLinks())
        stored.links.push_back(TRY(session->getId(*link)));
    for (const auto& field : query->getResultFields())
        stored.results.push_back(TRY(toStored(*field, *session)));
    for (const auto& field : query->getGroupFields())
        stored.groups.push_back(TRY(toStored(*field, *session)));
    for (const QESort& sort : query->getSorts())
        stored.sorts.emplace_back(TRY(toStored(*sort.field, *session))).isDescending =
            sort.order == QESortOrder::descending;
    if (query->getSelection())
        stored.selection.push_back(TRY(toStored(*query->getSelection(), *session)));

    KTMemFile file;
    KTRecordArchive archive(file);
    if (storeRecord(archive, stored).failed() || archive.flush().failed())
        return QEFail(qe::damagedSession);
    return QETextOf(QEPlainValue::Content(file.getContent()));
}

// --- And back. The text comes from a file.

namespace {

class Loader {
public:
    explicit Loader(QERoot& root)
        : m_session(plat::makeObject<QESessionReader>(root))
    {
    }

    QEResult<QEQueryDefinition> load(const QEStoredQuery&);

private:
    template <typename T>
    QEResult<QERef<T>> find(std::uint32_t id) const;
    QEResult<QERef<QEField>> makeExpression(const QEStoredTerm&) const;
    QEResult<QERef<QEField>> load(const QEStoredTerm&) const;
    QEResult<plat::Variant> load(const QEStoredOperand&) const;
    QEResult<QERef<QESelection>> load(const QEStoredSelection&) const;

    QERef<QESessionReader> m_session;
    QEQueryDefinition m_definition;
};

} // namespace

template <typename T>
QEResult<QERef<T>> Loader::find(std::uint32_t id) const
{
    QEResult<QERef<QEObject>> object = m_session->getObject(id);
    if (T* typed = object.failed() ? nullptr : dynamic_cast<T*>(object->get()))
        return QERef<T>(typed);
    return QEFail(qe::damagedSession);
}

QEResult<QERef<QEField>> Loader::makeExpression(const QEStoredTerm& term) const
{
    auto expression = m_definition.tables.front()->getConnection().makeExpression(term.name, term.expression);
    expression->setType(static_cast<QEType>(term.type));
    expression->setLength(term.length);
    for (const std::uint32_t id : term.tables)
        expression->addTable(TRY(find<QETable>(id)));
    return QERef<QEField>(expression);
}

QEResult<QERef<QEField>> Loader::load(const QEStoredTerm& term) const
{
    QERef<QEField> field = TRY(term.id != 0 ? find<QEField>(term.id) : makeExpression(term));
    if (term.aggregate == 0)
        return field;
    if (term.aggregate > static_cast<std::uint32_t>(QEAggregate::populationVariance))
        return QEFail(qe::damagedSession);
    return QERef<QEField>(plat::makeObject<QESummary>(static_cast<QEAggregate>(term.aggregate), field));
}

QEResult<plat::Variant> Loader::load(const QEStoredOperand& operand) const
{
    if (!operand.isRange)
        return operand.field.empty() ? operand.value : QEVariantOf(*TRY(load(operand.field.front())));
    if (operand.bounds.size() != 2)
        return QEFail(qe::damagedSession);
    const plat::Variant low = TRY(load(operand.bounds[0]));
    const plat::Variant high = TRY(load(operand.bounds[1]));
    return QEVariantOf(*plat::makeObject<QERange>(low, operand.includesLow, high, operand.includesHigh));
}

QEResult<QERef<QESelection>> Loader::load(const QEStoredSelection& stored) const
{
    auto kind = static_cast<QESelection::Kind>(stored.kind);
    if (kind == QESelection::Kind::all || kind == QESelection::Kind::any) {
        auto selection = plat::makeObject<QESelection>(kind);
        for (const QEStoredSelection& child : stored.children)
            selection->add(TRY(load(child)));
        return selection;
    }
    auto comparison = static_cast<QEComparison>(stored.comparison);
    if (comparison < QEComparison::equal || comparison > QEComparison::isNotNull)
        return QEFail(qe::damagedSession);
    std::vector<plat::Variant> values;
    for (const QEStoredOperand& operand : stored.operands)
        values.push_back(TRY(load(operand)));
    const plat::Variant value = values.size() == 1 ? values.front() : plat::Variant(plat::SafeArray(std::move(values)));
    return plat::makeObject<QESelection>(TRY(load(stored.field)), comparison, value);
}

QEResult<QEQueryDefinition> Loader::load(const QEStoredQuery& stored)
{
    KTMemFile sessionFile(stored.session);
    TRY(m_session->read(sessionFile));
    for (const std::uint32_t id : stored.tables)
        m_definition.tables.push_back(TRY(find<QETable>(id)));
    if (m_definition.tables.empty())
        return QEFail(qe::damagedSession);

    QEQuery& query = *m_definition.query;
    query.getOptions().isDistinct = stored.isDistinct;
    for (const std::uint32_t id : stored.links)
        query.addLink(TRY(find<QETableLink>(id)));
    for (const QEStoredTerm& term : stored.results)
        query.addResultField(TRY(load(term)));
    for (const QEStoredTerm& term : stored.groups)
        query.addGroupField(TRY(load(term)));
    for (const QEStoredTerm& term : stored.sorts)
        query.addSort(TRY(load(term)), term.isDescending ? QESortOrder::descending : QESortOrder::ascending);
    if (!stored.selection.empty())
        query.setSelection(TRY(load(stored.selection.front())));
    return std::move(m_definition);
}

QEResult<QEQueryDefinition> QEQueryDefinition::fromText(std::u16string_view text, QERoot& root)
{
    std::string digits = KTString(text).toUtf8();
    std::vector<std::byte> bytes(digits.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        std::uint8_t byte = 0;
        if (std::from_chars(&digits[2 * i], &digits[2 * i + 2], byte, 16).ptr != &digits[2 * i + 2])
            return QEFail(qe::damagedSession);
        bytes[i] = std::byte {byte};
    }
    KTMemFile file(std::move(bytes));
    KTRecordArchive archive(file);
    QEStoredQuery stored;
    if (loadRecord(archive, stored).failed())
        return QEFail(qe::damagedSession);
    return Loader(root).load(stored);
}
