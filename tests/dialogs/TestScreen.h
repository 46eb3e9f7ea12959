/*
 * Stands in for the screen and the person in front of it, so that dialogs run in tests without a
 * display. While a TestScreen lives, it is the engine's user interface; a dialog that runs takes
 * the next script from a queue and passes it a User, who finds controls by name and works them.
 * Scripts left over, dialogs without a script and dialogs left open make the test fail.
 */
#pragma once

#include "dialogs/ui/DialogUserInterface.h"
#include "ktlib/base/KTString.h"

#include <deque>

// The person in front of one dialog. Controls are named by their label or text without "&".
class User {
public:
    explicit User(KTDialog& shown)
        : dialog(shown)
    {
    }

    KTDialog& dialog;

    // Searches level by level from the root, so the first match is the one nearest to it.
    std::vector<KTControl*> all(const std::function<bool(const KTControl&)>& matches) const
    {
        std::vector<KTControl*> found;
        std::deque<KTControl*> waiting {&dialog.root};
        for (; !waiting.empty(); waiting.pop_front()) {
            if (matches(*waiting.front()))
                found.push_back(waiting.front());
            for (const auto& child : waiting.front()->children)
                waiting.push_back(child.get());
        }
        return found;
    }
    std::vector<KTControl*> all(KTControl::Kind kind) const
    {
        return all([kind](const KTControl& control) { return control.kind == kind; });
    }
    // A label takes precedence over the text. Headings are passed over, as a page's title may
    // equal a control's name. A row bears the label for its first child, so that child is
    // returned.
    KTControl& operator[](std::u16string_view name) const
    {
        const auto found = all([name](const KTControl& control) {
            std::u16string text = control.label.empty() ? control.text : control.label;
            std::erase(text, u'&');
            return text == name && control.kind != KTControl::Kind::heading;
        });
        if (found.empty())
            throw std::runtime_error("no control " + KTString(name).toUtf8());
        return found[0]->kind == KTControl::Kind::row ? *found[0]->children[0] : *found[0];
    }

    void click(std::u16string_view name) const { dialog.click((*this)[name]); }
    void type(std::u16string_view name, std::u16string text) const { dialog.type((*this)[name], std::move(text)); }
    void pick(KTControl& list, std::u16string_view item) const
    {
        const auto found = std::ranges::find(list.items, item);
        // The assertion leaves only this method; the script goes on after the failure.
        ASSERT_NE(found, list.items.end()) << KTString(item).toUtf8();
        dialog.select(list, static_cast<int>(found - list.items.begin()));
    }
    void pick(std::u16string_view name, std::u16string_view item) const { pick((*this)[name], item); }
};

// Joins the items with spaces and marks the selected one: A and B with selection 1 give "A B*".
inline std::string itemsOf(const KTControl& list)
{
    std::string text;
    for (int index = 0; const std::u16string& item : list.items) {
        text += (index ? " " : "") + KTString(item).toUtf8() + (index == list.selection ? "*" : "");
        ++index;
    }
    return text;
}

// Answers the engine's dialogs while it lives. Each dialog that appears takes the next script.
class TestScreen final : public KTScreen {
public:
    using Script = std::function<void(const User&)>;

    TestScreen() { plat::setUserInterface(&dialogs); }
    ~TestScreen() override
    {
        // The engine must let go of the dialogs before this member is destroyed.
        plat::setUserInterface(nullptr);
        EXPECT_TRUE(scripts.empty()) << "a dialog didn't appear";
    }

    void run(plat::WindowNumber, KTDialog& dialog) override
    {
        if (scripts.empty()) {
            ADD_FAILURE() << "unexpected dialog " << KTString(dialog.title).toUtf8();
            // Cancelling lets the engine's call return, so the test fails instead of hanging.
            return dialog.onCancel();
        }
        const Script script = std::move(scripts.front());
        // The script leaves the queue before it runs, because it may open another dialog, which
        // then takes the next one.
        scripts.pop_front();
        script(User(dialog));
        EXPECT_TRUE(dialog.result) << "still open: " << KTString(dialog.title).toUtf8();
    }
    std::unique_ptr<Window> open(plat::WindowNumber, KTDialog& dialog) override
    {
        struct Watched : Window {
            std::function<void()> onRefresh;
            void refresh() override { onRefresh(); }
        };
        auto window = std::make_unique<Watched>();
        // The dialog is held by reference and must outlive the window. watchProgress is looked up
        // at each refresh, so a test can still set it after the window has opened.
        window->onRefresh = [this, &dialog] { watchProgress(User(dialog)); };
        return window;
    }
    bool chooseFile(plat::WindowNumber, FileUse, FileChoice& choice) override
    {
        // Keeps the path the dialog proposed and puts the chosen one in its place.
        startPath = std::exchange(choice.path, chosenPath);
        return !chosenPath.empty();
    }
    bool showPrompt(plat::WindowNumber, const plat::Prompt&) override { return false; }
    bool isWindow(plat::WindowNumber) override { return false; }
    plat::WindowNumber activeWindow() override { return 0; }
    void showWaitCursor(bool) override { }

    DialogUserInterface dialogs {[this](DialogUserInterface::Need) { return this; }, {}};
    std::deque<Script> scripts;
    Script watchProgress = [](const User&) {};
    std::u16string chosenPath; // empty: the user cancels
    std::u16string startPath;
};
