// Tries every property of the object model: what is accepted must show in some output, or be named as silent.
#include "automation/Model.h"
#include "automation/Survey.h"
#include "automation/Tables.h"
#include "platform/pictures/Codecs.h"

#include <charconv>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace plat;

namespace {

// One report with many kinds of object is built and saved before each test, and a trial then works
// on a fresh copy: openAnew loads the saved file, find walks to an object by its path, a property
// is put, and the exports are compared with those made without the put. Loading again is needed
// because a put would otherwise stay in force for the following trials. Objects found before
// openAnew belong to the earlier report, so they must be found again.
class Effects : public ModelTest {
protected:
    Effects()
    {
        // The values follow from the id, so that records differ: order 5 gets the amount 87.5 and
        // is paid. Orders 90 and 91 are outside the first update and keep null in the placed, paid
        // and note columns; the last update gives them a day.
        data.run(
            R"(insert into orders (id, customer) select o.id * 4 + c.id, c.id from orders o, customers c where c.id < 3;
            insert into orders (id, customer) values (90, 3); insert into orders values (91, 2, 20);
            alter table orders add column day date; alter table orders add column placed datetime;
            alter table orders add column paid boolean; alter table orders add column note text;
            update orders set day = date('2024-03-05', id || ' days'), placed = datetime('2024-03-05 13:07:09', id || ' hours'),
                paid = id % 2, amount = id * 17.5, note = 'A note of several words ' || id || char(10) || 'in two lines'
                where id < 90;
            update orders set day = '2025-01-01' where day is null)");
        // The base class has made the report before the new columns exist, so the report has to
        // learn of them before {orders.day} and the others are placed.
        report(u"Database")(u"Verify");
        (void)report.tryCall(u"PrintDate", 0);
        report.put(u"ReportTitle", u"Orders");
        // Negative amounts with thousands and several decimals give the number formats something
        // to show: for 87.5, loss is -8761.025 and cost is -87543.75. A formula that is zero
        // serves the formats of zero.
        addFormula(u"loss", u"{orders.amount} * -100.126");
        addFormula(u"cost", u"CCur({orders.amount} * -1000.5)");
        addFormula(u"zero", u"0 * {orders.amount}");
        addParameter(u"word", vxStringField)(u"AddDefaultValue", u"one");
        const std::u16string shown[] = {u"{orders.id}", u"{@loss}", u"{@cost}", u"{@zero}", u"{orders.day}",
            u"{orders.placed}", u"{orders.paid}", u"{orders.note}", u"{?word}"};
        // Nine fields of width 1000 at steps of 1050 leave gaps of 50. The last starts at 8400 and
        // ends at 9400, before the text at 9500.
        for (int left = 0; const std::u16string& field : shown) {
            const Late object = details()(u"AddFieldObject", field, left, 0);
            object.put(u"Width", 1000);
            left += 1050;
        }
        details().put(u"Height", 2400);
        const Late words = section(u"PH")(u"AddTextObject", u"Order  and   ", 0, 0);
        for (int position = 7; const std::u16string& field : shown)
            words(u"FieldElements")(u"Add", position++, field);
        words.put(u"Width", 9000);
        details()(u"AddTextObject", u"Same", 9500, 0);
        area(u"GH").put(u"GroupConditionField", column(4));
        section(u"GH")(u"AddFieldObject", report(u"GroupNameFields")[1], 0, 0);
        section(u"GF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
        section(u"PF")(u"AddSpecialVarFieldObject", +vxSVTPageNofM, 0, 0);
        section(u"PF")(u"AddSpecialVarFieldObject", +vxSVTPrintDate, 3000, 0);
        Bitmap flag {.width = 30, .height = 20, .hasOpacity = true, .pixels = std::vector<std::uint32_t>(600, 0)};
        std::fill_n(flag.pixels.begin(), 300, 0xFF2060C0); // The rest is clear, so that a colour shows behind it.
        const std::vector<std::byte> file = encodePng(flag);
        // The unnamed stream is closed at the end of the statement, so the file is complete when
        // the picture is added from it.
        std::ofstream(folder / "flag.png").write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
        section(u"RH")(u"AddPictureObject", text(folder / "flag.png"), 0, 0);
        section(u"RF")(u"AddLineObject", 10, 300, 900, 300);
        section(u"GH")(u"AddBoxObject", 10, 10, 900, 100, u"GF");
        const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 400);
        crossTab(u"RowGroups")(u"Add", u"{orders.customer}");
        crossTab(u"RowGroups")(u"Add", u"{orders.day}");
        crossTab(u"ColumnGroups")(u"Add", u"{orders.id}");
        crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
        // A second report header section with nothing visible in it. The test of the documents
        // finds it as number 2, and its text as the first object, so the order of these calls
        // matters.
        const Late blank = area(u"RH")(u"Sections")(u"Add");
        blank.put(u"Height", 700);
        blank(u"AddTextObject", u"", 0, 0);
        const Late chart = section(u"RH")(u"AddGraphObject", +vxDetailGraph, 3000, 0);
        chart(u"ConditionFields")(u"Add", u"{orders.id}");
        chart(u"SummaryFields")(u"Add", u"{orders.amount}");
        addSubreport()(u"Links")(u"Add", u"{orders.customer}", u"{customers.id}");
        // Comes last, since openAnew loads this file: what is added to the report after it would
        // be missing in the trials.
        report(u"SaveAs", text(path), vxDefaultFileFormat);
    }

    // A path is ".Sections.Item2.Font": members, some with a number as argument.
    Late find(const std::string& objectPath) const
    {
        Late object = report;
        // Starts at 1 to skip the leading dot. An empty path runs no round and gives the report
        // itself.
        for (std::size_t start = 1; start < objectPath.size();) {
            const std::size_t end = std::min(objectPath.find('.', start), objectPath.size());
            std::string name = objectPath.substr(start, end - start);
            // Trailing digits are split off as the argument: Item2 becomes Item with 2, since the
            // last other character is at 3. For Font the result equals the length, and there is no
            // argument.
            const std::size_t digits = name.find_last_not_of("0123456789") + 1;
            std::vector<Variant> arguments;
            if (digits < name.size())
                arguments.push_back(std::stoi(name.substr(digits)));
            // Asks for a get or a method, as the path doesn't say which the member is. A failure
            // isn't reported here, so tryPut and tryValues check object() of the result before
            // they put a sample.
            object =
                object.invoke(KTString::fromUtf8(name.substr(0, digits)), CallKind::get | CallKind::method, arguments)
                    .value;
            start = end + 1;
        }
        return object;
    }

    std::string exportAs(std::int32_t format) const
    {
        const std::string file = folder / outputName;
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", format);
        options.put(u"DestinationType", +vxEDTDiskFile);
        options.put(u"DiskFileName", text(file));
        if (failed(report.invoke(u"Export", CallKind::method, {false}).result))
            return "";
        std::string content = contentOf(file);
        // These entries of a PDF can change from one export to the next, and then a property
        // without effect would seem to show. The text is cut from the mark to the end of its line,
        // and the search goes on at the same place.
        for (std::string_view mark : {"/CreationDate", "/ModDate", "/ID"}) {
            for (std::size_t at = 0; (at = content.find(mark, at)) != content.npos;)
                content.erase(at, content.find('\n', at) - at);
        }
        return content;
    }
    // Processes that export at the same time need different names here, as they share the folder.
    std::string outputName = "out";
    void openAnew()
    {
        report = application(u"OpenReport", text(path));
        // The fixed print date keeps today's date out of the outputs, which would otherwise differ
        // if midnight passes between two exports.
        report.put(u"PrintDate", plat::VariantDate {45000});
    }

    // Settings on which other members of the same object depend.
    using Context = std::vector<std::pair<const char16_t*, Variant>>;
    // Gives the settings to try one after the other, each on a newly opened object. The pairs of a
    // context are put in order, so a switch such as AutoRangeDataAxis comes before the value that
    // depends on it.
    static std::vector<Context> getContexts(const TypeDescription& type)
    {
        if (&type == &types::IGraphObject) {
            std::vector<Context> contexts {{{u"AutoRangeDataAxis", false}, {u"MaxDataAxisValue", 900.0}},
                {{u"AutoRangeDataAxis", false}, {u"MaxDataAxisValue", 900.0},
                    {u"DataAxisDivisionMethod", +vxManualDivision}},
                {{u"GraphType", +vxThreeDRegularGraph}, {u"IsZAxisTitleByDefault", false}},
                {{u"DataPoint", +vxShowValue}}, {{u"Title", u"T"}, {u"SubTitle", u"S"}, {u"FootNote", u"F"}},
                {{u"LeftLineStyle", +vxLSSingleLine}, {u"HasDropShadow", true}}, {{u"HyperlinkText", u"http://a"}},
                {{u"XAxisTitle", u"X"}, {u"YAxisTitle", u"Y"}, {u"ZAxisTitle", u"Z"}, {u"GroupsTitle", u"G"},
                    {u"DataTitle", u"D"}}};
            for (const std::int32_t graph : {+vxRegularPieGraph, +vxRegularDoughnutGraph, +vxLineGraphWithMarkers,
                     +vxThreeDRegularGraph, +vxRegularRadarGraph, +vxXyScatterGraph})
                contexts.push_back({{u"GraphType", graph}});
            return contexts;
        }
        return {{{u"LeftLineStyle", +vxLSSingleLine}, {u"HasDropShadow", true}}, {{u"HyperlinkText", u"http://a"}},
            {{u"HyperlinkType", +vxHyperlinkWebsite}},
            {{u"UseSystemDefaults", false}, {u"CurrencySymbolType", +vxCSTFloatingSymbol}, {u"CurrencySymbol", u"$"}},
            {{u"LeadingDayType", +vxShortLeadingDay}}, {{u"TimeBase", +vx12Hour}, {u"AmPmType", +vxAmPmBefore}},
            {{u"TopOrBottomNGroupSortOrder", +vxTopNGroups}}, {{u"CanGrow", true}, {u"Width", 300}},
            {{u"CornerEllipseHeight", 300}, {u"CornerEllipseWidth", 300}}, {{u"Suppress", true}},
            {{u"EnableRangeLimit", true}}, {{u"MinimumValue", 1}}};
    }
    // Returns whether at least one member took its value, so a context can count as applied though
    // the object lacks some of its members. An empty context returns false.
    static bool apply(const Late& object, const Context& context)
    {
        bool isApplied = false;
        // The put stands before the ||, so it is carried out even if an earlier one has succeeded;
        // the other way round the rest of the context would be skipped.
        for (const auto& [member, value] : context)
            isApplied = !failed(object.invoke(member, CallKind::put, {value}).result) || isApplied;
        return isApplied;
    }
    using Row = std::pair<const char*, const char*>; // a type and some of its members

    // Properties that leave this report as it is, though they show in others.
    static std::set<std::string> getQuietHere()
    {
        // The property test compares the quiet properties with this list and getQuiet in both
        // directions. A property that begins to show must be taken out here, just as a newly quiet
        // one must be added.
        static constexpr Row rows[] = {
            // Here they give the same records.
            {"IReport", "CaseInsensitiveSQLData EnableSelectDistinctRecords PerformGroupingOnServer"},
            // These take a formula, a field or a list, which the samples lack.
            {"IReport", "RecordSelectionFormula GroupSelectionFormula SQLQueryString"},
            {"IGroupNameFieldDefinition", "GroupNameConditionFormula"},
            {"IFieldElement", "FieldDefinition"},
            {"ICrossTabGroup", "Field SpecifiedGroups"},
            {"IArea", "GroupConditionField TopOrBottomNSortField SpecifiedGroups"},
            // Most objects here are neither cut nor repeated, groups have no hierarchy, dates no era, and it is
            // afternoon.
            {"IVXOleObject", "CloseAtPageBreak KeepTogether"},
            {"ITextObject", "CloseAtPageBreak KeepTogether"},
            {"ISummaryFieldDefinition", "SummaryOperationParameter HierarchicalSummaryType"},
            {"ISubreportObject", "CloseAtPageBreak KeepTogether"},
            {"IGraphObject", "CloseAtPageBreak KeepTogether"},
            {"IFieldObject", "CloseAtPageBreak DateEraType"},
            {"IFieldElement", "SuppressIfDuplicated UseOneSymbolPerPage MaxNumberOfLines DateEraType AmString"},
            {"IArea", "EnableHierarchicalGroupSorting GroupIndent"},
            // The types of a link differ only for fields.
            {"IVXOleObject", "HyperlinkType"},
            {"ITextObject", "HyperlinkType"},
            {"IGraphObject", "HyperlinkType"},
            {"ICrossTabObject", "HyperlinkType"},
            // Only for charts with a second data axis or three dimensions.
            {"IGraphObject",
                "SeriesTitle Y2AxisTitle MaxData2AxisValue MinData2AxisValue GroupAxisGridline SeriesAxisGridline "
                "Data2AxisGridline Data2AxisNumberFormat AutoRangeData2Axis Data2AxisDivisionMethod "
                "Data2AxisDivisionNumber ViewingAngle ZAxisTitle IsZAxisTitleByDefault EnableAutoScaleDataAxis "
                "EnableAutoScaleData2Axis Data2Title IsSeriesTitleByDefault IsData2TitleByDefault"},
        };
        return expand(rows);
    }
    // Properties that show in no document.
    static std::set<std::string> getQuiet()
    {
        // The test of the documents uses this list alone: a property that shows in no document is
        // marked "elsewhere" unless it is named here.
        static constexpr Row rows[] = {
            // Names and notes for people and hosts.
            {"IVXOleObject", "Name"},
            {"ISubreportObject", "SubreportName"},
            {"ISection", "Name"},
            {"IReport", "ReportComments ReportTemplate ApplicationName"},
            {"ILineObject", "Name"},
            {"IGraphObject", "Name"},
            {"IBoxObject", "Name"},
            {"IArea", "Name"},
            // What is asked of the user.
            {"IReport", "DisplayProgressDialog"},
            {"IParameterFieldDefinition",
                "Prompt EnableRangeLimit MinimumValue MaximumValue EditMask DisallowEditing EnableNullValue "
                "EnableMultipleValues "
                "PlaceInGroup GroupNumber EnableExclusiveGroup EnableShowDescriptionOnly PicklistSortMethod "
                "EnableSortBasedOnDesc"},
            // In which language formulas are added, and how data is read.
            {"IReport",
                "FormulaSyntax UseIndexForSpeed VerifyOnEveryPrint "
                "EnablePerformQueriesAsynchronously EnableAsyncQuery FieldMappingType"},
            // For printers, and for what is saved.
            {"IReport", "PrinterDuplex PaperSource SavePreviewPicture"},
            // These have no effect; the reference says so.
            {"IReport",
                "TranslateDosStrings TranslateDosMemos MorePrintEngineErrorMessages "
                "EnableGeneratingDataForHiddenObject"},
            {"IGraphObject",
                "MaxSeriesAxisValue MinSeriesAxisValue SeriesAxisNumberFormat AutoRangeSeriesAxis "
                "SeriesAxisDivisionMethod SeriesAxisDivisionNumber EnableAutoScaleSeriesAxis"},
        };
        return expand(rows);
    }
    // Conditions by their numbers: a tight border (47) has a meaning only for fields; this report's objects aren't cut
    // at page breaks (61, 62); lines and boxes have neither text nor links (63 to 70), subreports are shown in place
    // (180, 220, 221), and numbers have room (114). The others need settings that the test of the properties gives.
    static std::set<std::string> getQuietConditions()
    {
        static constexpr Row rows[] = {
            {"IBoxObject", "47 61 62 63 64 65 67 69 70"},
            {"ICrossTabObject", "47 62"},
            {"IFieldElement", "110 114 126 127 130 131 134 166 80"},
            {"IFieldObject", "114 126 127 130 131 134 61 62"},
            {"IGraphObject", "47 61 62"},
            {"ILineObject", "47 61 62 63 64 65 67 69 70"},
            {"ISubreportObject", "180 220 221 47 61 62 63"},
            {"ITextObject", "47 61 62"},
            {"IVXOleObject", "47 61 62 64"},
        };
        return expand(rows);
    }
    // Turns a type and its list into names such as IArea.GroupIndent. The list is split at spaces,
    // so where a literal is continued on the next line, the first part must end with a space, or
    // two names would become one.
    static std::set<std::string> expand(std::span<const Row> rows)
    {
        std::set<std::string> names;
        for (const auto& [type, members] : rows) {
            std::istringstream list(members);
            for (std::string name; list >> name;)
                names.insert(std::string(type) + "." + name);
        }
        return names;
    }

    static std::vector<std::string> findDifferences(
        const std::set<std::string>& some, const std::set<std::string>& others)
    {
        std::vector<std::string> differences;
        std::ranges::set_symmetric_difference(some, others, std::back_inserter(differences));
        return differences;
    }

    // A failed export shows nothing.
    bool differsFrom(const std::map<std::int32_t, std::string>& before) const
    {
        // Stops at the first format whose output differs, which spares the remaining exports. The
        // map must have an entry for each format, since at() throws otherwise; exportAll makes
        // such a map.
        return std::ranges::any_of(formats, [&](std::int32_t format) {
            const std::string output = exportAs(format);
            return !output.empty() && output != before.at(format);
        });
    }
    std::map<std::int32_t, std::string> exportAll() const
    {
        std::map<std::int32_t, std::string> outputs;
        for (const std::int32_t format : formats)
            outputs[format] = exportAs(format);
        return outputs;
    }

    static constexpr std::int32_t formats[] = {vxEFTPortableDocFormat, vxEFTHTML40, vxEFTExcel97,
        vxEFTCommaSeparatedValues, vxEFTXML, vxEFTExactRichText, vxEFTEditableRichText, vxEFTText};
};

// It takes minutes, so it runs only when EVERY_PROPERTY is set.
TEST_F(Effects, everyPropertyShowsOrIsNamed)
{
    if (!std::getenv("EVERY_PROPERTY"))
        GTEST_SKIP();
    struct Trial {
        int accepted = 0;
        bool shows = false;
        std::vector<std::string> paths;
    };
    std::map<std::pair<const TypeDescription*, const FunctionDescription*>, Trial> trials;
    openAnew();
    // The survey is used for paths and types; the objects themselves are found again in each newly
    // opened report.
    const Survey survey(report);
    const std::map<std::int32_t, std::string> plain = exportAll();

    // Tries the samples until one shows. The outputs in before must come from the same object with
    // the same context, or the difference would be that of the context and not of the member.
    auto tryPut = [&](const std::string& objectPath, const FunctionDescription& member, const Context& context,
                      const std::map<std::int32_t, std::string>& before, Trial& trial) {
        std::vector<Variant> samples = samplesOf(member.parameters[0].type);
        if (member.parameters[0].type.type == vt::i4)
            samples.push_back(900); // more than the height of a line
        for (const Variant& sample : samples) {
            openAnew();
            const Late found = find(objectPath);
            apply(found, context);
            if (!found.object() || failed(found.invoke(member.name, CallKind::put, {sample}).result))
                continue;
            ++trial.accepted;
            trial.shows = differsFrom(before);
            if (trial.shows)
                return;
        }
    };
    for (const Survey::Object& object : survey.objects) {
        if (object.type == &types::IReport && !object.path.empty())
            continue;
        for (const FunctionDescription& member : object.type->functions) {
            if (member.kind != CallKind::put || member.parameters.size() != 1)
                continue;
            Trial& trial = trials[{object.type, &member}];
            // Limits the time: a property is tried in at most 25 objects, and in no further one
            // once it has shown.
            if (trial.shows || trial.paths.size() > 24)
                continue;
            trial.paths.push_back(object.path);
            tryPut(object.path, member, {}, plain, trial);
        }
    }
    // Outputs by object and context.
    std::map<std::pair<std::string, std::size_t>, std::map<std::int32_t, std::string>> known;
    // The second round is for properties that haven't shown yet. They are tried again in the same
    // objects, under the contexts of their type, until one shows.
    for (auto& [key, trial] : trials) {
        const auto& [type, member] = key;
        const std::vector<Context> contexts = getContexts(*type);
        for (const std::string& objectPath : trial.paths) {
            for (std::size_t i = 0; i < contexts.size() && !trial.shows; ++i) {
                // An entry is made once for each object and context. It stays empty if no member
                // of the context is accepted, which tells the later properties to skip this
                // context.
                auto [entry, isNew] = known.try_emplace({objectPath, i});
                if (isNew) {
                    openAnew();
                    if (apply(find(objectPath), contexts[i]))
                        entry->second = exportAll();
                }
                if (!entry->second.empty())
                    tryPut(objectPath, *member, contexts[i], entry->second, trial);
            }
        }
    }
    std::set<std::string> quiet;
    for (const auto& [key, trial] : trials) {
        if (!trial.shows)
            quiet.insert(utf8(key.first->name) + "." + utf8(key.second->name));
    }
    std::set<std::string> expected = getQuiet();
    expected.merge(getQuietHere());
    EXPECT_THAT(findDifferences(quiet, expected), testing::IsEmpty());
}

// The documents in which some value of a property of some object shows.
TEST_F(Effects, documentsAreThoseOfTheReference)
{
    if (!std::getenv("EVERY_PROPERTY"))
        GTEST_SKIP();
    static constexpr std::pair<std::int32_t, const char*> documents[] = {{vxEFTPortableDocFormat, "PDF"},
        {vxEFTHTML40, "HTML"}, {vxEFTExactRichText, "RTF"}, {vxEFTEditableRichText, "editable-RTF"},
        {vxEFTExcel97, ".xls"}, {vxEFTCommaSeparatedValues, "CSV"}, {vxEFTXML, "XML"}};
    struct Property {
        const TypeDescription* type;
        const FunctionDescription* member;
        std::vector<std::string> objects; // their paths
        std::set<std::string> documents = {};
    };
    constexpr std::size_t mostObjects = 10;
    std::map<std::string, Property> properties;
    const Late words = section(u"PH")(u"ReportObjects")[1];
    words.put(u"Width", 11000);
    words.put(u"Height", 1500); // for all its fields
    addFormula(u"nothing", u"''");
    const Late blank = area(u"RH")(u"Sections")[2];
    blank(u"DeleteObject", blank(u"ReportObjects")[1]);
    blank(u"AddFieldObject", u"{@nothing}", 0, 0);
    // Object 6 is the field of {orders.placed}, by the order in which the constructor adds them.
    // At 1800 it lies below the row of fields and can be 3000 wide without covering its
    // neighbours, still within the section's height of 2400.
    const Late placed = details()(u"ReportObjects")[6];
    placed.put(u"Top", 1800);
    placed.put(u"Width", 3000); // for the time behind the date
    // From 1040 to 2070 it encloses the second field, which reaches from 1050 to 2050.
    details()(u"AddBoxObject", 1040, 0, 2070, 600); // around a field, within the section
    // Overwrites the constructor's file, as openAnew would otherwise bring back the report without
    // these changes.
    report(u"SaveAs", text(path), vxDefaultFileFormat);
    openAnew();
    const Survey survey(report);
    for (const Survey::Object& object : survey.objects) {
        for (const FunctionDescription& member : object.type->functions) {
            if (member.kind != CallKind::put || member.parameters.size() != 1
                || (object.type == &types::IReport && !object.path.empty()))
                continue;
            // try_emplace leaves an existing entry alone, so objects of the same type add their
            // paths to one property, up to mostObjects.
            Property& property =
                properties.try_emplace(utf8(object.type->name) + "." + utf8(member.name), object.type, &member)
                    .first->second;
            if (property.objects.size() < mostObjects)
                property.objects.push_back(object.path);
        }
    }

    // Unlike tryPut in the property test, this goes on after the first difference, as it has to
    // find each document in which the property shows.
    auto tryValues = [&](Property& property, const std::string& objectPath, const Context& context) {
        openAnew();
        // apply returns false for an empty context as well, so that case is let through first. A
        // context that the object rejects would only repeat the trial without one.
        if (!context.empty() && !apply(find(objectPath), context))
            return;
        const std::map<std::int32_t, std::string> before = exportAll();
        std::vector<Variant> samples = samplesOf(property.member->parameters[0].type);
        if (property.member->name == u"RightIndent")
            samples.push_back(6000); // a smaller one moves no word to the next line
        for (const Variant& sample : samples) {
            openAnew();
            const Late object = find(objectPath);
            apply(object, context);
            if (!object.object() || failed(object.invoke(property.member->name, CallKind::put, {sample}).result))
                continue;
            for (const auto& [format, name] : documents) {
                // A worksheet has the symbols of the program that shows it, in a column with room for these.
                const bool onlyWidensColumn = format == vxEFTExcel97 && property.type == &types::IFieldObject
                    && (property.member->name == u"DecimalSymbol" || property.member->name == u"ThousandSymbol");
                if (onlyWidensColumn || property.documents.contains(name))
                    continue;
                const std::string output = exportAs(format);
                if (!output.empty() && output != before.at(format))
                    property.documents.insert(name);
            }
        }
    };
    auto measure = [&](Property& property) {
        for (const std::string& path : property.objects)
            tryValues(property, path, {});
        for (const Context& context : getContexts(*property.type)) {
            for (std::size_t i = 0; i < std::min<std::size_t>(property.objects.size(), 4); ++i) {
                if (property.documents.size() < std::size(documents) - 2) // Records don't show how things look.
                    tryValues(property, property.objects[i], context);
            }
        }
    };

    // It would take an hour in one process.
    const std::size_t processes = std::thread::hardware_concurrency();
    std::vector<pid_t> children;
    for (std::size_t process = 0; process < processes; ++process) {
        // fork gives 0 in the child, which goes on below with its copy of the surveyed properties,
        // and the child's number in the parent, which starts the next one.
        children.push_back(fork());
        if (children.back() != 0)
            continue;
        outputName += std::to_string(process);
        std::ofstream results(folder / ("results" + std::to_string(process)));
        for (std::size_t place = 0; auto& [name, property] : properties) {
            // Deals the properties out in turn: of four processes, number 1 takes the places 1, 5,
            // 9 and so on. The map has the same order in each process, so a property is measured
            // once.
            if (place++ % processes != process)
                continue;
            measure(property);
            results << name;
            for (const auto& [format, document] : documents)
                results << (property.documents.contains(document) ? std::string(" ") + document : "");
            if (property.documents.empty() && !getQuiet().contains(name))
                results << " elsewhere"; // in other reports
            // The flush of endl is needed, because _exit leaves without writing out what is still
            // buffered.
            results << std::endl;
        }
        // Ends the child without destructors and without the rest of the test run, which belong to
        // the parent.
        _exit(EXIT_SUCCESS);
    }
    std::vector<std::string> rows;
    for (std::size_t process = 0; process < processes; ++process) {
        int status = 0;
        // Waits before reading, so that the child has written its last row. A child that crashed
        // leaves a status other than 0.
        waitpid(children[process], &status, 0);
        EXPECT_EQ(status, 0);
        std::ifstream results(folder / ("results" + std::to_string(process)));
        for (std::string row; std::getline(results, row);)
            rows.push_back(row);
    }
    // The rows come process by process; sorted, the table doesn't depend on the number of
    // processors.
    std::ranges::sort(rows);
    compareTable("documents.txt", "The documents in which each property shows.", rows);
}

TEST_F(Effects, everyConditionShowsOrIsNamed)
{
    if (!std::getenv("EVERY_PROPERTY"))
        GTEST_SKIP();
    openAnew();
    const Survey survey(report);
    const std::map<std::int32_t, std::string> plain = exportAll();
    std::map<std::string, bool> shown; // by the object's type and the condition's
    for (const Survey::Object& object : survey.objects) {
        // Gives the object a border and a width, on which some conditions depend. The map of its
        // outputs stays empty if the object accepts neither setting.
        const Context border = {{u"LeftLineStyle", +vxLSSingleLine}, {u"Width", 2000}};
        openAnew();
        const std::map<std::int32_t, std::string> bordered =
            apply(find(object.path), border) ? exportAll() : std::map<std::int32_t, std::string>();
        for (std::int32_t type = 20; type < 230; ++type) {
            if (failed(object.late.invoke(u"ConditionFormula", CallKind::get, {type}).result))
                continue;
            // The reference is to one entry for the type, so once a condition has shown in one
            // object it isn't tried in the next.
            bool& isShown = shown[utf8(object.type->name) + "." + std::to_string(type)];
            // The kind of value that a condition takes isn't known here, so truth values, numbers
            // and strings are tried in turn, and a refused one counts as not shown.
            for (const char16_t* formula :
                {u"True", u"False", u"255", u"0", u"1", u"2", u"90", u"'x'", u"'Courier New'"}) {
                if (isShown)
                    break;
                openAnew();
                const Late formatted = find(object.path);
                // The comparison must be with outputs of the same state: an object that has taken
                // the border is compared with bordered, another with plain.
                const bool isBordered = !bordered.empty() && apply(formatted, border);
                isShown = !failed(formatted.invoke(u"ConditionFormula", CallKind::put, {type, formula}).result)
                    && differsFrom(isBordered ? bordered : plain);
            }
        }
    }
    std::set<std::string> quiet;
    for (const auto& [condition, isShown] : shown) {
        if (!isShown)
            quiet.insert(condition);
    }
    EXPECT_THAT(findDifferences(quiet, getQuietConditions()), testing::IsEmpty());
}

} // namespace
