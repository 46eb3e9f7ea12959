#include "print/datasource/designers/DSDataDateText.h"

#include "messages/datasource.h"
#include "values/PFValueText.h"
#include "values/RDDefaultFieldFormats.h"

KTString formatDataDateTime(KTDate date, KTTime time, DSSeconds seconds)
{
    RDFieldFormatInstance format = RDDefaultFieldFormats::getInstance().getLocaleFormats();
    format.time.timeBase = vx24Hour;
    format.time.secondType = seconds == DSSeconds::shown ? vxNumericSecond : vxNumericNoSecond;
    format.time.hourMinuteSeparator = u":";
    format.time.minuteSecondSeparator = u":";

    KTString day;
    if (date == GetTodayDate())
        day.loadString(codes::dataDateToday);
    else
        day = formatValueText(RDValueType::date, &date, &format).value_or(KTString());
    return day + u"  " + formatValueText(RDValueType::time, &time, &format).value_or(KTString());
}
