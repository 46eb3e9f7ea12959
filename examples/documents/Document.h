#pragma once

#include "../reports/Shop.h"

#include <map>

using Words = std::map<std::u16string, std::u16string, std::less<>>;

// A report in one language, on the firm's stationery. Where people read from the right, it is a mirror image.
class Document : public Designer {
public:
    Document(const Engine&, const std::string& database, const Words&);
    Document(const Document&, ISubreportObject&); // within another one

    const Engine& engine;

    std::u16string_view say(std::u16string_view word) const;
    Column at(double left, double width, VXAlignment = vxLeftAlign) const; // in points
    Column wholeWidth() const { return at(0, m_width); }

    void start(std::u16string_view title, VXPaperOrientation = vxPortrait); // the word that names the document
    void addTables(std::initializer_list<std::u16string_view>);
    void addLetterhead(); // at the top of the section
    void addFooter(); // to all pages
    void addHeadings(std::u16string_view area, std::initializer_list<Heading>); // whose texts are words

    // They look as is usual where the language is spoken.
    Ref<IFieldObject> addNumber(std::u16string_view field, Column, std::int16_t decimals = 0);
    Ref<IFieldObject> addMoney(std::u16string_view field, Column);
    Ref<IFieldObject> addTotal(std::u16string_view field, Column); // over the section's group

    template <typename Object>
    void addBorder(Object& object) const
    {
        engine.check(object.put_LeftIndent(points(3)));
        engine.check(object.put_RightIndent(points(3)));
        for (auto put : {&Object::put_LeftLineStyle, &Object::put_RightLineStyle, &Object::put_TopLineStyle,
                 &Object::put_BottomLineStyle})
            engine.check((object.*put)(vxLSSingleLine));
    }

private:
    Ref<IFieldObject> format(Ref<IFieldObject>, std::int16_t decimals) const;
    std::int16_t getDecimalsOfMoney() const { return say(u"decimals") == u"0" ? 0 : 2; }

    std::string m_database;
    const Words& m_words;
    bool m_isMirrored = false;
    double m_width = 495;
};

void designInvoice(Document&);
void designDeliveryNote(Document&);
void designPriceList(Document&);
void designLetter(Document&);

void designIncomeStatement(Document&);
void designTimetable(Document&);
void designDashboard(Document&);
void designListing(Document&);
