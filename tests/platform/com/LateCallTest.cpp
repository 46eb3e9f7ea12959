/*
 * Calls members of an object by name or number with variants as arguments, the way scripts do, and
 * checks the conversion to typed C++ calls and back. The Application class here stands at the far
 * end and keeps what arrived, while the fixture's call() collects the result and the exception
 * details. The last test is about the type descriptions behind such calls: it changes a copy of
 * the members of an interface and makes sure that the shared table stays as it was.
 */
#include "interfaces/IApplication.h"
#include "interfaces/IReport.h"
#include "interfaces/Types.h"
#include "platform/com/Dual.h"
#include "platform/com/ErrorInfo.h"

using namespace plat;

namespace {

// Tells what arrived.
class Application final : public Dual<Object, IApplication> {
public:
    // Keeps the arguments before it decides, so they can be checked after a failure as well. For
    // "missing.rpt" it leaves an error text first and then returns its code, and the caller has to
    // find both. The report stays unset, so success gives an object result without an object.
    HResult OpenReport(std::u16string_view file, const Variant& method, Ref<IReport>&) override
    {
        text = file;
        argument = method;
        if (file != u"missing.rpt")
            return S_OK;
        setErrorInfo(makeErrorInfo(IApplication::iid, u"File not found."));
        return HResult {0x80043AC3};
    }
    // An exception must not leave the call; tellsWhyAMemberFailed expects it as E_OUTOFMEMORY.
    HResult CanClose(bool&) override { throw std::bad_alloc(); }
    HResult LogOnServer(std::u16string_view library, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password) override
    {
        text = std::u16string(library) + u'|' + std::u16string(server);
        argument = user;
        // These two must look omitted to the member, although the user that stands between them is
        // given.
        EXPECT_TRUE(database.isMissing());
        EXPECT_TRUE(password.isMissing());
        return S_OK;
    }
    HResult LogOffServer(
        std::u16string_view, std::u16string_view, const Variant&, const Variant&, const Variant&) override
    {
        return S_OK;
    }
    HResult SetMorePrintEngineErrorMessages(bool) override { return S_OK; }
    HResult SetMatchLogOnInfo(bool) override { return S_OK; }
    // Fails without leaving a text, which shows whether an older one is wrongly picked up.
    HResult NewReport(Ref<IReport>&) override { return E_ACCESSDENIED; }
    // The value goes out through the parameter, and a late caller gets it as the result of the
    // call.
    HResult GetVersion(std::int16_t& version) override
    {
        version = 2304;
        return S_OK;
    }
    HResult LogOnServerEx(std::u16string_view, std::u16string_view, const Variant&, const Variant&, const Variant&,
        const Variant&, const Variant&) override
    {
        return S_OK;
    }
    HResult LogOnServerWithPrivateInfo(std::u16string_view, const Variant&) override { return S_OK; }
    HResult RunReportWizard(IReport* report, const Variant&) override { return report ? S_OK : E_NOTIMPL; }

    std::u16string text;
    Variant argument;
};

class LateCallTest : public testing::Test {
protected:
    // Asks for a method and a property at once, since a caller by name often can't tell which one
    // it has. The result and exception are members and last from call to call, so a test that
    // expects an empty exception has to clear it first.
    HResult call(std::u16string_view name, std::initializer_list<Variant> arguments)
    {
        return callByName(
            *application, name, CallKind::method | CallKind::get, std::vector(arguments), &result, &exception);
    }

    Ref<Application> application = makeObject<Application>();
    Variant result;
    ExceptionInfo exception;
};

} // namespace

TEST_F(LateCallTest, findsNamesWithoutCase)
{
    // The first name is the member and the others are its parameters, which get their positions as
    // ids: the library is 0 and the user is 3.
    const std::u16string_view names[] = {u"LOGONSERVER", u"puserid", u"pdllname", u"other"};
    std::int32_t ids[4] {};
    EXPECT_EQ(application->getIDsOfNames({names, 3}, ids), S_OK);
    EXPECT_EQ((std::array {ids[0], ids[1], ids[2]}), (std::array {0xE4, 3, 0}));
    EXPECT_EQ(application->getIDsOfNames(names, ids), DISP_E_UNKNOWNNAME);
    // One unknown name fails the whole request, but its own slot still tells which name it was.
    EXPECT_EQ(ids[3], dispid::unknown);
    EXPECT_EQ(call(u"Close", {}), DISP_E_UNKNOWNNAME);
}

TEST_F(LateCallTest, answersFaultsOfTheCaller)
{
    // OpenReport needs the file and may get the method, so no argument is too few and three are
    // too many.
    EXPECT_EQ(call(u"OpenReport", {}), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(call(u"OpenReport", {u"a", 1, 2}), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(call(u"SetMatchLogOnInfo", {u"maybe"}), DISP_E_TYPEMISMATCH);
    // The object passed is real but has no IReport interface, so the call fails before the member
    // runs.
    EXPECT_EQ(call(u"RunReportWizard", {Ref<IUnknown>(application->getIdentity()), 1}), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(callMember(*application, 0xE4, CallKind::put, std::array<Variant, 1> {}), DISP_E_MEMBERNOTFOUND);
    // Numbers that belong to no member give the same answer as a wrong kind of access to one that
    // exists.
    EXPECT_EQ(callMember(*application, 77, CallKind::method), DISP_E_MEMBERNOTFOUND);

    Variant values[] = {u"maybe"};
    // Starts as 9, so that the 0 below must have been written by the call.
    std::uint32_t badArgument = 9;
    EXPECT_EQ(application->invoke(0x159, CallKind::method, {values, {}}, nullptr, nullptr, &badArgument),
        DISP_E_TYPEMISMATCH);
    EXPECT_EQ(badArgument, 0u);
}

TEST_F(LateCallTest, convertsArguments)
{
    EXPECT_EQ(call(u"GetVersion", {}), S_OK);
    EXPECT_TRUE(equal(result, std::int16_t {2304}));

    EXPECT_EQ(call(u"OpenReport", {12}), S_OK); // a number becomes the text
    EXPECT_EQ(application->text, u"12");
    // An omitted optional argument arrives as an error value with this code, which is the COM
    // convention for a missing one.
    EXPECT_TRUE(equal(application->argument, DISP_E_PARAMNOTFOUND));
    EXPECT_EQ(result.getType(), vt::dispatch); // no report

    // By name: the library and the user, without what is between them.
    Variant values[] = {u"me", u"server", u"odbc"};
    // Named values come first, so u"me" goes to parameter 3, the user. The rest are by position
    // but run from last to first: u"odbc" is parameter 0 and u"server" is parameter 1. Parameters
    // 2 and 4 stay missing, which LogOnServer checks.
    const std::int32_t names[] = {3};
    EXPECT_EQ(application->invoke(0xE4, CallKind::method, {values, names}, nullptr, nullptr, nullptr), S_OK);
    EXPECT_EQ(application->text, u"odbc|server");
    EXPECT_TRUE(equal(application->argument, u"me"));
}

TEST_F(LateCallTest, tellsWhyAMemberFailed)
{
    EXPECT_EQ(call(u"OpenReport", {u"missing.rpt"}), DISP_E_EXCEPTION);
    EXPECT_EQ(exception.code, HResult {0x80043AC3});
    EXPECT_EQ(exception.description, u"File not found.");

    // A failure without a text doesn't get that of an earlier one.
    setErrorInfo(makeErrorInfo(IApplication::iid, u"Something older."));
    // Clears "File not found." from the call above; otherwise the check for an empty description
    // would say nothing about this call.
    exception = {};
    EXPECT_EQ(call(u"NewReport", {}), DISP_E_EXCEPTION);
    EXPECT_EQ(exception.code, E_ACCESSDENIED);
    EXPECT_EQ(exception.description, u"");

    EXPECT_EQ(call(u"CanClose", {}), DISP_E_EXCEPTION);
    EXPECT_EQ(exception.code, E_OUTOFMEMORY);
}

// What the Report object does with its sections and their objects.
TEST(TypeInfo, changesWhileTheTableStaysAsItIs)
{
    std::size_t fixedMembers = types::IReport.functions.size();
    auto type = makeObject<TypeInfo>(TypeKind::interface, u"IReport", newGuid(), newGuid());
    type->copyMembers(types::IReport);

    // Ignores the returned code, because a name that isn't found shows up as dispid::unknown in
    // the id itself.
    auto idOf = [&](std::u16string_view name) {
        std::int32_t id = 0;
        (void)type->getIDsOfNames({&name, 1}, &id);
        return id;
    };
    auto add = [&](std::int32_t id, std::u16string name) {
        type->addFunction(0,
            {.id = id,
                .kind = CallKind::get,
                .name = name,
                .result = {vt::pointer, &types::Section},
                .isSource = true});
    };
    add(16384, u"Details");
    add(16385, u"Footer");
    EXPECT_EQ(idOf(u"details"), 16384);
    EXPECT_EQ(idOf(u"Sections"), 0x401);

    // A new name keeps the id.
    EXPECT_TRUE(type->deleteFunction(16384, CallKind::get));
    // The function is already gone, so a second removal reports false and changes nothing.
    EXPECT_FALSE(type->deleteFunction(16384, CallKind::get));
    EXPECT_EQ(idOf(u"Details"), dispid::unknown);
    add(16384, u"Body");
    EXPECT_EQ(idOf(u"Body"), 16384);
    EXPECT_EQ(idOf(u"Footer"), 16385);

    // Members of the table can be removed too, but only from this type.
    EXPECT_TRUE(type->deleteFunction(0x401, CallKind::get));
    TypeAttributes attributes;
    EXPECT_EQ(type->getAttributes(attributes), S_OK);
    // Details and Footer were added, Details was replaced by Body, and Sections was removed:
    // fixedMembers + 2 - 1 + 1 - 1.
    EXPECT_EQ(attributes.functions, fixedMembers + 1);
    EXPECT_EQ(types::IReport.functions.size(), fixedMembers);
    EXPECT_EQ(types::IReport.functions[1].name, u"Sections");

    auto objectClass = makeObject<TypeInfo>(TypeKind::object, u"Report", Guid(), Guid());
    objectClass->addInterface(type, false);
    objectClass->addInterface(makeObject<TypeInfo>(types::IReportEvent), true);
    Ref<ITypeInfo> first;
    // Starts as true, so the false below proves that the call wrote it.
    bool isSource = true;
    EXPECT_EQ(objectClass->getInterface(0, first, isSource), S_OK);
    EXPECT_EQ(first, type);
    EXPECT_FALSE(isSource);
    // Two interfaces were added, at 0 and 1, so 2 is the first index out of range.
    EXPECT_EQ(objectClass->getInterface(2, first, isSource), DISP_E_BADINDEX);
}
