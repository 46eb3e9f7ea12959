#pragma once

#include "components/query/DataFile.h"
#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBLogOn.h"
#include "data/reading/DBDatabaseQuery.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "query/drivers/QEValues.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

inline constexpr const char* shop[] = {
    "create table customers (id int primary key, name varchar(40), city varchar(20))",
    "insert into customers values (1, 'Ada', 'Bern'), (2, 'Bob', 'Oslo'), (3, 'Cy', null)",
    "create table orders (id int, customer int, city varchar(20), amount numeric(9,2), day date)",
    "insert into orders values (10, 1, 'Bern', 0.57, '2024-01-31'), (11, 1, 'Rome', 20, null), (12, 9, null, 5, null)",
};

struct ShopFile : DataFile {
    ShopFile()
        : DataFile("")
    {
        for (const char* statement : shop)
            run(statement);
    }
};

inline std::string lastError(KTCode code)
{
    std::string text;
    for (auto entry = GetKTErrorChain(code).getNewest(); entry; entry = entry->getPrevious())
        text += entry->getText().toUtf8() + " [" + entry->getArgument().toUtf8() + "] ";
    return text;
}

// Short calls for the database of a report or a subreport.
class DataBuilder {
public:
    explicit DataBuilder(RDReportDocument& document)
        : report(document)
        , database(DBDatabaseDefinition::of(report.definition))
    {
    }

    DBDatabaseTable& add(const KTString& connection, const DBTableAddInfo& info, const DBParameterSource& values = {})
    {
        KTResult<DBDatabaseTable*> table = database.addTable(driverOf(connection), connection, info, values);
        if (table.failed())
            throw std::runtime_error("no table: " + lastError(table.code()));
        return **table;
    }
    void addShop(const KTString& connection)
    {
        add(connection, {.location = u"customers"});
        add(connection, {.location = u"orders"});
        link(u"customers.id", u"orders.customer");
    }
    void link(const KTString& from, const KTString& to, DBJoin join = {})
    {
        auto find = [this](const KTString& name) { return database.findFieldByQualifiedName(name).value(); };
        EXPECT_EQ(database.addLink(find(from), find(to), join), success);
    }
    DBConnectionInfo connect(const KTString& text) const
    {
        DBConnectionInfo connection = database.makeConnectionInfo();
        connection.setDllName(driverOf(text));
        connection.setConnectBuffer(text);
        return connection;
    }
    // Places fields in the details.
    void show(std::initializer_list<KTString> names)
    {
        for (const KTString& name : names)
            report.addField(report.details(), *report.fieldManager.findFieldByName(name).take());
    }
    std::vector<RDFieldDefinition*> getShownFields()
    {
        std::vector<RDFieldDefinition*> fields;
        for (const auto& object : report.details().getObjects()) {
            auto* shown = dynamic_cast<RDFieldObject*>(object.get());
            if (shown && !isA<RDFormulaFieldDefinition>(*shown->getFieldDefinition()))
                fields.push_back(shown->getFieldDefinition());
        }
        return fields;
    }

    // Returns the rows of the shown fields in alphabetical order, as "a b|c d", or the error.
    using Prepare = std::function<KTCode(DBDatabaseQuery&)>;
    std::string rows(const Prepare& prepare = {}, DBRunOptions options = {})
    {
        KTResult<std::string> text = read(prepare, options);
        return text.failed() ? lastError(text.code()) : *text;
    }
    KTCode fill(DBDatabaseQuery& query)
    {
        TRY(query.open());
        for (const RDFieldDefinition* field : getShownFields())
            TRY(query.addResultField(*field));
        for (auto* parameter : report.fieldManager.getFields<RDPromptingVarFieldDefinition>()) {
            if (const DSPromptingVarValue* value = database.findParameterValueById(parameter->getParameterId()))
                TRY(query.setParameterValue(*value));
        }
        return query.addTablesAndLinks();
    }

    TestBuilder report;
    DBDatabaseDefinition& database;

private:
    static KTString driverOf(const KTString& connection) { return connection.find(u"Data File") < 0 ? u"odbc" : u""; }

    KTResult<std::string> read(const Prepare& prepare, DBRunOptions options)
    {
        DBDatabaseQuery query(database);
        TRY(fill(query));
        if (prepare)
            TRY(prepare(query));
        std::vector<DBFieldPlace> places;
        for (const RDFieldDefinition* field : getShownFields()) {
            auto index = static_cast<std::uint32_t>(places.size());
            places.push_back({field, index * largestSlotSize, index});
        }
        std::vector<std::byte> record(places.size() * largestSlotSize);
        DBRowset rowset(database);
        TRY(query.execute(places, record.data(), rowset, options));
        DBBoundFields fields = rowset.bindFieldColumns(places, record.data());

        std::multiset<std::string> rows;
        while (!rowset.isAtEnd()) {
            std::uint8_t present[4] = {};
            fields.readFieldValues(present);
            std::string row;
            for (const DBFieldPlace& place : places) {
                bool isNull = !(present[place.presenceBit / 8] >> place.presenceBit % 8 & 1);
                row += (row.empty() ? "" : " ") + (isNull ? "null" : toText(*place.field, &record[place.offset]));
            }
            rows.insert(row);
            TRY(rowset.moveNext());
        }
        std::string text;
        for (const std::string& row : rows)
            text += (text.empty() ? "" : "|") + row;
        return text;
    }
    static std::string toText(const RDFieldDefinition& field, const std::byte* value)
    {
        if (field.getValueType() == RDValueType::date)
            return QEWriteMoment({.date = readValue<KTDate>({value, sizeof(KTDate)})});
        return QEProperty({}, valueToVariant(value, field.getValueType())).getText().toUtf8();
    }
};

struct DatabaseLayer {
    DatabaseLayer()
    {
        setUpperLayers({.createDatabase = createDatabaseDefinition,
            .loadDatabase = createDatabaseDefinitionFromStorage,
            .convertDatabase = createDatabaseDefinitionFromTLV});
    }
};

template <typename Host>
struct OwnReport : DatabaseLayer, Host {
    explicit OwnReport(const KTString& path)
    {
        KTCode code = path.isEmpty() ? this->ownDocument.initNew() : this->ownDocument.open(path, KTOpenMode::readOnly);
        if (code.failed())
            throw std::runtime_error("no report: " + lastError(code));
    }
};

// A new or opened report with a real database.
template <typename Host = TestHost>
struct DataReport : OwnReport<Host>, DataBuilder {
    explicit DataReport(const KTString& path = {})
        : OwnReport<Host>(path)
        , DataBuilder(this->ownDocument)
    {
    }
};
