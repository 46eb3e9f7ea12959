#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// All the dialogs that the engine shows. Without a display each one returns its unattended answer, which is the one
// that loses no data and starts no long operation.
namespace plat {

struct IUnknown;

// A window of the host, 0 for none.
using WindowNumber = std::uint32_t;

// Hosts and callers rely on these values.
enum class Buttons : std::uint32_t { ok = 0, yesNoCancel = 3, yesNo = 4 };
enum class Icon : std::uint32_t { none = 0, stop = 0x10, question = 0x20, warning = 0x30 };
enum class Answer : std::uint32_t { ok = 1, cancel = 2, yes = 6, no = 7 };

struct MessageBox {
    std::u16string title;
    std::u16string text;
    Buttons buttons = Buttons::ok;
    Icon icon = Icon::none;
    Answer unattended = Answer::ok; // No answer is safe for every question, so each caller chooses one.
};

struct PrinterChoice {
    std::u16string name; // empty: no printer, pages are made for the screen
    std::vector<std::byte> deviceMode; // in its stored form
};

struct PageRange {
    std::uint32_t first = 1;
    std::uint32_t last = 1;
};

struct PrintChoice {
    PrinterChoice printer;
    std::vector<PageRange> pages; // up to 50 ranges; empty means all pages
    std::uint32_t currentPage = 0; // 0: that choice isn't offered
    std::uint16_t copies = 1;
    bool collate = false;
    bool applyOnly = false; // keep the choices, but don't print
};

struct PageSetup {
    PrinterChoice printer;
    std::int32_t paperWidth = 0; // all lengths in twips
    std::int32_t paperHeight = 0;
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;
    bool adjustMargins = false; // to the printer, whenever another one is chosen
    bool canChangeMargins = true;
};

struct ExportChoice {
    struct Entry {
        std::u16string name;
        std::u16string description;
        bool needsDisk = false; // a format that can only be written to the disk destination
    };
    std::vector<Entry> formats; // sorted by name, as they are shown
    std::vector<Entry> destinations;
    std::size_t diskDestination = 0;
    std::size_t format = 0; // the initial selection, and afterwards the user's
    std::size_t destination = 0;
};

// Report fields that lost their table, and the fields of the table that takes its place.
struct FieldMapping {
    std::u16string reportTable;
    std::u16string connection;
    std::u16string databaseTable;
    std::vector<std::u16string> reportFields;
    std::vector<std::u16string> databaseFields;
    bool matchType = true;
    std::function<bool(std::size_t reportField, std::size_t databaseField, bool matchType)> fits;
    std::vector<std::pair<std::size_t, std::size_t>> pairs; // initially the pairs that were matched automatically
};

// An HTML page whose scripts submit the entered values as named fields.
struct PromptPage {
    std::u16string html;
    std::u16string okFunction; // functions of the page that the buttons call; empty: they close the window
    std::u16string cancelFunction;
};
using PromptFields = std::vector<std::pair<std::u16string, std::u16string>>;

struct Prompt {
    std::u16string title;
    PromptPage firstPage;
    std::function<std::optional<PromptPage>(const PromptFields&)> submit; // returns the next page, or nothing to close
};

// The options of an export format or destination, as its plug-in describes them.
struct OptionForm {
    struct Field {
        enum class Kind { flag, number, choice, character, text, longText, password, fileToSave };

        Kind kind = Kind::text;
        std::u16string label; // "&" marks the access key
        std::uint32_t number = 0; // the value of a flag (0 or 1), of a number, or the index of a choice
        std::u16string text; // the value of all other kinds
        std::uint32_t most = 0; // the limit of a number
        std::vector<std::u16string> choices;
        bool isRequired = false; // the text must not be empty
        std::optional<bool> neededFlag; // the field counts only while the nearest flag before it has this value
        std::u16string extension; // which a file gets whose name has none, without a point
    };
    std::u16string title; // the name of the format or destination
    std::vector<Field> fields;
};

// Where a cube's data and description are, and who reads them.
struct CubeConnection {
    enum class Source { dataFile, odbc };

    Source source = Source::dataFile;
    std::u16string dataSource; // the path of the file, or the name of the ODBC source
    std::u16string descriptionFile;
    std::u16string user;
    std::u16string password;
    std::function<void()> showHelp;
};

// The outcome of editing logon properties. Other values are error codes of the query engine.
enum class LogonAnswer : std::uint32_t { done = 1, cancelled = 2, nothingToShow = 3 };

// A window that stays open during a long operation. Without a display it shows nothing.
class ProgressWindow {
public:
    enum class Kind { exporting, printing };
    enum class Line { status, current, total, percent, page, copy };

    virtual ~ProgressWindow() = default;
    virtual void setText(Line, std::u16string_view) { }
    virtual void setBusy(bool) { }
};

// There is one method for each dialog, and the default implementations return the unattended answers. A result of false
// means that the user cancelled.
class UserInterface {
public:
    virtual ~UserInterface() = default;

    virtual bool isAttended() const { return true; } // false when there is nobody to ask
    virtual bool isWindow(WindowNumber) { return false; }
    virtual WindowNumber activeWindow() { return 0; } // of the calling thread

    virtual Answer showMessage(WindowNumber /*parent*/, const MessageBox& message) { return message.unattended; }
    virtual bool choosePrint(WindowNumber, PrintChoice&) { return false; }
    virtual bool choosePageSetup(WindowNumber, PageSetup&) { return false; }
    virtual bool chooseExport(WindowNumber, ExportChoice&) { return false; }
    virtual bool editOptions(WindowNumber, OptionForm&) { return true; } // keeps the host's options
    virtual bool mapFields(WindowNumber, FieldMapping&) { return true; } // keeps the automatic pairs
    virtual bool answerPrompts(WindowNumber, const Prompt&) { return false; }
    virtual bool editCubeConnection(WindowNumber, CubeConnection&) { return false; }

    // Edits the logon properties of a connection of the query engine, which describes the pages itself. `folder` is the
    // initial folder of file dialogs, and is updated for the next call.
    virtual LogonAnswer editLogonProperties(WindowNumber, IUnknown& /*connection*/, std::u16string& /*folder*/)
    {
        return LogonAnswer::nothingToShow;
    }

    // The cancel function may be called many times, on the thread that pumps. It never closes the window.
    virtual std::unique_ptr<ProgressWindow> showProgress(
        WindowNumber, ProgressWindow::Kind, std::function<void()> /*cancel*/)
    {
        return std::make_unique<ProgressWindow>();
    }
    virtual void showWaitCursor(bool) { }
    virtual void showHelp(std::uint32_t /*topic*/) { }
};

// The functions below are the engine's own. A host calls IModuleServices::setUserInterface.

// Returns the interface that a host or a test has set. Otherwise it returns the engine's dialogs if there is a display,
// and else the unattended interface.
UserInterface& userInterface();
void setUserInterface(UserInterface*); // null restores the default
void setDisplayInterface(UserInterface&); // the engine's dialogs, which live as long as the module
UserInterface& unattendedInterface(); // writes messages to the system log

} // namespace plat
