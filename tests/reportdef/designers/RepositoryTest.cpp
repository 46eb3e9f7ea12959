/*
 * Loads custom functions from a repository into a report, refreshes them, and translates the
 * repository's result codes into the program's own. The repository is shared through setRepository
 * and not passed along, so the first test depends on starting without one and takes its own away
 * at the end.
 */
#include "messages/document.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "platform/com/ErrorInfo.h"
#include "reportdef/TestReport.h"
#include "reportdef/designers/TestRepository.h"
#include "reportdef/designers/repository/FLRepositoryContext.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

TEST(Repository, refreshesLinkedFunctions)
{
    TestReport report;
    // A report without custom functions has nothing to refresh, so the missing repository is no
    // error yet. With the function Own it becomes one.
    EXPECT_FALSE(refreshRepositoryFunctions(report.definition).take());
    EXPECT_EQ(FLRepositoryContext().loadForField(report.definition, u"Twice").code(), codes::notImplemented);
    report.fields().getOrCreateCustomFunctionField(u"Own").setFormulaText(u"Function () 1", FLSyntax::vortane);
    EXPECT_EQ(refreshRepositoryFunctions(report.definition).code(), codes::repositoryMissing);

    auto repository = std::make_shared<TestRepository>();
    setRepository(repository);
    RDCustomFunctionFieldDefinition& function = *FLRepositoryContext().loadForField(report.definition, u"twice").take();
    EXPECT_EQ(function.getInfo().arguments.at(0).description, u"a number");
    RDFieldUse<RDFormulaFieldDefinition> user(&report.formula(u"User", u"Twice(4)"));
    EXPECT_FALSE(refreshRepositoryFunctions(report.definition).take());

    repository->function.formulaText = u"Function (numberVar x) ToText(x)";
    EXPECT_TRUE(refreshRepositoryFunctions(report.definition).take());
    // User calls Twice, so it follows the function to its new result type.
    EXPECT_EQ(user->getValueType(), RDValueType::string);

    repository->function.syntaxCode = 3;
    EXPECT_EQ(refreshRepositoryFunctions(report.definition).code(), codes::versionMismatch);
    // TestRepository gives its one object for whatever name is asked, so the wrong syntax code is
    // met here too.
    EXPECT_EQ(FLRepositoryContext().loadForField(report.definition, u"Missing").code(), codes::versionMismatch);
    EXPECT_TRUE(resolveRepositoryIdentifier(u"42").isEmpty());
    setRepository(nullptr);
}

TEST(Repository, recordsTheComponentsErrors)
{
    // The first code has no failure bit and the second has one, yet both count as success.
    // Neighbours can differ: 0x80047000 + 75 is a failed connection, + 76 a general failure.
    const std::pair<std::uint32_t, KTCode> cases[] = {
        {1, success},
        {0x8004700D, success},
        {0x80070005, codes::repositoryMissing},
        {0x80047000 + 75, codes::repositoryConnectionFailed},
        {0x8002702B, codes::repositoryAccessError},
        {0x80047000 + 76, codes::repositoryFailed},
    };
    for (const auto& [result, code] : cases)
        EXPECT_EQ(mapRepositoryResult(static_cast<plat::HResult>(result)), code) << result;

    // storeRepositoryError picks this text up and puts it at the start of the error's argument.
    plat::setErrorInfo(plat::makeErrorInfo({}, u"Server is down"));
    EXPECT_EQ(storeRepositoryError(plat::E_ABORT), codes::repositoryAborted);
    EXPECT_TRUE(GetKTErrorChain().getNewest()->getArgument().startsWith(u"Server is down", KTCase::exact));
}
