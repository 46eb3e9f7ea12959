/*
 * Reads and writes settings in text files, one for the user and one for the machine. A call goes
 * from the root to the current Location, from there to a StoredSettings, and ends in a
 * SettingsFile, the parsed lines with an index. Readers get a shared, constant SettingsFile, which
 * is replaced and never altered, so they can use it without a lock. A change reads the file anew
 * under a lock between processes, alters that copy and replaces the file. Between
 * beginSettingsCall and endSettingsCall a thread looks at each file on the disk at most once.
 */
#include "platform/files/Settings.h"

#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/files/FileIdentity.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <sys/file.h>

#include <cerrno>
#include <charconv>
#include <cstdlib>

namespace plat {

static std::u16string_view trimmed(std::u16string_view text) { return trim(text, u" \t\r"); }

// A line break would end the line early, and half of a surrogate pair has no UTF-8 form of its
// own.
static bool needsEscape(char16_t unit) { return unit < u' ' || isSurrogate(unit); }

// A text that a line can't hold literally is written in quotes, in which \uXXXX is a unit. Names also may not hold
// "=" or begin like another kind of line.
static std::u16string encode(std::u16string_view text, bool isName)
{
    // decode trims and takes off outer quotes, so a text with blanks at its ends or a quote in
    // front would not come back the same without quotes of its own.
    const bool plain = trimmed(text) == text && !text.starts_with(u'"') && std::ranges::none_of(text, needsEscape)
        && !(isName && (text.find(u'=') != text.npos || text.find_first_of(u";#[") == 0));
    if (plain)
        return std::u16string(text);
    std::u16string result = u"\"";
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        if (needsEscape(unit) || (isName && unit == u'=') || text.substr(i, 2) == u"\\u") {
            result += u"\\u";
            appendHex(result, unit, 4);
        } else {
            result += unit;
        }
    }
    return result += u'"';
}

static std::u16string decode(std::u16string_view text)
{
    text = trimmed(text);
    // A single quote mark is both front and back, hence the check of the size.
    if (text.size() < 2 || text.front() != u'"' || text.back() != u'"')
        return std::u16string(text);
    text = text.substr(1, text.size() - 2);
    std::u16string result;
    while (!text.empty()) {
        std::string digits = text.starts_with(u"\\u") ? toUtf8(text.substr(2, 4)) : "";
        std::uint16_t unit = 0;
        if (digits.size() == 4
            && std::from_chars(digits.data(), digits.data() + 4, unit, 16).ptr == digits.data() + 4) {
            result += static_cast<char16_t>(unit);
            text.remove_prefix(6);
        } else {
            result += text.front();
            text.remove_prefix(1);
        }
    }
    return result;
}

namespace {

// The lines of one file. Comments and the order of lines survive when it is written anew.
class SettingsFile {
public:
    SettingsFile() = default;
    explicit SettingsFile(std::string_view bytes);
    std::string toBytes() const;

    struct Line {
        enum Kind { section, value, other } kind;
        // Comments and blank lines carry it, too, so removeTree takes them along with their
        // section.
        std::u16string key; // the section that it begins or belongs to
        std::u16string name;
        std::u16string text; // of `other`: the line as it is
    };
    const std::vector<Line>& getLines() const { return m_lines; }

    const Line* find(std::u16string_view key, std::u16string_view name) const;
    void createKey(std::u16string_view key);
    void set(std::u16string_view key, std::u16string_view name, std::u16string_view text);
    void removeTree(std::u16string_view key);

private:
    void index();

    std::vector<Line> m_lines;
    // Holds positions in m_lines, so index must run after lines are inserted or erased.
    std::unordered_map<std::u16string, std::size_t> m_values; // the first of a name counts
};

} // namespace

// Upper case makes the lookup ignore letter case. The line break between the parts keeps "ab" and
// "c" apart from "a" and "bc".
static std::u16string indexKey(std::u16string_view key, std::u16string_view name)
{
    std::u16string result = toUpper(key);
    result += u'\n';
    return result += toUpper(name);
}

SettingsFile::SettingsFile(std::string_view bytes)
{
    // A byte order mark would otherwise stick to the first line and hide a "[" there.
    if (bytes.starts_with("\xEF\xBB\xBF"))
        bytes.remove_prefix(3);
    const std::u16string text = fromUtf8(bytes);
    std::u16string key;
    for (std::u16string_view rest = text; !rest.empty();) {
        const std::size_t end = std::min(rest.find(u'\n'), rest.size());
        const std::u16string_view line = trimmed(rest.substr(0, end));
        // The last line may lack its line break; then end + 1 would pass the end of the text.
        rest.remove_prefix(std::min(end + 1, rest.size()));

        const std::size_t equals = line.find(u'=');
        // Comes before the test for "=", so "[a=b]" is a section. Lines in front of the first
        // section belong to the empty key.
        if (line.starts_with(u'[') && line.ends_with(u']')) {
            key = decode(line.substr(1, line.size() - 2));
            m_lines.push_back({Line::section, key, {}, {}});
        } else if (equals != line.npos && !line.starts_with(u';') && !line.starts_with(u'#')) {
            // The first "=" divides the line, so the text may contain more of them; encode escapes
            // those in a name.
            m_lines.push_back({Line::value, key, decode(line.substr(0, equals)), decode(line.substr(equals + 1))});
        } else {
            m_lines.push_back({Line::other, key, {}, std::u16string(line)});
        }
    }
    index();
}

std::string SettingsFile::toBytes() const
{
    std::u16string text;
    for (const Line& line : m_lines) {
        switch (line.kind) {
        case Line::section:
            text += u'[' + encode(line.key, false) + u']';
            break;
        case Line::value:
            text += encode(line.name, true) + u" = " + encode(line.text, false);
            break;
        case Line::other:
            text += line.text;
            break;
        }
        text += u'\n';
    }
    return toUtf8(text);
}

void SettingsFile::index()
{
    m_values.clear();
    for (std::size_t i = 0; i < m_lines.size(); ++i) {
        // emplace leaves an existing entry alone, which makes the first line of a name count.
        if (m_lines[i].kind == Line::value)
            m_values.emplace(indexKey(m_lines[i].key, m_lines[i].name), i);
    }
}

const SettingsFile::Line* SettingsFile::find(std::u16string_view key, std::u16string_view name) const
{
    if (m_values.empty()) // as where nothing was set up
        return nullptr;
    auto found = m_values.find(indexKey(key, name));
    return found == m_values.end() ? nullptr : &m_lines[found->second];
}

void SettingsFile::createKey(std::u16string_view key)
{
    // A line of any kind will do, so a key that is there in another letter case isn't begun a
    // second time.
    if (std::ranges::any_of(m_lines, [&](const Line& line) { return equalsIgnoreCase(line.key, key); }))
        return;
    // The blank line gets the key of the section before it and so disappears together with that
    // one.
    if (!m_lines.empty())
        m_lines.push_back({Line::other, m_lines.back().key, {}, {}});
    m_lines.push_back({Line::section, std::u16string(key), {}, {}});
}

void SettingsFile::set(std::u16string_view key, std::u16string_view name, std::u16string_view text)
{
    if (const Line* line = find(key, name)) {
        // find returns a pointer to a constant line, so its position leads to the one that can be
        // changed. Key, name and position stay the same, and the index remains valid.
        m_lines[static_cast<std::size_t>(line - m_lines.data())].text = text;
        return;
    }
    createKey(key);
    // Behind the last value of the section, in front of the blank lines that end it.
    auto last = std::find_if(m_lines.rbegin(), m_lines.rend(),
        [&](const Line& line) { return line.kind != Line::other && equalsIgnoreCase(line.key, key); });
    // base() is the place behind the line found: with [A], x = 1, a blank line and [B], a new y of
    // A goes to position 2. If only comments stand before the first section, nothing is found for
    // the empty key and the value goes to the top.
    m_lines.insert(last.base(), {Line::value, std::u16string(key), std::u16string(name), std::u16string(text)});
    index();
}

// Whether the key is the other one or one of its descendants.
static bool isWithin(std::u16string_view key, std::u16string_view ancestor)
{
    // "Soft\A" contains "Soft\A\B" but not "Soft\AB", where the next unit is no "\". The empty key
    // contains all others.
    return equalsIgnoreCase(key.substr(0, ancestor.size()), ancestor)
        && (key.size() == ancestor.size() || ancestor.empty() || key[ancestor.size()] == u'\\');
}

void SettingsFile::removeTree(std::u16string_view key)
{
    std::erase_if(m_lines, [&](const Line& line) { return isWithin(line.key, key); });
    index();
}

namespace {

// A settings file on the disk, read again when it has changed.
class StoredSettings {
public:
    explicit StoredSettings(std::u16string path)
        : m_path(std::move(path))
        , m_nativePath(toUtf8(m_path))
    {
    }

    std::shared_ptr<const SettingsFile> get();
    template <typename Change>
    FileError change(Change);
    const std::u16string& getPath() const { return m_path; }

private:
    FileError read(SettingsFile& file) const; // a missing one is empty

    const std::u16string m_path; // empty: there is no place for it
    const std::string m_nativePath;
    std::mutex m_lock; // guards the rest
    // What m_content was read from. All 0 at first, which equals the identity of a missing file,
    // so the empty content then stands without any reading.
    FileIdentity m_identity;
    std::shared_ptr<const SettingsFile> m_content = std::make_shared<SettingsFile>();
    // The number from `steps` of the latest look at the disk that was completed.
    std::uint64_t m_lastLook = 0;
};

struct Location {
    Location(std::u16string userPath, std::u16string machinePath)
        : user(std::move(userPath))
        , machine(std::move(machinePath))
    {
    }

    StoredSettings user;
    StoredSettings machine;
};

} // namespace

FileError StoredSettings::read(SettingsFile& file) const
{
    std::string bytes;
    FileError error = readFile(m_path, bytes);
    // A missing file leaves `bytes` empty and gives no lines, so the first change can create it.
    // Other failures leave `file` untouched.
    if (error.failed() && error.cause != FileCause::notFound)
        return error;
    file = SettingsFile(bytes);
    return {};
}

static std::atomic<std::uint64_t> steps = 0; // counts host calls and checks of the files, to tell their order
static thread_local std::uint64_t callStart = 0; // the counter when the current host call began; 0 outside a call

void beginSettingsCall() { callStart = ++steps; }
void endSettingsCall() { callStart = 0; }

std::shared_ptr<const SettingsFile> StoredSettings::get()
{
    std::unique_lock lock(m_lock);
    // If the call began at 5 and the file was looked at under 6, the content is used again. The
    // next call begins at 7 and looks anew. Outside a call callStart is 0 and the disk is asked
    // each time.
    if (callStart > 0 && m_lastLook > callStart)
        return m_content;
    lock.unlock(); // Other threads needn't wait while the system looks for the file.
    // Numbered before the look: a host call that begins meanwhile gets a higher number and makes
    // its own.
    const std::uint64_t look = ++steps;
    // The identity is taken first: a change while the file is read shows up at the next call.
    const FileIdentity identity = FileIdentity::of(m_nativePath);
    lock.lock();
    // A file that has vanished has the identity 0 and is read as an empty one, so its old values
    // go away.
    if (identity != m_identity) {
        // One that can't be read at this moment is tried again at the next call.
        if (SettingsFile file; !read(file).failed()) {
            m_content = std::make_shared<SettingsFile>(std::move(file));
            m_identity = identity;
        }
    }
    m_lastLook = std::max(m_lastLook, look); // only set if nothing has thrown
    return m_content;
}

template <typename Change>
FileError StoredSettings::change(Change change)
{
    // Happens for the user's file when there is no configuration folder.
    if (m_path.empty())
        return {FileCause::badPath};
    if (FileError error = createFolders(splitPath(m_path).folder); error.failed())
        return error;
    // Writers of all processes take turns on a file of its own, because the settings file itself is replaced.
    File turn;
    // The lock has to come before reading. If two processes both read the old file first, the
    // second to write would drop the value of the other.
    if (FileError error = turn.open(m_path + u".lock", access::readWrite | access::create); error.failed())
        return error;
    // A signal can interrupt the wait, which then starts again.
    while (flock(turn.getDescriptor(), LOCK_EX) < 0 && errno == EINTR) { }

    // What can't be read must not be replaced by the one new value.
    SettingsFile file;
    if (FileError error = read(file); error.failed())
        return error;
    change(file);
    if (FileError error = replaceFile(m_path, file.toBytes()); error.failed())
        return error;
    // Two quick changes may leave a file that looks like the one before them.
    const std::scoped_lock lock(m_lock);
    m_identity = {};
    // Later reads in the same host call may not look at the disk any more, so they must find the
    // change here.
    m_content = std::make_shared<SettingsFile>(std::move(file));
    return {};
}

static std::u16string environment(const char* variable, std::u16string_view fallback)
{
    const char* value = std::getenv(variable);
    return value && *value ? fromUtf8(value) : std::u16string(fallback);
}

// MOBELUX_SETTINGS names one folder for both files and overrides the rest. Otherwise the name is
// like "mobelux/settings.ini", below the user's configuration folder and below one of the folders
// in XDG_CONFIG_DIRS.
static std::shared_ptr<Location> locate(std::u16string_view product, std::u16string_view profile)
{
    if (const std::u16string folder = environment("MOBELUX_SETTINGS", u""); !folder.empty())
        return std::make_shared<Location>(appendToPath(folder, u"user.ini"), appendToPath(folder, u"machine.ini"));

    const std::u16string name = appendToPath(product, profile) + u".ini";
    std::u16string user = configurationFolder();
    if (!user.empty())
        user = appendToPath(user, name);

    std::u16string machine;
    const std::u16string folders = environment("XDG_CONFIG_DIRS", u"/etc/xdg");
    for (std::u16string_view rest = folders; !rest.empty();) {
        const std::size_t end = std::min(rest.find(u':'), rest.size());
        const std::u16string candidate = appendToPath(rest.substr(0, end), name);
        rest.remove_prefix(std::min(end + 1, rest.size()));
        // The first folder with the file wins; if none has it, the first folder stays. For
        // "/etc/a:/etc/b" with the file in b alone, the result is in b.
        if (machine.empty() || (!fileExists(machine) && fileExists(candidate)))
            machine = candidate;
    }
    return std::make_shared<Location>(user, machine);
}

static std::mutex locationLock;
static std::shared_ptr<Location> currentLocation; // guarded by locationLock

void setSettingsLocation(std::u16string_view product, std::u16string_view profile)
{
    // Looks at the disk before taking the lock. Whoever still holds the old location keeps it
    // alive until done.
    const std::shared_ptr<Location> location = locate(product, profile);
    const std::scoped_lock lock(locationLock);
    currentLocation = location;
}

// Sets up the default location at the first use, unless setSettingsLocation came before.
static std::shared_ptr<Location> getLocation()
{
    const std::scoped_lock lock(locationLock);
    if (!currentLocation)
        currentLocation = locate(u"mobelux", u"settings");
    return currentLocation;
}

std::u16string getUserSettingsFolder() { return splitPath(getLocation()->user.getPath()).folder; }

// The files that a root is read from, the first one first.
static std::vector<std::shared_ptr<const SettingsFile>> filesOf(SettingsRoot root)
{
    const std::shared_ptr<Location> location = getLocation();
    switch (root) {
    case SettingsRoot::user:
        return {location->user.get()};
    case SettingsRoot::machine:
        return {location->machine.get()};
    case SettingsRoot::classes:
        return {location->user.get(), location->machine.get()};
    }
    return {};
}

// "\Soft\A\" becomes "Soft\A", and for classes "Classes\Soft\A", so classes share the files with
// the other keys under a section of their own.
static std::u16string sectionOf(SettingsRoot root, std::u16string_view key)
{
    while (key.starts_with(u'\\'))
        key.remove_prefix(1);
    while (key.ends_with(u'\\'))
        key.remove_suffix(1);
    if (root != SettingsRoot::classes)
        return std::u16string(key);
    return key.empty() ? u"Classes" : u"Classes\\" + std::u16string(key);
}

template <typename Change>
static FileError changeSettings(SettingsRoot root, Change change)
{
    const std::shared_ptr<Location> location = getLocation();
    // Classes are read from both files but changed in the user's alone. After a removal there, a
    // value from the machine's file shows again.
    return (root == SettingsRoot::machine ? location->machine : location->user).change(change);
}

std::optional<std::u16string> readSetting(SettingsRoot root, std::u16string_view key, std::u16string_view name)
{
    const std::u16string section = sectionOf(root, key);
    for (const auto& file : filesOf(root)) {
        if (const SettingsFile::Line* line = file->find(section, name))
            return line->text;
    }
    return std::nullopt;
}

FileError writeSetting(SettingsRoot root, std::u16string_view key, std::u16string_view name, std::u16string_view text)
{
    return changeSettings(root, [&](SettingsFile& file) { file.set(sectionOf(root, key), name, text); });
}

FileError removeSettingsTree(SettingsRoot root, std::u16string_view key)
{
    return changeSettings(root, [&](SettingsFile& file) { file.removeTree(sectionOf(root, key)); });
}

// A key exists if a line belongs to it or to a descendant: "[Soft\A\B]" alone makes "Soft\A"
// exist, too.
bool settingsKeyExists(SettingsRoot root, std::u16string_view key)
{
    std::u16string section = sectionOf(root, key);
    return std::ranges::any_of(filesOf(root), [&](const auto& file) {
        return std::ranges::any_of(file->getLines(), [&](const auto& line) { return isWithin(line.key, section); });
    });
}

std::optional<std::u16string> readUserThenMachine(
    std::u16string_view key, std::u16string_view name, std::size_t capacity)
{
    for (const SettingsRoot root : {SettingsRoot::user, SettingsRoot::machine}) {
        std::optional<std::u16string> text = readSetting(root, key, name);
        // The size must stay below the capacity, so with 4 "abc" fits and "abcd" doesn't. A user's
        // text that is too long gives way to the machine's.
        if (text && text->size() < capacity)
            return text;
    }
    return std::nullopt;
}

// The whole text must be a number in range: "-5" gives -5, while "", "12x", "+5" and "2147483648"
// give nothing.
std::optional<std::int32_t> settingToInt(std::u16string_view text)
{
    std::string digits = toUtf8(text);
    std::int32_t value = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error != std::errc() || end != digits.data() + digits.size())
        return std::nullopt;
    return value;
}

std::u16string getProfileText(std::u16string_view section, std::u16string_view name, std::u16string_view fallback)
{
    return readUserThenMachine(section, name).value_or(std::u16string(fallback));
}

std::int32_t getProfileInt(std::u16string_view section, std::u16string_view name, std::int32_t fallback)
{
    // Doesn't use readUserThenMachine, because a user's text that is no number must not hide a
    // valid one of the machine.
    for (const SettingsRoot root : {SettingsRoot::user, SettingsRoot::machine}) {
        std::optional<std::u16string> text = readSetting(root, section, name);
        if (std::optional<std::int32_t> value = text ? settingToInt(*text) : std::nullopt)
            return *value;
    }
    return fallback;
}

FileError putProfileText(std::u16string_view section, std::u16string_view name, std::u16string_view text)
{
    return writeSetting(SettingsRoot::user, section, name, text);
}

FileError putProfileInt(std::u16string_view section, std::u16string_view name, std::int32_t value)
{
    // Written as decimal digits, the form that settingToInt accepts.
    return putProfileText(section, name, fromUtf8(std::to_string(value)));
}

} // namespace plat
