#include "Commands.h"
#include "interfaces/All.h"
#include "mobelux/Module.h"

TEST(Library, exportsOnlyItsEntryPoints)
{
    EXPECT_EQ(outputOf("nm --dynamic --defined-only --format=just-symbols " ENGINE_LIBRARY " | LC_ALL=C sort"),
        "DLLGetDocumentation\nDllCanUnloadNow\nDllGetClassObject\nDllRegisterServer\nDllUnregisterServer\n");
}

TEST(Library, canBeLoadedAgainAfterItWasReleased)
{
    for (int round = 0; round < 2; ++round) {
        const mobelux::Module engine(ENGINE_LIBRARY);
        ASSERT_TRUE(engine.isLoaded()) << dlerror();
        const plat::Ref<IApplication> application = engine.create<IApplication>(classes::Application);
        plat::Ref<IReport> report;
        EXPECT_TRUE(failed(application->OpenReport(u"missing.rpt", {}, report)));
        EXPECT_FALSE(engine.takeErrorText().view().empty());
        EXPECT_EQ(application->NewReport(report), plat::S_OK);
    }
}
