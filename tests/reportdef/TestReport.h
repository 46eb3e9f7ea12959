// A report for tests of fields, formats and objects: a document, a database of a few columns, and the record that
// formulas see. Everything else is what a test puts into its members.
#pragma once

#include "formulas/base/FLFormulaValue.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/automation/KTObjectName.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/drawing/FontManager.h"
#include "ktlib/files/KTMemFile.h"
#include "prompting/PromptManager.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDEvaluation.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/RDReportFormulaInterface.h"
#include "reportdef/report/RDAreaPair.h"
#include "reportdef/report/RDReport.h"

#include <set>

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
    KTString getQualifiedName(RDColumnNameForm form) const override
    {
        return form.withTable ? getFormulaName() : name;
    }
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

class TestDatabase final : public RDColumnSource {
public:
    void add(const KTString& table, const KTString& name, RDValueType type, std::uint32_t size)
    {
        columns.push_back(std::make_shared<TestColumn>(table, name, type, size));
    }

    KTResult<RDColumnPtr> findColumn(const KTString& table, const KTString& column) override
    {
        return findColumn(table + u"." + column);
    }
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
        std::uint32_t description = 0;
        TRY(archive.load(description));
        auto found = std::ranges::find_if(
            columns, [=](const auto& column) { return column->type == type && column->size == size; });
        return found == columns.end() ? KTResult<RDColumnPtr>(KTCode(14598)) : RDColumnPtr(*found);
    }
    KTResult<std::vector<Table>> getTables() override
    {
        std::vector<Table> tables;
        for (const auto& column : columns) {
            if (tables.empty() || tables.back().name != column->table)
                tables.push_back({column->table, {}});
            tables.back().columns.push_back(column->name);
        }
        return tables;
    }
    KTResult<Expression> checkSQLExpression(const KTString&, std::span<RDDatabaseFieldDefinition* const>) override
    {
        return expression;
    }
    KTResult<std::vector<RDDatabaseParameter>> getParameters() override { return parameters; }
    KTResult<std::vector<RDDatabaseParameter>> getParametersOfTable(const KTString&) override
    {
        ++questions;
        return parameters;
    }
    KTResult<std::vector<RDDatabaseParameter>> getParametersOfConnections() override { return connectionParameters; }
    std::vector<std::unique_ptr<RDPromptingVarFieldDefinition>> takeParameterFields() override { return {}; }
    void parameterTypeWillChange(RDPromptingVarFieldDefinition&) override { }
    void dropParameterField(RDPromptingVarFieldDefinition&) override { }

    std::vector<std::shared_ptr<TestColumn>> columns;
    bool hasIndexes = true; // else a column is described by its type and size
    Expression expression {RDValueType::number, 8};
    std::vector<RDDatabaseParameter> parameters;
    std::vector<RDDatabaseParameter> connectionParameters;
    int questions = 0; // for the parameters of a table
};

// The values of one record, by field. Fields without one are null; formulas are evaluated.
class TestRecord final : public FLRecordContext {
public:
    void addRef() override { ++references; }
    void release() override { --references; } // it belongs to the test
    FLFormulaVariableValueSet* getVariableValueSet() override { return &m_variables; }
    void* getCurrentValueHolder() override { return nullptr; }
    KTCode getFieldBytes(FLRecord, FLField& field, const void*& bytes, KTRef<FLDataValue>&) override
    {
        if (FLFormula* formula = field.getFormula()) {
            TRY(static_cast<RDFormulaFieldDefinitionBase*>(formula)->evaluate({KTRef<FLRecordContext>(this)}));
            bytes = formula->getResult().isPresent ? formula->getResult().bytes.data() : nullptr;
            return success;
        }
        auto found = m_values.find(&field);
        bytes = found == m_values.end() ? nullptr : found->second.data();
        return success;
    }
    KTCode getFieldValues(FLRecord, FLField&, FLFieldValues&) override { return success; }
    bool isInRepeatedGroupHeader() override { return false; }
    bool isOnFirstRecord() override { return true; }
    bool isOnLastRecord() override { return true; }
    std::uint16_t getDrillDownGroupLevel() override { return 0; }
    std::int32_t getHierarchyLevel(std::int32_t) override { return 1; }
    std::int32_t countHierarchicalChildren(std::int32_t) override { return 0; }

    // In the layout of the field's type: hundredths for a number.
    template <KTPlainValue T>
    void set(const FLField& field, T value)
    {
        auto* bytes = reinterpret_cast<const std::byte*>(&value);
        m_values[&field].assign(bytes, bytes + sizeof value);
    }
    void set(const FLField& field, const char16_t* text)
    {
        auto* bytes = reinterpret_cast<const std::byte*>(text);
        m_values[&field].assign(bytes, bytes + (std::char_traits<char16_t>::length(text) + 1) * sizeof *text);
    }

    int references = 0;

private:
    FLFormulaVariableValueSet m_variables {FLFormulaVariableValueSet::Kind::reading};
    std::unordered_map<const FLField*, std::vector<std::byte>> m_values;
};

// Groups need options where fields ask for their condition. Put pairs into TestReport::areaPairs.
class TestAreaPair final : public RDAreaPair {
public:
    explicit TestAreaPair(RDAreaPairKind kind, std::uint16_t groupIndex = 0, RDGroupOptions* options = nullptr)
        : m_kind(kind)
        , m_groupIndex(groupIndex)
        , m_options(options)
    {
    }

    RDAreaPairKind getKind() const override { return m_kind; }
    std::uint16_t getGroupIndex() const override { return m_groupIndex; }
    KTString getDisplayName() const override { return isGroup() ? u"Group" : u"Report"; }
    RDGroupOptions* getGroupOptions() override { return m_options; }

private:
    RDAreaPairKind m_kind;
    std::uint16_t m_groupIndex;
    RDGroupOptions* m_options;
};

class TestReport final : public RDReport {
public:
    TestReport()
        : document(*this)
        , formulaInterface(*this)
        , fieldManager(*this)
    {
        EXPECT_TRUE(formulaInterface.initialize(false).succeeded());
    }

    RDFieldManager& fields() { return fieldManager; }
    RDDatabaseFieldDefinition& databaseField(const KTString& formulaName)
    {
        return *fieldManager.getOrCreateDatabaseFieldByName(formulaName).take();
    }
    // Compiled as soon as it is used.
    RDFormulaFieldDefinition& formula(const KTString& name, const KTString& text)
    {
        RDFormulaFieldDefinition& result = fieldManager.createFormulaField(name, {});
        result.setFormulaText(text, FLSyntax::vortane);
        return result;
    }
    RDFormulaFieldDefinition& condition(RDFormattingKind formattingKind, RDResultKind resultKind, const KTString& text)
    {
        RDFormulaPurpose purpose {FLFormulaKind::formatting, resultKind, formattingKind};
        RDFormulaFieldDefinition& result = fieldManager.createFormulaField({}, purpose);
        result.setFormulaText(text, FLSyntax::vortane);
        return result;
    }
    RDEvaluation evaluation() { return {KTRef<FLRecordContext>(&record)}; }

    KTDoc* getDocument() const override { return const_cast<Document*>(&document); }
    RDReport* getMainReport() override { return this; }
    KTString getSubreportName() const override { return subreportName; }
    std::uint16_t getFileVersion() const override { return fileVersion; }
    std::int32_t getFontSizePercent() const override { return fontSizePercent; }
    RDFieldManager& getFieldManager() override { return fieldManager; }
    FLReportInterface& getFormulaInterface() override { return formulaInterface; }
    RDColumnSource* getColumnSource() override { return &database; }
    FontManager& getFontManager() override { return fonts; }
    KTObjectNameManager& getNameManager() override { return names; }
    PromptManager* getPromptManager() override { return &prompts; }
    RDObjectInstances* getObjectInstances() override { return nullptr; }
    RDPrintMoment getPrintMoment() const override { return {}; }
    const RDBusinessCalendar* getBusinessCalendar() const override { return nullptr; }
    bool isChangingStructure() const override { return changesStructure; }
    bool isClosing() const override { return false; }
    bool isCaseSensitive() const override { return false; }
    bool isMemberName(const KTString&, std::int32_t) const override { return false; }
    std::span<RDAreaPair* const> getAreaPairs() const override { return areaPairs; }
    std::span<RDSection* const> getSections() const override { return sections; }
    RDHorizontalRulerDefinition& getRuler() override { return *ruler; }
    std::span<RDCrossTab* const> getCrossTabs() const override { return crossTabs; }
    std::span<RDOlapGrid* const> getOlapGrids() const override { return olapGrids; }
    std::span<RDSortField* const> getGroupSortFields() const override { return {}; }
    std::vector<RDGroupOptions*> getDetailChartGroups() const override { return {}; }
    std::span<FLAlert* const> getAlerts() const override { return alerts; }
    RDCrossTab* getCrossTabOf(const KTObject*) const override { return nullptr; }
    RDFormulaFieldDefinition* getOwnFormula(FLFormulaKind kind) const override
    {
        auto found = ownFormulas.find(kind);
        return found == ownFormulas.end() ? nullptr : found->second;
    }
    void sendChangeHint(RDChange::Code code, const RDChange&) override
    {
        if (!hasHintsOff)
            hints.push_back(code);
    }
    bool setHintsOff(bool isOff) override { return std::exchange(hasHintsOff, isOff); }
    void setModified() override { isModified = true; }
    void reportError(KTCode code) override { errors.push_back(code); }
    KTCode setObjectBounds(RDReportObject&, const TwipRect&) override { return success; }
    void deleteReportObject(RDReportObject& object) override { removesObject(object); }
    KTCode renameInItems(const RDRenaming&) override { return success; }
    void dropDatabaseField(RDFieldDefinition&) override { }
    KTCode updateReportParameters() override { return success; }
    void addSubreportObject(RDSubreportObject&) override { }
    void removeSubreportObject(RDSubreportObject&) override { }
    void addHyperlinkObject(RDReportObject& object) override { hyperlinkObjects.insert(&object); }
    void removeHyperlinkObject(RDReportObject& object) override { hyperlinkObjects.erase(&object); }
    bool usesUniqueTagNames() const override { return false; }
    KTString makeUniqueTagName(const KTString& name, bool) override { return name; }
    void registerTag(const RDXmlTag&) override { }

    class Document final : public KTDoc, public RDReportHolder {
    public:
        explicit Document(RDReport& report)
            : m_report(report)
        {
        }
        ~Document() override { KTDoc::DeleteContents(); }
        KTCode loadContents(bool) override { return success; }
        KTCode storeContents(std::uint32_t) override { return success; }
        RDReport& getReport() override { return m_report; }

        std::function<std::unique_ptr<KTDoc>(KTDoc& parent, std::uint32_t id)> makesChild; // for subreports

    protected:
        std::unique_ptr<KTDoc> makeChild(std::uint32_t id) override
        {
            return makesChild ? makesChild(*this, id) : nullptr;
        }

    private:
        RDReport& m_report;
    };
    Document document;
    TestDatabase database;
    KTObjectNameManager names;
    FontManager fonts;
    RDReportFormulaInterface formulaInterface;
    TestRecord record;
    std::unordered_map<FLFormulaKind, RDFormulaFieldDefinition*> ownFormulas;
    std::vector<RDAreaPair*> areaPairs;
    std::vector<RDSection*> sections;
    std::function<void(RDReportObject&)> removesObject; // the sections set it
    std::set<RDReportObject*> hyperlinkObjects;
    std::vector<FLAlert*> alerts;
    std::vector<RDCrossTab*> crossTabs;
    std::vector<RDOlapGrid*> olapGrids;
    RDHorizontalRulerDefinition* ruler = nullptr;
    KTString subreportName;
    std::uint16_t fileVersion = UINT16_MAX;
    std::int32_t fontSizePercent = 100;
    bool changesStructure = false;
    bool isModified = false;
    bool hasHintsOff = false;
    std::vector<RDChange::Code> hints;
    std::vector<KTCode> errors;
    PromptManager prompts {[this] { isModified = true; }};
    RDFieldManager fieldManager; // last, as fields let go of all the others when they are destroyed
};

// Uses a field, and lets go of it when it hears of the end.
class FieldUser final : public KTObject {
public:
    explicit FieldUser(RDFieldDefinition& field)
        : use(*this, &field)
    {
    }
    void dependeeChanged(KTObject& sender, const KTChange& change) override
    {
        heard.push_back(change.code);
        senderClass = &sender.GetRuntimeClass();
        if (change.code == KTChange::goingAway)
            use.set(nullptr);
    }

    RDFieldUse<> use;
    std::vector<std::uint16_t> heard;
    const KTRuntimeClass* senderClass = nullptr; // as it was when it told
};

// Records in memory, written and then read back. `report` is the one that references belong to.
class TestArchive {
public:
    explicit TestArchive(TestReport& report)
        : archive(file, 0x0700, 0, report.getDocument())
    {
    }
    TestArchive(TestReport& report, std::span<const std::byte> content)
        : file(std::vector<std::byte>(content.begin(), content.end()))
        , archive(file, 0x0700, 0, report.getDocument())
    {
        EXPECT_TRUE(archive.rewind().succeeded());
    }

    KTRecordArchive& toWrite() { return archive; }
    KTRecordArchive& toRead()
    {
        EXPECT_TRUE(archive.rewind().succeeded());
        return archive;
    }
    std::vector<std::byte> getContent()
    {
        EXPECT_TRUE(archive.flush().succeeded());
        return {file.getContent().begin(), file.getContent().end()};
    }

    KTMemFile file;
    KTRecordArchive archive;
};

// What the object's record holds, loaded into another one.
template <typename T>
void reload(TestReport& report, T& object, T& loaded)
{
    TestArchive archive(report);
    ASSERT_TRUE(object.store(archive.toWrite()).succeeded());
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
}

// What a damaged file may hold: every shorter beginning of the record, and every byte changed. The function loads from
// it and may fail, but nothing else may happen.
template <typename Load>
void loadDamaged(TestReport& report, const std::vector<std::byte>& content, const Load& load)
{
    auto loadFrom = [&](std::span<const std::byte> damaged) {
        TestArchive archive(report, damaged);
        load(archive.archive);
    };
    for (std::size_t length = 0; length < content.size(); ++length)
        loadFrom(std::span(content).first(length));
    for (std::size_t i = 0; i < content.size(); ++i) {
        for (std::byte change : {std::byte {0x01}, std::byte {0x80}, std::byte {0xFF}}) {
            std::vector<std::byte> damaged = content;
            damaged[i] ^= change;
            loadFrom(damaged);
        }
    }
}
