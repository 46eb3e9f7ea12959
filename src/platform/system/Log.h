#pragma once

#include <mutex>
#include <string>
#include <string_view>

namespace plat {

// The text as it may stand in a log: on one line, and without passwords. Those are known by what stands before them
// ("PWD=…;", "password: …") or by their place in an address ("https://name:…@server").
std::u16string cleanLogText(std::u16string_view text);

// The system's log. Texts are cleaned; the source stands before each.
enum class LogLevel { error, warning, information };
void setSystemLogSource(std::u16string_view source);
void writeSystemLog(LogLevel, std::u16string_view text);

// A log file of this process. Its lines stay whole whichever threads write them. When it has grown large it becomes
// NAME.old, in place of the one before, and a new one begins.
class LogFile {
public:
    // The file is NAME-PROCESS.log in the folder, which must exist. The header stands first in each.
    void setPlace(std::u16string_view folder, std::string_view name, std::string_view header);
    // UTF-8, as it stands. What can't be written is lost: a log never stops the work.
    void write(std::string_view wholeLines);
    void close(); // The next write opens it again.

private:
    bool open();

    std::mutex m_lock;
    std::string m_path;
    std::string m_header;
    int m_descriptor = -1;
    std::size_t m_size = 0;
};

} // namespace plat
