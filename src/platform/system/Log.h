#pragma once

namespace plat {

// Makes a text fit for a log by putting it on one line and removing passwords. These are recognised by a preceding
// keyword ("PWD=…;", "password: …") or by their position in a URL ("https://name:…@server").
std::u16string cleanLogText(std::u16string_view text);

// The system log. Each text is cleaned and prefixed with the source.
enum class LogLevel { error, warning, information };
void setSystemLogSource(std::u16string_view source);
void writeSystemLog(LogLevel, std::u16string_view text);

// A log file of this process. Lines from different threads are never mixed. When the file has grown large it is renamed
// to NAME.old, replacing the previous one, and a new file is started.
class LogFile {
public:
    // The file is NAME-PROCESS.log in the folder, which must exist. Each file starts with the header.
    void setPlace(std::u16string_view folder, std::string_view name, std::string_view header);
    // Writes UTF-8 unchanged. Write errors are ignored, because logging must never stop the work.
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
