#include "query/stored/QEStoredSession.h"

#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"
#include "platform/com/VariantVisit.h"

namespace {

enum class SessionRecordType : std::uint16_t {
    property = 1,
    connection = 2,
    field = 3,
    parameter = 4,
    index = 5,
    table = 6,
    link = 7,
    session = 8,
    prompting = 9,
    term = 10,
    operand = 11,
    selection = 12,
    query = 13,
};

} // namespace

// --- Values: the number of the type, then the value. A value without a stored form, such as an object, becomes an
// empty value.

template <typename T>
inline constexpr bool isStorable = std::is_trivially_copyable_v<T> || std::is_same_v<T, plat::Bstr>;

static KTCode storePlain(KTRecordArchive& archive, const plat::Variant& value)
{
    if (std::optional<plat::Decimal> decimal = value.getDecimal()) {
        TRY(archive.store(plat::vt::decimal));
        TRY(archive.store(decimal->scale));
        TRY(archive.store(decimal->sign));
        TRY(archive.store(decimal->high));
        return archive.storeBlock(&decimal->low, sizeof decimal->low);
    }
    KTCode code;
    bool isStored = false;
    plat::visitVariantType(value.getType(), [&]<typename T>(std::type_identity<T>) {
        if constexpr (isStorable<T>) {
            isStored = true;
            code = archive.store(value.getType());
            if constexpr (std::is_same_v<T, plat::Bstr>)
                code = archive.store(value.getIf<T>()->view());
            else
                code = archive.storeBlock(value.getIf<T>(), sizeof(T));
        }
    });
    return isStored ? code : archive.store(plat::vt::empty);
}

static KTCode loadPlain(KTRecordArchive& archive, plat::VariantType type, plat::Variant& value)
{
    value = {};
    if (type == plat::vt::decimal) {
        plat::Decimal decimal;
        TRY(archive.load(decimal.scale));
        TRY(archive.load(decimal.sign));
        TRY(archive.load(decimal.high));
        TRY(archive.loadBlock(&decimal.low, sizeof decimal.low));
        value = decimal;
    }
    KTCode code;
    plat::visitVariantType(type, [&]<typename T>(std::type_identity<T>) {
        if constexpr (std::is_same_v<T, plat::Bstr>) {
            KTString text;
            code = archive.load(text);
            value = text.view();
        } else if constexpr (isStorable<T>) {
            T plain {};
            code = archive.loadBlock(&plain, sizeof plain);
            value = plain;
        }
    });
    return code;
}

// Arrays hold bytes or plain values, never further arrays.
template <typename As>
static KTCode storeValue(KTRecordArchive& archive, const plat::Variant& value)
{
    const plat::SafeArray* array = value.getArray();
    if (const auto* bytes = array ? array->getIf<std::uint8_t>() : nullptr) {
        TRY(archive.store(static_cast<plat::VariantType>(plat::vt::array | plat::vt::ui1)));
        TRY(archive.store(static_cast<std::uint32_t>(bytes->size())));
        return archive.storeBlock(bytes->data(), bytes->size());
    }
    if (const auto* values = array ? array->getIf<plat::Variant>() : nullptr) {
        TRY(archive.store(static_cast<plat::VariantType>(plat::vt::array | plat::vt::variant)));
        TRY(archive.store(static_cast<std::uint32_t>(values->size())));
        for (const plat::Variant& each : *values)
            TRY(storePlain(archive, each));
        return success;
    }
    return storePlain(archive, value);
}

template <typename As>
static KTCode loadValue(KTRecordArchive& archive, plat::Variant& value)
{
    plat::VariantType type = plat::vt::empty;
    TRY(archive.load(type));
    if (!(type & plat::vt::array))
        return loadPlain(archive, type, value);

    std::uint32_t count = 0;
    if (type == (plat::vt::array | plat::vt::ui1)) {
        TRY(archive.loadCount(count, 1));
        std::vector<std::uint8_t> bytes(count);
        TRY(archive.loadBlock(bytes.data(), count));
        value = plat::SafeArray(std::move(bytes));
        return success;
    }
    TRY(archive.loadCount(count, sizeof type));
    std::vector<plat::Variant> values(count);
    for (plat::Variant& each : values) {
        TRY(archive.load(type));
        TRY(loadPlain(archive, type, each));
    }
    value = plat::SafeArray(std::move(values));
    return success;
}

static void dumpValue(KTString& out, const plat::Variant& value)
{
    plat::Variant text = value;
    if (!plat::failed(plat::changeType(text, plat::vt::bstr)))
        out += text.getIf<plat::Bstr>()->view();
}

// --- Records

KTRecordLayout QEStoredProperty::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredProperty::name>("name"),
        stored<&QEStoredProperty::localizedName>("localizedName"),
        stored<&QEStoredProperty::description>("description"),
        stored<&QEStoredProperty::value>("value"),
        stored<&QEStoredProperty::type>("type"),
        stored<&QEStoredProperty::flags>("flags"),
        stored<&QEStoredProperty::children, std::uint32_t>("children"),
    };
    return {.type = SessionRecordType::property, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredConnection::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredConnection::driverName>("driverName"),
        stored<&QEStoredConnection::extraText>("extraText"),
        stored<&QEStoredConnection::logonProperties, std::uint32_t>("logonProperties"),
        stored<&QEStoredConnection::capabilities, std::uint32_t>("capabilities"),
    };
    return {.type = SessionRecordType::connection, .level = 0, .fields = fields};
}

KTRecordLayout QEPrompting::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEPrompting::text>("text"),
        stored<&QEPrompting::editMask>("editMask"),
        stored<&QEPrompting::group>("group"),
        stored<&QEPrompting::allowsNull>("allowsNull"),
        stored<&QEPrompting::allowsMultiple>("allowsMultiple"),
        stored<&QEPrompting::allowsDiscrete>("allowsDiscrete"),
        stored<&QEPrompting::allowsRange>("allowsRange"),
        stored<&QEPrompting::allowsCustomValues>("allowsCustomValues"),
        stored<&QEPrompting::isInGroup>("isInGroup"),
        stored<&QEPrompting::isExclusiveInGroup>("isExclusiveInGroup"),
        stored<&QEPrompting::groupNumber>("groupNumber"),
        stored<&QEPrompting::minimum>("minimum"),
        stored<&QEPrompting::maximum>("maximum"),
    };
    return {.type = SessionRecordType::prompting, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredField::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredField::name>("name"),
        stored<&QEStoredField::sourceName>("sourceName"),
        stored<&QEStoredField::description>("description"),
        stored<&QEStoredField::type>("type"),
        stored<&QEStoredField::length>("length"),
        stored<&QEStoredField::isConstant>("isConstant"),
        stored<&QEStoredField::isMadeText>("isMadeText"),
        stored<&QEStoredField::isSingle>("isSingle"),
    };
    return {.type = SessionRecordType::field, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredParameter::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredParameter::field>("field"),
        stored<&QEStoredParameter::direction>("direction"),
        stored<&QEStoredParameter::value>("value"),
        stored<&QEStoredParameter::prompting>("prompting"),
    };
    return {.type = SessionRecordType::parameter, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredIndex::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredIndex::name>("name"),
        stored<&QEStoredIndex::fields, std::uint32_t>("fields"),
        stored<&QEStoredIndex::isUnique>("isUnique"),
    };
    return {.type = SessionRecordType::index, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredTable::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredTable::connection>("connection"),
        stored<&QEStoredTable::name>("name"),
        stored<&QEStoredTable::kind>("kind"),
        stored<&QEStoredTable::qualifiers, std::uint32_t>("qualifiers"),
        stored<&QEStoredTable::location>("location"),
        stored<&QEStoredTable::description>("description"),
        stored<&QEStoredTable::isLocated>("isLocated"),
        stored<&QEStoredTable::extraText>("extraText"),
        stored<&QEStoredTable::commandText>("commandText"),
        stored<&QEStoredTable::fields, std::uint32_t>("fields"),
        stored<&QEStoredTable::formerFields, std::uint32_t>("formerFields"),
        stored<&QEStoredTable::parameters, std::uint32_t>("parameters"),
        stored<&QEStoredTable::indexes, std::uint32_t>("indexes"),
        stored<&QEStoredTable::properties, std::uint32_t>("properties"),
        stored<&QEStoredTable::fillsInDatabase>("fillsInDatabase"),
    };
    return {.type = SessionRecordType::table, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredLink::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredLink::from>("from"),
        stored<&QEStoredLink::to>("to"),
        stored<&QEStoredLink::linkOperator>("linkOperator"),
        stored<&QEStoredLink::join>("join"),
        stored<&QEStoredLink::flags>("flags"),
    };
    return {.type = SessionRecordType::link, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredSession::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredSession::connections, std::uint32_t>("connections"),
        stored<&QEStoredSession::tables, std::uint32_t>("tables"),
        stored<&QEStoredSession::links, std::uint32_t>("links"),
    };
    return {.type = SessionRecordType::session, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredTerm::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredTerm::id>("id"),
        stored<&QEStoredTerm::aggregate>("aggregate"),
        stored<&QEStoredTerm::isDescending>("isDescending"),
        stored<&QEStoredTerm::name>("name"),
        stored<&QEStoredTerm::expression>("expression"),
        stored<&QEStoredTerm::type>("type"),
        stored<&QEStoredTerm::length>("length"),
        stored<&QEStoredTerm::tables>("tables"),
    };
    return {.type = SessionRecordType::term, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredOperand::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredOperand::value>("value"),
        stored<&QEStoredOperand::field>("field"),
        stored<&QEStoredOperand::isRange>("isRange"),
        stored<&QEStoredOperand::includesLow>("includesLow"),
        stored<&QEStoredOperand::includesHigh>("includesHigh"),
        stored<&QEStoredOperand::bounds>("bounds"),
    };
    return {.type = SessionRecordType::operand, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredSelection::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredSelection::kind>("kind"),
        stored<&QEStoredSelection::comparison>("comparison"),
        stored<&QEStoredSelection::field>("field"),
        stored<&QEStoredSelection::operands, std::uint32_t>("operands"),
        stored<&QEStoredSelection::children>("children"),
    };
    return {.type = SessionRecordType::selection, .level = 0, .fields = fields};
}

KTRecordLayout QEStoredQuery::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&QEStoredQuery::session, std::uint32_t>("session"),
        stored<&QEStoredQuery::tables>("tables"),
        stored<&QEStoredQuery::links>("links"),
        stored<&QEStoredQuery::results>("results"),
        stored<&QEStoredQuery::groups>("groups"),
        stored<&QEStoredQuery::sorts>("sorts"),
        stored<&QEStoredQuery::selection>("selection"),
        stored<&QEStoredQuery::isDistinct>("isDistinct"),
    };
    return {.type = SessionRecordType::query, .level = 0, .fields = fields};
}
