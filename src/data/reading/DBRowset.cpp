#include "data/reading/DBRowset.h"

#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/DBValues.h"
#include "data/reading/DBDebugFile.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "query/QEFieldSet.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// --- The rows

DBRowset::DBRowset(DBDatabaseDefinition& definition)
    : m_definition(definition)
    , m_guard(definition)
{
}

DBRowset::~DBRowset() = default;

void DBRowset::setEngineRowset(QERef<QERowset> rowset)
{
    m_rowset = std::move(rowset);
    if (getQueryEngineDebugSwitches().writesRowset) {
        m_log = std::make_unique<DBDebugFile>(u"qerowset");
        logRow();
    }
}

void DBRowset::logRow() const
{
    if (isAtEnd())
        return;
    m_log->open(u"row");
    for (const QERowsetColumn* column : m_rowset->getColumns())
        m_log->add(column->isNull() ? u"null" : u"value", column->getText());
    m_log->close(u"row");
}

KTCode DBRowset::moveNext()
{
    if (!m_rowset)
        return success;
    if (const QECode code = m_rowset->moveNext(); code.failed()) [[unlikely]]
        return code == qe::cancelled ? KTRStoreError(codes::userCancelled)
                                     : KTRStoreError(codes::retrieveDataFailed, mapped(code));
    if (m_log) [[unlikely]]
        logRow();
    return success;
}

std::uint32_t DBRowset::getRowCount() const
{
    return m_rowset ? static_cast<std::uint32_t>(std::clamp<std::int64_t>(m_rowset->getRowCount(), 0, UINT32_MAX)) : 0;
}

KTResult<QERowsetColumn*> DBRowset::findFieldColumn(const RDFieldDefinition& field) const
{
    QERef<QEField> engineField = TRY(m_definition.getEngineField(field));
    // A search by name could find another table's column, or another summary of the same one.
    auto columns = m_rowset ? m_rowset->getColumns() : std::span<QERowsetColumn* const>();
    auto found = std::ranges::find(columns, engineField.get(), &QERowsetColumn::getField);
    if (found == columns.end())
        found =
            std::ranges::find_if(columns, [&](auto* each) { return QEIsSameField(*each->getField(), *engineField); });
    if (found == columns.end())
        return KTRStoreError(codes::rowsetColumnNotFound);
    return *found;
}

// --- Binding

QEBinding makeBinding(const DBFieldPlace& place, std::byte* record)
{
    const RDFieldDefinition& field = *place.field;
    return {
        .place = record + place.offset,
        .size = getSlotSize(field.getValueType(), field.getValueSize()),
        .type = valueTypeToEngineType(field.getValueType()),
    };
}

DBBoundFields DBRowset::bindFieldColumns(std::span<const DBFieldPlace> places, std::byte* record) const
{
    using Reading = DBBoundFields::Reading;
    DBBoundFields fields;
    fields.m_yearShift = getYearShiftInDays();
    fields.m_trimsTexts = trimsTrailingSpace();
    fields.m_items.reserve(places.size());
    for (const DBFieldPlace& place : places) {
        KTResult<QERowsetColumn*> found = findFieldColumn(*place.field);
        if (found.failed())
            KTRIgnoreError();
        QERowsetColumn* column = found.failed() ? nullptr : *found;
        QEBinding slot = makeBinding(place, record);
        const RDValueType type = place.field->getValueType();
        const bool isText = type == RDValueType::string;

        Reading reading = isText ? Reading::text : Reading::copied;
        if (isMemoType(type) || isBinaryType(type))
            reading = Reading::onDemand;
        else if (!column)
            reading = Reading::missing;
        else if (isText && mayHoldMoments(*column->getField()))
            reading = Reading::momentAsText;
        else if (column->isDirect() && column->getBoundPlace() == slot.place)
            reading = isText ? Reading::directText : Reading::direct;
        fields.m_items.push_back({&place, column, std::move(slot), reading, place.field->getValueSize()});
    }
    return fields;
}

// --- Reading a row

void DBBoundFields::readFieldValues(std::uint8_t* presenceBits, std::vector<DBLongText>* longTexts)
{
    if (longTexts)
        longTexts->clear();
    for (Item& item : m_items) {
        const bool hasValue = read(item, longTexts);
        if (!hasValue)
            std::memset(item.slot.place, 0, item.slot.size);
        else if (m_yearShift != 0) [[unlikely]]
            shiftDate(item);
        if (presenceBits) {
            const std::uint32_t bit = item.place->presenceBit;
            std::uint8_t& bits = presenceBits[bit / 8];
            bits = static_cast<std::uint8_t>((bits & ~(1U << bit % 8)) | unsigned {hasValue} << bit % 8);
        }
    }
}

void DBBoundFields::trim(std::u16string_view& text) const
{
    while (m_trimsTexts && text.ends_with(u' '))
        text.remove_suffix(1);
}

// Returns whether the field has a value.
bool DBBoundFields::read(Item& item, std::vector<DBLongText>* longTexts)
{
    switch (item.reading) {
    case Reading::direct:
        return !item.column->isNull();
    case Reading::copied:
        return item.column->copyTo(item.slot);
    case Reading::directText:
        return !item.column->isNull() && (!isCut(item) || readText(item, longTexts));
    case Reading::text:
        return readText(item, longTexts);
    case Reading::momentAsText:
        return item.column->getMoment() ? readMomentAsText(item) : readText(item, longTexts);
    case Reading::onDemand:
        return true;
    case Reading::missing:
        break;
    }
    return false;
}

// Returns the length that the text had before.
std::size_t DBBoundFields::trimInPlace(const QEBinding& slot) const
{
    auto* bytes = static_cast<std::byte*>(slot.place);
    // The units may be unaligned.
    auto unitAt = [bytes](std::size_t index) { return readValue<char16_t>({bytes + index * 2, 2}); };
    std::size_t length = 0;
    while (unitAt(length) != 0)
        ++length;
    for (std::size_t end = length; m_trimsTexts && end > 0 && unitAt(end - 1) == u' '; --end)
        std::memset(bytes + (end - 1) * 2, 0, 2);
    return length;
}

// Trims the text in the slot, and returns whether that may be only the beginning of the column's. A column of SQLite
// holds longer texts than it declares, and servers count characters, of which some take two units.
bool DBBoundFields::isCut(const Item& item) const
{
    const std::size_t room = item.slot.size / sizeof(char16_t) - 1;
    return trimInPlace(item.slot) + 1 >= room // A cut keeps no half of a surrogate pair.
        && !item.column->isTextWithin(room);
}

// Most texts of a wide column are short, so each is first copied to its slot, and again only if it may have been cut.
bool DBBoundFields::readText(Item& item, std::vector<DBLongText>* longTexts)
{
    if (!item.column->copyTo(item.slot))
        return false;
    if (!isCut(item) || !longTexts)
        return true;

    item.longText = item.column->getText();
    std::u16string_view text = item.longText;
    if (item.valueSize < mostTextBytes) // otherwise the column has no limit
        text = KTUTF16SafeLeft(text, item.valueSize - sizeof(char16_t)); // as many characters of two units each
    trim(text);
    if (text.size() >= item.slot.size / sizeof(char16_t)) {
        constexpr std::int32_t notStoredYet = -1;
        auto* bytes = static_cast<std::byte*>(item.slot.place);
        std::memset(bytes, 0, item.slot.size);
        if (item.slot.size >= largestSlotSize)
            std::memcpy(bytes + sizeof(char16_t), &notStoredYet, sizeof notStoredYet);
        longTexts->push_back({item.place, text});
    }
    return true;
}

bool DBBoundFields::readMomentAsText(const Item& item) const
{
    std::optional<QEMoment> moment = item.column->getMoment();
    if (!moment || moment->date == noDate)
        return false;
    char16_t text[momentTextLength];
    writeMomentText(*moment, text);
    std::memset(item.slot.place, 0, item.slot.size);
    if (item.slot.size > sizeof(char16_t))
        std::memcpy(item.slot.place, text, std::min(sizeof text, item.slot.size - sizeof(char16_t)));
    return true;
}

void DBBoundFields::shiftDate(const Item& item) const
{
    if (item.slot.type != QEType::date && item.slot.type != QEType::dateTime)
        return;
    // It is copied anew, because a row may be read twice.
    item.column->copyTo(item.slot);
    KTDate date = readValue<KTDate>({static_cast<const std::byte*>(item.slot.place), sizeof date}) - m_yearShift;
    std::memcpy(item.slot.place, &date, sizeof date);
}

std::optional<KTString> DBBoundFields::readMemoValue(std::size_t index) const
{
    const QERowsetColumn* column = m_items[index].column;
    if (!column || column->isNull())
        return std::nullopt;
    KTString whole = column->getText();
    std::u16string_view text = whole;
    trim(text);
    return text.size() == whole.view().size() ? std::move(whole) : KTString(text);
}

std::span<const std::byte> DBBoundFields::readBlobValue(std::size_t index) const
{
    const QERowsetColumn* column = m_items[index].column;
    return column ? column->getBytes() : std::span<const std::byte>();
}
