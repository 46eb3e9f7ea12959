// The selection, the keys and the insertion of text.

#include "reportdef/designers/editing/CRichTextEditCtrl.h"

#include "ktlib/base/KTText.h"
#include "ktlib/files/KTFile.h"
#include "platform/files/Access.h"
#include "reportdef/text/RDTextInterpretation.h"

// Without a handler from the owner the request is dropped.
void CRichTextEditCtrl::requestResize(const TwipRect& rect) const
{
    if (m_owner.onResizeRequest)
        m_owner.onResizeRequest(rect);
}

// --- The selection

std::optional<KTTextRange> CRichTextEditCtrl::findFieldAround(std::size_t position) const
{
    // Both comparisons are strict, so for a field at 3 to 10 only the positions 4 to 9 count. A
    // caret directly before or behind a field is therefore free to stay there.
    for (const Marker& field : getFields()) {
        if (field.extent.start < position && position < field.extent.end)
            return field.extent;
    }
    return std::nullopt;
}

void CRichTextEditCtrl::setSelection(std::size_t anchor, std::size_t caret)
{
    m_anchor = std::min(anchor, m_text.getText().size());
    m_caret = std::min(caret, m_text.getText().size());
    // A format chosen for an empty selection holds only until the selection is next set, even if
    // it is set to the same place.
    m_typingFormat.reset();
    const bool isForwards = m_anchor <= m_caret;
    // References keep the roles of anchor and caret while the range is widened. With a field at 3
    // to 10, anchor 6 and caret 2 become anchor 10 and caret 2. An empty selection at 6 becomes
    // the whole field.
    std::size_t& start = isForwards ? m_anchor : m_caret;
    std::size_t& end = isForwards ? m_caret : m_anchor;
    if (const auto field = findFieldAround(start))
        start = field->start;
    if (const auto field = findFieldAround(end))
        end = field->end;
}

std::size_t CRichTextEditCtrl::snapToField(std::size_t position) const
{
    const std::optional<KTTextRange> field = findFieldAround(position);
    if (!field)
        return position;
    // A tie goes to the start: in a field at 4 to 10, position 7 snaps to 4 and position 8 to 10.
    return position - field->start > field->end - position ? field->end : field->start;
}

CRichTextEditCtrl::FieldEntry* CRichTextEditCtrl::getSelectedField()
{
    for (const Marker& field : getFields()) {
        // The lookup needs no check because getFields() returns only registered keys. The pointer
        // stays valid while the map grows, as no entry is removed.
        if (field.extent == getSelection())
            return &m_registry.find(m_text.getText(field.key))->second;
    }
    return nullptr;
}

// --- Keys

// Up and down keep the column in the neighbouring paragraph.
std::size_t CRichTextEditCtrl::step(std::size_t position, Key key) const
{
    const std::u16string& text = m_text.getText();
    const bool goesBack = key == Key::left || key == Key::up;
    if (key == Key::left || key == Key::right) {
        // Taking the maximum first keeps the unsigned position from wrapping below 0 at the start
        // of the text.
        position = goesBack ? std::max<std::size_t>(position, 1) - 1 : std::min(position + 1, text.size());
    } else if (const std::size_t index = m_text.findParagraph(position);
               goesBack ? index > 0 : index + 1 < m_text.getParagraphCount()) {
        const KTTextRange target = m_text.getParagraph(goesBack ? index - 1 : index + 1).range;
        // The column is the distance from the paragraph's start in UTF-16 units, cut to the
        // target's length. From position 14 in a paragraph starting at 10, up into a paragraph at
        // 0 to 3 gives 4, which is cut to 3.
        position = std::min(target.start + position - m_text.getParagraph(index).range.start, target.end);
    }
    // A shorter prefix means that the position splits a surrogate pair, so it moves one unit
    // further in the same direction. The field is looked up after this, so that the result can't
    // end up within one.
    if (KTUTF16SafeLeft(text, position).size() < position)
        position += goesBack ? -1 : 1;
    const std::optional<KTTextRange> field = findFieldAround(position);
    return !field ? position : goesBack ? field->start : field->end;
}

void CRichTextEditCtrl::deleteCharacter(Key key)
{
    // Only the caret moves, so that the selection now encloses the character or the whole field to
    // be removed. At either end of the text step() stays put, the selection remains empty, and no
    // undo step is recorded.
    if (getSelection().isEmpty())
        m_caret = step(m_caret, key == Key::backspace ? Key::left : Key::right);
    if (!getSelection().isEmpty())
        replaceSelection({});
}

void CRichTextEditCtrl::onKeyDown(Key key, Modifier modifier)
{
    const bool hasControl = modifier == Modifier::control;
    if (key == Key::backspace || key == Key::del) {
        if (!hasControl)
            deleteCharacter(key);
    } else if (key == Key::enter || key == Key::tab) {
        if (!hasControl)
            replaceSelection(key == Key::enter ? u"\r" : u"\t");
        else if (key == Key::enter && m_owner.onControlEnter)
            m_owner.onControlEnter();
    } else if (modifier == Modifier::shift) {
        // The anchor stays, so the selection grows or shrinks at the caret's side.
        setSelection(m_anchor, step(m_caret, key));
    } else {
        const KTTextRange selection = getSelection();
        // Left and right only collapse a selection to its edge, without a step beyond it. Up and
        // down start from the caret instead.
        const bool collapses = !selection.isEmpty() && (key == Key::left || key == Key::right);
        const std::size_t caret = !collapses ? step(m_caret, key) : key == Key::left ? selection.start : selection.end;
        setSelection(caret, caret);
    }
}

// --- Changing the text

void CRichTextEditCtrl::rememberForUndo()
{
    constexpr std::size_t mostSteps = 100;
    // At the limit the oldest state makes room for the new one.
    if (m_undo.size() == mostSteps)
        m_undo.erase(m_undo.begin());
    // Has to run before a change, because it stores a copy of the whole text and the selection as
    // they are now.
    m_undo.push_back({m_text, getSelection()});
}

bool CRichTextEditCtrl::undo()
{
    if (m_undo.empty())
        return false;
    m_text = std::move(m_undo.back().text);
    // The text must be back first, as setSelection() limits positions to its length. The caret
    // returns to the end of the selection, whichever side it was on.
    setSelection(m_undo.back().selection.start, m_undo.back().selection.end);
    m_undo.pop_back();
    return true;
}

KTCharFormat CRichTextEditCtrl::getTypingFormat() const
{
    const KTTextRange selection = getSelection();
    const bool continuesText = selection.isEmpty() && selection.start > 0;
    // Typing at 5 continues the character at 4. At the start of the text, or when a selection is
    // replaced, the character at the selection's start counts.
    KTCharFormat format = m_typingFormat.value_or(m_text.getCharFormat(selection.start - continuesText));
    // Hidden characters behind a "{" are read as a field's key, so typed text must never take over
    // that attribute.
    format.hidden = false;
    return format;
}

void CRichTextEditCtrl::insert(const KTRichEditCtrl& source)
{
    rememberForUndo();
    const KTTextRange selection = getSelection();
    m_text.replaceWith(selection, source, {0, source.getText().size()});
    const std::size_t end = selection.start + source.getText().size();
    setSelection(end, end);
}

void CRichTextEditCtrl::replaceSelection(std::u16string_view given)
{
    KTString text = given;
    // Pairs go first, otherwise one Windows line end would become two paragraph ends. The caret
    // below is computed from the converted length.
    text.replace(u"\r\n", u"\r");
    text.replace(u"\n", u"\r");
    rememberForUndo();
    const KTTextRange selection = getSelection();
    m_text.replace(selection, text, getTypingFormat());
    const std::size_t end = selection.start + text.view().size();
    setSelection(end, end);
}

void CRichTextEditCtrl::moveSelection(std::size_t position)
{
    const KTTextRange from = getSelection();
    position = snapToField(std::min(position, m_text.getText().size()));
    // Dropping a selection onto itself or its edges changes nothing and leaves no undo step.
    if (position >= from.start && position <= from.end)
        return;
    rememberForUndo();
    const std::size_t length = from.end - from.start;
    // Removing the text shifts what follows it. A selection at 2 to 5 dropped at 9 is inserted at
    // 6.
    const std::size_t to = position > from.end ? position - length : position;
    m_text.replace(from, {}, {});
    // The moved piece comes from the state just remembered, since m_text no longer has it. It
    // brings its formats and hidden keys along, which keeps its fields attached.
    m_text.replaceWith({to, to}, m_undo.back().text, from);
    setSelection(to, to + length);
}

// --- The clipboard and files

std::string CRichTextEditCtrl::copySelection() const
{
    KTRichEditCtrl copy;
    copy.replaceWith({}, m_text, getSelection());
    return copy.writeRtf();
}

KTCode CRichTextEditCtrl::insertRtf(std::string_view rtf)
{
    KTRichEditCtrl pasted;
    TRY(pasted.readRtf(rtf));
    // Must precede insert(): afterwards the pasted fields would count as present already, and a
    // cut field would lose its key.
    adoptPastedFields(pasted);
    insert(pasted);
    return success;
}

KTCode CRichTextEditCtrl::insertHtml(std::string_view utf8)
{
    RDTextContent content;
    TRY(interpretHtmlText(
        m_fonts, content, KTString::fromUtf8(utf8), toFontColour(m_fonts, getTypingFormat()).getFont()));
    KTRichEditCtrl text;
    TRY(writeParagraphsTo(text, content));
    insert(text);
    return success;
}

KTCode CRichTextEditCtrl::pasteClipboard(ClipboardFormat format, std::string_view data)
{
    if (format == ClipboardFormat::rtf)
        return insertRtf(data);
    if (format == ClipboardFormat::text) {
        replaceSelection(KTString::fromUtf8(data));
        return success;
    }
    // Drops header lines up to the first one that begins with "<". For "Version:1\r\n<html>" it
    // removes "Version:1\r", then "\n". Without a further line end everything is removed, and
    // nothing is inserted.
    while (!data.empty() && !data.starts_with('<'))
        data.remove_prefix(std::min(data.find_first_of("\r\n"), data.size() - 1) + 1);
    return data.empty() ? success : insertHtml(data);
}

KTCode CRichTextEditCtrl::insertFile(const KTString& path)
{
    KTFile file;
    TRY(file.open(path, plat::access::read));
    std::string content(file.getLength(), '\0');
    TRY(file.read(content.data(), content.size()));

    constexpr std::u16string_view longestMark = u"<!DOCTYPE HTML";
    const KTString start = KTString::fromUtf8(content.substr(0, longestMark.size()));
    const bool isHtml = start.startsWith(longestMark, KTCase::ignore) || start.startsWith(u"<HTML", KTCase::ignore);
    // A failed insertHtml() returns before it touches the text, so the content can still be tried
    // as RTF at the same selection.
    return isHtml && !insertHtml(content).failed() ? success : insertRtf(content);
}
