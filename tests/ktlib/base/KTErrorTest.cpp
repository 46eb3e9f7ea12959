/*
 * Checks the chain of errors that KTRStoreError adds to and KTRIgnoreError takes from. A stored
 * code becomes the newest link, and a cause given as second argument decides which older link it
 * continues. GetKTErrorChain reads the result back, and findErrorCode picks the link whose text is
 * worth showing. The chain is state of the running thread, so the order of the stores within a
 * test matters.
 */
#include "ktlib/base/KTError.h"

#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Exceptions.h"

#include <stdexcept>
#include <thread>

class KTErrorTest : public testing::Test {
protected:
    // The tests share one thread and so one chain; errors left by the test before would break the
    // isEmpty checks.
    void SetUp() override { SetKTErrorChain({}); }
};

TEST_F(KTErrorTest, ignoringGivesBackTheChainBefore)
{
    EXPECT_EQ(KTRStoreError(codes::diskFull), codes::diskFull);
    EXPECT_EQ(KTRStoreError(codes::fileNotFound), codes::fileNotFound); // while cleaning up
    KTRIgnoreError();
    EXPECT_EQ(GetKTErrorChain().getFirstErrorString(), u"Disk full.");
    KTRIgnoreError();
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
}

TEST_F(KTErrorTest, causeIsContinuedAndMadeWhenMissing)
{
    (void)KTRStoreError(codes::accessDenied);
    (void)KTRStoreError(codes::diskFull);
    (void)KTRStoreError(codes::pluginStartFailed, codes::accessDenied);

    KTErrorChain chain = GetKTErrorChain();
    EXPECT_EQ(chain.getFirstCode(), codes::pluginStartFailed);
    EXPECT_EQ(chain.getFirstErrorString(), u""); // a code without a text is no error
    KTCode code;
    KTString text;
    // The search passes over pluginStartFailed, which has no text, and stops at its cause.
    chain.findErrorCode(code, text);
    EXPECT_EQ(code, codes::accessDenied);
    EXPECT_EQ(text, u"Access denied.");

    KTRIgnoreError();
    // Ignoring undoes the last store and does not step to the cause: diskFull was newest before
    // pluginStartFailed came, although that one continued accessDenied.
    EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::diskFull);

    (void)KTRStoreError(codes::pluginStartFailed, codes::memoryFull);
    // memoryFull was not stored before, so a link had to be made for it.
    EXPECT_EQ(GetKTErrorChain().getNewest()->getPrevious()->getCode(), codes::memoryFull);
}

TEST_F(KTErrorTest, chainsBelongToTheirThreadAndAreFound)
{
    (void)KTRStoreError(codes::badPath, {}, u"argument");
    (void)KTRStoreError(codes::diskFull);
    EXPECT_EQ(GetKTErrorChain(codes::badPath).getNewest()->getArgument(), u"argument");
    // A code that is not in the chain still gives a chain that starts with it.
    EXPECT_EQ(GetKTErrorChain(codes::endOfFile).getFirstCode(), codes::endOfFile);
    std::thread([] { EXPECT_TRUE(GetKTErrorChain().isEmpty()); }).join();
}

TEST_F(KTErrorTest, aCubeThatFailsSaysWhy)
{
    const KTCode cause = KTRStoreError(codes::olapBadDescription, {}, u"no measures");
    (void)KTRStoreError(codes::olapCubeUnavailable, KTRStoreError(codes::olapConnectionFailed, cause));
    KTCode code;
    KTString text;
    GetKTErrorChain().findErrorCode(code, text);
    EXPECT_EQ(code, codes::olapCubeUnavailable);
    EXPECT_THAT(text.toUtf8(), testing::HasSubstr("no measures"));
}

TEST_F(KTErrorTest, exceptionsBecomeCodes)
{
    // KTRStoreException takes no argument and has to look at the exception being handled, so it
    // must be called inside the catch block.
    auto codeOf = [](auto thrower) {
        try {
            thrower();
        } catch (...) {
            return KTRStoreException();
        }
        return success;
    };
    EXPECT_EQ(codeOf([] { throw std::bad_alloc(); }), codes::memoryFull);
    EXPECT_EQ(codeOf([] { throw plat::FileException(plat::FileCause::sharingViolation, 0, u"a"); }), codes::fileInUse);
    EXPECT_EQ(codeOf([] { throw plat::OleException(plat::STG_E_DOCFILECORRUPT); }), codes::invalidFileHandle);
    EXPECT_EQ(codeOf([] { throw plat::OleException(plat::E_ABORT); }), codes::userCancelled);
    EXPECT_EQ(codeOf([] { throw plat::FileException(); }), codes::dosError); // without a cause
    EXPECT_TRUE(codeOf([] { throw 1; }).failed());
    EXPECT_TRUE(codeOf([] { throw std::runtime_error("No such prompt."); }).failed());
    EXPECT_EQ(GetKTErrorChain().getFirstErrorString(), u"No such prompt.");
}

TEST_F(KTErrorTest, aChainThatIsSetAgainStandsThereOnce)
{
    (void)KTRStoreError(codes::badPath);
    KTErrorChain first = GetKTErrorChain();
    (void)KTRStoreError(codes::diskFull);
    // The chain saved before diskFull goes on top of it. Two ignores then empty everything, so
    // badPath does not also remain beneath diskFull.
    SetKTErrorChain(first);
    EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::badPath);
    KTRIgnoreError();
    EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::diskFull);
    KTRIgnoreError();
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
}
