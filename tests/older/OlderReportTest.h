#pragma once

#include "lumo/Host.h"
#include "older/OldReport.h"
#include "platform/files/Access.h"
#include "platform/storage/Storage.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

// Opens older files as a host does. OLDER_PAGES=folder saves their pages as PDF.
class OlderReportTest : public testing::Test {
protected:
    void writeFile(const Bytes& bytes) const
    {
        std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    }
    void writeCompoundFile(const std::function<void(RDReportDocument& streams)>& fill) const
    {
        using namespace plat::access;
        Ref<plat::IStorage> storage;
        EXPECT_EQ(plat::createStorage(KTString::fromUtf8(path), create | readWrite | exclusive, storage), plat::S_OK);
        RDReportDocument streams;
        streams.setStorage(storage);
        fill(streams);
        EXPECT_EQ(streams.commitStorage(), success);
    }

    KTCode open(KTOpenMode mode = KTOpenMode::readOnly)
    {
        document = std::make_unique<RDReportDocument>();
        return document->open(KTString::fromUtf8(path), mode);
    }
    RDReportDefinition& definition() const { return document->getDefinition(); }

    // Returns the lines of the pages, joined by "|". The report must give the same pages after it was saved in
    // today's form and opened again, and the old file must stay as it was.
    std::string convertAndPrint() const
    {
        const std::string original = contentOf(path);
        const Late report = application(u"OpenReport", text(path));
        const std::string pdf = exportPages(report, testing::UnitTest::GetInstance()->current_test_info()->name());
        report(u"SaveAs", text(folder / "new.rpt"), std::int32_t {vxDefaultFileFormat});
        const std::string again = exportPages(application(u"OpenReport", text(folder / "new.rpt")), "again");
        EXPECT_TRUE(outputOf("pdftoppm -r 60 " + pdf) == outputOf("pdftoppm -r 60 " + again));
        EXPECT_TRUE(contentOf(path) == original);
        return listLines(pdf);
    }

    std::string print() const { return listLines(exportPages(application(u"OpenReport", text(path)), "old")); }

    // Returns the sizes of the pictures on the pages that were printed last.
    std::string listPictures() const
    {
        return outputOf(
            "pdfimages -list " + getPDFPath("again") + " | awk '$3 == \"image\" { printf \"%sx%s \", $4, $5 }'");
    }
    // Gives one row of the table a picture of 3 by 1 pixels.
    void addLogo()
    {
        data.run("update sales set logo = x'424D4200000000000000360000002800000003000000010000000100180000000000"
                 "00000000000000000000000000000000000000000000FF00FF00FF0000000000' where city = 'Reno'");
    }

    ScratchFolder folder;
    const std::string path = folder / "old.rpt";
    DataFile data {salesRows};
    Late application {createObject<plat::IDispatch>(classes::Application)};
    std::unique_ptr<RDReportDocument> document;

private:
    static std::string listLines(const std::string& pdf)
    {
        return outputOf("pdftotext -layout -nopgbrk " + pdf + " - | tr -s ' ' | sed 's/^ //; /^$/d' | tr '\\n' '|'");
    }
    std::string getPDFPath(const std::string& name) const
    {
        const char* kept = std::getenv("OLDER_PAGES");
        return (kept ? kept : folder.getPath()) + "/" + name + ".pdf";
    }
    std::string exportPages(const Late& report, const std::string& name) const
    {
        const std::string pdf = getPDFPath(name);
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"DiskFileName", text(pdf));
        report(u"Export", false);
        return pdf;
    }
};
