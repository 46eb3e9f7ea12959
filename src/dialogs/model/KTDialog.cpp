/*
 * Applies what the user does to the plain data of a dialog. type(), select() and click() change
 * the control first and then call notify(), which runs the control's handler and lastly update().
 * So handlers see the new state, and update() sees what they did.
 */
#include "dialogs/model/KTDialog.h"

KTControl& KTControl::addButton(std::u16string text, std::function<void()> onClick)
{
    KTControl& button = add(Kind::button, std::move(text));
    button.on(Event::clicked, std::move(onClick));
    return button;
}

void KTControl::on(Event wanted, std::function<void()> handler)
{
    // The new function owns the previous one, so handlers run in the order in which they were
    // added.
    onEvent = [wanted, handler = std::move(handler), earlier = std::move(onEvent)](Event event) {
        if (earlier)
            earlier(event);
        if (event == wanted)
            handler();
    };
}

static void checkRadioButton(KTControl& container, const KTControl& button)
{
    // Only the direct parent of the button changes its radio buttons. Other containers just pass
    // the search down.
    const bool isParent = std::ranges::count(container.children, &button, &std::shared_ptr<KTControl>::get) != 0;
    for (const auto& child : container.children) {
        if (!isParent)
            checkRadioButton(*child, button);
        else if (child->kind == KTControl::Kind::radioButton)
            child->isChecked = child.get() == &button;
    }
}

void KTDialog::type(KTControl& control, std::u16string text)
{
    control.text = std::move(text);
    // Typed text need not match an item any more.
    control.selection = KTControl::none;
    notify(control, KTControl::Event::changed);
}

void KTDialog::select(KTControl& control, int item)
{
    control.selection = item;
    // at() throws if the item is not in the list.
    if (control.kind == KTControl::Kind::comboBox && control.hasSelection())
        control.text = control.items.at(item);
    notify(control, KTControl::Event::selected);
}

void KTDialog::click(KTControl& control)
{
    if (!control.isEnabled)
        return;
    if (control.kind == KTControl::Kind::checkBox)
        control.isChecked = !control.isChecked;
    else if (control.kind == KTControl::Kind::radioButton)
        checkRadioButton(root, control);
    notify(control, KTControl::Event::clicked);
}

void KTDialog::notify(KTControl& control, KTControl::Event event)
{
    if (const auto handler = control.onEvent) // a copy, since the handler may remove the control
        handler(event);
    update();
}
