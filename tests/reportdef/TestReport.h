/*
 * Builds reports in memory for tests and passes their records through a memory file. A TestReport
 * joins two bases: TestHost owns the document and collects its change codes, and TestBuilder holds
 * references into that document's definition. The order of the bases matters, since the document
 * must be initialised or opened before the builder can refer to its definition. TestArchive writes
 * an object's records and reads them back; reload and loadDamaged each make their own archive on
 * top of it.
 */
#pragma once

#include "formulas/base/FLFormulaValue.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/automation/KTObjectName.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/drawing/FontManager.h"
#include "ktlib/files/KTMemFile.h"
#include "prompting/PromptManager.h"
#include "reportdef/TestDatabase.h"
#include "reportdef/TestRecord.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <gtest/gtest.h>

// Short calls that build a report or a subreport.
class TestBuilder {
public:
    // The document must have a definition by now, because the references taken here stay bound for
    // the builder's life. Members initialise in the order of their declaration, so definition is
    // bound before the field manager, fonts and prompts are fetched through it.
    explicit TestBuilder(RDReportDocument& document)
        : document(document)
        , definition(document.getDefinition())
        , fieldManager(definition.getFieldManager())
        , formulaInterface(document.getFormulaInterface())
        , fonts(definition.getFontManager())
        , prompts(*definition.getPromptManager())
    {
    }
    operator RDReportDefinition&() const { return definition; }

    // --- Fields
    RDFieldManager& fields() { return fieldManager; }
    RDDatabaseFieldDefinition& databaseField(const KTString& formulaName)
    {
        // The result is unwrapped without a check, so the lookup has to succeed. Tests add the
        // column to the database first.
        return *fieldManager.getOrCreateDatabaseFieldByName(formulaName).take();
    }
    // A formula is compiled as soon as it is used.
    RDFormulaFieldDefinition& formula(const KTString& name, const KTString& text)
    {
        RDFormulaFieldDefinition& result = fieldManager.createFormulaField(name, {});
        result.setFormulaText(text, FLSyntax::vortane);
        return result;
    }
    // Unlike formula(), this makes a field without a name, whose kind says that it formats
    // something. It isn't attached to an object here; that is left to the caller.
    RDFormulaFieldDefinition& condition(RDFormattingKind kind, RDResultKind resultKind, const KTString& text)
    {
        RDFormulaFieldDefinition& result =
            fieldManager.createFormulaField({}, {FLFormulaKind::formatting, resultKind, kind});
        result.setFormulaText(text, FLSyntax::vortane);
        return result;
    }
    // Without a group it is a grand total.
    RDSummaryFieldDefinition& summary(
        RDFieldDefinition& field, RDAreaPair* group = nullptr, RDSummaryOperation operation = RDSummaryOperation::sum)
    {
        // The report's own area pair stands in for a group that isn't given. So summary(amount)
        // covers the whole report, and summary(amount, &countries) gives one sum for each country.
        return fieldManager.getOrCreateSummaryField(
            {.group = group ? group : definition.getReportAreaPair(), .field = &field, .operation = operation});
    }
    // Replaces the text of a formula that the definition already owns and returns the result of
    // checking it, so a test can assert that the text is accepted. The kind must be one that the
    // definition has a formula for, because the pointer is dereferenced at once.
    KTCode select(const KTString& text, FLFormulaKind kind = FLFormulaKind::recordSelection)
    {
        RDFormulaFieldDefinition& selection = *definition.getOwnFormula(kind);
        definition.changeFormulaText(selection, text, FLSyntax::vortane);
        return selection.check();
    }

    // --- Areas. These return the first section.
    RDGroupAreaPair& addGroup(
        RDFieldDefinition& field, std::uint32_t condition = 0, VXSortDirection direction = vxAscendingOrder)
    {
        return *definition.addGroup(RDGroupOptions(&field, condition, direction)).take();
    }
    // An area must have at least one section for these two. Sections added later aren't reached
    // through them; use the reference that addSection returns.
    static RDSection& header(const RDAreaPair& pair) { return *pair.getHeaderArea().getSection(0); }
    static RDSection& footer(const RDAreaPair& pair) { return *pair.getFooterArea().getSection(0); }
    RDSection& reportHeader() { return header(*definition.getReportAreaPair()); }
    RDSection& reportFooter() { return footer(*definition.getReportAreaPair()); }
    RDSection& pageHeader() { return header(*definition.getPageAreaPair()); }
    RDSection& pageFooter() { return footer(*definition.getPageAreaPair()); }
    // The detail pair is read through its header area, so header() serves here too.
    RDSection& details() { return header(*definition.getDetailAreaPair()); }

    // --- Objects
    static constexpr TwipRect firstCell {0, 0, 1440, 220};
    RDFieldObject& addField(RDSection& section, RDFieldDefinition& field, const TwipRect& rect = firstCell)
    {
        return insert(std::make_unique<RDFieldObject>(section, field, getFont(), 0U), section, rect);
    }
    RDTextObject& addText(RDSection& section, const KTString& text, const TwipRect& rect = firstCell)
    {
        return insert(std::make_unique<RDTextObject>(section, text, RDFontColour(getFont(), 0)), section, rect);
    }
    RDSubreportObject& addSubreport(RDSection& section, RDReportDocument& subreport, const TwipRect& rect = firstCell)
    {
        // The object gets the subreport's child ID, not the document itself, so the subreport must
        // already have been created or imported as a child of this document.
        return insert(
            std::make_unique<RDSubreportObject>(section, getFont(), 0U, subreport.getChildID()), section, rect);
    }
    LogicalFont* getFont() { return findNewObjectFont(fonts, RDNewObjectFont::field); }

    RDReportDocument& document;
    RDReportDefinition& definition;
    RDFieldManager& fieldManager;
    RDReportFormulaInterface& formulaInterface;
    FontManager& fonts;
    PromptManager& prompts;

private:
    template <typename T>
    T& insert(std::unique_ptr<T> object, RDSection& section, const TwipRect& rect)
    {
        // The definition takes over the object and returns a reference of the same type, so
        // callers need no cast.
        T& inserted = definition.insertObject(std::move(object), section, rect);
        // Done after the insertion, so that the new object counts. With firstCell, for instance,
        // the section has to reach down to 220.
        section.growToObjects();
        return inserted;
    }
};

// Takes the host's place: it owns a document and lists the notifications.
class TestHost : public RDDocumentProxy {
public:
    TestHost()
    {
        // A loader that is already registered stays. This is why the engine for a real database
        // has to be started before the report is made.
        if (!getUpperLayers().loadDatabase)
            setUpperLayers({.createDatabase = &TestDatabase::create, .loadDatabase = &TestDatabase::load});
        // Set before TestReport initialises or opens the document, so a change reported during
        // that step reaches this host as well.
        ownDocument.setProxy(this);
    }
    // The members are destroyed after this body, the document first. Without the reset, it would
    // still point to a host whose destructor has run.
    virtual ~TestHost() { ownDocument.setProxy(nullptr); }

    // Null objects here, and the false or empty answers below, make this a host without automation
    // objects or event listeners.
    Ref<KTDualObject> getReportObject() override { return nullptr; }
    Ref<KTDualObject> getSubreportObject(RDReportDocument&) override { return nullptr; }
    void documentChanged(RDReportDocument&, RDChange::Code code, const RDChange&) override { hints.push_back(code); }
    bool isMemberName(const KTString&, std::int32_t) override { return false; }
    void sectionAdded(RDSection&) override { }
    void sectionRemoved(RDSection&) override { }
    void subreportWillBeReplaced(RDSubreportObject&) override { }
    void subreportWasReplaced(RDSubreportObject&) override { }
    void documentDestroyed() override { }
    bool fireNoData() override { return false; }
    void fireBeforeFormatPage(std::int32_t, DSDataContext*) override { }
    void fireAfterFormatPage(std::int32_t, DSDataContext*) override { }
    bool hasEventListeners() const override { return false; }

    std::vector<RDChange::Code> hints;
    TestRecord record;
    TestDatabase spareDatabase;
    // Declared last and so destroyed first, while the hints, the record and the spare database
    // still exist.
    RDReportDocument ownDocument;
};

// A new or opened report. For a real database, call startEngine() first and pass Database::real.
class TestReport final : public TestHost, public TestBuilder {
public:
    enum class Database : bool { columnsOnly, real };

    explicit TestReport(Database kind = Database::columnsOnly)
        : TestReport(Start([kind](RDReportDocument& document) {
            // With a real database no TestDatabase is handed over, and findDatabase() then falls
            // back on the spare one.
            return document.initNew(kind == Database::real ? nullptr : std::make_unique<TestDatabase>());
        }))
    {
    }
    // Capturing by reference is enough, because the function runs before this constructor returns.
    explicit TestReport(const KTString& path, KTOpenMode mode = KTOpenMode::readOnly)
        : TestReport(Start([&](RDReportDocument& document) { return document.open(path, mode); }))
    {
    }

    RDEvaluation evaluation() { return {KTRef<FLRecordContext>(&record)}; }

    TestDatabase& database; // not connected to a report with a real one

private:
    using Start = std::function<KTCode(RDReportDocument&)>;

    // TestHost is the first base, so ownDocument exists when the builder's initialiser calls
    // started(). That runs the start function and hands back the same document, now with a
    // definition. The database is looked up last, because findDatabase() needs the builder's
    // definition.
    explicit TestReport(const Start& start)
        : TestBuilder(started(ownDocument, start))
        , database(findDatabase())
    {
    }
    static RDReportDocument& started(RDReportDocument& document, const Start& start)
    {
        // A constructor can't return a code, and the builder can't bind to a document without a
        // definition, so a failed start throws. TestHost is complete by then, and its destructor
        // still clears the proxy.
        if (KTCode code = start(document); code.failed())
            throw std::runtime_error("no report: " + GetKTErrorChain(code).getFirstErrorString().toUtf8());
        return document;
    }
    TestDatabase& findDatabase()
    {
        // The cast gives null for a database of another class. The spare one then keeps the
        // reference valid, but columns added to it don't reach the report.
        auto* own = dynamic_cast<TestDatabase*>(definition.getDatabase());
        return own ? *own : spareDatabase;
    }
};

// Uses a field, and releases it when it is about to be destroyed.
class FieldUser final : public KTObject {
public:
    explicit FieldUser(RDFieldDefinition& field)
        : use(*this, &field)
    {
    }
    void dependeeChanged(KTObject& sender, const KTChange& change) override
    {
        heard.push_back(change.code);
        // Taken during the call, because a sender that is going away can't be asked afterwards.
        senderClass = nameOfClass(sender);
        // After this notification the field is destroyed, so the use must let go of it now.
        if (change.code == KTChange::goingAway)
            use.set(nullptr);
    }

    RDFieldUse<> use;
    std::vector<std::uint16_t> heard;
    KTString senderClass; // as it was when it told
};

// Records in memory, written and then read back. `report` is the one that references belong to.
class TestArchive {
public:
    explicit TestArchive(TestReport& report)
        : archive(file, 0x0700, 0, &report.document)
    {
    }
    TestArchive(TestReport& report, std::span<const std::byte> content)
        : file(std::vector<std::byte>(content.begin(), content.end()))
        , archive(file, 0x0700, 0, &report.document)
    {
        // loadDamaged reads from the archive member directly, without toRead(), so the position
        // has to be at the start already.
        EXPECT_TRUE(archive.rewind().succeeded());
    }

    KTRecordArchive& toWrite() { return archive; }
    KTRecordArchive& toRead()
    {
        // Each call starts again at the first record, whether the archive was written or read
        // before.
        EXPECT_TRUE(archive.rewind().succeeded());
        return archive;
    }
    std::vector<std::byte> getContent()
    {
        // Without the flush, the end of what was written might not be in the file yet.
        EXPECT_TRUE(archive.flush().succeeded());
        return {file.getContent().begin(), file.getContent().end()};
    }

    // Declared before the archive that is built on it, and so destroyed after it.
    KTMemFile file;
    KTRecordArchive archive;
};

// What the object's record holds, loaded into another one.
template <typename T>
void reload(TestReport& report, T& object, T& loaded)
{
    TestArchive archive(report);
    // A failed ASSERT leaves only this function. The calling test goes on unless it checks for a
    // fatal failure.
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
    // Starts with no bytes at all and stops one short of the whole record, which is not damaged.
    for (std::size_t length = 0; length < content.size(); ++length)
        loadFrom(std::span(content).first(length));
    for (std::size_t i = 0; i < content.size(); ++i) {
        // XOR with a value other than zero always changes the byte: 0x05 becomes 0x04, 0x85 and
        // 0xFA. A record of 10 bytes is thus loaded 10 times shortened and 30 times changed.
        for (std::byte change : {std::byte {0x01}, std::byte {0x80}, std::byte {0xFF}}) {
            std::vector<std::byte> damaged = content;
            damaged[i] ^= change;
            loadFrom(damaged);
        }
    }
}
