#include "ktlib/richtext/KTRichEditCtrl.h"

// The index of the last span that begins at the position or before it.
template <typename Spans>
static std::size_t findSpan(const Spans& spans, std::size_t position)
{
    auto next = std::upper_bound(
        spans.begin(), spans.end(), position, [](std::size_t wanted, const auto& span) { return wanted < span.start; });
    return static_cast<std::size_t>(next - spans.begin()) - 1;
}

KTTextRange KTRichEditCtrl::clamp(KTTextRange range) const
{
    range.end = std::min(range.end, m_text.size());
    range.start = std::min(range.start, range.end);
    return range;
}

std::u16string_view KTRichEditCtrl::getText(KTTextRange range) const
{
    range = clamp(range);
    return std::u16string_view(m_text).substr(range.start, range.end - range.start);
}

KTRichEditCtrl::Paragraph KTRichEditCtrl::getParagraph(std::size_t index) const
{
    std::size_t end = index + 1 < m_paragraphs.size() ? m_paragraphs[index + 1].start - 1 : m_text.size();
    return {{m_paragraphs[index].start, end}, m_paragraphs[index].format};
}

std::size_t KTRichEditCtrl::findParagraph(std::size_t position) const { return findSpan(m_paragraphs, position); }

const KTCharFormat& KTRichEditCtrl::getCharFormat(std::size_t position) const
{
    return position < m_text.size() ? m_runs[findSpan(m_runs, position)].format : m_endFormat;
}

std::vector<KTRichEditCtrl::Run> KTRichEditCtrl::getRuns(KTTextRange range) const
{
    range = clamp(range);
    if (range.isEmpty())
        return {{range, getCharFormat(range.start)}};
    std::vector<Run> runs;
    for (std::size_t i = findSpan(m_runs, range.start); i < m_runs.size() && m_runs[i].start < range.end; ++i) {
        const std::size_t end = i + 1 < m_runs.size() ? m_runs[i + 1].start : m_text.size();
        runs.push_back({{std::max(m_runs[i].start, range.start), std::min(end, range.end)}, m_runs[i].format});
    }
    return runs;
}

// Makes a run begin at the position and returns its index.
std::size_t KTRichEditCtrl::splitRuns(std::size_t position)
{
    if (position == m_text.size())
        return m_runs.size();
    const std::size_t index = findSpan(m_runs, position);
    if (m_runs[index].start == position)
        return index;
    Span<KTCharFormat> rest {position, m_runs[index].format};
    m_runs.insert(m_runs.begin() + static_cast<std::ptrdiff_t>(index) + 1, std::move(rest));
    return index + 1;
}

// Joins the run with the one before it when they look the same.
void KTRichEditCtrl::mergeRuns(std::size_t index)
{
    if (index > 0 && index < m_runs.size() && m_runs[index].format == m_runs[index - 1].format)
        m_runs.erase(m_runs.begin() + static_cast<std::ptrdiff_t>(index));
}

void KTRichEditCtrl::replace(KTTextRange range, std::u16string_view text, const KTCharFormat& format)
{
    range = clamp(range);
    const std::size_t removed = range.end - range.start;
    auto moveFrom = [&](auto& spans, std::size_t index) {
        for (; index < spans.size(); ++index)
            spans[index].start += text.size() - removed;
    };

    auto firstRun = splitRuns(range.start);
    auto lastRun = splitRuns(range.end);
    auto runPlace = m_runs.erase(
        m_runs.begin() + static_cast<std::ptrdiff_t>(firstRun), m_runs.begin() + static_cast<std::ptrdiff_t>(lastRun));
    moveFrom(m_runs, firstRun);
    if (!text.empty())
        m_runs.insert(runPlace, {range.start, format});

    // A paragraph is removed together with the mark before it.
    auto paragraph = findSpan(m_paragraphs, range.start);
    auto lastParagraph = findSpan(m_paragraphs, range.end);
    auto paragraphPlace = m_paragraphs.erase(m_paragraphs.begin() + static_cast<std::ptrdiff_t>(paragraph) + 1,
        m_paragraphs.begin() + static_cast<std::ptrdiff_t>(lastParagraph) + 1);
    moveFrom(m_paragraphs, paragraph + 1);
    std::vector<Span<KTParagraphFormat>> added;
    for (std::size_t mark = text.find(u'\r'); mark != text.npos; mark = text.find(u'\r', mark + 1))
        added.push_back({range.start + mark + 1, m_paragraphs[paragraph].format});
    m_paragraphs.insert(paragraphPlace, added.begin(), added.end());

    m_text.replace(range.start, removed, text);
    mergeRuns(firstRun + 1);
    mergeRuns(firstRun);
}

void KTRichEditCtrl::replaceWith(KTTextRange range, const KTRichEditCtrl& source, KTTextRange sourceRange)
{
    range = clamp(range);
    sourceRange = source.clamp(sourceRange);
    replace(range, {}, {});
    for (const Run& run : source.getRuns(sourceRange)) {
        const std::size_t start = range.start + run.range.start - sourceRange.start;
        replace({start, start}, source.getText(run.range), run.format);
    }
    std::size_t target = findParagraph(range.start);
    const std::size_t last = source.findParagraph(sourceRange.end);
    for (std::size_t i = source.findParagraph(sourceRange.start); i < last; ++i)
        m_paragraphs[target++].format = source.m_paragraphs[i].format;
}

void KTRichEditCtrl::changeCharFormat(KTTextRange range, const std::function<void(KTCharFormat&)>& change)
{
    range = clamp(range);
    if (range.isEmpty())
        return;
    const std::size_t first = splitRuns(range.start);
    const std::size_t last = splitRuns(range.end);
    for (std::size_t i = first; i < last; ++i)
        change(m_runs[i].format);
    for (std::size_t i = last + 1; i-- > first;)
        mergeRuns(i);
}

void KTRichEditCtrl::changeParagraphFormat(KTTextRange range, const std::function<void(KTParagraphFormat&)>& change)
{
    range = clamp(range);
    for (std::size_t i = findParagraph(range.start); i <= findParagraph(range.end); ++i)
        change(m_paragraphs[i].format);
}
