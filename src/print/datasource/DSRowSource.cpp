/*
 * Fills the database part of one record with row after row, either from a query or with made-up
 * values. QueryRows binds the columns to the record's memory once and then moves the rowset along,
 * while DummyRows draws its values from a random generator. Constant fields get their values
 * before the first row is fetched. After a successful fetchNextRow the caller can get the long
 * values of that row with fetchLongValues, but only until it fetches the next.
 */
#include "print/datasource/DSRowSource.h"

#include "data/reading/DBDatabaseQuery.h"
#include "data/reading/DBRowset.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/datasource.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/records/SRRecord.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

#include <random>

namespace {

bool isFetchedOnDemand(RDValueType type) { return isMemoType(type) || isBinaryType(type); }

// The query engine decodes the columns straight into the record.
class QueryRows final : public DSRowSource {
public:
    // m_columns and m_places run in parallel, so an index means the same field in both and in the
    // bound fields. The handling of long texts, memos and pictures relies on this.
    QueryRows(DBDatabaseDefinition& database, SRRecord& record)
        : m_record(record)
        , m_places(record.getLayout().getPlaces(SRPart::database))
        , m_rowset(database)
    {
        m_columns.reserve(m_places.size());
        for (const DSFieldPlace& place : m_places) {
            m_columns.push_back({place.field, place.offset, place.number});
            if (isFetchedOnDemand(place.type))
                m_onDemand.push_back(&place);
        }
    }

    KTCode open(DBDatabaseQuery& query, DBRunOptions options)
    {
        if (query.hasNothingToRead())
            return success;
        TRY(query.execute(m_columns, getImage(), m_rowset, options));
        m_fields = m_rowset.bindFieldColumns(m_columns, getImage());
        return success;
    }

    // Reads the field through a binding of its own into a local slot, so the record isn't touched.
    // It has to run before fetchNextRow moves the rowset off its first row.
    void fetchConstant(RDFieldDefinition& field, SRDataSourceRecord& constants)
    {
        if (m_rowset.isAtEnd())
            return constants.setValue(field, nullptr);
        const DBFieldPlace place {&field};
        RDValueBytes slot(largestSlotSize);
        std::uint8_t isPresent = 0;
        DBBoundFields column = m_rowset.bindFieldColumns({&place, 1}, slot.data());
        column.readFieldValues(&isPresent, &m_longTexts);
        // The column is bound to the old buffer, so the slot may be replaced only after the value
        // has been read.
        if (!m_longTexts.empty())
            slot = textToValueBytes(m_longTexts.front().text);
        constants.setValue(field, isPresent ? slot.data() : nullptr);
    }

    KTResult<bool> fetchNextRow() override
    {
        // The first call must not move, or the first row would be lost. With two rows, the first
        // call reads row 1, the second moves to row 2, the third moves to the end and returns
        // false, and further calls return false without moving.
        if (std::exchange(m_hasStarted, true) && !m_rowset.isAtEnd())
            TRY(m_rowset.moveNext());
        if (m_rowset.isAtEnd())
            return false;
        m_record.beginRow();
        m_fields.readFieldValues(reinterpret_cast<std::uint8_t*>(getImage()), &m_longTexts);
        // The place of a long text points into m_columns, so its distance from the start is the
        // index of the field: three entries in means m_places[3].
        for (const DBLongText& longText : m_longTexts)
            setText(m_places[static_cast<std::size_t>(longText.place - m_columns.data())], longText.text);
        // The bits at the start of the image tell which fields have a value. Clearing these makes
        // the memos and pictures null until fetchLongValues sets them.
        for (const DSFieldPlace* place : m_onDemand)
            clearBit(getImage(), place->number);
        return true;
    }

    void fetchLongValues() override
    {
        // A null memo or an empty picture isn't stored, and the field stays null because
        // fetchNextRow has cleared its bit.
        for (const DSFieldPlace* place : m_onDemand) {
            auto index = static_cast<std::size_t>(place - m_places.data());
            if (isMemoType(place->type)) {
                if (std::optional<KTString> text = m_fields.readMemoValue(index))
                    m_record.setValue(*place, text->c_str());
            } else if (const std::span<const std::byte> bytes = m_fields.readBlobValue(index); !bytes.empty()) {
                m_record.setBytes(*place, bytes);
            }
        }
    }

    std::uint32_t getRowCount() const override { return m_rowset.getRowCount(); }

private:
    std::byte* getImage() { return m_record.getPart(SRPart::database).data(); }

    void setText(const DSFieldPlace& place, std::u16string_view text)
    {
        // The view needn't end in a 0, but setValue gets a bare pointer, so the text is copied
        // into a string that has one.
        m_text = text;
        m_record.setValue(place, m_text.c_str());
    }

    SRRecord& m_record;
    std::span<const DSFieldPlace> m_places;
    std::vector<DBFieldPlace> m_columns; // in the same order
    std::vector<const DSFieldPlace*> m_onDemand;
    DBRowset m_rowset;
    DBBoundFields m_fields;
    std::vector<DBLongText> m_longTexts;
    std::u16string m_text; // a long text with its terminating 0
    bool m_hasStarted = false; // a new rowset is on its first row already
};

class DummyRows final : public DSRowSource {
public:
    static constexpr std::uint32_t rowCount = 10;

    explicit DummyRows(SRRecord& record)
        : m_record(record)
    {
    }

    // `index` chooses the list that the field's texts come from.
    RDValueBytes makeValue(RDValueType type, std::size_t index)
    {
        constexpr std::int32_t secondsPerDay = 86400;
        auto makeDate = [&] { return GetTodayDate() - draw(256); };
        // The draw adds up to 32767 seconds, and the remainder keeps the result within a day:
        // 80000 + 10000 is 90000, which becomes 3600.
        auto makeTime = [&] { return (GetThisTime() + draw()) % secondsPerDay; };
        using enum RDValueType;
        switch (type) {
        case int8s:
            return toValueBytes(static_cast<std::int8_t>(draw(128)));
        case int8u:
            return toValueBytes(static_cast<std::uint8_t>(draw(256)));
        case int16s:
        case int16u:
            // A draw is at most 32767 here, which fits the signed and the unsigned type.
            return toValueBytes(static_cast<std::int16_t>(draw()));
        case int32s:
        case int32u:
            return toValueBytes(draw());
        case number:
        case currency:
            return toValueBytes(static_cast<double>(draw()));
        case boolean:
            return toValueBytes(static_cast<std::int16_t>(draw(2)));
        case date:
            return toValueBytes(makeDate());
        case time:
            return toValueBytes(makeTime());
        case dateTime:
            return toValueBytes(std::array {makeDate(), makeTime()});
        case string:
            // There are nine lists, so index 10 draws from list 1.
            return drawText(wordLists[index % std::size(wordLists)]);
        case transientMemo:
        case persistentMemo:
            return drawText(codes::dummyMemos);
        default:
            // Callers take empty bytes as no value: a row skips the field, and a constant is set
            // to null.
            return {};
        }
    }

    KTResult<bool> fetchNextRow() override
    {
        if (m_rowsMade == rowCount)
            return false;
        ++m_rowsMade;
        m_record.beginRow();
        for (const DSFieldPlace& place : m_record.getLayout().getPlaces(SRPart::database)) {
            if (RDValueBytes value = makeValue(place.type, place.number); !value.empty())
                m_record.setValue(place, value.data());
        }
        return true;
    }

    void fetchLongValues() override { }
    std::uint32_t getRowCount() const override { return rowCount; }

private:
    static constexpr KTCode wordLists[] = {codes::dummyColours, codes::dummyDays, codes::dummyReportKinds,
        codes::dummyObjectKinds, codes::dummyValueTypes, codes::dummyChartKinds, codes::dummyChartTitles,
        codes::dummyBorderStyles, codes::dummyFontProperties};

    // Returns 0 to choices - 1, so choices must not be 0.
    std::int32_t draw(std::uint32_t choices = 0x8000) { return static_cast<std::int32_t>(m_random() % choices); }

    // The texts of a list are separated by "|".
    RDValueBytes drawText(KTCode list)
    {
        const KTString texts = KTString::fromStringTable(list);
        std::u16string_view rest = texts.view();
        // A list with n separators has n + 1 texts. For "Red|Green|Blue", draw(3) gives 0, 1 or 2.
        // With 1, "Red|" is cut off and the text up to the next separator is "Green". With 2, no
        // separator is left, find returns npos and substr takes all of "Blue".
        for (auto skipped = draw(static_cast<std::uint32_t>(std::ranges::count(rest, u'|')) + 1); skipped > 0;
             --skipped)
            rest.remove_prefix(rest.find(u'|') + 1);
        return textToValueBytes(rest.substr(0, rest.find(u'|')));
    }

    SRRecord& m_record;
    std::minstd_rand m_random; // the same rows each time
    std::uint32_t m_rowsMade = 0;
};

} // namespace

KTResult<std::unique_ptr<DSRowSource>> DSRowSource::openQuery(DBDatabaseQuery& query, DBRunOptions options,
    SRRecord& record, std::span<RDFieldDefinition* const> constantFields, SRDataSourceRecord& constants)
{
    auto rows = std::make_unique<QueryRows>(query.getDefinition(), record);
    TRY(rows->open(query, options));
    for (RDFieldDefinition* field : constantFields)
        rows->fetchConstant(*field, constants);
    return rows;
}

std::unique_ptr<DSRowSource> DSRowSource::makeDummyRows(
    SRRecord& record, std::span<RDFieldDefinition* const> constantFields, SRDataSourceRecord& constants)
{
    auto rows = std::make_unique<DummyRows>(record);
    // The constants draw from the same generator before the rows do, so adding one can change the
    // rows that follow. Their position in the list takes the part of the place number in choosing
    // the words.
    for (std::size_t index = 0; index < constantFields.size(); ++index) {
        RDValueBytes value = rows->makeValue(constantFields[index]->getValueType(), index);
        constants.setValue(*constantFields[index], value.empty() ? nullptr : value.data());
    }
    return rows;
}
