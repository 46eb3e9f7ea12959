#pragma once

// One element of a dialog, as plain data. A screen draws it; see KTScreen.h. In texts and labels of buttons and
// captions, "&" marks the access key.
struct KTControl {
    enum class Kind {
        // Containers
        column,
        row,
        form, // a line for each child, with the child's label before it
        group, // a form in a frame whose title is the text
        gap, // takes the spare room of a row or column
        // Output
        text, // shown as it is
        caption, // its access key leads to the next control
        heading,
        line,
        stopIcon,
        questionIcon,
        warningIcon,
        pageSample, // shows `sample`
        // Input
        edit,
        password,
        textArea,
        checkBox,
        radioButton, // those of one container exclude each other
        button,
        dropDownList,
        comboBox, // a drop-down list into which the user may also type
        listBox,
        table, // `items` holds the cells row by row
        tree, // the items lie below a chain of nodes, named by `headings`
    };
    enum class Event { changed, clicked, selected, doubleClicked, droppedDown, focused };
    struct Sample {
        std::int32_t width = 0;
        std::int32_t height = 0;
        std::int32_t left = 0; // the margins, in the unit of the size
        std::int32_t top = 0;
        std::int32_t right = 0;
        std::int32_t bottom = 0;
        bool operator==(const Sample&) const = default;
    };
    static constexpr int none = -1;

    Kind kind = Kind::column;
    std::u16string label;
    std::u16string text;
    std::vector<std::u16string> headings;
    std::vector<std::u16string> items;
    int selection = none; // an item, or a row of a table
    Sample sample;
    bool isChecked = false;
    bool isEnabled = true;
    bool isVisible = true;
    bool isReadOnly = false;
    std::function<void(Event)> onEvent;
    // A screen shares them, so a control may be removed while its event is being handled.
    std::vector<std::shared_ptr<KTControl>> children;

    KTControl& add(KTControl child) { return *children.emplace_back(std::make_shared<KTControl>(std::move(child))); }
    KTControl& add(Kind kind, std::u16string text = {}) { return add({.kind = kind, .text = std::move(text)}); }
    KTControl& addButton(std::u16string text, std::function<void()> onClick);
    void on(Event, std::function<void()> handler); // in addition to the handlers that it has
    bool hasSelection() const { return selection != none; }
};

// The controls and the behaviour of a dialog, without a toolkit.
class KTDialog {
public:
    enum class Result { ok, cancel };

    KTDialog() = default;
    KTDialog(const KTDialog&) = delete;
    KTDialog& operator=(const KTDialog&) = delete;
    virtual ~KTDialog() = default;

    std::u16string title;
    KTControl root;
    const KTControl* defaultButton = nullptr;
    const KTControl* nextFocus = nullptr; // the screen moves the focus there and resets this
    int leastWidth = 0; // in characters
    int leastHeight = 0; // in lines
    bool isBusy = false; // shows in the cursor
    std::optional<Result> result; // setting it closes the dialog

    // --- What the user does. The dialog is updated after each of these.
    void type(KTControl&, std::u16string text);
    void select(KTControl&, int item);
    void click(KTControl&);
    void notify(KTControl&, KTControl::Event);
    virtual void onCancel() { result = Result::cancel; } // also for Escape and the close box

    // Brings the controls in line with each other. It is also called before the dialog appears.
    virtual void update() { }
};
