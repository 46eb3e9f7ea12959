#pragma once

#include "ktlib/base/KTResult.h"
#include "print/format/Forward.h"
#include "print/format/encapsulation/PFEncapsulationProperties.h"
#include "print/pageformat/PageSections.h"
#include "reportdef/Forward.h"
#include "reportdef/format/RDPageTexts.h"
#include "reportdef/text/RDScriptTextLayout.h"

class KTMemFile;
class PFFormattedAnalysisObject;
class PFFormattedGraphicObject;
struct RDAdornmentTypeInstance;
struct RDFieldFormatInstance;
struct RDGridLineStyle;
struct RDReportObjectFormatInstance;
struct RDSectionOptionsInstance;

// Writes one file of the page format. What several objects share is kept once in a table, and asking for an index
// enters it there. The tables are therefore complete only at the end, although they come first in the file. So the
// archive writes the parts of the file in any order, and join() puts them into the right one.
//
// Sections and their objects are handed over as values if the caller gives a place for them.
//
// The tables refer to the formatted page, which must outlive the archive.
class PFEncapsulationArchive final : public KTRecordArchive, public RDPageTexts, public RDPageFonts {
public:
    // What the page uses of the main report or of one subreport.
    struct Report {
        const RDReportDefinition& definition;
        std::vector<const RDReportObject*> objects = {};
        std::vector<RDSection*> sections = {};
        std::vector<const PFFormattedReportObject*> pictures = {}; // also charts and maps
    };
    struct Part {
        std::size_t begin;
        std::size_t end;
    };

    PFEncapsulationArchive(KTMemFile&, const PFEncapsulationProperties&, PageSections*);

    const PFEncapsulationProperties properties;
    PageSections* const sections; // null: they go into the file

    KTResult<Part> writePart(const std::function<KTCode()>& write);
    KTResult<std::vector<std::byte>> join(std::span<const Part>) const; // fails if a table has overflowed

    KTCode storeObject(const PageObjectRecord&, PageRecordType); // of an object that lies in a section

    // --- Indexes
    std::int16_t getIndex(const RDReportObjectFormatInstance&);
    std::int16_t getIndex(const RDAdornmentTypeInstance&);
    std::int16_t getIndex(const RDFieldFormatInstance&);
    std::int16_t getIndex(const RDSectionOptionsInstance&);
    std::int16_t getIndex(const RDGridLineStyle&);
    std::int16_t getIndex(const PageGroupPathRecord&);
    std::int16_t getIndex(Report&, const RDReportObject&);
    std::int16_t getIndex(Report&, RDSection&);
    std::int16_t getIndex(Report&, const PFFormattedGraphicObject&); // objects that look alike share one picture
    std::int16_t getIndex(Report&, const PFFormattedAnalysisObject&); // likewise
    std::int16_t getFontColourIndex(const RDFontColourInstance&) override;
    std::uint16_t getTextIndex(const KTString&) override;
    bool wantsOnlyVisibleCharacters() const override { return properties.cutsClippedText; }
    bool wantsCharacterFlags() const override { return !sections; } // pages::Page doesn't have them

    // --- Tables and lists. Objects add to the fonts, and formats add to the texts, so write them in that order.
    KTCode writeDefinitionObjects(const Report&);
    KTCode writeSectionObjects(const Report&);
    KTCode writeValueLists();
    KTCode writeFormats();
    KTCode writeOptionsAndTexts(const RDReportDefinition& main);
    KTCode writePictures(const Report&, std::uint16_t ordinal); // in PFEncapsulationPictures.cpp

private:
    template <typename Entry, typename IsSame>
    std::int16_t findOrAdd(std::vector<Entry>&, const Entry&, IsSame);
    template <typename Entry>
    std::int16_t findOrAdd(std::vector<Entry>&, const Entry&);
    std::int16_t findOrAddFormat(const RDReportObjectFormatInstance&);

    struct KnownFormat {
        const RDReportObjectFormatInstance* format = nullptr;
        std::int16_t index = 0;
    };

    KTMemFile& m_file;
    bool m_hasOverflowed = false;
    std::vector<KTString> m_texts;
    std::vector<const RDReportObjectFormatInstance*> m_formats;
    std::array<KnownFormat, 64> m_knownFormats; // by address
    std::vector<RDFontColourInstance> m_fonts;
    std::vector<const RDFieldFormatInstance*> m_fieldFormats;
    std::vector<const RDAdornmentTypeInstance*> m_borders;
    std::vector<const RDSectionOptionsInstance*> m_sectionOptions;
    std::vector<const RDGridLineStyle*> m_gridLineStyles;
    std::vector<PageGroupPathRecord> m_groupPaths;
};
