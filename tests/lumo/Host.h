/*
 * Drives the engine through late binding, by member names and variants, as a script would. Late
 * wraps a value and passes calls on to invoke, from which they return either as a thrown error or
 * as a result to compare. ReportEvent connects a handler to events for as long as it lives.
 * HostTest ties these to a scratch folder, a small database, an application and a new report, and
 * adds export to PDF and reopening.
 */
#pragma once

#include "Commands.h"
#include "components/query/DataFile.h"
#include "interfaces/All.h"
#include "lumo/Server.h"
#include "platform/com/ClassFactory.h"
#include "platform/com/Connections.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Object.h"
#include "platform/com/VariantConversion.h"

// For tests that use the engine as a script would.

using plat::CallKind;
using plat::HResult;
using plat::Ref;
using plat::Variant;

// Gets the class factory from the engine and lets it create the object. The result is null if
// either step fails, so callers that need the reason must ask the engine themselves.
template <typename Interface>
Ref<Interface> createObject(const plat::Guid& classId)
{
    Ref<plat::IClassFactory> factory;
    Ref<Interface> object;
    if (!failed(getEngineClassObject(classId, plat::IClassFactory::iid, factory.outUntyped())))
        (void)factory->createInstance(nullptr, Interface::iid, object.outUntyped());
    return object;
}

inline Variant text(const std::string& utf8) { return KTString::fromUtf8(utf8).view(); }

// The result with which a message of the engine reaches the host.
inline HResult resultOf(KTCode code) { return HResult {0x80040200 + code.value()}; }

// A value of the object model. Members are called by name, and one that fails throws.
class Late : public Variant {
public:
    // Not explicit, so that a returned Variant can be used as a Late at once and calls can be
    // chained.
    Late(Variant value = {})
        : Variant(std::move(value))
    {
    }

    Late operator()(std::u16string_view member, const auto&... arguments) const
    {
        // Asks for a method or a property in one call, as scripts do, since the caller cannot tell
        // which of them a name is.
        return require(member, CallKind::method | CallKind::get, {Variant(arguments)...});
    }
    Late operator[](const Variant& index) const { return (*this)(u"Item", index); }
    void put(std::u16string_view member, const Variant& value) const { require(member, CallKind::put, {value}); }

    // These return the result of the member itself.
    HResult tryCall(std::u16string_view member, const auto&... arguments) const
    {
        return invoke(member, CallKind::method | CallKind::get, {Variant(arguments)...}).result;
    }
    HResult tryPut(std::u16string_view member, const Variant& value) const
    {
        return invoke(member, CallKind::put, {value}).result;
    }

    plat::IDispatch* object() const
    {
        // Null for numbers, text and empty values, which have no members to call.
        return getIf<Ref<plat::IDispatch>>() ? getIf<Ref<plat::IDispatch>>()->get() : nullptr;
    }
    template <typename Interface>
    Ref<Interface> as() const
    {
        return plat::query<Interface>(object());
    }
    // COM promises one IUnknown pointer per object, whichever interface is asked. Other interface
    // pointers of the same object may differ, so they are not compared.
    bool is(const Late& other) const { return as<plat::IUnknown>() == other.as<plat::IUnknown>(); }
    std::int32_t number() const { return convert<std::int32_t>(); }
    bool isTrue() const { return convert<plat::VariantBool>(); }
    std::string string() const { return KTString(convert<plat::Bstr>().view()).toUtf8(); }

    struct Outcome {
        // Stands if the value is no object, because invoke then makes no call.
        HResult result = plat::E_POINTER;
        Variant value;
        std::string error;
    };
    Outcome invoke(std::u16string_view member, CallKind kind, const std::vector<Variant>& arguments) const
    {
        Outcome outcome;
        plat::ExceptionInfo exception;
        if (object())
            outcome.result = callByName(*object(), member, kind, arguments, &outcome.value, &exception);
        // This code only says that details are in the exception record. The member's own result is
        // there, and that is what tests compare with.
        if (outcome.result == plat::DISP_E_EXCEPTION)
            outcome.result = exception.code;
        outcome.error = KTString(exception.description.view()).toUtf8();
        if (log)
            describe(member, kind, arguments, outcome);
        return outcome;
    }

    // Shared by all values in the process. The string must live until the pointer is set to null
    // or to another one.
    static inline std::string* log = nullptr; // when set, all calls but those of getters are written here

private:
    static void describe(
        std::u16string_view member, CallKind kind, const std::vector<Variant>& arguments, const Outcome& outcome)
    {
        const bool isPut = includes(kind, CallKind::put);
        // A successful call without arguments is taken for a getter and left out. One that failed
        // is written in any case.
        if (!isPut && arguments.empty() && !failed(outcome.result))
            return;
        *log += KTString(member).toUtf8() + (isPut ? " = " : "(");
        const char* separator = "";
        for (const Late argument : arguments) {
            // Objects, arrays and missing arguments have no text to show and become a dash. A log
            // may read: DiskFileName = a.pdf; Add(-, orders);
            const bool isText = argument.object() || argument.getArray() || argument.isMissing();
            *log += separator + (isText ? "-" : argument.string());
            separator = ", ";
        }
        *log += isPut ? "" : ")";
        if (failed(outcome.result))
            *log += " -> " + testing::PrintToString(outcome.result) + " " + outcome.error;
        *log += "; ";
    }

    Variant require(std::u16string_view member, CallKind kind, const std::vector<Variant>& arguments) const
    {
        Outcome outcome = invoke(member, kind, arguments);
        // Throwing ends a test at the first failed call, so chained calls do not go on with an
        // empty value. The message names the member, its result and the error text.
        if (failed(outcome.result)) {
            throw std::runtime_error(
                KTString(member).toUtf8() + ": " + testing::PrintToString(outcome.result) + " " + outcome.error);
        }
        return std::move(outcome.value);
    }

    template <typename T>
    T convert() const
    {
        // Converts a copy, so the value itself keeps its type. If the conversion fails, the test
        // is marked as failed and goes on with an empty T, such as 0.
        Variant value = dereferenced();
        EXPECT_EQ(changeType(value, plat::variantTypeOf<T>), plat::S_OK);
        return value.getIf<T>() ? *value.getIf<T>() : T {};
    }
};

// Connects a sink to an object's events for its own lifetime.
class Connection {
public:
    Connection(const Late& source, const plat::Guid& events, plat::IUnknown* sink)
    {
        EXPECT_EQ(source.as<plat::IConnectionPointContainer>()->findConnectionPoint(events, m_point), plat::S_OK);
        EXPECT_EQ(m_point->advise(sink, m_cookie), plat::S_OK);
    }
    // A copy would end the same connection a second time with the same cookie.
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;
    ~Connection() { (void)m_point->unadvise(m_cookie); }

private:
    Ref<plat::IConnectionPoint> m_point;
    std::uint32_t m_cookie = 0;
};

// Handles one event of a Report object, or of another source. The arguments are in their natural order.
class ReportEvent : Connection {
public:
    using Handler = std::function<void(std::vector<Variant>&)>;

    // The new sink is held by a temporary until the constructor of Connection is done. After that
    // the connection point keeps it alive, up to unadvise.
    ReportEvent(const Late& report, std::int32_t event, Handler handler, const plat::Guid& events = IReportEvent::iid)
        : Connection(report, events, plat::makeObject<Sink>(event, std::move(handler))->asDispatch())
    {
    }

private:
    class Sink final : public plat::Implements<plat::Object, plat::IDispatch> {
    public:
        Sink(std::int32_t event, Handler handler)
            : m_event(event)
            , m_handler(std::move(handler))
        {
        }
        plat::IDispatch* asDispatch() { return this; }

        // Events arrive by number, so names need no lookup.
        HResult getIDsOfNames(std::span<const std::u16string_view>, std::int32_t*) override { return plat::E_NOTIMPL; }
        HResult invoke(std::int32_t id, CallKind, const plat::DispatchArguments& given, Variant*, plat::ExceptionInfo*,
            std::uint32_t*) override
        {
            // COM passes arguments last one first. Reading them backwards gives a handler the
            // first argument at index 0.
            std::vector<Variant> arguments(given.values.rbegin(), given.values.rend());
            // The source sends all its events here. Those with another number are answered with
            // success and otherwise ignored.
            if (id == m_event) {
                // No exception may pass through the engine that is calling, so one from a handler
                // becomes a test failure instead.
                EXPECT_NO_THROW(m_handler(arguments));
            }
            return plat::S_OK;
        }

    private:
        std::int32_t m_event;
        Handler m_handler;
    };
};

// A new report, and a database of two tables that it can use.
class HostTest : public testing::Test {
protected:
    Late addTable(const std::u16string& name) const
    {
        const Late tables = report(u"Database")(u"Tables");
        tables(u"Add", text(data.getPath()), name);
        // Collections count from 1, so the item at Count is the table just added.
        return tables[tables(u"Count")];
    }
    Late details() const { return report(u"Sections")[u"D"]; }
    Late addField(const std::u16string& name) const { return details()(u"AddFieldObject", name, 0, 0); }
    void addOrders() const
    {
        addTable(u"orders");
        addField(u"{orders.amount}");
    }

    std::int32_t countRecords() const
    {
        // The number of selected records is asked for only after the records were read.
        report(u"ReadRecords");
        return report(u"PrintingStatus")(u"NumberOfRecordSelected").number();
    }
    // Formats all pages.
    std::int32_t countPages() const { return report(u"PrintingStatus")(u"NumberOfPages").number(); }

    // Exports the report as PDF, and returns the error, if any.
    std::string exportPdf(const Late& which, const std::string& file) const
    {
        // Removes the result of an earlier export, which could otherwise be taken for that of a
        // failed one.
        std::filesystem::remove(file);
        const Late options = which(u"ExportOptions");
        options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"DiskFileName", text(file));
        // Uses invoke rather than a call that throws, so that a test can compare the error text.
        // It is empty on success.
        return which.invoke(u"Export", CallKind::method, {false}).error;
    }
    // The words of all pages, separated by blanks.
    std::string print(const Late& which) const
    {
        const std::string file = folder / "out.pdf";
        EXPECT_EQ(exportPdf(which, file), "");
        // The inner echo joins lines and runs of blanks into single blanks, and printf leaves out
        // the final line break: two lines "Ames" and "Bode" give "Ames Bode". Form feeds between
        // pages are dropped.
        return outputOf("printf %s \"$(echo $(pdftotext " + file + " - | tr -d '\\f'))\"");
    }
    std::string print() const { return print(report); }

    // Replaces the report by one read from the file. Sections and objects fetched before still
    // belong to the old one and must be fetched again.
    void reopen()
    {
        report(u"SaveAs", text(path), std::int32_t {vxDefaultFileFormat});
        report = application(u"OpenReport", text(path));
    }

    // Members are built in this order and destroyed in reverse. The path needs the folder, and the
    // report needs the application, so the report goes first and the folder, with its files, last.
    ScratchFolder folder;
    const std::string path = folder / "report.rpt";
    // Ames has three orders, Bode one and Cruz none. The expected words and numbers of many tests
    // follow from these rows, as does the order of the columns.
    DataFile data {R"(
        create table customers (id integer primary key, name varchar(20), country varchar(2));
        insert into customers values (1, 'Ames', 'US'), (2, 'Bode', 'DE'), (3, 'Cruz', 'US');
        create table orders (id integer primary key, customer integer, amount double);
        insert into orders values (1, 1, 10), (2, 1, 20), (3, 2, 40), (4, 1, 80);)"};
    Late application {createObject<plat::IDispatch>(classes::Application)};
    Late report = application(u"NewReport");
};
