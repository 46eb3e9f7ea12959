#pragma once

#include "SampleReport.h"
#include "ktlib/automation/KTProxy.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/sections/RDSection.h"

// Judges RTF by what it shows, however that is written.
class RtfReport : public SampleReport {
protected:
    // Returns those of the things that the first page lacks, and then what it shows. page.py tells how to name them.
    std::string findMissing(const std::string& things, VXExportFormatType type = vxEFTEditableRichText) const
    {
        exportAs(type, "out.rtf");
        return outputOf("/usr/bin/python3 page.py " + folder / "out.rtf" + " \"" + things + "\" 2>&1");
    }

    // Hosts can't ask for columns, but run files that have them.
    using Direction = RDReportInformation::Direction;
    static void printInColumns(const Late& details, Direction direction = Direction::acrossThenDown)
    {
        KTDoc& document = *KTProxy::RealObjectFromInterface<RDSection>(details.object())->getDocument();
        RDReportDefinition& definition = RDReportDocument::of(document).getDefinition();
        definition.settings.reportKind = RDReportKind::multiColumn;
        definition.reportInformation.detailWidth = 3000;
        definition.reportInformation.direction = direction;
    }

    static void putFrame(const Late& object, VXLineStyle style = vxLSSingleLine)
    {
        for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
            object.put(side, std::int32_t {style});
    }

    // Its frame isn't seen.
    static Late addSubreport(const Late& section, Twips left, Twips top, Twips width)
    {
        const Late frame = section(u"AddSubreportObject", u"Parcels", left, top);
        putFrame(frame, vxLSNoLine);
        frame.put(u"Width", width);
        return frame;
    }

    Late addPicture(std::u16string_view code, const TwipRect& rect) const
    {
        const std::vector<std::byte> file = plat::encodePng({.width = 1, .height = 1, .pixels = {0xFF0000FF}});
        std::ofstream(folder / "photo.png").write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
        const Late picture = section(code)(u"AddPictureObject", text(folder / "photo.png"), rect.left, rect.top);
        picture.put(u"Width", rect.width());
        picture.put(u"Height", rect.height());
        return picture;
    }
};

// Prints the section GF2 alone, so that its things have the places on the page that they have in it.
class RtfPage : public RtfReport {
protected:
    RtfPage()
    {
        report.put(u"RecordSelectionFormula", u"{sales.town} = 'Lima'");
        for (const char16_t* code : {u"RH", u"PH", u"GH1", u"GH2", u"D", u"GF1", u"PF"})
            section(code).put(u"Suppress", true);
    }

    using RtfReport::addText;
    Late addText(std::u16string_view content, const TwipRect& rect) const { return addText(u"GF2", content, rect); }
    Late addBox(const TwipRect& rect) const
    {
        return page(u"AddBoxObject", rect.left, rect.top, rect.right, rect.bottom);
    }
    Late addLine(const TwipRect& rect) const
    {
        return page(u"AddLineObject", rect.left, rect.top, rect.right, rect.bottom);
    }
    using RtfReport::addPicture;
    Late addPicture(const TwipRect& rect) const { return addPicture(u"GF2", rect); }

    void addCrossTab(Twips left, Twips top) const
    {
        const Late crossTab = page(u"AddCrossTabObject", left, top);
        crossTab(u"RowGroups")(u"Add", u"{sales.town}");
        crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    }

    const Late page = section(u"GF2");
};

// The exact form has each text a second time, for programs that know no shapes.
inline std::string withoutSubstitutes(std::string rtf)
{
    constexpr std::string_view end = "\\par\n}";
    for (std::size_t start = 0; (start = rtf.find("{\\shprslt", start)) != rtf.npos;)
        rtf.erase(start, rtf.find(end, start) + end.size() - start);
    return rtf;
}

// As page.py names places.
inline std::string at(Twips left, Twips top) { return std::to_string(left) + ".. x " + std::to_string(top); }
inline std::string at(const TwipRect& rect)
{
    auto show = [](Twips start, Twips end) {
        return std::to_string(start) + (start == end ? "" : ".." + std::to_string(end));
    };
    return show(rect.left, rect.right) + " x " + show(rect.top, rect.bottom);
}
