#pragma once

#include "plugins/records/DataJob.h"

// A format of the older interface that writes one row for each record, from the fields and texts in the details.
// Linking it makes the plug-in declare that interface.
class DetailsJob : public DataJob {
public:
    DetailsJob(const char16_t* extension, const QPFReportRecord&, const QPFNumberAndDateOptions&);

    void processRecord(std::uint16_t areaPosition, bool isLast) final;

protected:
    virtual void writeRow() = 0;
    // Returns the value, and its text in the chosen style.
    FieldValue readColumn(const QPFFieldObjectRecord&, std::string& text) const;

    const QPFReportRecord& report;
    ValueStyle style;
    std::vector<const QPFFieldObjectRecord*> columns;

private:
    void exportLevel(std::uint16_t level, Side) final;
    bool isBlank() const; // the present row shows nothing

    bool m_hasBegun = false;
};

void joinLines(std::string& text); // replaces line ends with blanks
