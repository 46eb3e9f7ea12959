#include "data/designers/SQLExpressionErrorInfo.h"
#include "messages/database.h"
#include "messages/ktlib.h"

TEST(SQLExpressionErrors, areFoundAndShownByField)
{
    struct Screen final : plat::UserInterface {
        plat::Answer showMessage(plat::WindowNumber, const plat::MessageBox& box) override
        {
            shown += KTString(box.text).toUtf8();
            return plat::Answer::ok;
        }
        std::string shown;
    } screen;
    KTCode code = storeSQLExpressionError(codes::tableNotFound, 1, 0, {}, u"first");
    code = storeSQLExpressionError(codes::tableInUse, 2, 5, code, u"second");
    (void)KTRStoreError(codes::notSupported, code);
    // The general error on top must not hide the field errors below it, of which the latest comes
    // first.
    ASSERT_TRUE(findSQLExpressionError());
    EXPECT_EQ(findSQLExpressionError()->fieldId, 2U);

    plat::setUserInterface(&screen);
    showSQLExpressionErrors(findSQLExpressionError().get(), 0, 1);
    // Must happen before screen goes out of scope.
    plat::setUserInterface(nullptr);
    EXPECT_EQ(screen.shown, "The table 'first' could not be found.");
    EXPECT_FALSE(findSQLExpressionError());
}
