#include "dialogs/CExportDlg.h"

#include "ktlib/files/KTFile.h"
#include "platform/files/Path.h"

CExportDlg::CExportDlg(KTScreen& screen, plat::ExportChoice& choice)
    : ModalDialog(screen, dialogText(codes::dialogExport))
    , m_choice(choice)
{
    leastWidth = 60;
    KTControl& form = root.add(Kind::form);
    m_formats = &addList(form, codes::dialogFormat, choice.formats, choice.format);
    m_destinations = &addList(form, codes::dialogDestination, choice.destinations, choice.destination);
    m_description =
        &root.add(Kind::group, dialogText(codes::dialogDescription)).add({.kind = Kind::textArea, .isReadOnly = true});
    addButtons(codes::dialogExportHelp);
    describe(*m_formats, choice.formats);
}

KTControl& CExportDlg::addList(KTControl& form, KTCode label, const Entries& entries, std::size_t selected)
{
    KTControl& list = form.add({.kind = Kind::dropDownList, .label = dialogText(label)});
    for (const plat::ExportChoice::Entry& entry : entries)
        list.items.push_back(entry.name);
    if (!entries.empty())
        list.selection = selected < entries.size() ? static_cast<int>(selected) : 0;
    list.onEvent = [this, &list, &entries](Event) { describe(list, entries); };
    return list;
}

void CExportDlg::describe(const KTControl& list, const Entries& entries)
{
    m_description->text = list.hasSelection() ? entries[list.selection].description : u"";
}

void CExportDlg::update()
{
    const bool needsDisk = m_formats->hasSelection() && m_choice.formats[m_formats->selection].needsDisk;
    if (needsDisk && m_choice.diskDestination < m_choice.destinations.size())
        m_destinations->selection = static_cast<int>(m_choice.diskDestination);
    m_destinations->isEnabled = !needsDisk;
}

void CExportDlg::onOk()
{
    if (!m_formats->hasSelection() || !m_destinations->hasSelection())
        return onCancel();
    m_choice.format = m_formats->selection;
    m_choice.destination = m_destinations->selection;
    ModalDialog::onOk();
}

// --- The options

OptionFormDialog::OptionFormDialog(KTScreen& screen, plat::OptionForm& form)
    : ModalDialog(screen, form.title)
    , m_form(form)
{
    leastWidth = 60;
    KTControl& lines = root.add(Kind::form);
    for (const Field& field : form.fields)
        m_controls.push_back(&addField(lines, field));
    root.add(Kind::gap);
    addButtons();
}

KTControl& OptionFormDialog::addField(KTControl& form, const Field& field)
{
    const std::u16string label = field.label + u":";
    switch (field.kind) {
    case Field::Kind::flag:
        return form.add({.kind = Kind::checkBox, .text = field.label, .isChecked = field.number != 0});
    case Field::Kind::number:
        return form.add({.kind = Kind::edit, .label = label, .text = digitsOf(field.number)});
    case Field::Kind::choice: {
        const int selection = field.number < field.choices.size() ? static_cast<int>(field.number) : KTControl::none;
        return form.add({.kind = Kind::dropDownList, .label = label, .items = field.choices, .selection = selection});
    }
    case Field::Kind::character:
    case Field::Kind::text:
        return form.add({.kind = Kind::edit, .label = label, .text = field.text});
    case Field::Kind::longText:
        return form.add({.kind = Kind::textArea, .label = label, .text = field.text});
    case Field::Kind::password:
        return form.add({.kind = Kind::password, .label = label, .text = field.text});
    case Field::Kind::fileToSave:
        break;
    }
    return addPath(form, label, field.text, KTScreen::FileUse::save);
}

std::optional<std::vector<OptionFormDialog::Field>> OptionFormDialog::readFields() const
{
    std::vector<Field> fields = m_form.fields;
    for (std::size_t index = 0; Field & field : fields) {
        const KTControl& control = *m_controls[index++];
        if (!control.isEnabled)
            continue;
        if (field.kind == Field::Kind::flag) {
            field.number = control.isChecked;
        } else if (field.kind == Field::Kind::choice) {
            if (control.hasSelection())
                field.number = control.selection;
        } else if (field.kind == Field::Kind::number) {
            const std::optional<std::uint32_t> number = readDigits(control.text, field.most);
            if (!number)
                return std::nullopt;
            field.number = *number;
        } else {
            field.text = control.text;
            if (field.text.empty() ? field.isRequired : field.kind == Field::Kind::character && field.text.size() > 1)
                return std::nullopt;
        }
    }
    return fields;
}

void OptionFormDialog::update()
{
    const KTControl* flag = nullptr;
    for (std::size_t index = 0; const Field& field : m_form.fields) {
        KTControl* control = m_controls[index++];
        if (field.kind == Field::Kind::flag)
            flag = control;
        else if (flag && field.neededFlag)
            control->isEnabled = flag->isChecked == *field.neededFlag;
    }
    m_ok->isEnabled = readFields().has_value();
}

// Asks about a name that the user has typed.
bool OptionFormDialog::mayReplace(const Field& file, const std::u16string& before)
{
    if (file.text == before || file.text == m_chosenPath || !KTFile::Exists(file.text))
        return true;
    return showMessageBox(m_screen, 0,
               {title, KTString::fromMessage(codes::dialogReplaceFile, {file.text}).string(), plat::Buttons::yesNo,
                   plat::Icon::warning, plat::Answer::no})
        == plat::Answer::yes;
}

void OptionFormDialog::onOk()
{
    std::optional<std::vector<Field>> fields = readFields();
    if (!fields)
        return;
    for (std::size_t index = 0; Field & field : *fields) {
        const std::u16string& before = m_form.fields[index++].text;
        if (field.kind != Field::Kind::fileToSave || field.text.empty())
            continue;
        if (!field.extension.empty() && plat::splitPath(field.text).extension.empty())
            field.text += u"." + field.extension;
        if (!mayReplace(field, before))
            return;
    }
    m_form.fields = std::move(*fields);
    ModalDialog::onOk();
}
