#pragma once

#include "ktlib/archive/KTRecordType.h"
#include "reportdef/reportobj/sections/RDGuideline.h"

// Holds guidelines, in the order of their creation.
class RDRulerDefinition {
public:
    RDRulerDefinition() = default;
    RDRulerDefinition(const RDRulerDefinition&) = delete;
    RDRulerDefinition& operator=(const RDRulerDefinition&) = delete;
    virtual ~RDRulerDefinition() = default;

    virtual RDReportDefinition* getReport() const = 0;
    virtual RDSection* getSection() const = 0; // null for the ruler of the whole report

    std::span<const std::unique_ptr<RDGuideline>> getGuidelines() const { return m_guidelines; }
    RDGuideline& newGuideline(Twips position, std::size_t index = SIZE_MAX); // at the end for an index beyond it
    RDGuideline& getOrAddGuidelineAt(Twips position);
    void removeGuideline(RDGuideline&);

    // These search by position and return null when there is no such guideline.
    RDGuideline* getFirstGuideline() const;
    RDGuideline* getLastGuideline() const; // only positions above 0 count
    RDGuideline* getGuidelineBefore(Twips position) const;
    RDGuideline* getGuidelineAfter(Twips position) const;
    RDGuideline* getNthGuideline(std::size_t) const;

    KTCode store(KTRecordArchive& archive) const { return storeRecord(archive, getLayout(), this); }
    KTCode load(KTRecordArchive& archive) { return loadRecord(archive, getLayout(), this); }

protected:
    virtual std::unique_ptr<RDGuideline> makeGuideline() = 0;
    virtual KTRecordType getRecordType() const = 0;
    virtual KTRecordType getEndRecordType() const = 0;

private:
    static KTRecordLayout countLayout(); // of the record inside
    KTRecordLayout getLayout() const;
    KTCode storeCount(KTRecordArchive& archive) const { return ::storeCount(archive, m_guidelines.size(), UINT16_MAX); }
    KTCode loadCount(KTRecordArchive& archive) { return archive.loadCountOfRecords(m_guidelinesToLoad); }
    KTCode storeGuidelines(KTRecordArchive&) const;
    KTCode loadGuidelines(KTRecordArchive&);
    void dumpGuidelines(KTString& out) const;

    std::vector<std::unique_ptr<RDGuideline>> m_guidelines;
    std::uint16_t m_guidelinesToLoad = 0; // the count from the record
};

// The ruler along the width of the report. Its guidelines are vertical.
class RDHorizontalRulerDefinition final : public RDRulerDefinition {
public:
    explicit RDHorizontalRulerDefinition(RDReportDefinition& report)
        : m_report(report)
    {
    }
    RDReportDefinition* getReport() const override { return &m_report; }
    RDSection* getSection() const override { return nullptr; }

protected:
    std::unique_ptr<RDGuideline> makeGuideline() override { return std::make_unique<RDVerticalGuideline>(*this); }
    KTRecordType getRecordType() const override;
    KTRecordType getEndRecordType() const override;

private:
    RDReportDefinition& m_report;
};

// The ruler along the height of a section. Its guidelines are horizontal.
class RDVerticalRulerDefinition final : public RDRulerDefinition {
public:
    explicit RDVerticalRulerDefinition(RDSection& section)
        : m_section(section)
    {
    }
    RDReportDefinition* getReport() const override;
    RDSection* getSection() const override { return &m_section; }

    // Inserts a line at an index counted by position, and moves everything below it down. An index past the end
    // appends.
    RDGuideline& insertGuidelineAt(std::size_t index = SIZE_MAX);

    // --- For designers
    RDGuideline& addGuidelineAt(Twips position, bool adjustsSpacing);

protected:
    std::unique_ptr<RDGuideline> makeGuideline() override { return std::make_unique<RDHorizontalGuideline>(*this); }
    KTRecordType getRecordType() const override;
    KTRecordType getEndRecordType() const override;

private:
    RDSection& m_section;
};

// --- Moving what lies below a line of a section. The section grows when that is needed.
enum class RDMoving : std::uint8_t { everything, baselineObjects };
void shiftObjectsBelow(RDSection&, Twips line, Twips distance, RDMoving, const RDNewBaseline& = {});
void shiftGuidelinesBelow(RDSection&, Twips line, Twips distance);
