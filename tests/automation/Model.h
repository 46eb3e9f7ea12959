#pragma once

#include "lumo/Host.h"

// Handles the format event of a section. The handler gets the formatting information.
class FormatEvent : ReportEvent {
public:
    FormatEvent(const Late& section, std::function<void(const Late&)> handler)
        : ReportEvent(
            section, ISectionEvent::format, [=](std::vector<Variant>& given) { handler(given[0]); }, ISectionEvent::iid)
    {
    }
};

// Orders, grouped by customer. Constants are passed as numbers: +vxSTSum.
class ModelTest : public HostTest {
protected:
    ModelTest()
    {
        addTable(u"orders");
        report(u"AddGroup", 0, column(2), +vxGCAnyValue, +vxAscendingOrder);
    }

    Late column(int position) const { return report(u"Database")(u"Tables")[1](u"Fields")[position]; }
    Late section(const Variant& index) const { return report(u"Sections")[index]; }
    Late area(const Variant& index) const { return report(u"Areas")[index]; }
    Late addFormula(const std::u16string& name, const std::u16string& text) const
    {
        return report(u"FormulaFields")(u"Add", name, text);
    }
    Late addParameter(const std::u16string& name, VXFieldValueType type) const
    {
        return report(u"ParameterFields")(u"Add", name, +type);
    }
    Late addSubreport() const
    {
        const Late object = section(u"GF")(u"AddSubreportObject", u"Customer", 3000, 0);
        const Late subreport = object(u"OpenSubreport");
        subreport(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"customers");
        subreport(u"Sections")[u"D"](u"AddFieldObject", u"{customers.name}", 0, 0);
        return object;
    }

    // The values of a field each time that a section is printed on the report's only page, separated by blanks.
    std::string listValues(const Late& shownIn, const Late& field) const
    {
        std::string values;
        const ReportEvent newAttempt(report, IReportEvent::BeforeFormatPage, [&](auto&) { values.clear(); });
        const FormatEvent event(shownIn, [&](const Late&) { values += field(u"Value").string() + " "; });
        countPages();
        return values;
    }
};

inline void putFormula(const Late& object, const Variant& type, const std::u16string& formula)
{
    EXPECT_EQ(object.invoke(u"ConditionFormula", CallKind::put, {type, formula}).result, plat::S_OK);
}
