#pragma once

#include "export/interface/QPLayoutRecords.h"
#include "plugins/common/ColumnName.h"

#include <chrono>

bool isNumeric(QPFValueType);
bool isText(QPFValueType);
bool isDateOrTime(QPFValueType);

// The value of a field in the current record. It is valid until the next call of a service.
struct FieldValue {
    QPFValueType type = QPFValueType::string;
    const void* bytes = nullptr; // null for a null value
    bool isDuplicate = false; // the report suppresses it because it repeats the last one

    // Each of these is for values of its own types that aren't null.
    double getNumber() const;
    bool getBoolean() const;
    std::u16string_view getText() const { return static_cast<const char16_t*>(bytes); }
    std::optional<std::chrono::year_month_day> getDate() const;
    std::optional<std::chrono::hh_mm_ss<std::chrono::seconds>> getTime() const;

    // Appends it in UTF-8 as programs read it: -1234.5, true, 2024-01-31 18:30:00.
    void appendPlain(std::string&) const;
};

void appendUtf8(std::string&, std::u16string_view);
std::size_t countCharacters(std::string_view utf8);
std::string toUtf8(const char16_t*); // null gives an empty text
