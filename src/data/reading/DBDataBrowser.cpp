/*
 * Reads rows of a few report fields straight from the database, outside a normal run of the
 * report. The calls have an order: addField for each column, then open, then fetchNext before
 * getValue. The columns share one record buffer, in which addField reserves a slot per field and
 * which open binds to the rowset; presence bits tell which slots hold a value in the current row.
 */
#include "data/reading/DBDataBrowser.h"

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/pictures/Picture.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

DBDataBrowser::DBDataBrowser(DBDatabaseDefinition& database, Options options)
    : m_database(database)
    , m_options(options)
{
}

KTCode DBDataBrowser::addField(const RDFieldDefinition& field)
{
    // Once a rowset exists its columns are bound to addresses in the record buffer, and another
    // field could make that buffer move.
    if (m_rowset || (!isA<RDDatabaseFieldDefinition>(field) && !isA<RDSQLExpressionFieldDefinition>(field)))
        return KTRStoreError(codes::notSupported);
    constexpr std::size_t alignment = alignof(double);
    m_places.push_back(
        {&field, static_cast<std::uint32_t>(m_record.size()), static_cast<std::uint32_t>(m_places.size())});
    // The size is rounded up so that the next slot starts aligned, with at least one spare byte.
    // With an alignment of 8, a slot of 5 bytes takes 8 and one of 8 bytes takes 16.
    m_record.resize(
        m_record.size() + (getSlotSize(field.getValueType(), field.getValueSize()) / alignment + 1) * alignment);
    m_presenceBits.resize(m_places.size() / 8 + 1);
    return success;
}

KTCode DBDataBrowser::open()
{
    if (m_places.empty())
        return KTRStoreError(codes::notSupported);
    DBDatabaseQuery query(m_database);
    if (m_database.getOwner().isCancelled()) // The new query has cleared a request that came just before it.
        return KTRStoreError(codes::userCancelled);
    TRY(query.open());
    for (const DBFieldPlace& place : m_places)
        TRY(query.addResultField(*place.field));
    TRY(query.addTablesAndLinks());
    for (const RDDatabaseParameter& parameter : TRY(m_database.getParameters())) {
        if (const DSPromptingVarValue* value = findCurrentParameterValue(m_database, parameter.name))
            TRY(query.setParameterValue(*value));
    }
    // The caller's values are set after the report's current ones, so that they come last for a
    // parameter that has both.
    for (const DSPromptingVarValue* value : m_options.parameterValues)
        TRY(query.setParameterValue(*value));
    // Sorting goes by the field that was added first, so callers that want order must add that one
    // before the others.
    if (m_options.isSorted)
        TRY(query.addSortField(*m_places.front().field, QESortOrder::ascending));
    TRY(query.setSelectionFilter(m_options.selection));
    query.getEngineQuery()->getOptions() = {.maximumRows = m_options.maximumRows,
        .isDistinct = m_options.isDistinct,
        .isExact = m_options.isSorted || m_options.selection,
        .cancellation = &m_database.getCancellation()};

    m_hasRead = false;
    // The old bindings belong to the previous rowset, which emplace destroys, so they are dropped
    // first.
    m_fields = {};
    TRY(query.execute(m_places, m_record.data(), m_rowset.emplace(m_database), {}));
    m_fields = m_rowset->bindFieldColumns(m_places, m_record.data());
    return success;
}

KTResult<bool> DBDataBrowser::fetchNext()
{
    if (!m_rowset)
        return KTRStoreError(codes::notSupported);
    // The rowset already stands on its first row after open. The first call therefore doesn't
    // move, or that row would be lost.
    if (std::exchange(m_hasRead, true))
        TRY(m_rowset->moveNext());
    if (m_rowset->isAtEnd())
        return false;
    m_fields.readFieldValues(m_presenceBits.data(), &m_longTexts);
    return true;
}

// Columns count from 0 in the order of addField, and the index must be in range. The result is
// empty for null. It may point into the record or into m_text, so callers must copy it before they
// fetch the next row or ask for another text.
std::span<const std::byte> DBDataBrowser::getValue(std::size_t column)
{
    const DBFieldPlace& place = m_places[column];
    const RDValueType type = place.field->getValueType();
    if (isBinaryType(type))
        return m_fields.readBlobValue(column);
    // Column 10 has its bit in byte 1 at position 2. Blobs have been handled above and don't
    // depend on this bit.
    if (!(m_presenceBits[column / 8] >> column % 8 & 1))
        return {};
    const std::span<const std::byte> slot = std::span(m_record).subspan(
        place.offset, getSlotSize(place.field->getValueType(), place.field->getValueSize()));
    if (!isTextType(type))
        return slot;
    // A text kept apart from the record goes before whatever the slot holds.
    if (const auto longText = std::ranges::find(m_longTexts, &place, &DBLongText::place); longText != m_longTexts.end())
        return m_text = textToValueBytes(longText->text);
    std::optional<KTString> text = type == RDValueType::string ? readText(slot) : m_fields.readMemoValue(column);
    m_text = text ? textToValueBytes(*text) : RDValueBytes();
    return m_text;
}

static KTResult<RDValueBytes> readFirstPicture(DBDataBrowser& browser, const RDFieldDefinition& field)
{
    TRY(browser.addField(field));
    TRY(browser.open());
    while (TRY(browser.fetchNext())) {
        // The first value that loads as a picture wins. It is copied because the span refers to
        // memory of the browser.
        if (const std::span<const std::byte> value = browser.getValue(0); plat::Picture::load(value))
            return RDValueBytes(value.begin(), value.end());
    }
    return RDValueBytes();
}

RDValueBytes findSamplePicture(DBDatabaseDefinition& database, const RDFieldDefinition& field)
{
    constexpr std::uint32_t rowsToTry = 100;
    if (field.getValueType() != RDValueType::blob)
        return {};
    DBDataBrowser browser(database, {.maximumRows = rowsToTry});
    KTResult<RDValueBytes> picture = readFirstPicture(browser, field);
    // A sample is optional, so an error gives the same empty result as a column without pictures
    // in the rows tried.
    if (picture.succeeded())
        return picture.take();
    KTRIgnoreError();
    return {};
}
