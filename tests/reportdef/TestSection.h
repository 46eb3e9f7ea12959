// A section for tests of report objects. It enters itself into its report.
#pragma once

#include "reportdef/TestReport.h"
#include "reportdef/format/RDSectionOptions.h"
#include "reportdef/report/RDSection.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"
#include "reportdef/reportobj/RDRulerDefinition.h"

class TestSection final : public RDSection {
public:
    TestSection(TestReport& report, RDAreaPair& areaPair, bool isHeader = true)
        : options(areaPair.getKind(), isHeader, true)
        , areaOptions(areaPair.getKind(), isHeader, false)
        , m_report(report)
        , m_areaPair(areaPair)
        , m_isHeader(isHeader)
    {
        report.sections.push_back(this);
        report.removesObject = [&report](RDReportObject& object) {
            auto* section = static_cast<TestSection*>(object.getSection());
            auto found = std::ranges::find(section->objects, &object, &std::unique_ptr<RDReportObject>::get);
            if (found == section->objects.end())
                return;
            std::unique_ptr<RDReportObject> removed = std::move(*found); // others may go with it
            section->objects.erase(found);
        };
    }
    ~TestSection() override { std::erase(m_report.sections, this); }

    template <typename T>
    T& add(std::unique_ptr<T> object)
    {
        T& result = *object;
        objects.push_back(std::move(object));
        return result;
    }
    template <typename T, typename... Arguments>
    T& make(Arguments&&... arguments)
    {
        if constexpr (std::constructible_from<T, TestSection*, Arguments...>)
            return add(std::make_unique<T>(this, std::forward<Arguments>(arguments)...));
        else
            return add(std::make_unique<T>(*this, std::forward<Arguments>(arguments)...));
    }

    RDReport* getReport() const override { return &m_report; }
    KTString getKindName() const override { return u"Section"; }
    RDAreaPair& getAreaPair() const override { return m_areaPair; }
    bool isHeader() const override { return m_isHeader; }
    bool isFormatting() const override { return formatting; }
    Twips getHeight() const override { return height; }
    KTCode setHeight(Twips newHeight, bool /*force*/) override
    {
        height = newHeight;
        return success;
    }
    Twips getWidth() const override { return width; }
    const RDSectionOptions& getSectionOptions() const override { return options; }
    const RDSectionOptions& getAreaOptions() const override { return areaOptions; }
    std::span<const std::unique_ptr<RDReportObject>> getObjects() const override { return objects; }
    RDVerticalRulerDefinition* getRuler() const override { return ruler; }
    std::span<RDDrawingObject* const> getEndingObjects() const override { return endingObjects; }
    void addEndingObject(RDDrawingObject& object) override { endingObjects.push_back(&object); }
    void removeEndingObject(RDDrawingObject& object) override { std::erase(endingObjects, &object); }

    RDSectionOptions options;
    RDSectionOptions areaOptions;
    std::vector<RDDrawingObject*> endingObjects;
    RDVerticalRulerDefinition* ruler = nullptr;
    Twips height = 3000;
    Twips width = 10000;
    bool formatting = false;
    std::vector<std::unique_ptr<RDReportObject>> objects; // last, as they leave the lists above

private:
    TestReport& m_report;
    RDAreaPair& m_areaPair;
    bool m_isHeader;
};

// A copy made by way of the object's records, in the same section.
inline std::unique_ptr<RDReportObject> saveAndLoad(TestReport& report, RDReportObject& object)
{
    TestArchive archive(report);
    EXPECT_TRUE(object.store(archive.toWrite()).succeeded());
    auto loaded = loadReportObject(archive.toRead(), *object.getSection());
    EXPECT_TRUE(loaded.succeeded());
    return loaded.succeeded() ? loaded.take() : nullptr;
}
