/*
 * Offers a small report with known contents and helpers that turn what the automation interface
 * returns into pages and plain strings. Rendering gives a byte array, which toBytes() copies out
 * and toPage() decodes; the list functions then make one line of it that a test can compare. The
 * fixture holds the database file and builds the grouped report in its constructor, so derived
 * tests only add to it.
 */
#pragma once

#include "lumo/Host.h"
#include "platform/com/SafeArray.h"
#include "plugins/pagereader/PageReader.h"

// The value must hold an array of bytes, since the pointer to its elements is used unchecked.
inline std::vector<std::byte> toBytes(const Variant& array)
{
    const auto bytes = std::as_bytes(std::span(*array.getArray()->getIf<std::uint8_t>()));
    return {bytes.begin(), bytes.end()};
}

// An empty path means the whole report. Numbers count from 0, so {2, 1} is the second town of the
// third region, Elm.
inline Variant groupPath(std::vector<std::int32_t> numbers = {}) { return plat::SafeArray(std::move(numbers)); }

inline pages::Page toPage(const Variant& array)
{
    KTResult<pages::Page> page = pages::readPage(toBytes(array));
    // Throws, so that a test ends here and doesn't go on with an empty page.
    if (page.failed())
        throw std::runtime_error("The page can't be read.");
    return page.take();
}

// Returns the texts of the page, joined by blanks.
inline std::string listTexts(const pages::Page& page)
{
    std::string texts;
    page.forEachObject([&](const pages::Object& object, const pages::Section&) {
        // Objects without text are skipped, or they would leave double blanks.
        if (const std::string text = object.text.getText().toUtf8(); !text.empty())
            texts += (texts.empty() ? "" : " ") + text;
    });
    return texts;
}

// Returns the groups as "A(a b) B(c)".
inline std::string listGroups(const std::vector<pages::Group>& groups)
{
    std::string text;
    for (const pages::Group& group : groups) {
        text += (text.empty() ? "" : " ") + group.name.toUtf8();
        text += group.children.empty() ? "" : "(" + listGroups(group.children) + ")";
    }
    return text;
}

// A report of shops by region and town. Only the details are high, and three of them fill a page.
class ViewerTest : public HostTest {
protected:
    ViewerTest()
    {
        addShops(report, u"shops");
        const Late fields = report(u"Database")(u"Tables")[1](u"Fields");
        // Field 1 is the region and field 2 the town, which become the outer group 0 and the inner
        // group 1.
        for (std::int16_t group : {0, 1}) {
            report(u"AddGroup", group, fields[group + 1], vxGCAnyValue, vxAscendingOrder);
            section(group ? u"GH2" : u"GH1")(u"AddFieldObject", fields[group + 1], 0, 0);
        }
        details()(u"AddFieldObject", u"{shops.name}", 0, 0);
        details().put(u"Height", 4000);
        for (const char16_t* name : {u"RH", u"PH", u"GF1", u"GF2", u"RF", u"PF"})
            section(name).put(u"Suppress", plat::VariantBool(true));
    }

    // The target may also be a subreport. The file holds two tables, and the name chooses which
    // one is added.
    void addShops(const Late& target, const std::u16string& table) const
    {
        target(u"Database")(u"Tables")(u"Add", text(shops.getPath()), table);
    }
    Late section(const std::u16string& name) const { return report(u"Sections")[name]; }
    Late view(std::vector<std::int32_t> path = {}) const
    {
        return report(u"PageEngine")(u"CreatePageGenerator", groupPath(std::move(path)));
    }
    static pages::Page render(const Late& view, std::int32_t number)
    {
        return toPage(view(u"Pages")[number](u"RenderEPF", vxUISafeArrayType));
    }
    // Returns the centre of the first object that shows the text or the subreport.
    static TwipPoint findPoint(const pages::Page& page, const KTString& shown)
    {
        std::optional<TwipPoint> point;
        page.forEachObject([&](const pages::Object& object, const pages::Section&) {
            if (!point && (object.text.getText() == shown || object.subreportName == shown))
                point = {(object.rect.left + object.rect.right) / 2, (object.rect.top + object.rect.bottom) / 2};
        });
        // Throws if nothing on the page matched.
        return point.value();
    }

    // The staff belong to s1 and s2 only, so a subreport that is linked by shop finds no records
    // for the other five.
    DataFile shops {R"(
        create table shops (region varchar(9), town varchar(9), name varchar(9));
        insert into shops values ('East', 'Ash', 's1'), ('East', 'Ash', 's2'), ('East', 'Bay', 's3'),
            ('North', 'Cove', 's4'), ('North', 'Cove', 's5'), ('West', 'Dale', 's6'), ('West', 'Elm', 's7');
        create table staff (shop varchar(9), role varchar(9), person varchar(9));
        insert into staff values ('s1', 'boss', 'Ida'), ('s2', 'boss', 'Jo'), ('s2', 'clerk', 'Kim'),
            ('s2', 'clerk', 'Lu');)"};
};
