#pragma once

#include "automation/Model.h"
#include "platform/com/SafeArray.h"

#include <random>

// Draws the choices of one step. The same seed draws the same choices.
class Draw {
public:
    explicit Draw(std::uint32_t seed)
        : m_random(seed)
    {
    }
    int below(int limit) { return limit > 0 ? static_cast<int>(m_random() % static_cast<std::uint32_t>(limit)) : 0; }
    bool chance(int percent) { return below(100) < percent; }
    template <typename T>
    T pick(std::initializer_list<T> from)
    {
        return from.begin()[below(static_cast<int>(from.size()))];
    }
    template <typename T>
    const T& pick(const std::vector<T>& from)
    {
        return from.at(static_cast<std::size_t>(below(static_cast<int>(from.size()))));
    }

private:
    std::mt19937 m_random;
};

// A step of a host's work on a report.
struct Step {
    enum class Kind {
        design, // changes what the report shows
        output, // runs the report, and compares what it gives
        disturb, // must change nothing, such as a cancelled run
    };
    Kind kind;
    std::size_t operation;
    std::uint32_t seed; // also the names of what the step adds
};

// The tables that all reports of a sequence read.
class SampleShop {
public:
    SampleShop();
    const std::string& getPath() const { return m_orders.getPath(); }
    const std::string& pickPath(Draw&) const; // also of the same tables with other rows, one, none, or nulls

private:
    DataFile m_orders;
    std::vector<std::unique_ptr<DataFile>> m_otherOrders;
};

std::uint32_t readNumber(const char* variable, std::uint32_t fallback); // of the environment

// Returns the document, a PDF without its date.
std::string exportTo(const Late& report, const std::string& path, std::int32_t format);
std::string textOf(const Late& html); // of a page
std::string showDifference(const std::string& shown, const std::string& expected); // in a few lines
std::string listAlerts(const Late& report); // the messages, in any order

// A report on which a host works at random. Reports on which the same design steps are taken must show the same.
class RandomReport {
public:
    RandomReport(const SampleShop&, std::string folder);
    ~RandomReport();

    static Step drawStep(Draw&); // the kind and the operation are drawn by their weights

    void change(const Step&); // a step of the kind design
    std::string run(const Step&); // a step of the kind output. Returns what the report shows, or the error.
    void disturb(const Step&);
    // Gives the report what isn't saved, or follows the file's name. Returns false if the host listens to it, since the
    // handlers go with the object.
    bool prepareForFile();
    void reopen(); // from a file without data

    std::string log; // the calls of the last step

private:
    struct Operation;
    static const std::vector<Operation>& getOperations();

    // design
    void addGroup(Draw&);
    void removeGroup(Draw&);
    void changeArea(Draw&);
    void hideArea(Draw&);
    void addField(Draw&);
    void addSummary(Draw&);
    void addText(Draw&);
    void deleteObject(Draw&);
    void addFormula(Draw&);
    void changeFormula(Draw&);
    void select(Draw&);
    void sort(Draw&);
    void addParameter(Draw&);
    void changeParameter(Draw&);
    void addRunningTotal(Draw&);
    void changeRunningTotal(Draw&);
    void changeSummary(Draw&);
    void addSubreport(Draw&);
    void changeSubreport(Draw&);
    void addCrossTab(Draw&);
    void changeCrossTab(Draw&);
    void addChart(Draw&);
    void changeChart(Draw&);
    void setCondition(Draw&);
    void changeOption(Draw&);
    void changeDate(Draw&);
    void changeTables(Draw&);
    void addSqlExpression(Draw&);
    void addCommand(Draw&);
    void addAlert(Draw&);
    void listen(Draw&);
    void stopListening(Draw&);
    void putAnything(Draw&);
    void saveAndOpen(Draw&); // with the data, if there is any

    // output
    std::string exportPdf(Draw&);
    std::string exportRecords(Draw&);
    std::string exportDocument(Draw&);
    std::string print(Draw&);
    std::string viewPage(Draw&);
    std::string viewTree(Draw&);
    std::string readRows(Draw&);

    // disturb
    void cancelPages(Draw&);
    void cancelReading(Draw&);
    void cancelPrompt(Draw&);
    void discardData(Draw&); // of the report or a subreport
    void readRecords(Draw&);
    void saveWithData(Draw&);
    void lookAround(Draw&);
    void browse(Draw&);
    void changeForAMoment(Draw&); // types, operations, periods, decimals, names and places

    Late pickFrom(Draw&, const Late& collection) const; // empty when the collection is
    Late pickSection(Draw&) const;
    Late pickSummary(Draw&) const;
    std::vector<Late> listObjects(std::int32_t kind) const; // 0 for all kinds
    Late pickObject(Draw&, std::int32_t kind) const;
    Variant pickField(Draw&) const; // as formulas write it
    std::u16string makeName(const char16_t* prefix) const;
    std::u16string drawFormula(Draw&);
    std::string exportTo(std::int32_t format, const char* extension);
    void giveParameters();
    void releaseSavedOrder();

    const SampleShop& m_shop;
    const std::string m_folder;
    Late m_application;
    Late m_report;
    std::uint32_t m_step = 0;
    double m_date = 46000; // on which it is printed
    bool m_hasDataOfFile = false;
    std::vector<std::unique_ptr<FormatEvent>> m_handlers;
};
