#pragma once

#include "plugins/format/FormatPlugin.h"
#include "plugins/records/FieldValue.h"

// What the formats that export records share, whichever layout of the areas they use: the calls of the engine, the
// order of the areas, and a buffer for their output.
class DataJob : public QPFJob {
public:
    using QPFJob::QPFJob;

protected:
    // Calls a service, and throws when it fails.
    template <typename... Parameters>
    void call(QPFEngineCallbacks::Service<Parameters...> QPFEngineCallbacks::*service,
        std::type_identity_t<Parameters>... arguments) const
    {
        if (const QPStatus status = (engine->*service)(engine->context, arguments...); status != QPStatus::ok)
            throw PluginError {u"The report could not be read.", status};
    }

    // Returns a format as it is for the current record.
    template <typename Record>
    const Record& getCurrent(
        QPFEngineCallbacks::FormatService<Record> QPFEngineCallbacks::*service, const Record* designed) const
    {
        const Record* current = nullptr;
        call(service, designed, &current);
        return *current;
    }

    // Level 0 is the report; the groups follow, and then the details, which count as a header.
    enum class Side : bool { header, footer };
    void exportAreas(const QPFPositionRecord&, std::uint16_t groupCount, bool isFirst);
    virtual void exportLevel(std::uint16_t level, Side) = 0;

    // In a font such as Wingdings, what was appended from `start` on shows signs, and other programs don't know them by
    // their letters.
    void showSigns(std::string& text, std::size_t start, const QPFFontRecord* designed) const;

    // Text for the file is collected here. It is written when enough has come together, and by flush().
    std::string out;
    void flushIfFull();
    virtual void flush();
    bool mayTakeBack = false; // what was written last, so it stays there
};

// Whether a format shows numbers and dates as the report does, or as programs read them.
struct ValueStyle {
    bool formatsNumbers = false;
    bool formatsDates = false;

    bool formats(QPFValueType type) const
    {
        return isNumeric(type) ? formatsNumbers : isDateOrTime(type) && formatsDates;
    }
};

void appendFormatted(std::string& out, const QPFFormattedValueRecord&);
void unifyLineBreaks(std::string&); // for readers that know only CR and LF
void appendQuoted(std::string& out, std::string_view text, std::string_view quote); // doubles the quotes in it
