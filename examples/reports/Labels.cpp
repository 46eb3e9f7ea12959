// Mailing labels for a label printer: each is a page of its own, of a size that the host chooses.

#include "Shop.h"

void designLabels(const Engine& engine, Designer& design, const Shop& shop)
{
    constexpr std::int16_t length = 540; // paper is measured in tenths of a millimetre
    constexpr std::int16_t width = 1010;
    constexpr std::int32_t inside = points(262);

    engine.check(design.getReport().put_ReportTitle(u"Mailing labels"));
    engine.check(design.getReport().SetUserPaperSize(length, width));
    design.setPage(vxPaperUser, points(12));

    shop.addTables(design, {u"customers"});
    design.sortBy(u"{customers.id}");

    design.suppress({u"RH", u"PH", u"RF", u"PF"});
    design.startSection(u"D", points(50));
    design.startPagesAnewAfter(u"D");
    addLogo(design, points(16));
    design.style = {.size = 7, .top = points(4)};
    design.addText(u"Thornbury & Vale Ltd  ·  5 Castle Wharf  ·  Thornbury BS35 1HA  ·  UK", {points(22), points(240)});
    design.addLine(points(21), 0, inside, points(0.5), navy);
    design.style = {.size = 11.5, .top = points(32)};
    addAddress(design, {points(22), points(240)});
}
