/*
 * Takes apart statements and commands that a host has edited and compares them with the generated
 * text, to find what was added, lost or loosened. splitSQLStatement cuts a statement into clauses,
 * and the find functions scan such clauses anew and compare them token by token. Tokens and the
 * spans over them point into the scanned text, so the text and the token vector must outlive each
 * span. Bracket depth decides which commas, keywords and ANDs divide a text. From the find
 * functions an empty string means that there is nothing to report, while takeEditOfCommand and
 * renameTableInSQL return no value where the text is ambiguous.
 */
#include "data/reading/DBSQLStatement.h"

#include "query/base/QEAlignment.h"
#include "query/base/QESQLScanner.h"
#include "query/sql/QESQLWriter.h"

#include <charconv>

using SQLTokens = std::span<const QESQLToken>;

namespace {

// One keyword that can open a clause. Several entries may fill the same part, as HAVING does with
// that of GROUP BY.
struct Clause {
    std::string_view keyword;
    std::string_view next; // a second keyword
    // The part that takes the clause's text. Equal pointers tell that two keywords share a part.
    KTString SQLStatementParts::*text;
    bool isContinuation = false; // of the clause with the same text, if that is there
};

// The order matters: after a match the search goes on behind that entry, so a clause is found once
// and only after those listed before it. A second SELECT behind a UNION therefore opens nothing.
constexpr Clause clauses[] = {
    {"SELECT", "", &SQLStatementParts::selectList},
    {"FROM", "", &SQLStatementParts::fromClause},
    {"WHERE", "", &SQLStatementParts::whereClause},
    {"GROUP", "BY", &SQLStatementParts::groupByClause},
    {"HAVING", "", &SQLStatementParts::groupByClause, true},
    {"ORDER", "BY", &SQLStatementParts::orderByClause},
    {"LIMIT", "", &SQLStatementParts::orderByClause, true},
    {"OFFSET", "", &SQLStatementParts::orderByClause, true},
    {"FETCH", "FIRST", &SQLStatementParts::orderByClause, true},
    {"FETCH", "NEXT", &SQLStatementParts::orderByClause, true},
};

} // namespace

static std::u16string_view textOf(SQLTokens tokens)
{
    // Runs from the start of the first token to the end of the last, so white space and comments
    // between tokens stay and those around them go. Without tokens there is no front() or back()
    // to read.
    return tokens.empty() ? std::u16string_view()
                          : std::u16string_view(tokens.front().text.begin(), tokens.back().text.end());
}

static bool begins(const Clause& clause, SQLTokens tokens, std::size_t index)
{
    // "Orders.From" is a column, and "IS DISTINCT FROM" an operator.
    if (index > 0 && (tokens[index - 1].text == u"." || tokens[index - 1].isKeyword("DISTINCT")))
        return false;
    // A subquery's keywords have a greater depth and stay part of the clause around it.
    if (tokens[index].depth != 0 || !tokens[index].isKeyword(clause.keyword))
        return false;
    // GROUP or ORDER without its BY doesn't open a clause, nor does FETCH without FIRST or NEXT.
    if (!clause.next.empty())
        return index + 1 < tokens.size() && tokens[index + 1].isKeyword(clause.next);
    // "WHERE offset > 5" compares a column.
    return !clause.isContinuation || index + 1 == tokens.size() || tokens[index + 1].kind != QESQLToken::Kind::sign
        || tokens[index + 1].text == u"(";
}

static bool joinsStatements(const QESQLToken& token)
{
    static constexpr std::string_view operators[] = {"UNION", "EXCEPT", "INTERSECT", "MINUS"};
    // A UNION inside brackets joins only the subquery's own parts, so it doesn't count.
    return token.depth == 0 && std::ranges::any_of(operators, [&](auto each) { return token.isKeyword(each); });
}

// Walks the tokens once and, at each keyword that opens a clause, stores what has gathered since
// the last one. "SELECT DISTINCT a FROM t WHERE b > 1 LIMIT 5" gives isDistinct, "a", "t", "b > 1"
// and, as there is no ORDER BY, "LIMIT 5" in orderByClause.
SQLStatementParts splitSQLStatement(std::u16string_view text, const QEDialect& dialect)
{
    const std::vector<QESQLToken> all = QEScanSQL(text, dialect);
    // The clauses end at the first semicolon. What follows it goes to rest uncut.
    const SQLTokens tokens(all.begin(), std::ranges::find(all, std::u16string_view(u";"), &QESQLToken::text));
    const auto lastJoint = std::find_if(tokens.rbegin(), tokens.rend(), joinsStatements);
    // The index behind the last joining keyword. In "SELECT a FROM t UNION SELECT b FROM u ORDER
    // BY 1", UNION is token 4, so this is 5, and only an ORDER BY after that can end the joined
    // statements.
    const auto endOfJoined = static_cast<std::size_t>(tokens.rend() - lastJoint); // 0: there is no UNION

    SQLStatementParts parts;
    parts.rest = textOf(SQLTokens(all).subspan(std::min(tokens.size() + 1, all.size())));
    KTString SQLStatementParts::*current = &SQLStatementParts::beginning;
    const Clause* last = clauses;
    std::size_t first = 0;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const Clause* next =
            std::find_if(last, std::end(clauses), [&](const Clause& clause) { return begins(clause, tokens, i); });
        // With "ORDER BY a LIMIT 5" the LIMIT has the part that is being filled already, so it is
        // passed over and stays in the text with its keyword.
        if (next == std::end(clauses) || (next->isContinuation && next->text == current))
            continue;
        const bool endsJoined = i > endOfJoined && next->text == &SQLStatementParts::orderByClause;
        // In joined statements each WHERE, GROUP BY or earlier ORDER BY belongs to one of them, so
        // it stays in the FROM clause. As last isn't moved either, the final ORDER BY can still be
        // found.
        if (current == &SQLStatementParts::fromClause && endOfJoined > 0 && !endsJoined)
            continue;
        parts.*current = textOf(tokens.subspan(first, i - first));
        current = next->text;
        last = next + 1;
        // A continuation that stands alone keeps its keyword, since nothing else would tell LIMIT
        // from ORDER BY. Otherwise one or two keywords are skipped.
        first = next->isContinuation ? i : i + (next->next.empty() ? 1 : 2);
        // The check for the end also guards tokens[first] below, as a statement may consist of
        // SELECT alone.
        if (current != &SQLStatementParts::selectList || first == tokens.size())
            continue;
        parts.isDistinct = tokens[first].isKeyword("DISTINCT") || tokens[first].isKeyword("DISTINCTROW");
        // Adds 1 for either kind of word. ALL is the default and leaves no trace in the parts.
        first += parts.isDistinct || tokens[first].isKeyword("ALL");
    }
    // The last clause has no keyword behind it to store it. Without any keyword the whole text
    // ends up in beginning.
    parts.*current = textOf(tokens.subspan(std::min(first, tokens.size())));
    return parts;
}

// --- What the report can't take over

// Names without their tables, whatever their quotes and letter case.
static std::vector<KTString> simplify(SQLTokens tokens)
{
    std::vector<KTString> words;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        // In "a.b.c" both "a" and "b" are followed by a dot, so only "c" remains.
        const bool isQualifier = tokens[i].isName() && i + 1 < tokens.size() && tokens[i + 1].text == u".";
        if (isQualifier || tokens[i].text == u".")
            continue;
        words.push_back(tokens[i].getName());
        // Only names lose their letter case; other tokens, such as quoted text, must still match
        // exactly.
        if (tokens[i].isName())
            words.back().makeLower();
    }
    return words;
}

// "*", or a column with or without another name: "orders.amount AS total"
static bool isColumn(SQLTokens item)
{
    // Drops one qualifier and its dot per round: "orders.amount AS total" has five tokens and
    // becomes "amount AS total" with three. The size check makes sure that something is left.
    while (item.size() > 2 && item[0].isName() && item[1].text == u".")
        item = item.subspan(2);
    if (item.empty() || !(item[0].isName() || item[0].text == u"*"))
        return false;
    return item.size() == 1 || (item.size() == 2 && item[1].isName())
        || (item.size() == 3 && item[1].isKeyword("AS") && item[2].isName());
}

static std::vector<SQLTokens> splitList(SQLTokens tokens)
{
    std::vector<SQLTokens> items;
    while (!tokens.empty()) {
        // Commas inside brackets lie deeper, so "a, f(b, c)" gives two items.
        auto isEnd = [](const QESQLToken& token) { return token.depth == 0 && token.text == u","; };
        const auto length = static_cast<std::size_t>(std::ranges::find_if(tokens, isEnd) - tokens.begin());
        items.push_back(tokens.first(length));
        // Skips the comma, too. The last item has none, hence the min, and a comma at the very end
        // adds no empty item.
        tokens = tokens.subspan(std::min(length + 1, tokens.size()));
    }
    return items;
}

// Checks the parts in a fixed order and returns the first one that is lost, so the host may see
// another after correcting it. Columns are forgiven, as is anything that the generated statement
// has itself.
KTString findLostPart(const SQLStatementParts& edited, const SQLStatementParts& generated, const QEDialect& dialect)
{
    for (const KTString& part : {edited.beginning, edited.rest}) {
        if (!part.isEmpty())
            return part;
    }
    auto isAlike = [&](std::u16string_view a, std::u16string_view b) {
        return simplify(QEScanSQL(a, dialect)) == simplify(QEScanSQL(b, dialect));
    };
    // A removed grouping isn't reported, only one that differs. The split took GROUP BY away, so
    // it is put back for the message, unless the text begins with its own HAVING.
    if (const KTString& groups = edited.groupByClause; !groups.isEmpty() && !isAlike(groups, generated.groupByClause))
        return groups.startsWith(u"HAVING", KTCase::ignore) ? groups : u"GROUP BY " + groups;
    // The selection would hold for one of the statements alone.
    const std::vector<QESQLToken> from = QEScanSQL(edited.fromClause, dialect);
    if (const auto joint = std::ranges::find_if(from, joinsStatements);
        joint != from.end() && !generated.whereClause.isEmpty())
        return joint->text;

    const std::vector<QESQLToken> own = QEScanSQL(generated.selectList, dialect),
                                  list = QEScanSQL(edited.selectList, dialect);
    const std::vector<SQLTokens> ownItems = splitList(own);
    for (const SQLTokens item : splitList(list)) {
        auto isIt = [words = simplify(item)](SQLTokens each) { return simplify(each) == words; };
        // "Amount * 2" is found in a generated "orders.amount * 2", because both sides are
        // simplified first.
        if (!isColumn(item) && std::ranges::none_of(ownItems, isIt))
            return textOf(item);
    }
    return {};
}

// --- Conditions

static SQLTokens withoutBrackets(SQLTokens tokens)
{
    // The closing bracket is tested as well: it has the depth of what it encloses, while the
    // opening one has the depth outside. In "(a) AND (b)" the AND is no deeper than the first
    // bracket, so nothing is removed.
    auto isInside = [&](const QESQLToken& token) { return token.depth > tokens.front().depth; };
    while (tokens.size() > 2 && tokens.front().text == u"(" && std::ranges::all_of(tokens.subspan(1), isInside))
        tokens = tokens.subspan(1, tokens.size() - 2);
    return tokens;
}

// Compares the texts of the tokens exactly. Spacing and outer brackets don't matter, but unlike in
// simplify, letter case and table names do.
static bool isSameSQL(SQLTokens a, SQLTokens b)
{
    return std::ranges::equal(withoutBrackets(a), withoutBrackets(b), {}, &QESQLToken::text, &QESQLToken::text);
}

// Splits the clause at each AND between its conditions. With an OR between them it is a single one.
static std::vector<SQLTokens> splitConditions(SQLTokens tokens, const QEDialect& dialect)
{
    std::vector<SQLTokens> conditions;
    std::size_t first = 0;
    int cases = 0;
    bool isBetween = false;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        // Measured from the first token, so the parts of a bracketed condition are never split.
        if (tokens[i].depth != tokens.front().depth)
            continue;
        // AND and OR between CASE and END belong to that expression, so they are ignored while the
        // count is above 0.
        cases += tokens[i].isKeyword("CASE") - tokens[i].isKeyword("END");
        // AND binds more tightly than OR, so a part of such a clause wouldn't be a condition of
        // its own. What was split so far is given up for the whole.
        if (cases == 0 && tokens[i].isOr(dialect))
            return {tokens};
        isBetween |= tokens[i].isKeyword("BETWEEN");
        // The first AND after BETWEEN belongs to it and uses up the flag. "a BETWEEN 1 AND 5 AND b
        // = 2" thus splits only at the second AND. The exchange must come last, so that no other
        // token clears the flag.
        if (cases > 0 || !tokens[i].isAnd(dialect) || std::exchange(isBetween, false))
            continue;
        conditions.push_back(tokens.subspan(first, i - first));
        first = i + 1;
    }
    if (first < tokens.size())
        conditions.push_back(tokens.subspan(first));
    return conditions;
}

// What follows "a OR b AND" is meant for both, since the host has only added to the end.
static bool isOnlyContinued(SQLTokens edited, SQLTokens generated, const QEDialect& dialect)
{
    // For "a = 1 OR b = 2", which has 7 tokens, the edited token 7 must be an AND and at least one
    // more must follow it.
    return !generated.empty() && edited.size() > generated.size() + 1 && edited[generated.size()].isAnd(dialect)
        && isSameSQL(edited.first(generated.size()), generated);
}

KTString findAddedConditions(std::u16string_view edited, std::u16string_view generated, const QEDialect& dialect)
{
    const std::vector<QESQLToken> editedTokens = QEScanSQL(edited, dialect),
                                  generatedTokens = QEScanSQL(generated, dialect);
    const SQLTokens all = editedTokens, own = generatedTokens;
    if (isSameSQL(all, own))
        return {};
    // This must come before the split: with an OR in it, the edited clause would be a single
    // condition that the generated one lacks, and all of it would be returned as added.
    if (isOnlyContinued(all, own, dialect))
        return textOf(all.subspan(own.size() + 1));

    const std::vector<SQLTokens> ownConditions = splitConditions(own, dialect);
    KTString added;
    for (const SQLTokens condition : splitConditions(all, dialect)) {
        if (std::ranges::any_of(ownConditions, [&](SQLTokens each) { return isSameSQL(each, condition); }))
            continue;
        // No brackets are needed, since a clause with an outer OR comes as the only condition and
        // isn't joined to another.
        added += KTString(added.isEmpty() ? u"" : u" AND ") + textOf(condition);
    }
    return added;
}

namespace {

// A column with its sign, and a number or a day: "a >= 5", "date(a) < date('2026-12-31')".
struct Limit {
    SQLTokens start;
    std::u16string_view value;
};

} // namespace

static std::optional<Limit> findLimit(SQLTokens condition)
{
    condition = withoutBrackets(condition);
    auto isSign = [](const QESQLToken& token) { return token.text == u"<" || token.text == u">"; };
    const auto sign = std::ranges::find_if(condition, isSign);
    // The index behind the sign. Without a sign it is one more than the size, so the next check
    // covers that and a sign at the end.
    const std::size_t length = sign - condition.begin() + 1;
    if (length >= condition.size())
        return {};
    // An "=" is a token of its own and goes into the start, so "a > 5" and "a >= 5" have different
    // starts and are not compared.
    const std::size_t start = length + (condition[length].text == u"=");
    SQLTokens value = condition.subspan(start);
    // A call with one argument has four tokens, as "date('2026-12-31')" does; only the argument is
    // kept for comparing.
    if (value.size() == 4 && value[1].text == u"(")
        value = value.subspan(2, 1);
    return Limit {condition.first(start), textOf(value)};
}

// Whether it has the same limit, or one that fewer records meet.
static bool isAsStrict(SQLTokens edited, SQLTokens own)
{
    const std::optional<Limit> now = findLimit(edited), before = findLimit(own);
    // The same start means the same column and the same sign, so just the values are left to
    // compare.
    if (!now || !before || !isSameSQL(now->start, before->start))
        return false;
    auto readNumber = [](std::u16string_view text) -> std::optional<double> {
        const std::string digits = KTString(text).toUtf8();
        double number = 0;
        const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
        // from_chars stops at the first character that it can't use, so "5 + b" is refused because
        // the end isn't reached. It doesn't depend on the locale.
        return error == std::errc() && end == digits.data() + digits.size() ? std::optional(number) : std::nullopt;
    };
    auto isMoment = [](std::u16string_view text) {
        return text.starts_with(u'\'') && text.find_first_not_of(u"0123456789-:. '") == text.npos;
    };
    const bool isLess = std::ranges::count(now->start, std::u16string_view(u"<"), &QESQLToken::text) > 0;
    const auto number = readNumber(now->value), numberBefore = readNumber(before->value);
    // For "a >= 5" a new "a >= 7" passes and "a >= 3" doesn't; for "<" it is the other way round.
    // An equal value passes.
    if (number && numberBefore)
        return isLess ? *number <= *numberBefore : *number >= *numberBefore;
    // Moments are compared as text, which follows time when both are written in the same form with
    // the year first.
    return isMoment(now->value) && isMoment(before->value)
        && (isLess ? now->value <= before->value : now->value >= before->value);
}

KTString findLooseCondition(std::u16string_view edited, std::u16string_view generated, std::u16string_view addedBefore,
    const QEDialect& dialect)
{
    const std::vector<QESQLToken> editedTokens = QEScanSQL(edited, dialect),
                                  generatedTokens = QEScanSQL(generated, dialect),
                                  addedTokens = QEScanSQL(addedBefore, dialect);
    // An emptied clause isn't reported, and neither is one that only has conditions added to its
    // end.
    if (editedTokens.empty() || isOnlyContinued(editedTokens, generatedTokens, dialect))
        return {};
    const std::vector<SQLTokens> conditions = splitConditions(editedTokens, dialect);
    std::vector<SQLTokens> own = splitConditions(generatedTokens, dialect);
    // Drops the host's earlier conditions from the end: three generated conditions with one added
    // before leave two to check. The min keeps the unsigned size from wrapping below 0.
    own.resize(own.size() - std::min(own.size(), splitConditions(addedTokens, dialect).size()));
    for (const SQLTokens condition : own) {
        auto holds = [&](SQLTokens each) { return isSameSQL(each, condition) || isAsStrict(each, condition); };
        if (std::ranges::none_of(conditions, holds))
            return textOf(condition);
    }
    return {};
}

// --- Commands

namespace {

// The tokens from first up to, but not including, end in the shown text stand for one token of the
// command.
struct ShownValue {
    std::u16string_view parameter;
    std::size_t first; // of its tokens in the shown text
    std::size_t end;
};

} // namespace

static bool hasParameter(const QESQLToken& token)
{
    // The mark may be anywhere in the token, so a parameter within quotes makes the whole quoted
    // token a value.
    return token.text.find(QESQLToken::parameterStart) != token.text.npos;
}

// Finds them by what stands between them.
static std::optional<std::vector<ShownValue>> findShownValues(SQLTokens command, SQLTokens shown)
{
    auto agreesUntilNextValue = [&](std::size_t place, std::size_t placeShown) {
        for (; place < command.size() && !hasParameter(command[place]); ++place, ++placeShown) {
            if (placeShown >= shown.size() || shown[placeShown].text != command[place].text)
                return false;
        }
        // At the end of the command the shown text must have ended, too; otherwise something is
        // left that no token accounts for.
        return place < command.size() || placeShown == shown.size();
    };
    if (!agreesUntilNextValue(0, 0))
        return {};
    std::vector<ShownValue> values;
    std::size_t placeShown = 0;
    for (std::size_t place = 0; place < command.size(); ++place) {
        // A token without a parameter matches one shown token. For a parameter this is where its
        // value starts, and the value has at least one token.
        const std::size_t first = placeShown++;
        if (!hasParameter(command[place]))
            continue;
        // Lengthens the value until what follows agrees. With P as the parameter, "a IN (P)" shown
        // as "a IN (1, 2)" gives first 3 and end 6, where the closing bracket fits.
        while (placeShown <= shown.size() && !agreesUntilNextValue(place + 1, placeShown))
            ++placeShown;
        if (placeShown > shown.size())
            return {};
        values.push_back({command[place].text, first, placeShown});
    }
    return values;
}

// A semicolon at the end may not be shown.
static SQLTokens withoutEnd(SQLTokens tokens)
{
    while (!tokens.empty() && tokens.back().text == u";")
        tokens = tokens.first(tokens.size() - 1);
    return tokens;
}

// Aligns the shown text with the edited one, then copies the edited text and puts the parameter
// back in place of each value that the host left alone. A changed value stays as it was typed.
std::optional<KTString> takeEditOfCommand(
    std::u16string_view command, std::u16string_view shown, std::u16string_view edited, const QEDialect& dialect)
{
    const std::vector<QESQLToken> own = QEScanSQL(command, dialect), before = QEScanSQL(shown, dialect),
                                  after = QEScanSQL(edited, dialect);
    const auto values = findShownValues(withoutEnd(own), withoutEnd(before));
    if (!values)
        return {};
    // For each shown token, its index in the edited text, or nothing if it is gone.
    const QEPlaces places = QEAlign(
        before.size(), after.size(), [&](std::size_t i, std::size_t j) { return before[i].text == after[j].text; });
    KTString text;
    const char16_t* done = edited.data();
    for (const auto& [parameter, first, end] : *values) {
        // What stands before the value must be there, too: another place may have the same value.
        bool isUnchanged = true;
        // The value and the token before it must still be neighbours. If tokens 3 and 4 are now at
        // 8 and 9, token 2 must be at 7; a word put in between counts as a change.
        for (std::size_t i = first; i < end; ++i)
            isUnchanged &= places[i] && (i == 0 || (places[i - 1] && *places[i - 1] + 1 == *places[i]));
        if (!isUnchanged)
            continue;
        // Copies from behind the last replaced value up to this one, so the host's own spacing and
        // comments survive.
        text += std::u16string_view(done, after[*places[first]].text.data());
        text += parameter;
        const std::u16string_view last = after[*places[end - 1]].text;
        done = last.data() + last.size();
    }
    text += std::u16string_view(done, edited.data() + edited.size());
    text.trim();
    return text;
}

// --- Names

std::optional<KTString> renameTableInSQL(
    std::u16string_view text, const QEDialect& dialect, const KTString& oldName, const KTString& newName)
{
    const std::vector<QESQLToken> tokens = QEScanSQL(text, dialect);
    // For the first token, index - 1 wraps to the greatest number, which the size check turns into
    // false.
    auto isDot = [&](std::size_t index) { return index < tokens.size() && tokens[index].text == u"."; };
    const bool hasQuery = std::ranges::any_of(tokens, [](const auto& token) { return token.isKeyword("SELECT"); });
    QESQLWriter renamed(dialect);
    const char16_t* done = text.data();
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const QESQLToken& token = tokens[i];
        if (!token.isName() || !isDot(i + 1) || !oldName.equalsNoCase(token.getName()))
            continue;
        // In "Shop.Orders.amount" the name has a dot before it as well, so it gives up rather than
        // rename a wrong table. It does so only once the old name turns up; other queries pass
        // unchanged.
        if (hasQuery || isDot(i - 1)) // a table of the query or of the database, which may have that name too
            return std::nullopt;
        renamed << std::u16string_view(done, token.text.data());
        renamed.writeName(newName);
        // Only the name itself is replaced; the dot and all between two names is copied as it
        // stands.
        done = token.text.data() + token.text.size();
    }
    renamed << std::u16string_view(done, text.data() + text.size());
    return renamed.getText();
}
