// The stored form of a value grid is a table. A chart's table has the labels in its first row and column. A map's table
// has a row for each group and no labels, which are in a record of their own.

#include "charts/valuegrid/DSValueGridRecordType.h"
#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/locale/CodePages.h"
#include "platform/locale/Locale.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/map/RDMapObject.h"

using Index = DSGridValueBase::Index;
using Type = DSValueGridRecordType;

namespace {

using Colours = std::map<std::uint32_t, DSGridColour>;

// Values are counted in units of 16 bits, so a number takes four of them.
constexpr std::uint16_t unitsOfNumber = sizeof(double) / sizeof(char16_t);

// A record without fields, which marks the start or the end of a part of the grid.
constexpr KTRecordLayout emptyRecord(Type type, std::uint16_t level = 0)
{
    return {.type = type, .version = valueGridVersion, .level = level, .stopType = Type::endOfGrid};
}

KTCode findRecord(KTRecordArchive& archive, Type type)
{
    std::uint16_t version = valueGridVersion;
    std::uint32_t length = 0;
    return archive.loadNextRecordHeader(type, version, Type::endOfGrid, length);
}

// The short form of colours, which older readers know, has no priorities.
enum class Form { brief, full };

// Writes the count, then the place, the colour and, in the full form, the priority of each entry.
// The brief form cuts the place to 16 bits. That loses nothing for rows and columns, whose keys
// come from toHeaderKey; cell keys need all 32 bits and are stored in the full form alone.
KTCode storeColours(KTRecordArchive& archive, const Colours& colours, Form form)
{
    TRY(storeCount(archive, colours.size(), UINT16_MAX));
    for (auto [place, colour] : colours) {
        TRY(form == Form::full ? archive.store(place) : archive.store(static_cast<std::uint16_t>(place)));
        TRY(archive.store(colour.colour));
        if (form == Form::full)
            TRY(archive.store(colour.priority));
    }
    return success;
}

KTCode loadColours(KTRecordArchive& archive, Colours& colours, Form form)
{
    // A record that ends here has no such list, which is no error: the colours read so far stay.
    if (archive.getNBytesLeftInRecord() == 0)
        return success;
    std::uint16_t count = 0;
    TRY(archive.load(count));
    for (; count > 0; --count) {
        std::uint32_t place = 0;
        DSGridColour colour;
        TRY(form == Form::full ? archive.load(place) : loadValue<std::uint16_t>(archive, place));
        TRY(archive.load(colour.colour));
        if (form == Form::full)
            TRY(archive.load(colour.priority));
        // The full list comes after the brief one and overwrites the same places, which adds the
        // priorities.
        colours[place] = colour;
    }
    return success;
}

// An existing value is a true, its type, its count of units and the units. A missing one is a
// single false. loadEntry reads them in this order.
KTCode storeGridValue(KTRecordArchive& archive, RDValueType type, const void* units, std::size_t count)
{
    TRY(archive.store(true));
    TRY(archive.storeEnum(type));
    TRY(storeCount(archive, count, UINT16_MAX));
    return archive.storeBlock(units, count * sizeof(char16_t));
}

} // namespace

class DSValueGridStorage {
public:
    static KTCode store(KTRecordArchive&, const DSGridValueBase&);
    static KTCode load(KTRecordArchive&, DSGridValueBase&);
    static KTCode storeLabels(KTRecordArchive&, const DSGridValueBase&);
    static KTCode loadLabels(KTRecordArchive&, DSGridValueBase&);

private:
    using Headers = DSGridValueBase::Headers;
    // These count the entries of the table and not of the grid: a chart's include the row and
    // column of labels, and a map's are exchanged. The single layer is what remains when a record
    // has no count of layers.
    struct Size {
        std::uint16_t rows = 0;
        std::uint16_t columns = 0;
        std::uint16_t layers = 1;
    };
    // The place in the grid that an entry of the table stands for. A label has `whole` as one of its indexes.
    struct Entry {
        Index row;
        Index column;
        std::uint16_t layer;
    };

    // Goes through the table layer by layer and row by row, and stops at the first failure.
    // Storing and loading both use it, so an entry's place follows from the order alone and isn't
    // stored.
    template <typename Visit>
    static KTCode forEachEntry(const DSGridValueBase&, Size, Visit);
    static KTCode storeEntry(KTRecordArchive&, const DSGridValueBase&, Entry);
    static KTCode loadEntry(KTRecordArchive&, DSGridValueBase&, Entry);
    static KTCode storeValues(KTRecordArchive&, const DSGridValueBase&, Size);
    static KTCode loadValues(KTRecordArchive&, DSGridValueBase&, Size);
    static KTCode loadHeaderValues(KTRecordArchive&, Headers&);
};

template <typename Visit>
KTCode DSValueGridStorage::forEachEntry(const DSGridValueBase& grid, Size size, Visit visit)
{
    // Without columns there is nothing to visit, yet up to 65535 layers of 65535 rows would be
    // stepped through. The check of the length in loadValues lets such a table pass, since its
    // product is 0.
    for (std::uint16_t layer = 0; layer < size.layers && size.columns > 0; ++layer) {
        for (Index i = 0; i < size.rows; ++i) {
            // A chart's table is one ahead of the grid: i = 0 and j = 3 stand for the label of
            // column 2, and i = 0 and j = 0 for the corner, with -1 for both. A map's table is
            // turned round: i = 1 and j = 4 stand for row 4 of column 1.
            for (Index j = 0; j < size.columns; ++j)
                TRY(visit(grid.isMapGrid() ? Entry {j, i, layer} : Entry {i - 1, j - 1, layer}));
        }
    }
    return success;
}

// --- Storing

KTCode DSValueGridStorage::storeEntry(KTRecordArchive& archive, const DSGridValueBase& grid, Entry entry)
{
    // One negative index, and not both, marks a label, which is stored with the first layer. The
    // corner and the label places of further layers go on to getValue, which finds nothing at a
    // negative index, so they become a single false.
    if (entry.layer == 0 && (entry.row < 0) != (entry.column < 0)) {
        const KTString label = entry.row < 0 ? grid.getColumnLabel(entry.column) : grid.getRowLabel(entry.row);
        return storeGridValue(archive, RDValueType::string, label.c_str(), label.view().size());
    }
    std::optional<double> number = grid.getValue(entry.row, entry.column, entry.layer);
    return number ? storeGridValue(archive, RDValueType::number, &*number, unitsOfNumber) : archive.store(false);
}

KTCode DSValueGridStorage::storeValues(KTRecordArchive& archive, const DSGridValueBase& grid, Size size)
{
    TRY(archive.startRecord(Type::values, valueGridVersion, 4));
    TRY(forEachEntry(grid, size, [&](Entry entry) { return storeEntry(archive, grid, entry); }));
    TRY(archive.store(grid.m_locale));
    for (const Headers* headers : {&grid.m_columns, &grid.m_rows}) {
        // The values behind the labels let refreshLabelsForLocale make the labels anew after
        // loading. A count of 0 stands for an axis that has none to offer, and then no field
        // follows.
        const std::size_t count = grid.hasStorableValues(*headers) ? headers->values.size() : 0;
        TRY(storeCount(archive, count, UINT16_MAX));
        if (count == 0)
            continue;
        TRY(storeFieldRef(archive, headers->field.get()));
        for (const DSGridHeaderValue& value : headers->values)
            TRY(storeValueOfType(archive, value.type, value.bytes));
    }
    return archive.endRecord();
}

// Columns come before rows, as loadLabels expects them.
KTCode DSValueGridStorage::storeLabels(KTRecordArchive& archive, const DSGridValueBase& grid)
{
    TRY(archive.startRecord(Type::mapGrid, valueGridVersion, 4));
    TRY(storeValue<std::uint32_t>(archive, grid.m_columns.labels));
    TRY(storeValue<std::uint32_t>(archive, grid.m_rows.labels));
    return archive.endRecord();
}

KTCode DSValueGridStorage::store(KTRecordArchive& archive, const DSGridValueBase& grid)
{
    // Cutting to 16 bits is harmless after isStorable, which storeGrid asks first: it allows at
    // most 65534 rows or columns, so even with one added for the labels they fit.
    auto narrow = [](auto count) { return static_cast<std::uint16_t>(count); };
    Size size {narrow(grid.getNRows() + 1), narrow(grid.getNColumns() + 1), narrow(grid.m_layers.size())};
    // The groups are the grid's columns and become the rows of the table. Each count is at least
    // 1, so an empty map still stores one entry, a false.
    if (grid.isMapGrid())
        size = {narrow(std::max(grid.getNColumns(), 1)), narrow(std::max(grid.getNRows(), 1)), size.layers};

    TRY(archive.startRecord(Type::grid, valueGridVersion, 1));
    for (const std::uint16_t count : {size.rows, size.columns, size.layers})
        TRY(archive.store(count));
    // Both lists in the brief form come before both in the full form. load relies on this order.
    for (const Form form : {Form::brief, Form::full}) {
        TRY(storeColours(archive, grid.m_columns.colours, form));
        TRY(storeColours(archive, grid.m_rows.colours, form));
    }
    TRY(storeColours(archive, grid.m_cellColours, Form::full));
    TRY(archive.endRecord());
    return storeValues(archive, grid, size);
}

bool DSGridValueBase::isStorable() const
{
    constexpr std::uint64_t mostEntries = 1 << 26; // their record has a length of 32 bits
    // The size has to stay below the limit, and not just reach it, because a chart's table adds a
    // row and a column. Labels are limited too, as their count of units is stored in 16 bits.
    auto fits = [](const Headers& headers) {
        return headers.size() < UINT16_MAX && headers.colours.size() <= UINT16_MAX
            && std::ranges::all_of(
                headers.labels, [](const KTString& label) { return label.getCharCount() <= UINT16_MAX; });
    };
    return fits(m_rows) && fits(m_columns) && m_cellColours.size() <= UINT16_MAX && m_layers.size() <= UINT16_MAX
        && m_rows.labels.size() * m_columns.labels.size() * m_layers.size() <= mostEntries;
}

// Writes the labels of a map or the start of a chart grid, then the end of that part, the table,
// the key and the end of the grid. createValueGridFromArchive reads them in the same order, so a
// change here needs one there. The limits are checked before the first record is started.
KTCode DSGridValueBase::storeGrid(KTRecordArchive& archive, DSGridKey::DataSources sources) const
{
    if (!isStorable())
        return KTRStoreError(codes::notSupported);
    TRY(isMapGrid() ? DSValueGridStorage::storeLabels(archive, *this)
                    : storeRecord(archive, emptyRecord(Type::chartGrid, 4), nullptr));
    TRY(storeRecord(archive, emptyRecord(isMapGrid() ? Type::endOfMapGrid : Type::endOfChartGrid), nullptr));
    TRY(DSValueGridStorage::store(archive, *this));
    TRY(key.store(archive, sources));
    return storeRecord(archive, emptyRecord(Type::endOfGrid), nullptr);
}

// --- Loading

// Reads the units of a value. Those of older data are counted in bytes.
static KTResult<std::u16string> loadUnits(KTRecordArchive& archive, RDValueType type)
{
    std::uint16_t count = 0;
    TRY(archive.loadCount(count, archive.hasNarrowSavedTexts ? 1 : sizeof(char16_t)));
    // Narrow texts have one byte for each character and are converted. Other narrow data is copied
    // as bytes below.
    if (archive.hasNarrowSavedTexts && type == RDValueType::string) {
        std::string text(count, '\0');
        TRY(archive.loadBlock(text.data(), count));
        return plat::fromNarrow(text);
    }
    const std::size_t bytes = archive.hasNarrowSavedTexts ? count : count * sizeof(char16_t);
    // Rounds up to whole units: the 8 bytes of an older number make 4 units, the length that
    // loadEntry asks for, and 5 bytes make 3.
    std::u16string units((bytes + 1) / sizeof(char16_t), u'\0');
    TRY(archive.loadBlock(units.data(), bytes));
    return units;
}

// Values of other kinds can't be drawn, and are passed over.
KTCode DSValueGridStorage::loadEntry(KTRecordArchive& archive, DSGridValueBase& grid, Entry entry)
{
    bool isThere = false;
    TRY(archive.load(isThere));
    if (!isThere)
        return success;
    RDValueType type {};
    TRY(archive.loadEnum(type));
    const std::u16string units = TRY(loadUnits(archive, type));
    // The units are already read, so a value that is passed over doesn't shift the entries after
    // it. addNumber adds to what a cell holds, but here each cell is visited once and just takes
    // the number. A number in the place of a label has a negative index and is ignored there.
    if (type == RDValueType::number && units.size() == unitsOfNumber)
        grid.addNumber(entry.row, entry.column, readValue<double>(std::as_bytes(std::span(units))), entry.layer);
    else if (type == RDValueType::string && entry.layer == 0 && entry.row < 0)
        grid.setColumnLabel(entry.column, units);
    else if (type == RDValueType::string && entry.layer == 0 && entry.column < 0)
        grid.setRowLabel(entry.row, units);
    return success;
}

KTCode DSValueGridStorage::loadHeaderValues(KTRecordArchive& archive, Headers& headers)
{
    std::uint16_t count = 0;
    TRY(archive.loadCount(count, sizeof(std::uint32_t)));
    if (count == 0)
        return success;
    RDFieldHold<> field;
    TRY(loadFieldRef(archive, field, &isA<RDFieldDefinition>));
    // Without the field the type of the values is unknown, and they can't be read.
    if (!field)
        return KTRStoreError(codes::notSupported);
    headers.field.set(field.get());
    // The field gives the type of all the values. This works because hasStorableValues lets values
    // be stored only if each has the type of its field.
    for (const RDValueType type = field->getValueType(); count > 0; --count)
        headers.values.push_back({type, TRY(loadValueOfType(archive, type))});
    return success;
}

KTCode DSValueGridStorage::loadValues(KTRecordArchive& archive, DSGridValueBase& grid, Size size)
{
    TRY(findRecord(archive, Type::values));
    // Counting two bytes for each entry refuses a table that claims more than its record holds,
    // before rows and columns are made for it. The product is taken in 64 bits, since three counts
    // of 16 bits can exceed 32.
    if (std::uint64_t {size.rows} * size.columns * size.layers * sizeof(std::int16_t) > archive.getNBytesLeftInRecord())
        return KTRStoreError(codes::endOfFile);
    if (!grid.isMapGrid()) {
        // Rows and columns at the end may have neither label nor number, and would be lost without
        // this. A table of 4 rows has the labels and rows 0 to 2, so the last index is 4 - 2.
        // Counts of 0 and 1 give a negative index, which include leaves alone. A map already has
        // its rows and columns from loadLabels.
        grid.m_rows.include(size.rows - 2);
        grid.m_columns.include(size.columns - 2);
    }
    TRY(forEachEntry(grid, size, [&](Entry entry) { return loadEntry(archive, grid, entry); }));
    // The locale and the values of the labels may be absent. The grid then keeps the user's
    // locale, which its constructor set.
    if (archive.getNBytesLeftInRecord() > 0) {
        TRY(archive.load(grid.m_locale));
        grid.m_isLocaleChanged = grid.m_locale != plat::getUserLocale();
        TRY(loadHeaderValues(archive, grid.m_columns));
        TRY(loadHeaderValues(archive, grid.m_rows));
    }
    return archive.skipRestOfRecord();
}

// Expects the header of the record to be read already, as createValueGridFromArchive does to learn
// the type. It also leaves the rest of the record to the caller.
KTCode DSValueGridStorage::loadLabels(KTRecordArchive& archive, DSGridValueBase& grid)
{
    for (Headers* headers : {&grid.m_columns, &grid.m_rows}) {
        std::vector<KTString> labels;
        TRY(loadValue<std::uint32_t>(archive, labels));
        // Setting the label at the current size appends it, so equal labels keep separate rows or
        // columns.
        for (KTString& label : labels)
            headers->setLabel(headers->size(), std::move(label));
    }
    return success;
}

KTCode DSValueGridStorage::load(KTRecordArchive& archive, DSGridValueBase& grid)
{
    Size size;
    TRY(findRecord(archive, Type::grid));
    TRY(archive.load(size.rows));
    TRY(archive.load(size.columns));
    // A record that ends after the two counts leaves the grid with a single layer.
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(archive.load(size.layers));
    for (const Form form : {Form::brief, Form::full}) {
        TRY(loadColours(archive, grid.m_columns.colours, form));
        TRY(loadColours(archive, grid.m_rows.colours, form));
    }
    TRY(loadColours(archive, grid.m_cellColours, Form::full));
    TRY(archive.skipRestOfRecord());
    return loadValues(archive, grid, size);
}

KTResult<std::unique_ptr<DSGridValueBase>> DSGridValueBase::createValueGridFromArchive(
    KTRecordArchive& archive, RDReportDefinition& report, DSGridKey::DataSources sources)
{
    KTRecordType type;
    std::uint16_t version = 0;
    std::uint32_t length = 0;
    // The type of the first record decides which class is made, and with it how the table is laid
    // out later.
    TRY(archive.loadTSLVHeader(type, version, length));
    std::unique_ptr<DSGridValueBase> grid;
    if (type == Type::mapGrid) {
        grid = std::make_unique<DSMapValueGrid>();
        TRY(DSValueGridStorage::loadLabels(archive, *grid));
    } else if (type == Type::chartGrid) {
        grid = std::make_unique<DSChartValueGrid>();
    } else {
        return KTRStoreError(codes::notSupported);
    }
    TRY(archive.skipRestOfRecord());
    TRY(loadRecord(archive, emptyRecord(grid->isMapGrid() ? Type::endOfMapGrid : Type::endOfChartGrid), nullptr));
    TRY(DSValueGridStorage::load(archive, *grid));
    grid->key = TRY(DSGridKey::createGridKeyFromArchive(archive, report, sources));
    TRY(loadRecord(archive, emptyRecord(Type::endOfGrid), nullptr));
    // The object is known only now, as the key comes after the values. The labels were read in the
    // form that the first record announced, so a chart grid that names a map, or a map grid that
    // names a chart, is refused.
    if (grid->isMapGrid() != isA<RDMapObject>(*grid->key.reportObject))
        return KTRStoreError(codes::notSupported);
    return grid;
}
