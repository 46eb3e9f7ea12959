/*
 * Changes the texts, fonts, separators and pictures of a report through the engine's interfaces.
 * New wording, from setText or from a translation, passes through cutAndPutText, which cuts the
 * placeholders out of the words, and then putText, which sets the bare words and adds the fields
 * back at their positions. Looks that should survive are read before the text is set and written
 * afterwards. makeRoom and fitPageFooter then adapt the frame by estimates from the font's size,
 * not by measuring real letters. Changes to a whole report loop over withSubreports.
 */
#include "Objects.h"

#include <algorithm>
#include <cmath>
#include <optional>

std::vector<Ref<IReport>> withSubreports(const Engine& engine, const Ref<IReport>& report)
{
    // The report comes first. Subreports are looked for in this report alone, so those that are
    // opened here aren't searched in turn.
    std::vector<Ref<IReport>> reports {report};
    for (const auto& subreport : getObjects<ISubreportObject>(engine, *report))
        reports.push_back(engine.get(*subreport, &ISubreportObject::OpenSubreport));
    return reports;
}

namespace {

// The numbers of members in the reference, from the first to the last.
using Members = std::vector<std::pair<std::int32_t, std::int32_t>>;
using Properties = std::vector<std::pair<std::int32_t, plat::Variant>>;

// Both ends of a pair count, so this reads 0 and then 2 to 8, and leaves out 1.
const Members fontMembers {{0, 0}, {2, 8}};
// UseSystemDefaults (125) and DateWindowsDefaultType (138) come last, because other properties change them.
const Members fieldMembers {
    {123, 124}, {126, 137}, {139, 156}, {399, 403}, {497, 499}, {504, 507}, {762, 762}, {138, 138}, {125, 125}};

// The result keeps the order of the members. writeProperties puts them back in that same order,
// which is what lets the lists above decide which property has the last word.
Properties readProperties(const Engine& engine, plat::IDispatch& object, const Members& members)
{
    Properties properties;
    for (const auto& [first, last] : members) {
        for (std::int32_t id = first; id <= last; ++id) {
            plat::Variant value;
            engine.check(object.invoke(id, plat::CallKind::get, {}, &value, nullptr, nullptr));
            properties.emplace_back(id, std::move(value));
        }
    }
    return properties;
}

void writeProperties(const Engine& engine, plat::IDispatch& object, Properties properties)
{
    for (auto& [id, value] : properties) {
        // Automation wants the new value of a property put as a named argument with this reserved
        // number.
        const std::int32_t name = plat::dispid::putValue;
        engine.check(object.invoke(id, plat::CallKind::put, {{&value, 1}, {&name, 1}}, nullptr, nullptr, nullptr));
    }
}

// A field in a text that is still to be cut out.
struct Place {
    // Counts in the words as they are after all cuts, once cutAndPutText is done.
    std::size_t start;
    // The length of the placeholder in the original words, with its brackets or braces.
    std::size_t length;
    // Either the name of a field as a text, or the definition of a field that the report had
    // before.
    plat::Variant field;
    // Without a value, the number format of the field isn't touched.
    std::optional<std::int16_t> decimals = {};
};

// Where fields go into a text, from the last to the first, so that no position changes.
using Fields = std::vector<Place>;

double getFontSize(const Engine& engine, ITextObject& object) // in twips
{
    const Ref<IFontDisp> font = engine.get(object, &ITextObject::get_Font);
    // The size is a currency value, which counts in ten-thousandths of a point, and a point has 20
    // twips. So 12 points are 120000 / 500 = 240 twips.
    return static_cast<double>(engine.get(*font, &IFontDisp::get_Size).tenThousandths) / 500;
}

// The lengths of a text's lines if its letters are this wide, as a share of the font's size. A field reads as "[]", and
// counts as ten letters, and a Chinese sign as two.
std::vector<double> measureLines(const Engine& engine, ITextObject& object, double letterWidth)
{
    letterWidth *= getFontSize(engine, object);
    const plat::Bstr text = engine.get(object, &ITextObject::get_Text);
    // There is a line from the start, so an empty text has one of length 0, and the callers can
    // take the maximum without a check.
    std::vector<double> lengths {0};
    for (const char16_t letter : text.view()) {
        // The bracket that opens a field counts nine and the one that closes it counts one as any
        // other letter, which makes the ten.
        if (letter == u'\n')
            lengths.push_back(0);
        else
            lengths.back() += letterWidth * (letter == u'[' ? 9 : letter < u'\u2E80' ? 1 : 2);
    }
    return lengths;
}

// The width that surely suffices for a text.
std::int32_t getLongestLine(const Engine& engine, ITextObject& object)
{
    constexpr double capitalLetter = 0.65;
    // Ten letters at 12 points give 10 * 0.65 * 240 = 1560 twips.
    return static_cast<std::int32_t>(std::ranges::max(measureLines(engine, object, capitalLetter)));
}

// A text that had a line to itself keeps it, as far as there is room beside it.
void makeRoom(const Engine& engine, ITextObject& object, bool hadOneLine)
{
    const std::int32_t left = engine.get(object, &ITextObject::get_Left);
    const std::int32_t top = engine.get(object, &ITextObject::get_Top);
    const std::int32_t width = engine.get(object, &ITextObject::get_Width);
    const std::int32_t bottom = top + engine.get(object, &ITextObject::get_Height);
    const std::int32_t wanted = getLongestLine(engine, object);
    const VXAlignment alignment = engine.get(object, &ITextObject::get_HorAlignment);
    // A text grows away from the side that it is aligned to, so one aligned to the right has to
    // move its left edge.
    const bool growsLeft = alignment == vxRightAlign;
    const bool isCell = // of a table
        engine.get(object, growsLeft ? &ITextObject::get_LeftLineStyle : &ITextObject::get_RightLineStyle)
        != vxLSNoLine;
    // Centred and justified texts stay as they are, since they have no single side to grow to. So
    // do turned texts, cells whose border would move, and texts that already had several lines.
    if (!hadOneLine || wanted <= width || (alignment > vxLeftAlign && !growsLeft) || isCell
        || engine.get(object, &ITextObject::get_TextRotationAngle) != vxRotate0)
        return;

    // Distances run in the direction in which the text grows.
    const auto getSpan = [&](std::int32_t itsLeft, std::int32_t itsWidth) {
        // Mirroring the axis lets the search below handle both directions alike. A frame at 1000
        // with a width of 500 becomes -1500 to -1000 if the text grows left, so a greater number
        // is always further along.
        return growsLeft ? std::pair(-itsLeft - itsWidth, -itsLeft) : std::pair(itsLeft, itsLeft + itsWidth);
    };
    const Ref<ISection> section = engine.get(object, &ITextObject::get_Parent);
    const auto [start, oldEnd] = getSpan(left, width);
    // The edge of the section: its width if the text grows right, or 0 if it grows left.
    std::int32_t end = getSpan(0, engine.get(*section, &ISection::get_Width)).second;
    // The list holds the text itself, too. It changes nothing, as its start isn't beyond its own
    // start, nor its end beyond its own end.
    for (const auto& item : getItems<plat::IDispatch>(engine, *engine.get(*section, &ISection::get_ReportObjects))) {
        const auto other = plat::query<IReportObject>(item.get());
        const std::int32_t otherTop = engine.get(*other, &IReportObject::get_Top);
        // What lies wholly above or below can't be in the way. Frames that merely touch at an edge
        // don't count as overlapping.
        if (otherTop >= bottom || otherTop + engine.get(*other, &IReportObject::get_Height) <= top)
            continue;
        auto [otherStart, otherEnd] =
            getSpan(engine.get(*other, &IReportObject::get_Left), engine.get(*other, &IReportObject::get_Width));
        // A neighbour whose words stand at the far side of its frame leaves the near part empty.
        // If its frame spans 3000 to 5000 and its words need 1200, it starts at 3800 here.
        if (const auto text = plat::query<ITextObject>(item.get())) {
            const VXAlignment side = engine.get(*text, &ITextObject::get_HorAlignment);
            if (growsLeft ? side <= vxLeftAlign : side == vxRightAlign) // the rest of its frame is free
                otherStart = std::max(otherStart, otherEnd - getLongestLine(engine, *text));
        }
        // What starts further along is an obstacle, so the text ends before it. What starts no
        // later but ends later encloses the text or reaches past it, so the text ends where that
        // does.
        if (otherStart > start)
            end = std::min(end, otherStart);
        else if (otherEnd > oldEnd) // a box around the text
            end = std::min(end, otherEnd);
    }
    constexpr std::int32_t gap = 60;
    // The frame never gets narrower. With a width of 1000, a wish for 1800 and an obstacle 1500
    // from the start, it gets 1500 - 60 = 1440.
    const std::int32_t newWidth = std::max(width, std::min(wanted, end - start - gap));
    // The right edge stays where it was, because left and width change by the same amount. Moving
    // before widening keeps the frame from jutting out on the right in between.
    if (growsLeft)
        engine.check(object.put_Left(left + width - newWidth));
    engine.check(object.put_Width(newWidth));
}

// Expects the words without placeholders, and the fields from the last to the first with positions
// in these words. Adding the last one first leaves the positions of the others valid.
void putText(const Engine& engine, ITextObject& object, const std::u16string& words, const Fields& fields)
{
    // Has to be measured while the object still has its old text. Letters count as narrower here
    // than in getLongestLine, because this asks whether the old text is likely to have fitted, not
    // what surely suffices.
    const bool hadOneLine =
        std::ranges::max(measureLines(engine, object, 0.5)) <= engine.get(object, &ITextObject::get_Width);
    const Properties font = readProperties(engine, *engine.get(object, &ITextObject::get_Font), fontMembers);
    const std::uint32_t colour = engine.get(object, &ITextObject::get_TextColor);
    engine.check(object.SetText(words));
    engine.check(object.put_CanGrow(true)); // else the frame cuts off what is longer than before
    const Ref<IFieldElements> elements = engine.get(object, &ITextObject::get_FieldElements);
    for (const auto& [index, length, field, decimals] : fields) {
        // Line breaks have no position.
        const auto breaks = std::count(words.begin(), words.begin() + static_cast<std::ptrdiff_t>(index), u'\n');
        const auto* name = field.getIf<plat::Bstr>();
        // Positions start at 1 and skip line breaks. In "ab\ncd", a field before the d has the
        // index 4 and one break before it, so its position is 4 + 1 - 1 = 4.
        engine.check(elements->Add(static_cast<std::int32_t>(index + 1) - static_cast<std::int32_t>(breaks), field),
            "put " + (name ? plat::toUtf8(name->view()) : "a field") + " into a text");
    }
    // The elements are taken in the order of the text, and the places are stored the other way
    // round, so they are walked from the back. The step to the next place is part of the condition
    // below, and thus happens for fields without decimals as well.
    auto place = fields.rbegin();
    for (const auto& element : getItems<IFieldElement>(engine, *elements)) { // which look like other new objects
        writeProperties(engine, *engine.get(*element, &IFieldElement::get_Font), font);
        engine.check(element->put_Color(colour));
        if (const auto decimals = (place++)->decimals) {
            engine.check(element->put_DecimalPlaces(*decimals));
            engine.check(element->put_ThousandsSeparators(false));
        }
    }
    // The width comes first, as the height that a page footer needs depends on it.
    makeRoom(engine, object, hadOneLine);
    fitPageFooter(engine, object);
}

// Calls findLast with what is left of the words until it returns nothing. It has to return the
// last placeholder that remains, since the shift below treats the places found earlier as lying
// further back in the text. The object isn't touched before all are found, so an exception from
// findLast leaves it as it was.
template <typename FindLast>
void cutAndPutText(const Engine& engine, ITextObject& object, std::u16string words, FindLast findLast)
{
    Fields fields;
    while (std::optional<Place> place = findLast(words)) {
        // The start of a line has the same position as the end of the line before. A blank without width divides them.
        const std::size_t blanks = place->start > 0 && words[place->start - 1] == u'\n' ? 1 : 0;
        words.replace(place->start, place->length, blanks, u'\u200B');
        // In "A [] b []" the second field is found at 7. Cutting out the first one, at 2, moves it
        // to 5.
        for (Place& later : fields)
            later.start -= place->length - blanks;
        // The field goes behind the blank, and so belongs to the new line.
        place->start += blanks;
        fields.push_back(std::move(*place));
    }
    putText(engine, object, words, fields);
}

// Gives the object other words with the same fields in the same order. Their definitions, formats
// and fonts are collected first, because putText replaces the text and gives the new elements the
// look of the text as a whole.
void translate(const Engine& engine, ITextObject& object, const std::u16string& words)
{
    const Ref<IFieldElements> elements = engine.get(object, &ITextObject::get_FieldElements);
    std::vector<plat::Variant> fields;
    std::vector<std::pair<Properties, Properties>> looks;
    for (const auto& element : getItems<IFieldElement>(engine, *elements)) {
        const auto field = engine.get(*element, &IFieldElement::get_FieldDefinition);
        fields.emplace_back(Ref<plat::IDispatch>(field.get()));
        looks.emplace_back(readProperties(engine, *element, fieldMembers),
            readProperties(engine, *engine.get(*element, &IFieldElement::get_Font), fontMembers));
    }

    cutAndPutText(engine, object, words, [&](const std::u16string& rest) -> std::optional<Place> {
        const std::size_t start = rest.rfind(u"[]");
        // Placeholders and fields have to run out in the same round. "[] of []" for a text with
        // one field fails in the second round, where a placeholder is found but no field is left.
        if ((start == rest.npos) != fields.empty())
            throw std::runtime_error("not as many fields as before: " + plat::toUtf8(words));
        if (fields.empty())
            return std::nullopt;
        // The last field belongs to the last placeholder, so both are taken from the back.
        plat::Variant field = std::move(fields.back());
        fields.pop_back();
        return Place {start, 2, std::move(field)};
    });

    // The looks were read from first to last, and so are matched with the new elements by
    // position, counted from 1. This replaces the font that putText has given them.
    for (std::int32_t position = 1; auto& [format, font] : looks) {
        Ref<IFieldElement> element;
        engine.check(elements->get_Item(position++, element));
        writeProperties(engine, *engine.get(*element, &IFieldElement::get_Font), std::move(font));
        writeProperties(engine, *element, std::move(format));
    }
}

// Whether a group holds several moments, such as those of a day or a month.
bool isPeriod(const Engine& engine, IArea& group, IFieldDefinition& column)
{
    // A daily group on a plain date holds a single value, but on a date with a time it holds the
    // many moments of that day. A group for any value holds one value, too, and is no period. The
    // comparison below relies on the order of the enumeration.
    const VXGroupCondition condition = engine.get(group, &IArea::get_GroupCondition);
    if (condition == vxGCDaily)
        return engine.get(column, &IFieldDefinition::get_ValueType) == vxDateTimeField;
    return condition < vxGCToYes || condition > vxGCAnyValue; // between them are those for Booleans
}

} // namespace

void fitPageFooter(const Engine& engine, ITextObject& object)
{
    const Ref<ISection> section = engine.get(object, &ITextObject::get_Parent);
    // The section belongs to an area, which knows its kind. Other areas are left alone.
    if (engine.get(*engine.get(*section, &ISection::get_Parent), &IArea::get_Kind) != vxPageFooter)
        return;
    const double size = getFontSize(engine, object);
    const double width = engine.get(object, &ITextObject::get_Width);
    // A line is taken to lose up to two letter heights at its end, but never more than half the
    // width, so narrow frames still give a sensible divisor.
    const double filled = std::max(width - 2 * size, width / 2); // as words go to the next line whole
    double lineCount = 0;
    for (const double length : measureLines(engine, object, 0.6))
        lineCount += length <= width ? 1 : std::ceil(length / filled);
    // With a width of 2000 and a size of 200, a line of 3000 needs 3000 / 1600, rounded up to 2
    // lines, and thus 2 * 200 * 1.25 = 500 twips.
    const auto height = static_cast<std::int32_t>(lineCount * size * 1.25);
    // The frame only grows, so a height that was chosen generously stays.
    if (height > engine.get(object, &ITextObject::get_Height))
        engine.check(object.put_Height(height));
}

std::u16string getShownField(const Engine& engine, ISection& section, std::u16string_view field)
{
    const Ref<IArea> area = engine.get(section, &ISection::get_Parent);
    const VXAreaKind kind = engine.get(*area, &IArea::get_Kind);
    if (kind != vxGroupHeader && kind != vxGroupFooter)
        return std::u16string(field);

    const Ref<IReport> report = engine.get(*area, &IArea::get_Parent);
    const std::int16_t ownNumber = engine.get(*area, &IArea::get_GroupNumber);
    for (const auto& group : getItems<IArea>(engine, *engine.get(*report, &IReport::get_Areas))) {
        // A group has a header and a footer with the same number, so looking at headers is enough.
        if (engine.get(*group, &IArea::get_Kind) != vxGroupHeader)
            continue;
        const std::int16_t number = engine.get(*group, &IArea::get_GroupNumber);
        const auto column = plat::query<IFieldDefinition>(engine.get(*group, &IArea::get_GroupConditionField).get());
        const bool isText = engine.get(*column, &IFieldDefinition::get_ValueType) == vxStringField;
        // Groups inside a month, such as invoices, may have a day each, which they show.
        const bool isNamed = isText ? number <= ownNumber : number == ownNumber && isPeriod(engine, *group, *column);
        // A text column also counts if an enclosing group, with a lower number, is grouped by it,
        // but a period has to be the section's own group. The names are compared exactly, so the
        // field has to be spelled as the engine does.
        if (isNamed && engine.get(*column, &IFieldDefinition::get_Name).view() == field) {
            Ref<IGroupNameFieldDefinition> name;
            engine.check(engine.get(*report, &IReport::get_GroupNameFields)->get_Item(number, name));
            return std::u16string(engine.get(*name, &IGroupNameFieldDefinition::get_Name));
        }
    }
    return std::u16string(field);
}

void setText(const Engine& engine, ITextObject& object, std::u16string_view text)
{
    const Ref<ISection> section = engine.get(object, &ITextObject::get_Parent);
    cutAndPutText(engine, object, std::u16string(text), [&](const std::u16string& rest) -> std::optional<Place> {
        const std::size_t start = rest.rfind(u'{');
        if (start == rest.npos)
            return std::nullopt;
        std::u16string field = rest.substr(start, rest.find(u'}', start) + 1 - start);
        // Taken before the decimals are erased, because the whole placeholder has to be cut out of
        // the text.
        const std::size_t length = field.size();
        std::optional<std::int16_t> decimals;
        // Accepts one digit right before the closing brace. "{invoices.id:0}" has 15 characters,
        // with the colon at 12 and the digit at 13, and becomes "{invoices.id}" with 0 decimals.
        // The check of the length keeps the index from wrapping below zero.
        if (length > 3 && field[length - 3] == u':' && field[length - 2] >= u'0' && field[length - 2] <= u'9') {
            decimals = static_cast<std::int16_t>(field[length - 2] - u'0');
            field.erase(length - 3, 2);
        }
        if (field.find_first_of(u".@?#%") == field.npos)
            field = field.substr(1, field.size() - 2); // a value of the engine, such as PrintDate, has no braces
        return Place {start, length, getShownField(engine, *section, field), decimals};
    });
}

void translate(const Engine& engine, const Ref<IReport>& report, const std::map<std::u16string, std::u16string>& words)
{
    for (const Ref<IReport>& part : withSubreports(engine, report)) {
        for (const Ref<ITextObject>& object : getObjects<ITextObject>(engine, *part)) {
            // The whole text of an object has to match, with its line breaks and with "[]" for its
            // fields. Objects without a match keep their text.
            const auto found = words.find(std::u16string(engine.get(*object, &ITextObject::get_Text).view()));
            if (found != words.end())
                translate(engine, *object, found->second);
        }
    }
}

void useLocalSeparators(const Engine& engine, const Ref<IReport>& report)
{
    // A new number has those of the locale.
    const Ref<IReport> sample = engine.newReport();
    Ref<IFieldObject> number;
    engine.check(getItems<ISection>(engine, *engine.get(*sample, &IReport::get_Sections))
                     .at(0)
                     ->AddSpecialVarFieldObject(vxSVTRecordNumber, 0, 0, number));
    engine.check(number->put_DecimalPlaces(2));
    const plat::Bstr thousands = engine.get(*number, &IFieldObject::get_ThousandSymbol);
    const plat::Bstr decimals = engine.get(*number, &IFieldObject::get_DecimalSymbol);

    // Works for fields that stand alone and for those inside texts, as both types have these
    // members.
    const auto change = [&]<typename Field>(const std::vector<Ref<Field>>& fields) {
        for (const Ref<Field>& field : fields) {
            // These follow the locale already.
            if (engine.get(*field, &Field::get_UseSystemDefaults))
                continue;
            engine.check(field->put_ThousandSymbol(thousands));
            engine.check(field->put_DecimalSymbol(decimals));
        }
    };
    for (const Ref<IReport>& part : withSubreports(engine, report)) {
        change(getObjects<IFieldObject>(engine, *part));
        for (const Ref<ITextObject>& object : getObjects<ITextObject>(engine, *part))
            change(getItems<IFieldElement>(engine, *engine.get(*object, &ITextObject::get_FieldElements)));
    }
}

void setFont(const Engine& engine, const Ref<IReport>& report, std::u16string_view name)
{
    const auto change = [&]<typename Object>(const std::vector<Ref<Object>>& objects) {
        for (const Ref<Object>& object : objects) {
            // The font belongs to the object, so changing its name is enough, and size and style
            // stay.
            engine.check(engine.get(*object, &Object::get_Font)->put_Name(name));
            engine.check(object->put_CanGrow(true)); // as another font may be wider
            if constexpr (std::is_same_v<Object, ITextObject>)
                fitPageFooter(engine, *object);
        }
    };
    // Charts have no frame that grows with the letters here, so just the names of their eight
    // fonts change.
    for (const Ref<IReport>& part : withSubreports(engine, report)) {
        change(getObjects<ITextObject>(engine, *part));
        change(getObjects<IFieldObject>(engine, *part));
        for (const Ref<IGraphObject>& chart : getObjects<IGraphObject>(engine, *part)) {
            for (auto font :
                {&IGraphObject::get_TitleFont, &IGraphObject::get_SubTitleFont, &IGraphObject::get_FootnoteFont,
                    &IGraphObject::get_GroupTitleFont, &IGraphObject::get_DataTitleFont,
                    &IGraphObject::get_GroupLabelFont, &IGraphObject::get_DataLabelFont, &IGraphObject::get_LegendFont})
                engine.check(engine.get(*chart, font)->put_Name(name));
        }
    }
}

// The place and size are read first, since the old picture is deleted at the end. It goes only
// after the new one has been added and has its frame.
void replacePicture(const Engine& engine, IVXOleObject& picture, const std::string& file)
{
    const Ref<ISection> section = engine.get(picture, &IVXOleObject::get_Parent);
    const std::int32_t left = engine.get(picture, &IVXOleObject::get_Left);
    const std::int32_t top = engine.get(picture, &IVXOleObject::get_Top);
    const std::int32_t width = engine.get(picture, &IVXOleObject::get_Width);
    const std::int32_t height = engine.get(picture, &IVXOleObject::get_Height);
    const std::int32_t sectionHeight = engine.get(*section, &ISection::get_Height);
    Ref<IVXOleObject> added;
    engine.check(section->AddPictureObject(plat::fromUtf8(file), left, top, added), "add " + file);
    // The new picture comes with a size of its own, so it is fitted into the old frame, whatever
    // its proportions.
    engine.check(added->put_Width(width));
    engine.check(added->put_Height(height));
    engine.check(section->DeleteObject(Ref<plat::IDispatch>(&picture)));
    engine.check(section->put_Height(sectionHeight)); // it has grown if the new picture was higher at first
}
