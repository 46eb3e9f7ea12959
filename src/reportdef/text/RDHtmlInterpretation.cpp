#include "ktlib/base/KTError.h"
#include "ktlib/drawing/FontManager.h"
#include "messages/ktlib.h"
#include "platform/files/Text.h"
#include "platform/threads/JobLimit.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/text/RDHtmlColours.h"
#include "reportdef/text/RDTextInterpretation.h"
#include "reportdef/text/RDTextMeasures.h"

#include <malloc.h>
#include <pthread.h>
#include <tidy/tidy.h>
#include <tidy/tidybuffio.h>

#include <charconv>
#include <csetjmp>

namespace {

// What an element passes on to its descendants.
struct HtmlStyle {
    Twips baseSize; // headings and the sizes 1 to 7 are relative to it
    KTFontDesc font;
    std::uint32_t colour = 0;
    VXAlignment alignment = vxLeftAlign;
    bool rightToLeft = false;

    void setSize(double twips) { font.size = limitFontSize(twips); }
    void setSizeNumber(int number);
    void setWeight(std::int32_t);
    void setFace(std::string_view families);
};

struct HtmlTag {
    enum Kind { inlined, block, dropped };

    const char* name;
    Kind kind;
    void (*apply)(HtmlStyle&) = nullptr;
};

// An attribute or a property of a style attribute.
struct HtmlProperty {
    const char* name;
    void (*apply)(HtmlStyle&, std::string_view value);
};

} // namespace

// --- Values

template <typename Row, std::size_t count>
static const Row* findRow(const Row (&rows)[count], std::string_view name)
{
    const Row* row = std::ranges::find_if(rows, [&](const Row& each) { return isHtmlWord(name, each.name); });
    return row == std::end(rows) ? nullptr : row;
}

// Reads the number that the text begins with, after any blanks.
template <typename Number>
static std::optional<Number> parseNumber(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    Number number {};
    const bool isRead = std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
    return isRead ? std::optional(number) : std::nullopt;
}

void HtmlStyle::setSizeNumber(int number)
{
    const std::int64_t b = baseSize;
    const std::int64_t sizes[] = {(5 * b + 4) / 8, (5 * b + 3) / 6, b, (9 * b + 4) / 8, (3 * b + 1) / 2, 2 * b, 3 * b};
    if (number >= 1 && number <= std::ssize(sizes))
        setSize(static_cast<double>(sizes[number - 1]));
}

void HtmlStyle::setWeight(std::int32_t weight)
{
    font.weight = weight;
    font.style = font.isBold() ? font.style | KTFontDesc::bold : font.style & ~KTFontDesc::bold;
}

void HtmlStyle::setFace(std::string_view families)
{
    std::string_view face = families.substr(0, families.find(','));
    if (face.starts_with('"'))
        face = face.substr(1, std::max<std::size_t>(face.size(), 2) - 2);
    if (face.empty())
        return;
    font.face = KTString::fromUtf8(face);
    font.pitchAndFamily = 0;
}

// --- The vocabulary

static constexpr Twips point = 20;

static void applyFace(HtmlStyle& style, std::string_view value) { style.setFace(value); }
static void applyColour(HtmlStyle& style, std::string_view value)
{
    style.colour = parseHtmlColour(value, style.colour);
}

static void applyCssSize(HtmlStyle& style, std::string_view value)
{
    if (const std::optional<double> points = parseNumber<double>(value)) // whatever unit follows
        style.setSize(*points * point);
}

static void applyCssStyle(HtmlStyle& style, std::string_view value)
{
    if (isHtmlWord(value, "normal"))
        style.font.style &= ~KTFontDesc::italic;
    else if (isHtmlWord(value, "italic") || isHtmlWord(value, "oblique"))
        style.font.style |= KTFontDesc::italic;
}

static void applyCssWeight(HtmlStyle& style, std::string_view value)
{
    static constexpr struct Weight {
        const char* name;
        std::int32_t weight;
    } weights[] = {{"normal", 400}, {"bold", 700}, {"bolder", 900}, {"lighter", 200}};

    const Weight* named = findRow(weights, value);
    const std::int32_t weight = named ? named->weight : parseNumber<std::int32_t>(value).value_or(0);
    if (weight >= 100 && weight <= 900)
        style.setWeight(weight);
}

static constexpr HtmlProperty cssProperties[] = {
    {"color", applyColour},
    {"font-family", applyFace},
    {"font-size", applyCssSize},
    {"font-style", applyCssStyle},
    {"font-weight", applyCssWeight},
};

// Blanks are not trimmed, and the first malformed declaration ends the list. Existing reports rely on both.
static void applyCss(HtmlStyle& style, std::string_view rest)
{
    while (!rest.empty()) {
        const std::string_view declaration = rest.substr(0, rest.find(';'));
        rest.remove_prefix(std::min(declaration.size() + 1, rest.size()));
        const std::size_t colon = declaration.find(':');
        if (colon == 0 || colon == declaration.npos || colon + 1 == declaration.size())
            return;
        if (const HtmlProperty* property = findRow(cssProperties, declaration.substr(0, colon)))
            property->apply(style, declaration.substr(colon + 1));
    }
}

static void applyAlignment(HtmlStyle& style, std::string_view value)
{
    style.alignment = isHtmlWord(value, "center") ? vxHorCenterAlign
        : isHtmlWord(value, "right")              ? vxRightAlign
        : isHtmlWord(value, "justify")            ? vxJustified
                                                  : vxLeftAlign;
}

static void applySize(HtmlStyle& style, std::string_view value)
{
    const int sign = value.starts_with('+') ? 1 : value.starts_with('-') ? -1 : 0;
    const int number = parseNumber<int>(value.substr(sign != 0)).value_or(0);
    if (sign == 0)
        style.setSizeNumber(number);
    else
        style.setSize(style.font.size + static_cast<double>(number) * sign * point);
}

static constexpr HtmlProperty attributes[] = {
    {"align", applyAlignment},
    {"dir", [](HtmlStyle& style, std::string_view value) { style.rightToLeft = isHtmlWord(value, "rtl"); }},
    {"face", applyFace},
    {"size", applySize},
    {"color", applyColour},
    {"style", applyCss},
};

template <int level>
static void applyHeading(HtmlStyle& style)
{
    style.setSizeNumber(7 - level);
    style.setWeight(KTFontDesc::boldWeight);
}

template <std::uint32_t bit>
static void applyFontStyle(HtmlStyle& style)
{
    style.font.style |= bit;
}

static void applySmall(HtmlStyle& style)
{
    if (style.font.size > 7 * point)
        style.font.size -= 2 * point;
}

// The attributes of other elements are ignored.
static constexpr HtmlTag tags[] = {
    {"body", HtmlTag::inlined},
    {"span", HtmlTag::inlined},
    {"font", HtmlTag::inlined},
    {"big", HtmlTag::inlined, [](HtmlStyle& style) { style.setSize(style.font.size + 2 * point); }},
    {"small", HtmlTag::inlined, applySmall},
    {"b", HtmlTag::inlined, [](HtmlStyle& style) { style.setWeight(KTFontDesc::boldWeight); }},
    {"i", HtmlTag::inlined, applyFontStyle<KTFontDesc::italic>},
    {"s", HtmlTag::inlined, applyFontStyle<KTFontDesc::strikeOut>},
    {"strike", HtmlTag::inlined, applyFontStyle<KTFontDesc::strikeOut>},
    {"u", HtmlTag::inlined, applyFontStyle<KTFontDesc::underline>},
    {"div", HtmlTag::block},
    {"tr", HtmlTag::block},
    {"li", HtmlTag::block},
    {"p", HtmlTag::block},
    {"br", HtmlTag::block},
    {"h1", HtmlTag::block, applyHeading<1>},
    {"h2", HtmlTag::block, applyHeading<2>},
    {"h3", HtmlTag::block, applyHeading<3>},
    {"h4", HtmlTag::block, applyHeading<4>},
    {"h5", HtmlTag::block, applyHeading<5>},
    {"h6", HtmlTag::block, applyHeading<6>},
    {"center", HtmlTag::block, [](HtmlStyle& style) { style.alignment = vxHorCenterAlign; }},
    {"script", HtmlTag::dropped},
    {"object", HtmlTag::dropped},
};

// --- The tree

namespace {

// The parser's memory. By itself it would end the process when it lacks any. Here a jump leaves it, so that everything
// it has must be freed without it.
// A few misplaced tags can put the parser into an endless loop, and it copies all open tags into each paragraph. Both
// allocate memory all the time, so the allocator stops the parser when a text needs too much or the job is cancelled.
class HtmlMemory : public TidyAllocator {
public:
    HtmlMemory()
        : TidyAllocator {&functions}
    {
    }
    HtmlMemory(const HtmlMemory&) = delete;
    ~HtmlMemory()
    {
        while (m_first)
            release(this, m_first + 1);
    }

    // Calls the parser, and returns false if it was left early. The call must make no object that has a destructor.
    bool run(const auto& call)
    {
        switch (setjmp(m_mark)) {
        case 0:
            call();
            return true;
        case lacksMemory:
            throw std::bad_alloc();
        default:
            return false;
        }
    }
    // Until it is called again, the parser is left when it asks for more than any text of that many bytes needs.
    void limitTo(std::size_t textBytes)
    {
        // A byte needs up to 10 requests and 60 bytes. The rest is for tags that aren't closed, as careless writers
        // leave.
        m_requestsLeft = 2'000'000 + 100 * textBytes;
        m_bytesLeft = (64 << 20) + 200 * static_cast<std::ptrdiff_t>(textBytes);
    }
    void setUnlimited()
    {
        m_requestsLeft = SIZE_MAX;
        m_bytesLeft = unlimited;
    }

private:
    enum Exit : int { lacksMemory = 1, refusesText };

    struct alignas(std::max_align_t) Block {
        Block* previous;
        Block* next;
    };

    Block* m_first = nullptr;
    std::size_t m_requestsLeft = SIZE_MAX;
    static constexpr std::ptrdiff_t unlimited = PTRDIFF_MAX / 2; // what is released is added
    std::ptrdiff_t m_bytesLeft = unlimited;
    std::jmp_buf m_mark;

    static void* resize(TidyAllocator* memory, void* bytes, std::size_t size)
    {
        constexpr std::size_t requestsBetweenChecks = 1024;
        auto& self = *static_cast<HtmlMemory*>(memory);
        if (self.m_requestsLeft == 0 || self.m_bytesLeft < 0
            || (self.m_requestsLeft-- % requestsBetweenChecks == 0 && plat::JobLimit::isOverdue()))
            std::longjmp(self.m_mark, refusesText);
        const bool isNew = !bytes;
        Block* const old = isNew ? nullptr : static_cast<Block*>(bytes) - 1;
        const std::size_t oldSize = isNew ? 0 : malloc_usable_size(old);
        void* const resized = std::realloc(old, sizeof(Block) + size);
        if (!resized)
            leave(memory);
        self.m_bytesLeft -= static_cast<std::ptrdiff_t>(malloc_usable_size(resized) - oldSize);
        Block* const block = static_cast<Block*>(resized);
        if (isNew)
            *block = {.previous = nullptr, .next = self.m_first};
        (block->previous ? block->previous->next : self.m_first) = block;
        if (block->next)
            block->next->previous = block;
        return block + 1;
    }
    static void release(TidyAllocator* memory, void* bytes)
    {
        if (!bytes)
            return;
        Block* const block = static_cast<Block*>(bytes) - 1;
        auto& self = *static_cast<HtmlMemory*>(memory);
        self.m_bytesLeft += static_cast<std::ptrdiff_t>(malloc_usable_size(block));
        (block->previous ? block->previous->next : self.m_first) = block->next;
        if (block->next)
            block->next->previous = block->previous;
        std::free(block);
    }

    [[noreturn]] static void leave(TidyAllocator* memory, ctmbstr = nullptr)
    {
        std::longjmp(static_cast<HtmlMemory*>(memory)->m_mark, lacksMemory);
    }

    static constexpr TidyAllocatorVtbl functions {
        .alloc = [](TidyAllocator* memory, std::size_t size) { return resize(memory, nullptr, size); },
        .realloc = resize,
        .free = release,
        .panic = leave};
};

class HtmlDocument {
public:
    HtmlDocument();
    HtmlDocument(const HtmlDocument&) = delete;

    TidyNode parse(std::u16string_view html); // returns the body, or null
    KTString getText(TidyNode);

private:
    HtmlMemory m_memory;
    TidyDoc m_document = nullptr;
    TidyBuffer m_buffer;
};

// Elements can be nested tens of thousands deep, so the walk keeps its own stack.
class HtmlWalk {
public:
    HtmlWalk(FontManager& fonts, RDTextContent& content, HtmlDocument& document)
        : m_fonts(fonts)
        , m_content(content)
        , m_document(document)
    {
    }

    KTCode walk(TidyNode body, const KTFontDesc& baseFont, std::uint32_t colour);

private:
    struct OpenElement {
        TidyNode nextChild;
        HtmlStyle style;
        bool isBlock;
    };

    void open(TidyNode element, HtmlStyle);
    KTCode addText(TidyNode, const HtmlStyle&);

    FontManager& m_fonts;
    RDTextContent& m_content;
    HtmlDocument& m_document;
    std::vector<OpenElement> m_open;
    bool m_isInParagraph = false; // A paragraph is created only when text reaches it.
};

} // namespace

static TidyDoc makeDocument(HtmlMemory& memory)
{
    TidyDoc made = nullptr;
    memory.run([&] {
        made = tidyCreateWithAllocator(&memory);
        tidySetReportFilter(made, [](TidyDoc, TidyReportLevel, uint, uint, ctmbstr) { return no; });
        tidyOptSetBool(made, TidyQuiet, yes);
        tidyOptSetBool(made, TidyShowWarnings, no);
        tidyOptSetInt(made, TidyShowErrors, 0);
        tidyOptSetValue(made, TidyUseCustomTags, "inline");
        tidySetCharEncoding(made, "utf8");
    });
    return made;
}

// The parser's tables are global, and it fills them by the HTML version of each document. So that several threads can
// parse at once, every text begins with the current version, and a version given later in the text has no effect. Once
// the first document has filled the tables, the others only write the same values again.
static constexpr char currentVersion[] = "<!DOCTYPE html>";

static bool prepareParser()
{
    // Without a language, each document would give the whole process the user's locale, and so the host other decimals.
    tidySetLanguage("en");
    HtmlMemory memory;
    TidyDoc first = makeDocument(memory);
    return memory.run([=] { tidyParseString(first, currentVersion); });
}

HtmlDocument::HtmlDocument()
{
    [[maybe_unused]] static const bool isPrepared = prepareParser();
    tidyBufInitWithAllocator(&m_buffer, &m_memory);
    m_document = makeDocument(m_memory);
}

namespace {

// Gives the text to the parser, which calls itself for each nested element. So the text ends early when half of the
// stack that was left is used, and also when the job is cancelled.
class HtmlSource {
public:
    explicit HtmlSource(std::u16string_view html);

    bool isRefused() const { return m_isRefused; }
    std::size_t getSize() const { return m_text.size(); }
    bool isAtEnd() const { return m_position >= m_text.size(); }
    int next();
    void goBack() { --m_position; }

private:
    std::string m_text;
    std::size_t m_position = 0;
    bool m_isRefused = false;
    std::uintptr_t m_deepest = 0; // address on the stack
};

} // namespace

static std::uintptr_t getStackPosition() { return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)); }

static std::uintptr_t findStackEnd()
{
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0)
        return 0;
    void* end = nullptr;
    std::size_t size = 0;
    pthread_attr_getstack(&attributes, &end, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<std::uintptr_t>(end);
}

namespace {

// Finds where the parser sees a tag end and how many attributes that has, also where quotes and signs are misplaced.
class TagScanner {
public:
    std::size_t attributeCount = 0;

    bool isAtEnd(char unit) // Must be asked for each byte of the tag.
    {
        const bool isBlank = static_cast<unsigned char>(unit) <= ' ';
        const bool isQuote = unit == '"' || unit == '\'';
        if (m_place == Place::quoted) {
            if (unit == m_quote)
                m_place = Place::between;
            return false;
        }
        if (unit == '>' || unit == '<')
            return true;
        if (isQuote && m_place == Place::beforeValue) {
            m_place = Place::quoted;
            m_quote = unit;
        } else if (isBlank) {
            m_place = m_place == Place::name ? Place::afterName : m_place == Place::value ? Place::between : m_place;
        } else if (unit == '=' && (m_place == Place::name || m_place == Place::afterName)) {
            m_place = Place::beforeValue;
        } else if (m_place == Place::beforeValue) {
            m_place = Place::value;
        } else if (m_place == Place::afterName || (m_place == Place::between && !isQuote && unit != '=')) {
            m_place = Place::name;
            ++attributeCount;
        }
        return false;
    }

private:
    enum class Place : std::uint8_t { between, name, afterName, beforeValue, value, quoted };
    Place m_place = Place::between;
    char m_quote = 0;
};

} // namespace

// The parser compares each attribute of a tag with all others, and no cancel reaches it meanwhile.
static std::string leaveOutEndlessAttributes(std::string html)
{
    constexpr std::size_t mostAttributes = 1000; // in one tag
    std::string kept;
    std::size_t keptUntil = 0;
    for (std::size_t start = html.find('<'); start != html.npos; start = html.find('<', start)) {
        if (++start == html.size()
            || (html[start] != '?' && std::isalpha(static_cast<unsigned char>(html[start])) == 0))
            continue;
        TagScanner tag;
        std::size_t last = html.npos; // where the first attribute begins that is too many
        for (; start < html.size() && !tag.isAtEnd(html[start]); ++start) {
            if (last == html.npos && tag.attributeCount > mostAttributes)
                last = start;
        }
        if (last != html.npos) {
            kept.append(html, keptUntil, last - keptUntil);
            keptUntil = start;
        }
    }
    if (keptUntil == 0)
        return html;
    return kept.append(html, keptUntil);
}

HtmlSource::HtmlSource(std::u16string_view html)
    : m_text(currentVersion)
{
    html = html.substr(0, html.find(u'\0'));
    if (html.starts_with(u'\uFEFF'))
        html.remove_prefix(1);
    m_text += leaveOutEndlessAttributes(plat::toUtf8(html));
    static thread_local const std::uintptr_t stackEnd = findStackEnd();
    const std::uintptr_t start = getStackPosition();
    if (start > stackEnd) // A host may have a stack of its own elsewhere.
        m_deepest = stackEnd + (start - stackEnd) / 2;
}

int HtmlSource::next()
{
    constexpr std::size_t bytesBetweenChecks = 1000;
    if (getStackPosition() < m_deepest || (m_position % bytesBetweenChecks == 0 && plat::JobLimit::isOverdue())) {
        m_isRefused = true;
        m_text.resize(m_position);
    }
    return isAtEnd() ? static_cast<int>(EndOfStream) : static_cast<unsigned char>(m_text[m_position++]);
}

TidyNode HtmlDocument::parse(std::u16string_view html)
{
    HtmlSource source(html);
    TidyInputSource input {.sourceData = &source,
        .getByte = [](void* data) { return static_cast<HtmlSource*>(data)->next(); },
        .ungetByte = [](void* data, byte) { static_cast<HtmlSource*>(data)->goBack(); },
        .eof = [](void* data) { return static_cast<HtmlSource*>(data)->isAtEnd() ? yes : no; }};
    int result = 0;
    m_memory.limitTo(source.getSize());
    const bool isParsed = m_memory.run([&] { result = tidyParseSource(m_document, &input); });
    m_memory.setUnlimited();
    plat::JobLimit::throwIfOverdue();
    return !isParsed || result < 0 || source.isRefused() ? nullptr : tidyGetBody(m_document);
}

KTString HtmlDocument::getText(TidyNode node)
{
    bool isText = false;
    m_memory.run([&] {
        tidyBufClear(&m_buffer);
        isText = tidyNodeGetValue(m_document, node, &m_buffer);
    });
    if (!isText)
        return {};
    return KTString::fromUtf8({reinterpret_cast<const char*>(m_buffer.bp), m_buffer.size});
}

void HtmlWalk::open(TidyNode element, HtmlStyle style)
{
    const char* name = tidyNodeGetName(element);
    const HtmlTag* tag = name ? findRow(tags, name) : nullptr;
    if (tag && tag->kind == HtmlTag::dropped)
        return;
    if (tag && tag->apply)
        tag->apply(style);
    for (TidyAttr given = tag ? tidyAttrFirst(element) : nullptr; given; given = tidyAttrNext(given)) {
        const HtmlProperty* attribute = tidyAttrName(given) ? findRow(attributes, tidyAttrName(given)) : nullptr;
        if (attribute && tidyAttrValue(given))
            attribute->apply(style, tidyAttrValue(given));
    }
    const bool isBlock = tag && tag->kind == HtmlTag::block;
    m_isInParagraph = m_isInParagraph && !isBlock;
    m_open.push_back({tidyGetChild(element), std::move(style), isBlock});
}

KTCode HtmlWalk::addText(TidyNode node, const HtmlStyle& style)
{
    if (!std::exchange(m_isInParagraph, true)) {
        RDParagraphFormat& format = m_content.insertParagraph(std::make_unique<RDParagraph>()).format;
        format.alignment = style.alignment;
        format.readingOrder = style.rightToLeft;
    }
    return m_content.appendText(m_document.getText(node), RDFontColour(m_fonts.findFont(style.font), style.colour));
}

KTCode HtmlWalk::walk(TidyNode body, const KTFontDesc& baseFont, std::uint32_t colour)
{
    open(body, {baseFont.size, baseFont, colour});
    while (!m_open.empty()) {
        plat::JobLimit::throwIfOverdue();
        OpenElement& parent = m_open.back();
        const TidyNode node = parent.nextChild;
        if (!node) {
            m_isInParagraph = m_isInParagraph && !parent.isBlock;
            m_open.pop_back();
            continue;
        }
        parent.nextChild = tidyGetNext(node);
        if (tidyNodeIsText(node))
            TRY(addText(node, parent.style));
        else
            open(node, parent.style);
    }
    return success;
}

KTCode interpretHtmlText(
    FontManager& fonts, RDTextContent& content, std::u16string_view html, LogicalFont* baseFont, std::uint32_t colour)
{
    HtmlDocument document;
    const TidyNode body = document.parse(html);
    if (!body)
        return KTRStoreError(codes::memoryFull);
    return HtmlWalk(fonts, content, document).walk(body, fonts.findFont(KTFontDesc(), baseFont)->getFontDesc(), colour);
}
