/*
 * Provides a table with fixed fields, two groups, a page and one alert, so that formulas can be
 * checked without a real report. Lookups hand out pointers to members of the table, which
 * therefore has to outlive whatever holds them. Requests for summaries, special variables and
 * group names add a new field whose name spells out the request, so a test can read from the name
 * what the checker asked for.
 */
#pragma once

#include "formulas/console/FLTableInterface.h"
#include "messages/ktlib.h"

// In this program an area pair is a group or a page, known by its level.
class RDAreaPair {
public:
    std::uint16_t level;
};

// Is always on.
class TestAlert final : public FLAlert {
public:
    explicit TestAlert(KTString alertName)
        : name(std::move(alertName))
    {
    }
    // Only counts. The alert is a member of the table and is not deleted by release, so references
    // shows whether the calls were balanced: it is back at 0 when they were.
    void addRef() override { ++references; }
    void release() override { --references; }
    KTString getName() const override { return name; }
    bool isEnabled() const override { return true; }
    KTString getDefaultMessage() const override { return u"Look!"; }
    FLField* getConditionFormula() const override { return nullptr; }
    FLField* getMessageFormula() const override { return nullptr; }

    KTString name;
    int references = 0;
};

// A table with groups by Country and, monthly, by Day inside. Fields that formulas ask for are made under a name that
// tells what was asked.
class GroupedTable : public FLTableInterface {
public:
    GroupedTable()
    {
        addField("Amount", "currency", "null", "10", "null");
        addField("Country", "string", "null", "\"DE\"", "null");
        addField("Day", "date", "null", "#2024-01-05#", "null");
        addField("Notes", "memo", "null", "\"long\"", "null");
        addField("Limit", "number", "null", "3", "null")->time = FLFieldTime::constant;
        addField("?Wanted", "number", "null", "3", "null");
        addField("?Several", "number array", "null", "[3]", "null");
        addField("#Running", "currency", "null", "30", "null")->kind = FLFieldKind::runningTotal;
        FLTableField* running = find(u"#Running");
        running->time = FLFieldTime::printTime;
        // Amount has to be added before this line, since find gives null for a name that isn't
        // there yet.
        running->summarizedField = find(u"Amount");
    }

    // Gives null both when there is no such field and when the field found is not an FLTableField.
    FLTableField* find(std::u16string_view name)
    {
        auto field = findFieldByName(name);
        return field.succeeded() ? dynamic_cast<FLTableField*>(*field) : nullptr;
    }

    RDAreaPair* getPageAreaPair() override { return &page; }
    RDAreaPair* findGroupAreaPair(FLField& field, std::optional<std::uint32_t> condition) override
    {
        // Country is a group whatever condition is asked for. Day is one without a condition or
        // with 4, the value that findDateGroupCondition gives for "monthly"; with another
        // condition, such as 5, the result is null.
        if (&field == find(u"Country"))
            return &country;
        return &field == find(u"Day") && condition.value_or(4) == 4 ? &month : nullptr;
    }
    KTResult<std::uint16_t> getAreaPairLevel(RDAreaPair* pair) override { return std::uint16_t {pair->level}; }
    std::optional<std::uint32_t> findDateGroupCondition(std::u16string_view name) override
    {
        return name == u"monthly" ? std::optional(4U) : std::nullopt;
    }

    KTResult<FLField*> getSummaryField(const FLSummaryRequest& request) override
    {
        // Lets a test see how a failure to get a field is passed on. Only summaries are refused;
        // special variables and group names are still made.
        if (refusesFields)
            return codes::memoryFull;
        KTString name = u"summary ";
        name += number(request.operation) + u" of " + request.field->getFormulaForm();
        if (request.secondField)
            name += u" and " + request.secondField->getFormulaForm();
        if (request.parameter)
            name += u" with " + number(request.parameter);
        // The cast makes the level of the page, 0xFFFF, read as -1, so a summary over the page
        // ends with "in group -1" and one by Country with "in group 1".
        name += u" in group " + number(static_cast<std::int16_t>(request.group->level));
        if (request.isPercentage)
            name += u" of " + number(static_cast<std::int16_t>(request.outerGroup->level));
        return make(name, FLFieldKind::summary, -1);
    }
    KTResult<FLField*> getSpecialVarField(int kind) override
    {
        return make(u"special " + number(kind), FLFieldKind::specialVariable, kind);
    }
    KTResult<FLField*> getGroupNameField(int, RDAreaPair* group) override
    {
        return make(u"name of group " + number(group->level), FLFieldKind::groupName, -1);
    }
    FLAlert* findAlert(std::u16string_view name) override { return name == u"Late" ? &alert : nullptr; }
    bool isEvaluatedWithin(FLField& field, FLFormula&) override { return &field != find(u"Country"); }
    bool isEvaluatedWithinList(FLField& field, FLFormula&) override { return &field != find(u"Day"); }

    RDAreaPair page {0xFFFF};
    RDAreaPair country {1};
    RDAreaPair month {2};
    TestAlert alert {u"Late"};
    bool refusesFields = false;

private:
    static KTString number(std::int32_t value)
    {
        KTString text;
        text.formatInt32s(value);
        return text;
    }
    // Adds a field at each call without looking for an earlier one of that name. The type is
    // number even where a currency field is summarized.
    FLField* make(const KTString& name, FLFieldKind kind, int specialVariableKind)
    {
        FLTableField* field = addField(name.toUtf8(), "number", "null", "42", "null");
        field->kind = kind;
        field->time = FLFieldTime::printTime;
        field->specialVariableKind = specialVariableKind;
        return field;
    }
};
