// A report with the columns of a table "T", and the least of a data source that its records need.
#pragma once

#include "ktlib/base/KTError.h"
#include "ktlib/calendar/KTPeriods.h"
#include "print/records/SRRecord.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

#include <list>
#include <variant>

// Null, a number as people write it (for dates, times and Booleans their ordered number), or a text.
using Cell = std::variant<std::monostate, double, std::u16string>;
using Row = std::vector<Cell>;
using Type = RDValueType;
inline const Cell null;

#define EXPECT_OK(code) EXPECT_EQ(code, success)
#define ASSERT_OK(code) ASSERT_EQ(code, success)

// Text is copied into the cell, so the cell stays valid when the buffer behind `value` changes
// later. A null pointer becomes the null cell.
inline Cell toCell(RDValueType type, const void* value)
{
    if (!value)
        return null;
    if (isTextType(type))
        return std::u16string(textOfValue(value));
    // Numeric types hold a hundred times their number, so a stored 250 becomes 2.5. Dates, times
    // and Booleans have no such scale and are divided by 1. fill() does the reverse.
    return toOrderedNumber(type, value) / (isNumericType(type) ? 100 : 1);
}

inline Cell readCell(SRRecord& record, RDFieldDefinition& field)
{
    return toCell(field.getValueType(), record.getValue(field).take());
}

// Set it up in this order: column() and use() name the fields, layOut() builds the layout from
// `fields`, and fill() then writes rows into a record of that layout. Formulas are really
// evaluated, while stored parts and summaries report success without setting anything.
class TestRecords : public SRRecordSource {
public:
    virtual ~TestRecords() = default;

    // The order of the calls decides the order of `fields.database`, and so which cell of a row
    // belongs to which column. `textSize` counts for text types only; the others take their fixed
    // size.
    RDFieldDefinition& column(const KTString& name, RDValueType type, std::uint32_t textSize = 100)
    {
        report.database.add(u"T", name, type, isTextType(type) ? textSize : getFixedValueSize(type));
        return *fields.database.emplace_back(&use(report.databaseField(u"T." + name)));
    }
    // The entry in m_users lasts as long as this object, and a list doesn't move its earlier
    // entries when another is added.
    RDFieldDefinition& use(RDFieldDefinition& field) { return *m_users.emplace_back(field).use; }

    // Call it after each change of `fields`.
    void layOut() { m_layout = DSRecordLayout::create(fields).take(); }

    // The cells are those of the database fields. The recurring formulas are evaluated.
    void fill(SRRecord& record, const Row& row)
    {
        record.beginRow();
        for (const DSFieldPlace& place : record.getLayout().getPlaces(SRPart::database)) {
            const Cell& cell = row[place.number];
            // A null cell matches neither branch, so nothing is set for it after beginRow().
            if (auto* text = std::get_if<std::u16string>(&cell)) {
                record.setValue(place, text->c_str());
            } else if (auto* number = std::get_if<double>(&cell)) {
                fromOrderedNumber(place.type, *number * (isNumericType(place.type) ? 100 : 1), m_bytes);
                record.setValue(place, m_bytes.data());
            }
        }
        // The formulas come after the database fields, since evaluateFormula() reads their
        // operands from this same record.
        for (RDFieldDefinition* field : fields.recurringFormulas) {
            auto& formula = static_cast<RDFormulaFieldDefinition&>(*field);
            record.setValue(*record.getLayout().find(formula), evaluateFormula(record, formula, nullptr).take());
        }
    }

    const std::shared_ptr<const DSRecordLayout>& getRecordLayout() override { return m_layout; }
    KTCode readStoredParts(SRRecord&) override { return success; }
    KTCode computeSummaries(SRRecord&, std::uint16_t) override { return success; }
    KTResult<KTString> getGroupName(SRRecord& record, std::uint16_t, const RDGroupOptions& options) override
    {
        KTString name;
        TRY(record.getGroupNameText(options, name));
        return name;
    }
    // Returns a pointer into the formula's own result, or null if no result is present. Each call
    // counts in `evaluations`, those from fill() too.
    KTResult<const void*> evaluateFormula(
        SRRecord& record, RDFormulaFieldDefinition& formula, FLRecordContext*) override
    {
        ++evaluations;
        Context context(record);
        TRY(formula.evaluate({KTRef<FLRecordContext>(&context)}));
        return static_cast<const void*>(formula.getResult().isPresent ? formula.getResult().bytes.data() : nullptr);
    }
    KTResult<const void*> getConstantValue(RDFieldDefinition&) override { return static_cast<const void*>(nullptr); }
    bool convertsNullFieldsToDefault() const override { return convertsNulls; }
    bool convertsOtherNullsToDefault() const override { return false; }

    TestReport report;
    DSLayoutFields fields;
    bool convertsNulls = false;
    int evaluations = 0;

private:
    class Context final : public FLRecordContext {
    public:
        explicit Context(SRRecord& record)
            : m_record(record)
        {
        }
        // The context lives on the stack of evaluateFormula(), so giving up a reference must not
        // delete it, and no reference may outlast that call.
        void addRef() override { }
        void release() override { }
        FLFormulaVariableValueSet* getVariableValueSet() override { return &m_variables; }
        void* getCurrentValueHolder() override { return nullptr; }
        // The FLRecord argument is ignored: operands come from the record given to the
        // constructor.
        KTCode getFieldBytes(FLRecord, FLField& field, const void*& bytes, KTRef<FLDataValue>&) override
        {
            bytes = TRY(m_record.getValue(static_cast<RDFieldDefinition&>(field)));
            return success;
        }
        KTCode getFieldValues(FLRecord, FLField&, FLFieldValues&) override { return success; }
        bool isInRepeatedGroupHeader() override { return false; }
        bool isOnFirstRecord() override { return false; }
        bool isOnLastRecord() override { return false; }
        std::uint16_t getDrillDownGroupLevel() override { return 0; }
        std::int32_t getHierarchyLevel(std::int32_t) override { return 1; }
        std::int32_t countHierarchicalChildren(std::int32_t) override { return 0; }

    private:
        SRRecord& m_record;
        FLFormulaVariableValueSet m_variables {FLFormulaVariableValueSet::Kind::reading};
    };

    // Declared after `report`, so the users are destroyed while the report of their fields still
    // exists.
    std::list<FieldUser> m_users;
    std::shared_ptr<const DSRecordLayout> m_layout;
    RDValueBytes m_bytes;
};

// A document whose contents are written by a function, as a home for stored ranges.
class TestStreamDocument final : public KTDoc {
public:
    ~TestStreamDocument() override { KTDoc::DeleteContents(); }
    KTCode loadContents(bool) override { return success; }
    KTCode storeContents(std::uint32_t) override
    {
        TRY(writeContents());
        return commitStorage();
    }

    // Must be set before the contents are stored, as calling an empty std::function throws. If it
    // returns an error, storeContents() doesn't commit.
    std::function<KTCode()> writeContents;

private:
    std::unique_ptr<KTDoc> makeChild(std::uint32_t) override { return nullptr; }
};
