/*
 * Checks the variables of a report's formulas and the sets that hold their values. A manager keeps
 * the declarations and a set keeps values by variable, so a test first adds a variable and then
 * writes through getWritableValue. Copies of a set share values until one is written. Shared
 * variables take another way: a subreport passes both the declaration and the value on to its main
 * report. The last test stores declarations and values in a file and reads them into a fresh
 * report.
 */
#include "formulas/base/FLFormulaVariable.h"

#include "formulas/base/FLFormulaInterface.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/files/KTMemFile.h"

using Set = FLFormulaVariableValueSet;

namespace {

// A report reduced to what variables need. The test sets main and mainSet on a subreport, which
// leads shared variables to the other report's manager and values. Both are borrowed pointers, so
// what they point to has to outlive their use.
struct Report : FLFormulaInterface {
    Report() { std::ignore = initialize(false); }
    FLFormulaVariableManager* getSharedVariableManager() override
    {
        // Null says that there is no other report to ask, as for the main report itself.
        return main ? &main->getVariableManager() : nullptr;
    }
    FLFormulaVariableValueSet* getEvaluationOwner() override { return mainSet; }

    // Passes no owner, so it suits global and shared variables rather than local ones. The result
    // is dereferenced at once, so name and type must be ones that addVariable accepts.
    FLFormulaVariable& add(const char16_t* name, FLType type, FLScope scope = FLScope::global)
    {
        return *getVariableManager().addVariable(name, type, scope, nullptr);
    }

    Report* main = nullptr;
    FLFormulaVariableValueSet* mainSet = nullptr;
};

} // namespace

// A variable without a value gives "none", which keeps it apart from one that holds a default such
// as 0.
static std::string literal(const Set& set, const FLFormulaVariable& variable)
{
    const FLFormulaValue* value = set.findValue(variable);
    return value ? value->toLiteral().toUtf8() : "none";
}

TEST(FormulaVariables, areFoundByNameScopeAndOwner)
{
    Report report, subreport;
    subreport.main = &report;
    // An owner only serves to tell local variables apart, so two different addresses will do. They
    // are not formulas, and nothing may look through these pointers.
    auto a = reinterpret_cast<const FLFormula*>(&report),
         b = reinterpret_cast<const FLFormula*>(&subreport); // two owners
    FLFormulaVariableManager& manager = subreport.getVariableManager();
    FLFormulaVariable* ofA = manager.addVariable(u"x", FLType::string, FLScope::local, a);
    FLFormulaVariable* ofB = manager.addVariable(u"x", FLType::number, FLScope::local, b);
    FLFormulaVariable* global = manager.addVariable(u"x", FLType::number, FLScope::global, a);
    FLFormulaVariable* shared = manager.addVariable(u"Total", FLType::number, FLScope::shared, a);

    // Names are compared without regard to case, and for local variables the owner decides between
    // two of the same name.
    EXPECT_EQ(manager.findVariable(u"X", FLScope::local, a), ofA);
    EXPECT_EQ(manager.findVariable(u"x", FLScope::local, b), ofB);
    // The owner plays no part for a global variable: it was added with a and is found with b.
    EXPECT_EQ(manager.findVariable(u"x", FLScope::global, b), global);
    // Added by way of the subreport, yet the main report has it, and both managers find the same
    // object.
    EXPECT_EQ(report.getVariableManager().findVariable(u"TOTAL", FLScope::shared, nullptr), shared);
    EXPECT_EQ(manager.findVariable(u"total", FLScope::shared, nullptr), shared);
    EXPECT_TRUE(manager.isGlobalOrSharedName(u"total"));
    EXPECT_FALSE(manager.isGlobalOrSharedName(u"x")); // only shared names count in a subreport

    // With true only global variables are counted. This one was added after two local ones, so its
    // index is 0 among the globals and 2 among all. The shared one is not in this manager, which
    // is why there is no second global below.
    EXPECT_EQ(manager.getVariableIndex(*global, true), 0);
    EXPECT_EQ(manager.getVariableIndex(*global, false), 2);
    EXPECT_EQ(manager.getVariableIndex(*ofA, true), FLFormulaVariableManager::noIndex);
    EXPECT_EQ(manager.getNthVariable(1, true), nullptr);

    // Renaming must also reach the lookup: the old name finds nothing from here on, and the new
    // one is found without regard to case.
    global->setName(u"y");
    EXPECT_EQ(manager.findVariable(u"x", FLScope::global, nullptr), nullptr);
    EXPECT_EQ(manager.findVariable(u"Y", FLScope::global, nullptr), global);
    // A variable stays as long as it has a hold or a use. Releasing the hold leaves it in place
    // because of the use, and releasing that takes it out of the manager, so the pointer must not
    // be used afterwards.
    global->hold();
    global->addUse();
    global->releaseHold();
    EXPECT_EQ(manager.getVariableCount(true), 1);
    global->releaseUse();
    EXPECT_EQ(manager.getVariableCount(true), 0);
}

TEST(FormulaVariables, setsShareValuesUntilOneWrites)
{
    Report report;
    FLFormulaVariable& x = report.add(u"x", FLType::number);
    FLFormulaVariable& early = report.add(u"early", FLType::number);
    // The use counts decide which kinds of set take a variable's value: x is needed while
    // printing, early before reading.
    x.adjustPrintTimeUseCount(true);
    early.adjustBeforeReadingUseCount(true);
    // A set of the kind any takes both variables, unlike the printing set made from it below.
    KTRef<Set> set(new Set(Set::Kind::any));
    set->getWritableValue(x).number = 100;
    set->getWritableValue(early).number = 200;

    KTRef<Set> printing = Set::create(*set, Set::Kind::printing);
    // Compares addresses, not values: the copy points to the same value until one of the sets is
    // written.
    EXPECT_EQ(printing->findValue(x), set->findValue(x));
    EXPECT_EQ(printing->findValue(early), nullptr);
    std::uint64_t changes = Set::getChangeCount();
    // This write gives the set a value of its own. The printing set keeps the 100, written as "1",
    // while this one now has 500, written as "5".
    set->getWritableValue(x).number = 500;
    EXPECT_GT(Set::getChangeCount(), changes); // whoever kept the old place looks again
    EXPECT_EQ(literal(*printing, x), "1");
    EXPECT_EQ(literal(*set, x), "5");
    EXPECT_FALSE(printing->hasEqualValues(*set));

    // Flags are those of ranges; an array may have kept some of a range before it.
    FLFormulaVariable& list = report.add(u"list", FLType::numberArray);
    KTRef<Set> one(new Set(Set::Kind::any)), other(new Set(Set::Kind::any));
    one->getWritableValue(list).parts->flags = rangeFlags::noHigh;
    // Asking for the writable value is enough to create it with its default, so both sets now hold
    // an empty array.
    other->getWritableValue(list);
    EXPECT_TRUE(one->hasEqualValues(*other));

    // Takes over the values that the printing set is responsible for: x goes back to 1, while
    // early keeps its 2.
    set->refreshFrom(printing.get());
    EXPECT_EQ(literal(*set, x), "1");
    EXPECT_EQ(literal(*set, early), "2"); // the other set wasn't responsible for it
    // Without a source the set is emptied.
    set->refreshFrom(nullptr);
    EXPECT_FALSE(set->hasValues());
}

TEST(FormulaVariables, sharedOnesHaveTheirValueInTheMainReport)
{
    Report report, subreport;
    subreport.main = &report;
    FLFormulaVariable& total = subreport.add(u"Total", FLType::number, FLScope::shared);
    KTRef<Set> mainSet(new Set(Set::Kind::any)), subSet(new Set(Set::Kind::any));
    // The set reaches the main report's set through its owner, so the owner and mainSet must be in
    // place before the first write to a shared variable.
    subSet->setOwner(&subreport);
    subreport.mainSet = mainSet.get();
    // Taken before the variable has a value, so that going back to it below has to remove one.
    const KTRef<Set> before = Set::create(*subSet, Set::Kind::printing);
    subSet->getWritableValue(total).number = 700;
    EXPECT_EQ(literal(*mainSet, total), "7");
    EXPECT_EQ(literal(*subSet, total), "7");
    // The value was written through this set but lies in the main one, so nothing is kept here.
    EXPECT_FALSE(subSet->hasValues());
    EXPECT_EQ(literal(*Set::create(*subSet, Set::Kind::printing), total), "7");
    // Restoring a subreport's set reaches the main report's values too: total had no value in the
    // copy and loses it there.
    subSet->refreshFrom(before.get());
    EXPECT_EQ(literal(*mainSet, total), "none");
}

TEST(FormulaVariables, recordsKeepDeclarationsAndValues)
{
    Report report;
    KTRef<Set> set(new Set(Set::Kind::printing));
    set->setOwner(&report);
    // One value for each form that is stored: scalars, a range, a long array, an empty array and
    // an array of ranges. The flags 1 and 2 each include one end, as the expected "a" _to "b" and
    // to_ show.
    const std::pair<FLType, FLFormulaValue> values[] = {
        {FLType::number, FLFormulaValue::ofNumber(150)},
        {FLType::boolean, FLFormulaValue::ofBoolean(true)},
        {FLType::dateTime, FLFormulaValue::ofDateTime(2460000, 60)},
        {FLType::string, FLFormulaValue::ofString(u"a text")},
        {FLType::stringRange,
            FLFormulaValue::ofRange(FLFormulaValue::ofString(u"a"), FLFormulaValue::ofString(u"b"), 1)},
        {FLType::numberArray,
            // 65536 bytes
            FLFormulaValue::ofArray(std::vector(8192, FLFormulaValue::ofNumber(200)), FLValueKind::number)},
        {FLType::currencyArray, FLFormulaValue::ofArray({}, FLValueKind::currency)},
        {FLType::dateRangeArray,
            FLFormulaValue::ofArray(
                {FLFormulaValue::ofRange(FLFormulaValue::ofDate(2460000), FLFormulaValue::ofDate(2460001), 2)},
                FLValueKind::range, FLValueKind::date)},
    };
    for (const auto& [type, value] : values) {
        // The name is a v and a letter counted from the type's number, so each type gets its own
        // variable: number has the value 1 and becomes "vb".
        FLFormulaVariable& variable =
            report.add((u"v" + std::u16string(1, u'a' + static_cast<char16_t>(type))).c_str(), type);
        set->getWritableValue(variable) = value;
    }
    // The library's state is a single byte. Loading it back shows up as the count of 1 that ends
    // the dump.
    set->libraryStates.push_back(std::make_shared<FLUserFunctionLibraryState>(u"lib", std::vector {std::byte {7}}));

    KTMemFile file;
    {
        KTRecordArchive archive(file);
        // Declarations come before values, since loading the values needs a manager that already
        // knows the variables. The loading function below keeps the same order.
        ASSERT_TRUE(report.getVariableManager().storeVariables(archive).succeeded());
        ASSERT_TRUE(set->store(archive).succeeded());
        // Without this the file might lack bytes that the archive still holds.
        ASSERT_TRUE(archive.flush().succeeded());
    }
    // Loads into a fresh report and set, so nothing of the stored ones can help. TRY returns the
    // first error to the caller, and the dump is then incomplete.
    auto load = [](KTFileBase& source, std::string& dump) {
        Report loaded;
        KTRef<Set> values(new Set(Set::Kind::any));
        KTRecordArchive archive(source);
        TRY(loaded.getVariableManager().loadVariables(archive));
        bool lacksValues = false;
        TRY(values->load(archive, loaded.getVariableManager(), lacksValues));
        // The manager returns null past its last global variable, which ends the loop. Literals
        // are cut to 32 characters, because the long array would otherwise write 8192 numbers.
        for (std::uint16_t i = 0;
             const FLFormulaVariable* variable = loaded.getVariableManager().getNthVariable(i, true); ++i)
            dump += variable->getName().toUtf8() + " " + literal(*values, *variable).substr(0, 32) + "\n";
        dump += std::to_string(values->libraryStates.size());
        return success;
    };
    std::string whole;
    // Writing left the position at the end, so reading has to start over.
    ASSERT_TRUE(file.seek(0).succeeded());
    ASSERT_TRUE(load(file, whole).succeeded());
    EXPECT_EQ(whole, R"(vb 1.5
vd true
vg #2023-02-25 00:01:00#
vh "a text"
vo "a" _to "b"
vp [2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2
vq []
vy [#2023-02-25# to_ #2023-02-26#]
1)");

    // Cut short anywhere it gives an error and no crash.
    std::span<const std::byte> content = file.getContent();
    // Tries each length below 1000, where the small records lie close together, and then goes on
    // in steps of 997, as the long array would need tens of thousands of loads otherwise. The full
    // length is left out because it would succeed.
    for (std::size_t length = 0; length < content.size(); length += length < 1000 ? 1 : 997) {
        KTMemFile cut(std::vector(content.begin(), content.begin() + static_cast<std::ptrdiff_t>(length)));
        std::string dump;
        EXPECT_TRUE(load(cut, dump).failed()) << length;
    }
}
