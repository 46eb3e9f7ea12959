/*
 * Plays the database of a report in tests: it knows the table, name, type and size of columns but
 * holds no records. A test adds the columns, or load() rebuilds them from the record that
 * saveDatabaseInfo() wrote. The lookups then search this one list by name, by position or, in
 * loadColumn(), by type and size. A column's index is its position, so indexes stay right as long
 * as columns are added only at the end. Answers about parameters and SQL expressions come from
 * public fields that a test can set beforehand.
 */
#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// The fields are public and can be changed, because load() adds an empty column first and fills it
// afterwards.
class TestColumn final : public RDColumn {
public:
    TestColumn(KTString table, KTString name, RDValueType type, std::uint32_t size)
        : table(std::move(table))
        , name(std::move(name))
        , type(type)
        , size(size)
    {
    }

    KTString getName() const override { return name; }
    KTString getTableName() const override { return table; }
    KTString getDisplayName() const override { return name; }
    // For the column day of table t, this gives "t.day" with the table and "day" without it.
    KTString getQualifiedName(RDColumnNameForm form) const override { return form.withTable ? getFormulaName() : name; }
    KTString getFormulaName() const override { return table + u"." + name; }
    RDValueType getValueType() const override { return type; }
    std::uint32_t getValueSize() const override { return size; }
    bool isConstant() const override { return constant; }

    KTString table;
    KTString name;
    RDValueType type;
    std::uint32_t size;
    bool constant = false;
};

// A database that only describes columns.
class TestDatabase final : public RDDatabase {
public:
    void add(const KTString& table, const KTString& name, RDValueType type, std::uint32_t size)
    {
        columns.push_back(std::make_shared<TestColumn>(table, name, type, size));
    }

    KTResult<RDColumnPtr> findColumn(const KTString& table, const KTString& column) override
    {
        // Joined in the same way as in getFormulaName(), so that both searches share one
        // comparison.
        return findColumn(table + u"." + column);
    }
    // Ignores case and takes the first match if a name was added twice. A column that isn't found
    // is no failure here: the result succeeds with a null pointer, so a caller has to test the
    // pointer too. The lookups by index fail with a code instead.
    KTResult<RDColumnPtr> findColumn(const KTString& formulaName) override
    {
        for (const auto& column : columns) {
            if (column->getFormulaName().equalsNoCase(formulaName))
                return RDColumnPtr(column);
        }
        return RDColumnPtr();
    }
    KTResult<std::uint32_t> getColumnIndex(const RDColumn& column) override
    {
        // Compares addresses, so another column object with the same names isn't found.
        for (std::uint32_t i = 0; i < columns.size(); ++i) {
            if (columns[i].get() == &column)
                return i;
        }
        return KTCode(14598);
    }
    KTResult<RDColumnPtr> getColumn(std::uint32_t index) override
    {
        return index < columns.size() ? KTResult<RDColumnPtr>(columns[index]) : KTCode(14598);
    }
    bool refersByIndex() const override { return hasIndexes; }
    KTResult<RDColumnPtr> loadColumn(KTRecordArchive& archive, RDValueType type, std::uint32_t size) override
    {
        // The number isn't used, but it has to be read so that the archive stands behind it for
        // whatever is loaded next.
        std::uint32_t description = 0;
        TRY(archive.load(description));
        // Columns with the same type and size can't be told apart here, and the one added first is
        // taken.
        auto found = std::ranges::find_if(
            columns, [=](const auto& column) { return column->type == type && column->size == size; });
        return found == columns.end() ? KTResult<RDColumnPtr>(KTCode(14598)) : RDColumnPtr(*found);
    }
    KTResult<Expression> checkSQLExpression(const KTString&) override { return expression; }
    KTResult<std::vector<RDDatabaseParameter>> getParameters() override { return parameters; }
    KTResult<std::vector<RDDatabaseParameter>> getParametersOfTable(const KTString&) override
    {
        // Lets a test see how often this was asked. The other two questions about parameters
        // aren't counted.
        ++questions;
        return parameters;
    }
    KTResult<std::vector<RDDatabaseParameter>> getParametersOfConnections() override { return connectionParameters; }
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() override { return {}; }
    void parameterTypeWillChange(RDPromptingVarFieldDefinition&) override { }
    void dropParameterField(RDPromptingVarFieldDefinition&) override { }

    void setReportFolder(const KTString& path) override { reportPath = path; }
    bool usesDataLayer() override { return false; }
    KTCode saveDatabaseInfo(KTRecordArchive& archive, plat::IStorage&) override
    {
        // A failure set by a test ends the saving here, before anything is written.
        TRY(saveResult);
        TRY(archive.startRecord(Record::columns, 0x0700, 1));
        // load() reads the four values in this same order, so both have to change together. No
        // number of columns is stored, since the end of the record ends the list. The constant
        // flag isn't stored either and is false after loading.
        for (const auto& column : columns) {
            TRY(archive.store(column->table));
            TRY(archive.store(column->name));
            TRY(archive.storeEnum(column->type));
            TRY(archive.store(column->size));
        }
        return archive.endRecord();
    }
    KTCode endSave() override { return success; }
    KTCode bindParameterValueSets() override { return success; }
    void endLoad() override { }
    void discardTableParameterFields() override { }

    static KTResult<std::unique_ptr<RDDatabase>> create(RDReportDefinition&)
    {
        return std::make_unique<TestDatabase>();
    }
    static KTResult<std::unique_ptr<RDDatabase>> load(RDReportDefinition&, KTRecordArchive& archive, plat::IStorage&)
    {
        auto database = std::make_unique<TestDatabase>();
        std::uint16_t version = 0x0700;
        std::uint32_t length = 0;
        TRY(archive.loadNextRecordHeader(Record::columns, version, {}, length));
        while (archive.getNBytesLeftInRecord() > 0) {
            // The reference stays valid while the list grows, because the list holds pointers and
            // not the columns themselves. If a value can't be read, the function returns at once
            // and the half-filled database is destroyed with its owner.
            database->add({}, {}, RDValueType::number, 0);
            TestColumn& column = *database->columns.back();
            TRY(archive.load(column.table));
            TRY(archive.load(column.name));
            TRY(archive.loadEnum(column.type));
            TRY(archive.load(column.size));
        }
        TRY(archive.skipRestOfRecord());
        return database;
    }

    enum class Record : std::uint16_t { columns = 0x6000 };
    KTString reportPath;
    KTCode saveResult;
    std::vector<std::shared_ptr<TestColumn>> columns;
    bool hasIndexes = true; // else a column is described by its type and size
    Expression expression {RDValueType::number, 8};
    std::vector<RDDatabaseParameter> parameters;
    std::vector<RDDatabaseParameter> connectionParameters;
    int questions = 0; // for the parameters of a table
};
