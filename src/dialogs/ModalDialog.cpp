/*
 * Supplies what the modal dialogs share: running the window, the closing row of buttons, a path
 * box with a browse button, and conversions between text and numbers. A derived class builds its
 * controls in its constructor, and run calls its update once before the window is shown. The OK
 * button calls the virtual onOk, where a derived class stores its answers before the base version
 * sets the result. Message boxes are built on the same base.
 */
#include "dialogs/ModalDialog.h"

#include <charconv>

ModalDialog::ModalDialog(KTScreen& screen, std::u16string dialogTitle)
    : m_screen(screen)
{
    title = std::move(dialogTitle);
}

bool ModalDialog::run(plat::WindowNumber parent)
{
    // Sets which controls are enabled from the initial values, before the user sees them.
    update();
    m_screen.run(parent, *this);
    return result == Result::ok;
}

KTControl& ModalDialog::addButtons(KTCode help, KTCode okText)
{
    KTControl& row = root.add(Kind::row);
    row.add(Kind::gap);
    // m_ok is kept so that a derived update can disable the button while the input is incomplete.
    defaultButton = m_ok = &row.addButton(dialogText(okText), [this] { onOk(); });
    row.addButton(dialogText(codes::dialogCancel), [this] { onCancel(); });
    if (help != KTCode()) {
        row.addButton(dialogText(codes::dialogHelp), [this, help] {
            showMessageBox(m_screen, 0, {dialogText(codes::dialogHelpTitle), dialogText(help)});
        });
    }
    return row;
}

KTControl& ModalDialog::addPath(KTControl& form, std::u16string label, std::u16string path, KTScreen::FileUse use)
{
    KTControl& row = form.add({.kind = Kind::row, .label = std::move(label)});
    KTControl& box = row.add(Kind::edit, std::move(path));
    // The box belongs to the row, so the reference stays valid as long as the row does. If the
    // choice is cancelled, both the box and m_chosenPath keep their text. Typing afterwards
    // changes only the box, so the two can differ.
    row.addButton(dialogText(codes::dialogBrowse), [this, &box, use] {
        if (KTScreen::FileChoice file {.title = title, .path = box.text}; m_screen.chooseFile(0, use, file))
            box.text = m_chosenPath = file.path;
    });
    return box;
}

namespace {

class MessageDialog final : public ModalDialog {
public:
    MessageDialog(KTScreen& screen, const plat::MessageBox& message)
        : ModalDialog(screen, message.title)
    {
        using enum plat::Answer;
        leastWidth = 50;
        KTControl& body = root.add(Kind::row);
        if (message.icon != plat::Icon::none) {
            body.add(message.icon == plat::Icon::stop     ? Kind::stopIcon
                    : message.icon == plat::Icon::warning ? Kind::warningIcon
                                                          : Kind::questionIcon);
        }
        body.add(Kind::text, message.text);

        KTControl& row = root.add(Kind::row);
        row.add(Kind::gap);
        if (message.buttons == plat::Buttons::ok) {
            offer(row, codes::dialogOk, ok);
            return;
        }
        offer(row, codes::dialogYes, yes);
        offer(row, codes::dialogNo, no);
        if (message.buttons == plat::Buttons::yesNoCancel)
            offer(row, codes::dialogCancel, cancel);
    }

    plat::Answer answer = plat::Answer::ok; // closing the window counts as the last button

private:
    // The first button offered becomes the default, and the last one leaves its meaning in answer.
    // For yes, no and cancel, the default button is yes, and closing the window yields cancel.
    void offer(KTControl& row, KTCode text, plat::Answer meaning)
    {
        const KTControl& button = row.addButton(dialogText(text), [this, meaning] {
            answer = meaning;
            onOk();
        });
        if (!defaultButton)
            defaultButton = &button;
        answer = meaning;
    }
};

} // namespace

plat::Answer showMessageBox(KTScreen& screen, plat::WindowNumber parent, const plat::MessageBox& message)
{
    MessageDialog dialog(screen, message);
    // The returned bool isn't needed, as answer holds a value even if no button was pressed.
    dialog.run(parent);
    return dialog.answer;
}

std::u16string dialogText(KTCode code)
{
    const KTString text = KTString::fromStringTable(code);
    return text.string();
}

std::u16string digitsOf(std::uint32_t number) { return KTString::fromUtf8(std::to_string(number)).string(); }

// The whole trimmed text must be digits: " 12 " gives 12, while "", "-1" and "12a" give nothing. A
// number too large for 32 bits is reported by from_chars as an error and also gives nothing.
std::optional<std::uint32_t> readDigits(std::u16string_view text, std::uint32_t most)
{
    KTString trimmed = text;
    trimmed.trim();
    const std::string digits = trimmed.toUtf8();
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (error != std::errc() || end != digits.data() + digits.size() || number > most)
        return std::nullopt;
    return number;
}
