/*
 * CHTMLPromptingHost is run against a PromptUser, which registers itself as the user interface and
 * submits prepared forms. It must exist before the host runs. The host builds a page from the
 * questions, reads the submitted fields, and either writes the answers into the questions or shows
 * the page again with complaints. The tests then look at the answers, at the pages that were
 * shown, or at the messages. Field names end with the index of their question, such as typed0 or
 * chosen1.
 */
#include "components/prompting/PromptUser.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "prompting/CHTMLPromptingHost.h"
#include "prompting/PromptChecks.h"

#include <fstream>

namespace {

using Outcome = CHTMLPromptingHost::Outcome;
using enum PromptValueKind;

// Values are joined by a bar, and ranges are written in brackets: a square one includes the limit,
// a round one excludes it, and an angle one stands for an open end. From 9 up to but without 10 is
// [9,10).
std::string describeAnswer(const Prompt& prompt)
{
    KTString text;
    for (const PromptValue& value : prompt.values) {
        text += text.isEmpty() ? u"" : u"|";
        if (!value.isRange) {
            text += value.isNull ? u"null" : value.start;
            continue;
        }
        // The bound's number picks the bracket, so the characters have to stay in the order of the
        // enumerators: none, excluded, included.
        text += u"<(["[static_cast<int>(value.startBound)];
        text += value.start + u"," + value.end;
        text += u">)]"[static_cast<int>(value.endBound)];
    }
    return text.toUtf8();
}

TEST(PromptPage, checksEachSubmission)
{
    // For a number the limits are values, and 10.0 passes as 10. For a string, as in the next
    // prompt, they are lengths.
    const Prompt limited {.kind = number, .hasRangeLimit = true, .minimum = u"2", .maximum = u"10"};
    const Prompt shortText {.hasRangeLimit = true, .minimum = u"2", .maximum = u"3"};
    // The empty text is one of the rows, so choosing it is a valid answer and not a missing one.
    const Prompt listed {.allowsMultipleValues = true, .allowsCustomValues = false, .rows = {{u"a"}, {u""}}};
    const Prompt ranges {
        .kind = number, .allowsMultipleValues = true, .allowsDiscreteValues = false, .allowsRangeValues = true};
    const struct {
        Prompt prompt;
        const char* form;
        const char* result; // the answer or the complaint
    } cases[] = {
        {{}, "typed0=a+%26%C3%A4%", "a &ä%"},
        {{}, "typed0=", ""},
        {{}, "", "A value is needed."},
        {{}, "typed0=a&typed0=b", "Only one value is allowed."},
        {{}, "typed0=a%00b", "This is not a valid value."},
        {{}, "null0=on", "The null value is not allowed."},
        {{}, "start0=a&end0=b", "A range is not allowed."},
        {{.allowsNull = true}, "null0=on&typed0=x", "null"},
        {limited, "typed0=10.0", "10"},
        {limited, "typed0=10.5", "The largest value is 10."},
        {limited, "typed0=-3", "The smallest value is 2."},
        {limited, "typed0=1,5", "This is not a number."},
        {{.kind = number}, "typed0=1e308", "This is not a number."},
        {{.kind = number}, "typed0=1e5", "100000"},
        {{.kind = number}, "typed0=-0", "0"},
        {shortText, "typed0=abcd", "The maximum length is 3."},
        {shortText, "typed0=", "The minimum length is 2."},
        {{.editMask = u">LL-00"}, "typed0=ab-12", "AB-12"},
        {{.editMask = u"LL-00"}, "typed0=ab-1", "The value must have the form LL-00."},
        {{.kind = date}, "typed0=2023-02-29", "This is not a valid date or time."},
        {{.kind = dateTime}, "typed0=2024-02-29T13:05", "2024-02-29 13:05:00"},
        {{.kind = PromptValueKind::time}, "typed0=07:30", "07:30:00"},
        {{.kind = boolean}, "chosen0=false", "false"},
        {listed, "chosen0=a&chosen0=", "a|"},
        {listed, "chosen0=b", "Only values from the list are allowed."},
        {ranges, "start0=9&end0=10&endBound0=excluded&start0=&end0=&start0=100&end0=", "[9,10)|[100,>"},
        {ranges, "start0=10&end0=9", "The start of the range lies after its end."},
        {ranges, "typed0=1", "A range is needed."},
    };
    // A refused form brings up the page a second time. No form is left for it, so the user closes
    // the window, and page 1 holds the complaint. In the case with three ranges, starts and ends
    // are paired in order: 9 and 10 take the one bound that is given, the empty pair is dropped,
    // and 100 without an end stays open.
    for (const auto& [prompt, form, result] : cases) {
        PromptUser user({std::string("action=ok&") + form});
        PromptSet questions {{.prompt = prompt}};
        bool isAnswered = *CHTMLPromptingHost(questions, {}).run() == Outcome::answered;
        EXPECT_EQ(isAnswered ? describeAnswer(questions[0].prompt) : user.getComplaints(1), result) << form;
    }
}

// A null result means that the text doesn't fit. In 990 only the last digit is required, so 7 will
// do, but 1234 has one digit too many. The signs > and < change the case of what follows, so oSL
// becomes Osl, and a backslash makes the A an ordinary letter that B can't replace.
TEST(PromptPage, appliesEditMasks)
{
    const char16_t* const cases[][3] = {
        {u"990", u"7", u"7"},
        {u"990", u"1234", nullptr},
        {u">L<??", u"oSL", u"Osl"},
        {u"\\A#0", u"A-1", u"A-1"},
        {u"\\A0", u"B1", nullptr},
        {u"A&C", u"1!", u"1!"},
        {u"L", u"1", nullptr},
    };
    for (const auto& [mask, text, result] : cases)
        EXPECT_EQ(applyEditMask(mask, text), result ? std::optional<KTString>(result) : std::nullopt);
}

TEST(PromptPage, escapesEveryTextAndHidesPasswords)
{
    // The text would end an attribute and begin a tag if it were written as it is. It goes into
    // names, texts, masks, rows and values, since each reaches the page in its own way.
    const KTString attack = u"\"'><img src=x>";
    PromptSet questions {
        {.reportName = attack, .prompt = {.text = attack, .editMask = attack, .rows = {{attack, attack}}}},
        {.name = attack, .prompt = {.allowsRangeValues = true, .values = {{.start = attack, .isRange = true}}}},
        {.prompt = {.editMask = u"password", .rows = {{u"hunter1"}}, .values = {{u"hunter1"}}}},
    };
    // The first form is refused, so its typed text has to be shown again. The second chooses the
    // row with the same special characters, which must come back from the page unharmed.
    PromptUser user({"action=ok&focus=%22%3E%3Cimg&typed0=%22%3E%3Cimg&typed2=hunter2",
        "action=ok&chosen0=%22%27%3E%3Cimg+src%3Dx%3E&typed1=a&typed2="});
    EXPECT_EQ(*CHTMLPromptingHost(questions, {}).run(), Outcome::answered);
    // The second form leaves the password empty, and the one from the first form holds. The host
    // has to remember it, as the page doesn't contain it.
    EXPECT_EQ(describeAnswer(questions[2].prompt), "hunter2");
    EXPECT_EQ(*CHTMLPromptingHost(questions, {}, CHTMLPromptingHost::Mode::viewOnly).run(), Outcome::answered);
    // Two pages come from the first run and one from the view, which needs no form.
    ASSERT_EQ(user.pages.size(), 3U);
    for (const std::string& page : user.pages)
        EXPECT_THAT(page, Not(AnyOf(testing::HasSubstr("<img"), testing::HasSubstr("hunter"))));
}

TEST(PromptPage, showsAFailureOnlyOnceThereIsAWindow)
{
    for (int goodReads : {0, 1}) {
        // The second question depends on the first, so its list can be read only after the first
        // has an answer.
        PromptSet questions {{.hasSource = true}, {.hasSource = true, .above = 0}};
        // The counter belongs to the lambda and makes exactly one call fail: the first for 0, the
        // second for 1.
        auto read = [left = goodReads](const PromptSet&, std::size_t) mutable -> KTResult<PromptValueList> {
            if (left-- == 0)
                return KTRStoreError(codes::notSupported);
            return PromptValueList {{{u"a"}}};
        };
        PromptUser user({"action=refresh&chosen0=a"});
        KTCode code = CHTMLPromptingHost(questions, {.readValueList = read}).run().code();
        // If the first list fails, no page has been shown, and the caller gets the error without a
        // message. If the second fails after the refresh, the user gets a message and the page
        // stays, until the window is closed for want of another form.
        EXPECT_EQ(code, goodReads == 0 ? codes::notSupported : codes::userCancelled);
        ASSERT_EQ(user.messages.size(), static_cast<std::size_t>(goodReads));
        for (const std::string& message : user.messages)
            EXPECT_THAT(message, AllOf(testing::HasSubstr("'Not supported.'"), testing::EndsWith("0x3904")));
    }
}

// PROMPT_PAGE=file saves this page, to be looked at in a browser.
TEST(PromptPage, asksAllKindsOfQuestionsOnOnePage)
{
    auto flag = [](const char16_t* name, std::size_t group) {
        // In group 1 only one flag can be true, while the flags of group 0 are independent.
        return PromptQuestion {.name = name, .prompt = {.kind = boolean}, .booleanGroup = {{group, group == 1}}};
    };
    PromptSet questions {
        {.name = u"Country", .prompt = {.allowsCustomValues = false, .values = {{u"NO"}}}, .hasSource = true},
        {.name = u"Cities", .prompt = {.allowsMultipleValues = true, .sortMethod = 1}, .hasSource = true, .above = 0},
        {.name = u"Order dates",
            .prompt = {.kind = date,
                .allowsNull = true,
                .allowsMultipleValues = true,
                .allowsDiscreteValues = false,
                .allowsRangeValues = true}},
        {.name = u"Discount", .prompt = {.kind = number, .hasRangeLimit = true, .minimum = u"0", .maximum = u"30"}},
        flag(u"Show totals", 0),
        flag(u"By month", 1),
        flag(u"Show charts", 0),
        flag(u"By year", 1),
        {.name = u"Code", .reportName = u"Returns", .prompt = {.editMask = u">LL-000"}},
    };
    auto read = [](const PromptSet&, std::size_t question) -> KTResult<PromptValueList> {
        if (question == 0)
            return PromptValueList {{{u"NO", u"Norway"}, {u"SE", u"Sweden"}}};
        return PromptValueList {{{u"Oslo"}, {u"Bergen"}}};
    };
    // The groups send the indexes of their questions. Both 4 and 6 become true; of 7 and 5 only
    // the first counts, so By month stays false. The text ends with the field for the discount,
    // which is completed below.
    const std::string most = "action=ok&chosen0=NO&chosen1=Oslo&start2=2024-01-01&group0=4&group0=6&group1=7&group1=5"
                             "&typed8=ab-123&typed3=";
    // A discount of 45 is above 30, so the first form brings up a second page, and 5 is then
    // accepted.
    PromptUser user({most + "45", most + "5"});
    EXPECT_EQ(*CHTMLPromptingHost(questions, {.readValueList = read}).run(), Outcome::answered);
    // Country starts with a value, so the cities can be listed on the first page already. They are
    // sorted, though Oslo was read first.
    EXPECT_EQ(user.find(0, "name=chosen1 value=\"", '"'), "Bergen|Oslo");
    std::string answers;
    for (const PromptQuestion& question : questions)
        answers += describeAnswer(question.prompt) + " ";
    EXPECT_EQ(answers, "NO Oslo [2024-01-01,> 5 true false true true AB-123 ");
    if (const char* path = std::getenv("PROMPT_PAGE"))
        std::ofstream(path) << user.pages.at(1);
}

} // namespace
