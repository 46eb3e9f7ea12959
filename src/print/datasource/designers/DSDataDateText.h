#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"

enum class DSSeconds { hidden, shown };

// Returns the text that says when a report's data was read, such as "Today  14:05".
KTString formatDataDateTime(KTDate, KTTime, DSSeconds);
