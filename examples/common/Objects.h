#pragma once

#include "Engine.h"

#include <map>
#include <vector>

// Short calls for changing a report that there is already.

// The report itself and its subreports, which have tables, parameters and objects of their own.
std::vector<Ref<IReport>> withSubreports(const Engine&, const Ref<IReport>&);

// All items of a list: getItems<ISection>(engine, *engine.get(*report, &IReport::get_Sections)).
template <typename Item, typename Collection>
std::vector<Ref<Item>> getItems(const Engine& engine, Collection& collection)
{
    std::vector<Ref<Item>> items(static_cast<std::size_t>(engine.get(collection, &Collection::get_Count)));
    for (std::int32_t position = 1; Ref<Item> & item : items)
        engine.check(collection.get_Item(position++, item));
    return items;
}

// All objects of a kind, without those of subreports: getObjects<ITextObject>(engine, *report).
template <typename Object>
std::vector<Ref<Object>> getObjects(const Engine& engine, IReport& report)
{
    std::vector<Ref<Object>> objects;
    for (const auto& section : getItems<ISection>(engine, *engine.get(report, &IReport::get_Sections))) {
        for (const auto& item :
            getItems<plat::IDispatch>(engine, *engine.get(*section, &ISection::get_ReportObjects))) {
            if (auto object = plat::query<Object>(item.get()))
                objects.push_back(std::move(object));
        }
    }
    return objects;
}

// Throws if the report has no such object of that kind: findObject<ITextObject>(engine, *report, u"Text1").
template <typename Object>
Ref<Object> findObject(const Engine& engine, IReport& report, std::u16string_view name)
{
    for (Ref<Object>& object : getObjects<Object>(engine, report)) {
        if (engine.get(*object, &Object::get_Name).view() == name)
            return std::move(object);
    }
    throw std::runtime_error("the report has no such object: " + plat::toUtf8(name));
}

// What a section shows for a field. In its header and footer, a group of texts or of periods such as months has its
// name in place of the column, which holds the value of one record. The name can be "Others", or one that the host has
// chosen.
std::u16string getShownField(const Engine&, ISection&, std::u16string_view field);

// Replaces a text. It can hold fields: "{people.name}, {PrintDate}". A colon chooses the decimal places of a number,
// which then has no separators of thousands: "Invoice {invoices.id:0}". A text that is too long for its line takes the
// free room beside it, and then gets more lines.
void setText(const Engine&, ITextObject&, std::u16string_view text);

// A page footer never grows, so this gives a text in it the height that its lines are likely to need. setText does so,
// too.
void fitPageFooter(const Engine&, ITextObject&);

// Gives the texts, fields and charts of a report and its subreports another font. Texts that become too long for their
// line get more, and numbers show "####".
void setFont(const Engine&, const Ref<IReport>&, std::u16string_view name);

// Shows the file in the frame of the picture, which is deleted.
void replacePicture(const Engine&, IVXOleObject& picture, const std::string& file);

// Replaces the texts of a report and its subreports that are found among these words. "[]" stands for a field, which
// keeps its format but not its condition formulas: {{u"VAT at []%", u"Mehrwertsteuer []%"}}.
void translate(const Engine&, const Ref<IReport>&, const std::map<std::u16string, std::u16string>& words);

// Writes the numbers of a report and its subreports as 1,234.50 or 1.234,50, as is usual in the user's locale. Those
// with a format of their own keep the separators of the locale in which they were designed. Cross-tabs and formulas
// keep theirs, too.
void useLocalSeparators(const Engine&, const Ref<IReport>&);
