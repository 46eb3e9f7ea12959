/*
 * Cleans secrets out of log texts and writes to the system log or to a file of this process. Texts
 * for the system log pass through cleanLogText; LogFile writes its lines as they come, so its
 * callers must clean them. LogFile opens its file at the first write and starts a new one when the
 * old is removed or too large. Until setPlace has given a path, nothing is written.
 */
#include "platform/system/Log.h"

#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

namespace plat {

static constexpr std::u16string_view hidden = u"***";

static bool isWordUnit(char16_t unit) { return isLetter(unit) || isDigit(unit) || unit == u'_' || unit == u'-'; }

static bool isBlankOrQuote(char16_t unit) { return unit == u' ' || unit == u'"' || unit == u'\''; }

// Whether the word that ends before the position (quotes and blanks may follow it) names a secret.
static bool followsSecretName(std::u16string_view text, std::size_t position)
{
    // In `"Password" = x` the position is that of "=", and stepping back over blanks and quotes
    // leads to the word Password.
    std::size_t end = position;
    while (end > 0 && isBlankOrQuote(text[end - 1]))
        --end;
    std::size_t start = end;
    while (start > 0 && isWordUnit(text[start - 1]))
        --start;
    std::u16string word = toLower(text.substr(start, end - start));
    constexpr std::array names {u"password", u"passwd", u"pwd", u"passphrase", u"passcode", u"secret"};
    // A part of the word is enough, so db_password and pwd2 count as well.
    return std::ranges::any_of(names, [&](const char16_t* name) { return word.find(name) != word.npos; });
}

// Where the value that begins there ends: behind its closing quote, in which a doubled one is part of the value, or
// at the next ";". Anything else may be part of a password.
static std::size_t endOfValue(std::u16string_view text, std::size_t start)
{
    if (start < text.size() && (text[start] == u'"' || text[start] == u'\'' || text[start] == u'{')) {
        const char16_t close = text[start] == u'{' ? u'}' : text[start];
        for (std::size_t i = start + 1; i < text.size(); ++i) {
            if (text[i] != close)
                continue;
            // In `"a""b";` the doubled quote is skipped as a pair, and the value ends behind the
            // last quote. Without a closing quote it takes the rest of the text.
            if (i + 1 == text.size() || text[i + 1] != close)
                return i + 1;
            ++i;
        }
        return text.size();
    }
    return std::min(text.find(u';', start), text.size());
}

std::u16string cleanLogText(std::u16string_view text)
{
    std::u16string clean;
    clean.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        const char16_t unit = text[i++];
        clean += isControl(unit) ? u' ' : unit;

        if ((unit == u'=' || unit == u':') && followsSecretName(text, i - 1)) {
            while (i < text.size() && text[i] == u' ')
                clean += text[i++];
            const std::size_t end = endOfValue(text, i);
            // An empty value, as in "PWD=;", gets no stars.
            if (end > i)
                clean += hidden;
            i = end;
        } else if (clean.ends_with(u"://")) {
            const std::u16string_view server = text.substr(i, text.find_first_of(u"/ \t\r\n", i) - i);
            const std::size_t at = server.rfind(u'@');
            const std::size_t colon = server.find(u':');
            if (at != server.npos && colon < at) {
                clean.append(server.substr(0, colon + 1)).append(hidden);
                i += at;
            }
        }
    }
    return clean;
}

static std::mutex sourceLock;

// Callers must hold sourceLock while they use the reference.
static std::string& logSource()
{
    static std::string source = "mobelux";
    return source;
}

void setSystemLogSource(std::u16string_view source)
{
    const std::lock_guard lock(sourceLock);
    logSource() = toUtf8(source);
}

void writeSystemLog(LogLevel level, std::u16string_view text)
{
    const int priority = level == LogLevel::error ? LOG_ERR : level == LogLevel::warning ? LOG_WARNING : LOG_INFO;
    // Done before locking, so other threads wait only for the output.
    const std::string line = toUtf8(cleanLogText(text));
    const std::lock_guard lock(sourceLock);
    // openlog() would put our source before the texts of the host too.
    syslog(LOG_USER | priority, "%s: %s", logSource().c_str(), line.c_str());
}

void LogFile::setPlace(std::u16string_view folder, std::string_view name, std::string_view header)
{
    // Must come before the lock below, since close takes the same mutex, which can't be locked
    // twice by one thread.
    close();
    const std::lock_guard lock(m_lock);
    m_path = toUtf8(appendToPath(folder, fromUtf8(name))) + '-' + std::to_string(getpid()) + ".log";
    m_header = header;
}

// The caller holds m_lock.
bool LogFile::open()
{
    if (m_descriptor >= 0)
        return true;
    // The folder may be open to all, so nobody's link is followed, and nobody else reads the file.
    m_descriptor = ::open(m_path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
    struct stat status { };
    if (m_descriptor < 0 || fstat(m_descriptor, &status) != 0)
        return false;
    // An existing file is continued: its size counts towards the limit, and it gets no second
    // header.
    m_size = static_cast<std::size_t>(status.st_size);
    return true;
}

void LogFile::write(std::string_view wholeLines)
{
    constexpr std::size_t largest = 16 << 20;

    const std::lock_guard lock(m_lock);
    if (!open())
        return;
    // Writing to a deleted file would still succeed, but the lines would vanish with it.
    const bool isRemoved = access(m_path.c_str(), F_OK) != 0; // as old files in /tmp are
    // The size is tested before writing, so a file may exceed 16 MiB by its last write.
    if (isRemoved || m_size > largest) {
        if (!isRemoved)
            rename(m_path.c_str(), (m_path + ".old").c_str());
        ::close(std::exchange(m_descriptor, -1));
        if (!open())
            return;
    }
    // Header and lines go out in one call. If it fails, m_size stays 0 and the next write tries
    // the header again.
    std::string text = m_size == 0 ? m_header : std::string();
    text += wholeLines;
    if (::write(m_descriptor, text.data(), text.size()) > 0)
        m_size += text.size();
}

void LogFile::close()
{
    const std::lock_guard lock(m_lock);
    if (m_descriptor >= 0)
        ::close(std::exchange(m_descriptor, -1));
}

} // namespace plat
