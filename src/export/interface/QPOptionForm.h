#pragma once

#include "export/interface/QPEntries.h"
#include "export/interface/QPOptions.h"

// How a plug-in describes its options to the user: a list of fields, each of which is a member of its option record.
// The engine shows the form and hands the edited record to the plug-in's job.
struct QPFormField {
    enum class Kind : std::uint16_t { flag, number, choice, character, text, longText, password, fileToSave };
    enum class Storage : std::uint16_t { uint16, uint32, float64, text }; // a character is a uint16
    enum class Counts : std::uint16_t { always, whileFlagIsSet, whileFlagIsClear }; // the nearest flag before it

    Kind kind;
    const char16_t* label; // "&" marks the access key
    Storage storage;
    std::uint16_t offset; // in the record
    const char16_t* choices = nullptr; // separated by ";", for the values from 0 on
    std::uint16_t isRequired = 0; // the text must not be empty
    Counts counts = Counts::always;

    template <typename Record, typename Value>
    QPFormField(Kind fieldKind, const char16_t* text, Value Record::*member, const char16_t* choiceNames = nullptr)
        : kind(fieldKind)
        , label(text)
        , storage(std::is_same_v<Value, QPText>       ? Storage::text
                  : std::is_floating_point_v<Value>   ? Storage::float64
                  : sizeof(Value) == sizeof(char16_t) ? Storage::uint16
                                                      : Storage::uint32)
        , choices(choiceNames)
    {
        const Record record;
        offset = static_cast<std::uint16_t>(
            reinterpret_cast<const char*>(&(record.*member)) - reinterpret_cast<const char*>(&record));
    }

    QPFormField required() const
    {
        QPFormField field = *this;
        field.isRequired = 1;
        return field;
    }
    QPFormField when(Counts condition) const
    {
        QPFormField field = *this;
        field.counts = condition;
        return field;
    }
};

struct QPOptionForm {
    const char16_t* description = nullptr; // of a format; a destination has its own in its entry
    const QPFormField* fields = nullptr;
    std::uint16_t fieldCount = 0;
    const char16_t* extension = nullptr; // of a format's files, without a point

    explicit QPOptionForm(
        const char16_t* text, std::span<const QPFormField> list = {}, const char16_t* extensionOfFiles = nullptr)
        : description(text)
        , fields(list.data())
        , fieldCount(static_cast<std::uint16_t>(list.size()))
        , extension(extensionOfFiles)
    {
    }
};

// --- Fields that several formats have

template <typename Record>
inline const QPFormField qpPageRangeFields[] = {
    {QPFormField::Kind::flag, u"&Only a range of pages", &Record::usesRange},
    QPFormField(QPFormField::Kind::number, u"&First page", &Record::firstPage)
        .when(QPFormField::Counts::whileFlagIsSet),
    QPFormField(QPFormField::Kind::number, u"&Last page", &Record::lastPage).when(QPFormField::Counts::whileFlagIsSet),
};

template <typename Record>
inline const QPFormField qpNumberAndDateFields[] = {
    {QPFormField::Kind::flag, u"Same &number formats as in the report", &Record::useReportNumberFormat},
    {QPFormField::Kind::flag, u"Same &date formats as in the report", &Record::useReportDateFormat},
};
