/*
 * Builds the HTML page that asks for the values of a report's prompts, or only lists them if the
 * page is view-only. writePage sets up the frame and calls writeQuestions, which moves m_index
 * over the questions; the helpers take their prompt, field names and captions from that index.
 * Output passes through put, which appends to m_html and escapes whatever is not Markup. Field
 * names end in the question's index, so that the submitted pairs can be matched to the questions.
 * The page's script depends on the class names and the nesting of elements written here.
 */
#include "prompting/PromptPageWriter.h"

#include "messages/promptpage.h"
#include "prompting/PromptChecks.h"
#include "prompting/PromptForm.h"

#include <unordered_set>

namespace {

// Markup that the writer itself supplies. Every other text is escaped.
struct Markup {
    // Only a view, which goes into the page as it is. It must not be made from a prompt's texts or
    // values, and the characters behind it must live until it has been put.
    std::u16string_view text;
};
constexpr Markup operator""_html(const char16_t* text, std::size_t length) { return {{text, length}}; }
Markup when(bool condition, Markup markup) { return condition ? markup : Markup(); }

// Good for one page, since writePage moves the finished text out. The content is held by reference
// and must outlive the writer.
class PageWriter {
public:
    explicit PageWriter(const PromptPageContent& content)
        : m_content(content)
    {
    }
    KTString writePage();

private:
    // The comma fold writes the parts from left to right. The type of each part picks the
    // overload: Markup is appended unchanged, while a message code is looked up and its text
    // escaped like any other.
    template <typename... Parts>
    void put(const Parts&... parts)
    {
        (putPart(parts), ...);
    }
    void putPart(Markup markup) { m_html += markup.text; }
    void putPart(KTCode message) { putPart(promptMessage(message)); }
    void putPart(std::u16string_view text);

    const PromptQuestion& question() const { return m_content.questions[m_index]; }
    const Prompt& prompt() const { return question().prompt; }
    // For question 2, the word "caption" gives "caption2"; an empty word gives just "2".
    KTString field(std::u16string_view word) const { return promptForm::numbered(word, m_index); }
    KTString getCaption() const;
    KTString getLabel(const PromptRow&) const;
    bool isNull() const { return std::ranges::any_of(prompt().values, &PromptValue::isNull); }

    void writeQuestions();
    void writeListing();
    void writeBooleanGroup();
    void writeQuestion();
    void writeDiscreteValues();
    void writeList(const std::unordered_set<std::u16string_view>& selected);
    void writeOptions(const std::function<bool(const KTString&)>& isSelected);
    void writeInput(std::u16string_view word, const KTString& value);
    void writeTypedRow(const PromptValue&);
    void writeRangeRow(const PromptValue&);
    void writeRangeEnd(std::u16string_view word, const KTString& value);
    void writeBound(std::u16string_view word, PromptValue::Bound, KTCode included, KTCode excluded);
    void writeRows(std::vector<PromptValue>, void (PageWriter::*writeRow)(const PromptValue&), KTCode addLabel);
    void endRow();
    void writeHint();

    const PromptPageContent& m_content;
    std::size_t m_index = 0; // of the question being written
    KTString m_html;
};

void PageWriter::putPart(std::u16string_view text)
{
    for (const char16_t unit : text) {
        // These characters become numeric references, for instance & becomes &#38;. The carriage
        // return is among them because an HTML parser turns a raw one into a line feed, which
        // would change the value. All of them are single code units, so surrogate pairs pass
        // through whole.
        if (std::u16string_view(u"&<>\"'\r").find(unit) == std::u16string::npos)
            m_html += unit;
        else
            m_html += promptForm::numbered(u"&#", unit) + u";";
    }
}

// Parameters that share a prompt are told apart by their names.
KTString PageWriter::getCaption() const
{
    if (prompt().text.isEmpty())
        return question().name;
    // The count includes the question itself, so 1 means that the text is unique within its
    // report. If two parameters named From and To both ask "Country", the captions are "Country
    // (From)" and "Country (To)".
    auto count = std::ranges::count_if(m_content.questions, [&](const PromptQuestion& other) {
        return other.prompt.text == prompt().text && other.reportName == question().reportName;
    });
    return count == 1 ? prompt().text : prompt().text + u" (" + question().name + u")";
}

KTString PageWriter::getLabel(const PromptRow& row) const
{
    // A row without a description falls through to its value, as its label would otherwise be
    // empty.
    if (prompt().showsDescriptionOnly && !row.description.isEmpty())
        return row.description;
    const KTString value = m_content.context.display(prompt().kind, row.value);
    return row.description.isEmpty() ? value : value + u" - " + row.description;
}

// --- Controls

// The browser shows numbers, dates and times in the user's form, and submits them in the stored one.
Markup getInputType(const Prompt& prompt)
{
    switch (prompt.kind) {
    case PromptValueKind::number:
    // Without step=any a browser takes only whole numbers as valid. For the times below, step=1
    // adds the seconds, since the default step is a minute.
    case PromptValueKind::currency:
        return u"type=number step=any"_html;
    case PromptValueKind::date:
        return u"type=date"_html;
    case PromptValueKind::time:
        return u"type=time step=1"_html;
    case PromptValueKind::dateTime:
        return u"type=datetime-local step=1"_html;
    case PromptValueKind::boolean:
    case PromptValueKind::string:
        break;
    }
    return isSecretMask(prompt.editMask) ? u"type=password"_html : u"type=text"_html;
}

void PageWriter::writeInput(std::u16string_view word, const KTString& value)
{
    put(u"<input "_html, getInputType(prompt()), u" name="_html, field(word), u" aria-labelledby="_html,
        field(u"caption"));
    // A secret value is not written into the page. At most, dots in the empty box show that there
    // is one.
    if (isSecretMask(prompt().editMask))
        put(when(!value.isEmpty() && isPlainTextPrompt(prompt()), u" placeholder=\u2022\u2022\u2022\u2022"_html));
    else
        put(u" value=\""_html, value, u"\""_html);
    // The box for a typed value stands below the list and asks for another value. The ends of a
    // range have no list above them, so they get the rows as suggestions from the datalist that
    // writeQuestion adds.
    if (!prompt().rows.empty() && word == promptForm::typed)
        put(u" placeholder=\""_html, codes::promptOtherValue, u"\""_html);
    else if (!prompt().rows.empty())
        put(u" list="_html, field(u"list"));
    put(u">"_html);
}

void PageWriter::writeOptions(const std::function<bool(const KTString&)>& isSelected)
{
    for (const PromptRow& row : prompt().rows) {
        // The value attribute carries the stored text, which is what comes back on submitting; the
        // label is only for display.
        put(u"<option value=\""_html, row.value, u"\""_html, when(isSelected(row.value), u" selected"_html), u">"_html,
            getLabel(row), u"</option>"_html);
    }
}

void PageWriter::writeList(const std::unordered_set<std::u16string_view>& selected)
{
    // A single choice starts with an empty option, so that nothing has to be chosen. The script
    // leaves out a field whose name starts with "chosen" while that first option is selected.
    if (!prompt().allowsMultipleValues) {
        put(u"<div class=row><select name="_html, field(promptForm::chosen), u" aria-labelledby="_html,
            field(u"caption"), u"><option value=\"\">"_html, codes::promptChoose, u"</option>"_html);
        writeOptions([&](const KTString& value) { return selected.contains(value); });
        put(u"</select></div>"_html);
        return;
    }
    put(u"<div class=list>"_html);
    // All boxes of a question share one name, so the submitted form repeats it for each checked
    // row.
    for (const PromptRow& row : prompt().rows) {
        put(u"<label><input type=checkbox name="_html, field(promptForm::chosen), u" value=\""_html, row.value,
            u"\""_html, when(selected.contains(row.value), u" checked"_html), u">"_html, getLabel(row),
            u"</label>"_html);
    }
    put(u"</div>"_html);
}

// --- Rows

void PageWriter::endRow()
{
    // The script removes the button's parent, so the button has to be a direct child of the row.
    if (prompt().allowsMultipleValues)
        put(u"<button type=button class=remove title=\""_html, codes::promptRemove, u"\">\u00D7</button>"_html);
    put(u"</div>"_html);
}

void PageWriter::writeTypedRow(const PromptValue& value)
{
    put(u"<div class=row>"_html);
    writeInput(promptForm::typed, value.start);
    endRow();
}

// There is no option for an open end, because an empty value field expresses that. With
// Bound::none the first option, included, is shown.
void PageWriter::writeBound(std::u16string_view word, PromptValue::Bound bound, KTCode included, KTCode excluded)
{
    put(u"<select class=bound name="_html, field(word), u"><option value=included>"_html, included,
        u"</option><option value=excluded"_html, when(bound == PromptValue::Bound::excluded, u" selected"_html),
        u">"_html, excluded, u"</option></select>"_html);
}

void PageWriter::writeRangeEnd(std::u16string_view word, const KTString& value)
{
    // If only listed values are allowed, the end is a drop-down list instead of an input. Its
    // blank first option leaves the end open.
    if (prompt().allowsCustomValues)
        return writeInput(word, value);
    put(u"<select name="_html, field(word), u"><option value=\"\"></option>"_html);
    writeOptions([&](const KTString& offered) { return offered == value; });
    put(u"</select>"_html);
}

void PageWriter::writeRangeRow(const PromptValue& range)
{
    put(u"<div class=row>"_html);
    writeBound(promptForm::startBound, range.startBound, codes::promptFrom, codes::promptAbove);
    // A text left over in an open end must not appear, as it would come back as a limit. With
    // startBound none, start "10" and end "20", the first field is empty and the second shows 20.
    writeRangeEnd(promptForm::start, range.startBound == PromptValue::Bound::none ? KTString() : range.start);
    writeBound(promptForm::endBound, range.endBound, codes::promptUpTo, codes::promptBelow);
    writeRangeEnd(promptForm::end, range.endBound == PromptValue::Bound::none ? KTString() : range.end);
    endRow();
}

void PageWriter::writeRows(
    std::vector<PromptValue> values, void (PageWriter::*writeRow)(const PromptValue&), KTCode addLabel)
{
    // This covers two cases: an empty list gets one blank row to fill in, and a prompt for a
    // single value keeps only the first of several.
    if (values.empty() || !prompt().allowsMultipleValues)
        values.resize(1);
    for (const PromptValue& value : values)
        (this->*writeRow)(value);
    if (!prompt().allowsMultipleValues)
        return;
    // The script clones this blank row when the user adds one. The contents of a template don't
    // belong to the form, so the row itself is not submitted. The add button must follow directly,
    // as the script takes the element before it as the template.
    put(u"<template>"_html);
    (this->*writeRow)({});
    put(u"</template><button type=button class=add>+ "_html, addLabel, u"</button>"_html);
}

// --- Questions

void PageWriter::writeDiscreteValues()
{
    // The sets hold views of the texts in the prompt's rows and values, which stay unchanged while
    // the page is written.
    std::unordered_set<std::u16string_view> listed;
    for (const PromptRow& row : prompt().rows)
        listed.insert(row.value);
    std::unordered_set<std::u16string_view> selected;
    std::vector<PromptValue> typed;
    for (const PromptValue& value : prompt().values) {
        if (value.isNull || value.isRange)
            continue;
        // With rows A and B and the values A and C, A is selected in the list and C gets a typed
        // row. If custom values aren't allowed, C does not appear at all.
        if (listed.contains(value.start))
            selected.insert(value.start);
        else
            typed.push_back(value);
    }
    if (!prompt().rows.empty())
        writeList(selected);
    if (prompt().allowsCustomValues)
        writeRows(std::move(typed), &PageWriter::writeTypedRow, codes::promptAddValue);
}

void PageWriter::writeHint()
{
    KTString hint = describePromptRules(prompt(), m_content.context);
    // The complaint is shown below the hint, so the same rules would be read twice.
    if (m_content.complaints[m_index] == hint)
        hint.clear();
    // Nothing can be entered here, so the rules give way to the reason: either the question above
    // has no value yet, or the list is simply empty.
    if (prompt().rows.empty() && !prompt().allowsCustomValues) {
        const bool waits = question().above && m_content.questions[*question().above].prompt.values.empty();
        hint = promptMessage(waits ? codes::promptChooseAbove : codes::promptEmptyList);
    } else if (prompt().allowsRangeValues) {
        hint = promptMessage(codes::promptOpenEnds) + u" " + hint;
    }
    if (!hint.isEmpty())
        put(u"<p class=hint>"_html, hint, u"</p>"_html);
}

void PageWriter::writeQuestion()
{
    const KTString& complaint = m_content.complaints[m_index];
    // True if some other question names this one as the question above it. The script then sends a
    // refresh when an answer here changes, so that the dependent lists can be narrowed anew.
    const bool narrows = std::ranges::count(m_content.questions, std::optional(m_index), &PromptQuestion::above) > 0;
    // Each class name brings its own leading space, so any combination of them stays separated. A
    // null answer disables the fieldset, and the script does not submit disabled fields.
    put(u"<section role=group id="_html, field(u"question"), u" class=\""_html, when(narrows, u" narrows"_html),
        when(question().above.has_value(), u" narrowed"_html), when(!prompt().allowsMultipleValues, u" single"_html),
        when(!complaint.isEmpty(), u" refused"_html), u"\"><h3 id="_html, field(u"caption"), u">"_html, getCaption(),
        u"</h3><fieldset"_html, when(isNull() && prompt().allowsNull, u" disabled"_html), u">"_html);
    // A prompt that allows neither discrete values nor ranges is treated as discrete, so it
    // doesn't end up without controls.
    if (prompt().allowsDiscreteValues || !prompt().allowsRangeValues)
        writeDiscreteValues();
    if (prompt().allowsRangeValues) {
        std::vector<PromptValue> ranges;
        std::ranges::copy_if(prompt().values, std::back_inserter(ranges), &PromptValue::isRange);
        writeRows(std::move(ranges), &PageWriter::writeRangeRow, codes::promptAddRange);
        put(u"<datalist id="_html, field(u"list"), u">"_html);
        // A datalist only makes suggestions, so no option is marked as selected.
        writeOptions([](const KTString&) { return false; });
        put(u"</datalist>"_html);
    }
    put(u"</fieldset>"_html);
    // The box stands outside the fieldset. Inside, it would be disabled along with the fields and
    // could not be cleared again.
    if (prompt().allowsNull) {
        put(u"<label><input type=checkbox name="_html, field(promptForm::null), when(isNull(), u" checked"_html),
            u">"_html, codes::promptNull, u"</label>"_html);
    }
    writeHint();
    if (!complaint.isEmpty())
        put(u"<p class=complaint role=alert>"_html, complaint, u"</p>"_html);
    put(u"</section>"_html);
}

// The whole group is written at the place of its first member.
void PageWriter::writeBooleanGroup()
{
    // The loop below moves m_index, because the caption and field name come from the current
    // question. The starting index is put back at the end, or writeQuestions would skip the
    // questions in between.
    const std::size_t first = m_index;
    const PromptQuestion::BooleanGroup group = *question().booleanGroup;
    auto isMember = [&](const PromptQuestion& other) {
        return other.booleanGroup && other.booleanGroup->number == group.number;
    };
    // With members at 2 and 5, the call for 2 writes both, and the call for 5 finds the earlier
    // member and writes nothing.
    if (std::ranges::any_of(std::span(m_content.questions).first(first), isMember))
        return;
    put(u"<section role=group>"_html);
    for (; m_index < m_content.questions.size(); ++m_index) {
        if (!isMember(question()))
            continue;
        const bool isTrue = !prompt().values.empty() && prompt().values.front().start == u"true";
        // The members share a name made from the group number, which lets the browser keep radio
        // buttons exclusive. The value is the question's index, so a checked member 5 of group 3
        // is submitted as 5 under the name that ends in 3.
        put(u"<label><input type="_html, group.isExclusive ? u"radio"_html : u"checkbox"_html, u" name="_html,
            promptForm::numbered(promptForm::group, group.number), u" value="_html, field({}),
            when(isTrue, u" checked"_html), u">"_html, getCaption(), u"</label>"_html);
    }
    put(u"</section>"_html);
    m_index = first;
}

void PageWriter::writeListing()
{
    using Bound = PromptValue::Bound;
    // The number of dots is fixed, so it doesn't give away the length of a secret value.
    auto show = [&](const KTString& value) {
        const bool isSecret = isSecretMask(prompt().editMask);
        return isSecret ? KTString(u"\u2022\u2022\u2022\u2022") : m_content.context.display(prompt().kind, value);
    };
    auto writeEnd = [&](Bound bound, const KTString& value, KTCode included, KTCode excluded) {
        // An open end adds nothing, so a range with only a lower limit is listed with just that
        // limit.
        if (bound != Bound::none)
            put(bound == Bound::included ? included : excluded, u" "_html, show(value), u" "_html);
    };
    put(u"<section><h3>"_html, getCaption(), u"</h3>"_html);
    for (const PromptValue& value : prompt().values) {
        put(u"<p>"_html);
        if (value.isNull) {
            put(codes::promptNull);
        } else if (value.isRange) {
            writeEnd(value.startBound, value.start, codes::promptFrom, codes::promptAbove);
            writeEnd(value.endBound, value.end, codes::promptUpTo, codes::promptBelow);
        } else {
            put(show(value.start));
        }
        put(u"</p>"_html);
    }
    put(u"</section>"_html);
}

void PageWriter::writeQuestions()
{
    KTString reportName;
    for (m_index = 0; m_index < m_content.questions.size(); ++m_index) {
        // std::exchange stores the new name and returns the old one, so the second test already
        // sees the new name. For the names "", "", "Sales", "Sales" one heading is written, before
        // the third question. Questions without a report name get none.
        if (std::exchange(reportName, question().reportName) != question().reportName && !reportName.isEmpty())
            put(u"<h2>"_html, promptMessage(codes::promptSubreport, reportName), u"</h2>"_html);
        if (m_content.isViewOnly)
            writeListing();
        else if (question().booleanGroup)
            writeBooleanGroup();
        else
            writeQuestion();
    }
}

KTString PageWriter::writePage()
{
    // The policy allows inline styles and scripts and nothing else, so a style or script loaded
    // from a separate address would be blocked. It also blocks ordinary form submission; the
    // answers leave through the script.
    put(u"<!DOCTYPE html>\n<html><head><meta charset=utf-8>"
        u"<meta name=viewport content=\"width=device-width, initial-scale=1\">"
        u"<meta http-equiv=Content-Security-Policy content=\"default-src 'none'; form-action 'none'; "
        u"style-src 'unsafe-inline'; script-src 'unsafe-inline'\"><title>"_html,
        m_content.title, u"</title><style>"_html, Markup {promptPageStyle}, u"</style></head><body>"_html);
    // The script finds the form and the hidden handle by fixed names, so these constants have to
    // match the names in it.
    put(u"<form novalidate autocomplete=off name="_html, promptForm::name, u" data-focus=\""_html, m_content.focus,
        u"\"><input type=hidden name="_html, promptForm::contextHandleField, u" value=\""_html, m_content.contextHandle,
        u"\"><main><h1>"_html, m_content.title, u"</h1>"_html);
    writeQuestions();
    // A button without a type submits the form. The script catches that event and sends "ok", also
    // when the button is labelled for closing a view-only page.
    put(u"</main><footer><button class=main>"_html, m_content.isViewOnly ? codes::promptClose : codes::promptOk,
        u"</button>"_html);
    if (!m_content.isViewOnly)
        put(u"<button type=button class=cancel>"_html, codes::promptCancel, u"</button>"_html);
    // The script looks for the form as soon as it runs, so it has to come after it.
    put(u"</footer></form><script>"_html, Markup {promptPageScript}, u"</script></body></html>\n"_html);
    // A member is not moved implicitly on return, so without std::move the whole page would be
    // copied.
    return std::move(m_html);
}

} // namespace

KTString writePromptPage(const PromptPageContent& content) { return PageWriter(content).writePage(); }
