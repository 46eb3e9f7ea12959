/*
 * Works out how the people of a locale write dates and which words they use in them. On the first
 * request for a locale and its overrides, getDateStyle lets makeStyle derive order and calendar
 * from the locale's items and makeWords gather the names; later requests share the result.
 * Finished styles are constant, and callers keep theirs alive when forgetDateStyles empties the
 * map. The words of a style have gone through withPlainSigns, so a text must go through it too
 * before it is compared with them.
 */
#include "platform/locale/DateStyle.h"

#include "platform/files/Text.h"
#include "platform/locale/DateText.h"

namespace plat {

// The lowest bits of a LocaleId.
enum Language : std::uint32_t {
    german = 0x07,
    english = 0x09,
    spanish = 0x0A,
    french = 0x0C,
    dutch = 0x13,
    polish = 0x15,
    persian = 0x29,
    all = 0,
};

// What people write, though no picture and no list of names has it.
static constexpr struct {
    Language language;
    WordKind kind;
    std::u16string_view text;
    int value = 0;
} usualWords[] = {
    {all, WordKind::halfOfDay, u"a.m."},
    {all, WordKind::halfOfDay, u"a"},
    {all, WordKind::halfOfDay, u"p.m.", 1},
    {all, WordKind::halfOfDay, u"p", 1},
    {dutch, WordKind::ending, u"uur"},
    {french, WordKind::filler, u"er"}, // 1er mars
    {german, WordKind::ending, u"Uhr"},
    {german, WordKind::month, u"Mrz", 3}, // in spreadsheets
    {polish, WordKind::ending, u"r."},
    {spanish, WordKind::ending, u"h"},
    {spanish, WordKind::filler, u"del"},
};

// Order decides here: add drops a word that is already known for its kind, so the locale's own
// names come before those of its language, then British ones, and the usual words last.
static std::vector<DateWord> makeWords(LocaleId locale, Overrides overrides)
{
    std::vector<DateWord> words;
    auto add = [&](WordKind kind, int value, std::u16string_view given, bool isEnglish = false) {
        const std::u16string text = withPlainSigns(given);
        const std::u16string_view word = trim(text, u" ."); // abbreviations may lack their point
        // The value isn't compared. "May" as a short name adds nothing after "May" as a full one,
        // and a name that two months share stays with the month that added it first.
        const bool isKnown = std::ranges::any_of(
            words, [&](const DateWord& known) { return known.kind == kind && equalsIgnoreCase(known.text, word); });
        if (!word.empty() && !isKnown)
            words.push_back({kind, value, isEnglish, std::u16string(word)});
    };
    auto getText = [=](LocaleId source, LocaleItem item) {
        return getLocaleItem(source, item, source == locale ? overrides : Overrides::ignore).value_or(u"");
    };
    // Spreadsheets shorten names to three letters. French "jui" may be June or July, and is none.
    auto getThreeLetters = [&](int month) {
        const std::u16string letters = getText(locale, LocaleItem::monthNames + month).substr(0, 3);
        // The month itself is counted too, so 1 means that no other one begins alike. "jui" fits
        // juin and juillet, gives 2 and so an empty text, which add skips.
        int count = 0;
        for (int other = 0; other < 12; ++other)
            count += getText(locale, LocaleItem::monthNames + other).starts_with(letters) ? 1 : 0;
        return count == 1 ? letters : std::u16string();
    };

    // Austria's Jänner is also called Januar, and English names are understood everywhere. Britain also has "Sept".
    constexpr LocaleId british = 2057;
    const LocaleId sources[] = {locale, primaryLanguage(locale), british};
    for (int month = 0; month < 12; ++month) {
        for (const LocaleId source : sources) {
            for (const std::u16string& name :
                {getMonthNameBesideDay(source, month + 1), getText(source, LocaleItem::monthNames + month),
                    getText(source, LocaleItem::shortMonthNames + month), getShortMonthNameBesideDay(source, month + 1),
                    source == locale ? getThreeLetters(month) : std::u16string()})
                add(WordKind::month, month + 1, name, primaryLanguage(source) == english);
        }
    }
    for (const LocaleId source : sources) {
        for (int day = 0; day < 7; ++day) {
            add(WordKind::day, 0, getText(source, LocaleItem::dayNames + day));
            add(WordKind::day, 0, getText(source, LocaleItem::shortDayNames + day));
        }
        add(WordKind::halfOfDay, 0, getText(source, LocaleItem::am));
        add(WordKind::halfOfDay, 1, getText(source, LocaleItem::pm));
    }
    for (const LocaleItem picture : {LocaleItem::shortDate, LocaleItem::longDate}) {
        // Splitting at quotes leaves the quoted texts at odd places: "d 'de' MMMM 'de' yyyy" has
        // "de" at 1 and 3, of which add keeps one.
        const std::vector<std::u16string> parts = splitAt(getText(locale, picture), u'\'');
        for (std::size_t quoted = 1; quoted < parts.size(); quoted += 2) // such as "de" before a month
            add(WordKind::filler, 0, parts[quoted]);
    }
    for (const auto& [language, kind, text, value] : usualWords) {
        if (language == all || language == primaryLanguage(locale))
            add(kind, value, text);
    }
    return words;
}

static DateStyle makeStyle(LocaleId locale, Overrides overrides)
{
    auto getText = [=](LocaleItem item) { return getLocaleItem(locale, item, overrides).value_or(u""); };
    DateStyle style;
    const std::u16string picture = getText(LocaleItem::shortDate);
    // A letter that is missing is at npos, behind all others. "dd.MM.yyyy" has y at 6, M at 3 and
    // d at 0, so the day comes first. An empty picture leaves the default order, with the month
    // first.
    const std::size_t month = picture.find(u'M');
    if (picture.find(u'y') < month)
        style.order = DateOrder::yearMonthDay;
    else if (picture.find(u'd') < month)
        style.order = DateOrder::dayMonthYear;
    style.longDate = getText(LocaleItem::longDate);
    // 2024-03-05, but "5 March 2024"
    const bool isDayFirstInWords = style.longDate.rfind(u'd') < style.longDate.find(u'M');
    // In the long date the last d counts, because a picture may begin with the weekday: "dddd,
    // MMMM d, yyyy" has it at 11, behind the M at 6, so there the month goes first.
    style.putsDayFirst =
        style.order == DateOrder::dayMonthYear || (style.order == DateOrder::yearMonthDay && isDayFirstInWords);

    // A Hijri or Buddhist number wins over the language. Persian needs the test of the language,
    // because calendarNumber in Locale.cpp has no number for that calendar and answers "1".
    const std::u16string calendar = getText(LocaleItem::calendar);
    // The Persian locale writes Gregorian dates, but its texts seldom hold any.
    style.yearCount = calendar == u"6"       ? YearCount::hijri
        : calendar == u"7"                   ? YearCount::buddhist
        : primaryLanguage(locale) == persian ? YearCount::persian
                                             : YearCount::gregorian;
    style.hasTimesWithPoints = getText(LocaleItem::timePicture).find(u".m") != picture.npos;

    style.words = makeWords(locale, overrides);
    return style;
}

static std::mutex stylesLock;
static std::map<std::pair<LocaleId, Overrides>, std::shared_ptr<const DateStyle>> styles; // guarded by stylesLock

std::shared_ptr<const DateStyle> getDateStyle(LocaleId locale, Overrides overrides)
{
    // Held while a style is made, so that two threads don't make the same one. getLocaleItem takes
    // userLock inside, so the order is stylesLock first, then userLock; nobody may ask for a style
    // while holding userLock.
    const std::scoped_lock lock(stylesLock);
    std::shared_ptr<const DateStyle>& style = styles[{locale, overrides}];
    if (!style)
        style = std::make_shared<const DateStyle>(makeStyle(locale, overrides));
    return style;
}

void forgetDateStyles()
{
    const std::scoped_lock lock(stylesLock);
    styles.clear();
}

// --- Signs

static char16_t toPlainSign(char16_t unit)
{
    switch (unit) {
    case u'\u0130':
        return u'i'; // whose small letter most comparisons don't find: NİSAN
    case u'\u00A0':
    case u'\u2009':
    case u'\u202F':
    case u'\t':
    case u'\r': // at the end of the last column of an imported list
    case u'\n':
        return u' ';
    default:
        return toUsualWidth(unit);
    }
}

// Units of time count only right behind a digit, so the same signs within words remain. "14時30分"
// becomes "14:30 " and "14時" becomes "14:00 ".
std::u16string withPlainSigns(std::u16string_view given)
{
    constexpr std::u16string_view hours = u"時时시", minutes = u"分분", seconds = u"秒초";
    std::u16string text;
    for (std::size_t i = 0; i < given.size(); ++i) {
        const char16_t unit = given[i];
        if (isInvisibleMark(unit))
            continue;
        const bool isHour = hours.find(unit) != hours.npos, isMinute = minutes.find(unit) != minutes.npos;
        if (text.empty() || !isDigit(text.back()) || !(isHour || isMinute || seconds.find(unit) != seconds.npos)) {
            text += toPlainSign(unit);
            continue;
        }
        const std::size_t next = given.find_first_not_of(u' ', i + 1);
        const bool goesOn = next != given.npos && isDigit(given[next]);
        // An hour without minutes gets ":00" and still looks like a time. Hours and minutes before
        // more digits become a colon; what is left becomes a blank, so "14時30分15秒" gives "14:30:15
        // ".
        text += isHour && !goesOn ? u":00 " : (isHour || isMinute) && goesOn ? u":" : u" ";
    }
    return text;
}

} // namespace plat
