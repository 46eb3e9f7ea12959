/*
 * Builds log lines from a printf-like format, and takes from the settings what is logged and
 * where. loadLoggingOptions sets the category mask last, so when a log is first enabled, its file
 * and options are already in place. writeLogEntry doesn't test the mask; that is left to the
 * caller.
 */
#include "ktlib/module/KTLog.h"

#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"

#include <charconv>

std::u16string getLoggingFolder(std::u16string_view settingsKey)
{
    return plat::readUserThenMachine(settingsKey, u"Folder").value_or(plat::tempFolder());
}

void KTLog::loadLoggingOptions(std::u16string_view settingsKey)
{
    // Only Yes and No count. A missing setting or any other text gives the default.
    auto isSet = [&](std::u16string_view name, bool otherwise) {
        auto text = plat::readUserThenMachine(settingsKey, name);
        return text == u"Yes" || (text != u"No" && otherwise);
    };
    setLoggingDir(getLoggingFolder(settingsKey));
    m_errorsOnly = isSet(u"ErrorsOnly", false);
    m_atStart = isSet(u"AtStart", true);
    m_atEnd = isSet(u"AtEnd", true);
    m_isVerbose = isSet(u"Verbose", false);
    m_categories = isSet(plat::fromUtf8(m_logName), false) ? ~0u : 0;
}

void KTLog::setLoggingDir(std::u16string_view folder)
{
    m_file.setPlace(folder, std::string(m_moduleName) + '-' + m_logName, getHeader());
}

static void appendValue(std::string& line, char form, const KTLogValue& value)
{
    // The value's own type decides, so a text under %d is still written as text. The form only
    // picks the base of numbers.
    if (auto text = std::get_if<std::u16string_view>(&value)) {
        line += plat::toUtf8(plat::cleanLogText(*text));
        return;
    }
    char digits[32];
    // Numbers stay signed in base 16 too: -255 gives "-ff".
    auto end = std::to_chars(digits, std::end(digits), std::get<std::int64_t>(value), form == 'x' ? 16 : 10).ptr;
    line.append(digits, end);
}

void KTLog::writeLogEntry(std::initializer_list<KTLogValue> values)
{
    std::string line;
    auto value = values.begin();
    for (const char* c = m_isVerbose ? getVerboseLineFormat() : getLineFormat(); *c; ++c) {
        if (*c != '%') {
            line += *c;
            continue;
        }
        // Skips the l of forms such as %ld, so that c stops at the form's letter. Flags and widths
        // are not parsed, and a format must not end in a bare %.
        do
            ++c;
        while (*c == 'l');
        // A placeholder without a value is left out, and surplus values are ignored.
        if (value != values.end())
            appendValue(line, *c, *value++);
    }
    m_file.write(line);
}
