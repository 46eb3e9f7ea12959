#pragma once

#include "older/tagged/RDOldRecords.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/format/RDAdornmentTypeInstance.h"
#include "reportdef/format/RDSectionOptions.h"
#include "reportdef/reportobj/RDFieldObject.h"

// The records that hold the options of areas and the formats of objects, and what they mean today.

struct RDOldSectionFlags {
    bool hide = false;
    bool newPageBefore = false;
    bool newPageAfter = false;
    bool keepTogether = false;
    bool suppressBlankLines = false;
    bool resetPageNumberAfter = false;
    bool printAtBottomOfPage = false;

    static RDOldSectionFlags read(RDOldRecord&);
    void applyToArea(RDArea&) const;
    void applyToSection(RDSection&) const;

private:
    void applyCommon(RDSectionOptionsInstance&) const;
};

struct RDOldArea {
    enum class Kind : std::uint16_t {
        reportHeader = 1000,
        pageHeader = 2000,
        details = 4000,
        grandTotal = 6000,
        pageFooter = 7000,
        reportFooter = 8000,
    };

    std::uint16_t nLines = 0;
    Kind kind {};
    RDOldSectionFlags flags;
    std::uint16_t nGraphicObjects = 0;

    static KTResult<RDOldArea> read(RDOldRecords&);
};

// The place and the format of a text or field in a text line.
struct RDOldFormat {
    enum class GrowMode : std::uint16_t { byType, singleLine, multipleLines };
    enum class Growth : bool { forbidden, allowed };

    Twips left = 0;
    Twips width = 0;
    bool isVisible = true;
    VXAlignment alignment = vxDefaultAlign;
    RDFieldFormatInstance values; // only those that the record has are applied
    bool isShortForm = false; // its currency symbol is meant for amounts only
    GrowMode growMode = GrowMode::byType;

    static KTResult<RDOldFormat> read(RDOldRecords&, RDFileVersion);
    KTCode applyTo(RDFieldObject&, Growth) const;
    void applyTo(RDTextObject&, Growth) const;

private:
    void readNumberFormat(RDOldRecord&, RDFileVersion);
    void readDateFormat(RDOldRecord&);
    void readTimeFormat(RDOldRecord&);
    void applyFieldFormat(RDFieldFormatInstance&, RDValueType) const;
    bool mustGrow(RDFieldObject&) const;
};

KTResult<RDAdornmentTypeInstance> readOldBorder(RDOldRecords&, RDFileVersion);
Twips getOldLineWidth(VXLineStyle); // the room that a border's line takes in a text line

// Changes the plain values of a section's options or of an object's format.
void changeOptions(RDSection&, const std::function<void(RDSectionOptionsInstance&)>&);
void changeFormat(RDReportObject&, const std::function<void(RDReportObjectFormatInstance&)>&);
