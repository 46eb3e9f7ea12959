/*
 * Checks the tables that describe the interfaces, against the implementations and against each
 * other. The first test hands CheckRows to the recorders, which run it for the interfaces they
 * know. The others read a class through its type information and compare the ids of members across
 * the types.
 */
#include "interfaces/Classes.h"
#include "interfaces/IReport.h"
#include "interfaces/IReportEvent.h"
#include "interfaces/RowCheck.h"
#include "interfaces/Types.h"

// Recorders.h calls what RowCheck.h declares.
#include "interfaces/Recorders.h"

#include <set>

TEST(InterfaceTables, typedAndLateCallsAndTypeInformationAgree) { visitRecorders(CheckRows()); }

TEST(InterfaceTables, classesShowTheirInterfaces)
{
    ASSERT_EQ(plat::findType(interfaces::getTypes(), classes::Report), &types::Report);
    EXPECT_EQ(plat::findType(interfaces::getTypes(), {}), nullptr);
    auto report = plat::makeObject<plat::TypeInfo>(types::Report, interfaces::libraryId);
    plat::TypeAttributes attributes;
    EXPECT_EQ(report->getAttributes(attributes), plat::S_OK);
    EXPECT_EQ(attributes.id, classes::Report);
    ASSERT_EQ(attributes.interfaces, 2u);

    plat::Ref<plat::ITypeInfo> type;
    // Starts as the opposite of what is expected, so the check also proves that the call writes
    // it. The second call has to turn it back.
    bool isSource = true;
    EXPECT_EQ(report->getInterface(0, type, isSource), plat::S_OK);
    EXPECT_FALSE(isSource);
    EXPECT_EQ(type->getAttributes(attributes), plat::S_OK);
    EXPECT_EQ(attributes.id, IReport::iid);
    EXPECT_EQ(attributes.functions, 124u);

    EXPECT_EQ(report->getInterface(1, type, isSource), plat::S_OK);
    EXPECT_TRUE(isSource);
    std::int32_t id = 0;
    // Written in lower case, since names are found whatever their case.
    std::u16string_view name = u"fieldmapping";
    EXPECT_EQ(type->getIDsOfNames({&name, 1}, &id), plat::S_OK);
    EXPECT_EQ(id, IReportEvent::FieldMapping);
    EXPECT_EQ(id, 484);
}

// Members of sections and report objects have ids from 16384 upwards, and a name has one id in all interfaces.
TEST(InterfaceTables, idsDontClash)
{
    // Names that are not in this map are not compared. The three types excepted below use some of
    // these names with ids of their own.
    std::map<std::u16string_view, std::int32_t> shared {{u"Name", -800}, {u"Parent", 0x64}, {u"Kind", 0x65}};
    for (const plat::TypeDescription* type : interfaces::getTypes()) {
        for (const plat::FunctionDescription& function : type->functions) {
            EXPECT_LT(function.id, 16384);
            const bool hasOwnIds =
                type == &types::IFontDisp || type == &types::IConnectionProperty || type == &types::ICrossTabGroup;
            if (auto known = shared.find(function.name); known != shared.end() && !hasOwnIds) {
                EXPECT_EQ(function.id, known->second) << narrow(type->name);
            }
        }
    }
}
