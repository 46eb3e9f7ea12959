// Data that the host hands over as an object, a cursor that is called by names:
//
//   Fields         a collection with Count and Item(index); each field has Name, Type and Value
//   MoveNext, EOF  the next row, and whether there is none any more
//   MoveFirst      back to the first row; objects that can't do that are read from their current row
//
// An object that has no fields but can Execute gives such a cursor. All rows are copied into a scratch database, on the
// thread that owns the object, so that queries over them can do all that others can.
#include "platform/com/Dispatch.h"
#include "platform/com/VariantConversion.h"
#include "query/drivers/QEDrivers.h"
#include "query/drivers/QEValues.h"

using plat::CallKind;

static constexpr std::u16string_view tableName = u"Data";

static QECode failIn(plat::HResult code, const plat::ExceptionInfo& exception)
{
    return QEFail(code == plat::E_OUTOFMEMORY ? code : qe::notAccessible, exception.description);
}

static QEResult<plat::Variant> call(plat::IDispatch& object, std::u16string_view name,
    std::span<const plat::Variant> arguments = {}, CallKind kind = CallKind::get | CallKind::method)
{
    plat::Variant result;
    plat::ExceptionInfo exception;
    const plat::HResult code = plat::callByName(object, name, kind, arguments, &result, &exception);
    if (plat::failed(code))
        return failIn(code, exception);
    return result;
}

template <typename T>
static QEResult<T> callFor(
    plat::IDispatch& object, std::u16string_view name, std::span<const plat::Variant> arguments = {})
{
    plat::Variant result = TRY(call(object, name, arguments));
    const plat::HResult code = plat::changeType(result, plat::variantTypeOf<T>);
    if (plat::failed(code) || !result.getIf<T>())
        return QEFail(qe::notAccessible);
    return *result.getIf<T>();
}

using ObjectRef = plat::Ref<plat::IDispatch>;

// Objects number their types as a Variant does, and those that it lacks as databases do. A column that has no value yet
// may have no type. It takes no known one from a report then.
static QEType typeOf(std::int32_t number)
{
    if (number == plat::vt::empty || number == plat::vt::null)
        return QEType::unknown;
    static constexpr struct {
        std::int32_t number;
        QEType type;
    } types[] = {
        {128, QEType::blob},
        {129, QEType::string},
        {130, QEType::string},
        {131, QEType::decimal},
        {133, QEType::date},
        {134, QEType::time},
        {135, QEType::dateTime},
        {200, QEType::string},
        {201, QEType::memo},
        {202, QEType::string},
        {203, QEType::memo},
        {204, QEType::blob},
        {205, QEType::blob},
    };
    auto row = std::ranges::find(types, number, [](auto& each) { return each.number; });
    QEType type = row != std::end(types) ? row->type : QETypeOf(static_cast<plat::VariantType>(number));
    if (type == QEType::uint64) // for which a table of SQLite has no type
        type = QEType::decimal;
    return type == QEType::pointer || type == QEType::object || type == QEType::unknown ? QEType::string : type;
}

// Converts a number that is too large for a decimal.
static std::optional<double> findLargeNumber(plat::Variant value)
{
    const bool isNumber = !plat::failed(plat::changeType(value, plat::vt::r8)) && std::isfinite(*value.getIf<double>());
    return isNumber ? std::optional(*value.getIf<double>()) : std::nullopt;
}

static bool hasFraction(plat::Variant value)
{
    value = QEReadText(std::move(value), QEType::number);
    return !plat::failed(plat::changeType(value, plat::vt::r8))
        && *value.getIf<double>() != std::trunc(*value.getIf<double>());
}

namespace {

// The rows of the object as a statement gives them.
class ObjectRows final : public QEStatement {
public:
    explicit ObjectRows(ObjectRef cursor)
        : m_cursor(std::move(cursor))
    {
    }

    QECode open();
    std::span<const QEColumnInfo> getColumns() const override { return m_columns; }
    QECode execute(std::span<const QEBoundValue>, std::span<const QEType>) override { return {}; }
    QECode fetch(QEBlock&) override;
    void close() override { }
    void cancel() override { }

private:
    KTString makeName(KTString name) const; // that no other column has

    ObjectRef m_cursor;
    std::vector<ObjectRef> m_fields;
    std::vector<QEColumnInfo> m_columns;
    std::vector<QEPlainValue> m_values; // which own what the cells refer to
    std::vector<std::byte> m_memory; // of the cells
    bool m_isFirst = true;
};

KTString ObjectRows::makeName(KTString name) const
{
    KTString free = name.isEmpty() ? KTString(u"Field") : name;
    name = free;
    auto isTaken = [&free](const QEColumnInfo& column) { return column.name.equalsNoCase(free); };
    for (std::int32_t number = 1; std::ranges::any_of(m_columns, isTaken); ++number) {
        KTString digits;
        digits.formatInt32s(number);
        free = name + u"_" + digits;
    }
    return free;
}

QECode ObjectRows::open()
{
    auto fields = call(*m_cursor, u"Fields");
    if (fields.failed()) {
        m_cursor = TRY(callFor<ObjectRef>(*m_cursor, u"Execute"));
        if (!m_cursor)
            return QEFail(qe::notAccessible);
    }
    const ObjectRef list = TRY(callFor<ObjectRef>(*m_cursor, u"Fields"));
    const std::int32_t count = list ? TRY(callFor<std::int32_t>(*list, u"Count")) : 0;
    if (count <= 0)
        return QEFail(qe::notAccessible);
    for (std::int32_t i = 0; i < count; ++i) {
        plat::Variant index = i;
        ObjectRef field = TRY(callFor<ObjectRef>(*list, u"Item", {&index, 1}));
        if (!field)
            return QEFail(qe::notAccessible);
        QEColumnInfo column;
        column.name = makeName(TRY(callFor<plat::Bstr>(*field, u"Name")).view());
        column.type = typeOf(TRY(callFor<std::int32_t>(*field, u"Type")));
        m_columns.push_back(std::move(column));
        m_fields.push_back(std::move(field));
    }
    m_values.resize(m_fields.size());
    m_memory.resize(m_fields.size() * QECells::getMemorySize(1));
    (void)call(*m_cursor, u"MoveFirst");
    return {};
}

QECode ObjectRows::fetch(QEBlock& block)
{
    block.rowCount = 0;
    if (!std::exchange(m_isFirst, false))
        TRY(call(*m_cursor, u"MoveNext"));
    if (TRY(callFor<plat::VariantBool>(*m_cursor, u"EOF")))
        return {};
    block.rowCount = 1;
    block.columns.clear();
    for (std::size_t i = 0; i < m_fields.size(); ++i) {
        const QECells cells(&m_memory[i * QECells::getMemorySize(1)], 1);
        cells.clear(0);
        const QEType type = m_columns[i].type == QEType::unknown ? QEType::string : m_columns[i].type;
        const QEStorage storage = QEStorageOf(type);
        const plat::Variant given = TRY(call(*m_fields[i], u"Value"));
        if (storage == QEStorage::integer && type != QEType::boolean && hasFraction(given))
            return QEFail(qe::cannotRead,
                m_columns[i].name + u" has the type of whole numbers, and the data object gives it another one.");
        // A value that can't be converted to the field's type counts as null.
        if (auto value = QEPlainValue::read({given, type}); value.succeeded()) {
            m_values[i] = value.take();
            std::visit(
                [&cells]<typename T>(const T& content) {
                    if constexpr (!std::is_same_v<T, std::monostate>)
                        cells.put(0, content);
                },
                m_values[i].getContent());
        } else if (const auto number = storage == QEStorage::decimal ? findLargeNumber(given) : std::nullopt) {
            cells.putLarge(0, *number);
        }
        block.columns.push_back(cells.asColumn(storage));
    }
    return {};
}

class DataObjectDriver final : public QEDriver {
    std::u16string_view getName() const override { return u"vxdb_ado.dll"; }
    std::u16string_view getServerType() const override { return u"Data object"; }
    void describeLogon(QEPropertyBag&) const override { } // only the host can give an object

    QEResult<std::unique_ptr<QEDatabase>> open(const QELogon& logon) const override
    {
        ObjectRef object = plat::query<plat::IDispatch>(logon.dataObject.get());
        if (!object)
            return QEFail(qe::sourceNotReached, u"There is no data object.");
        ObjectRows rows(std::move(object));
        TRY(rows.open());
        auto database = TRY(QEOpenScratchDatabase());
        TRY(database->fill(tableName, rows.getColumns(), rows));
        return std::unique_ptr<QEDatabase>(std::move(database));
    }
};

} // namespace

const QEDriver* QEGetDataObjectDriver()
{
    static const DataObjectDriver driver;
    return &driver;
}
