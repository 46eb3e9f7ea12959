/*
 * Lets a user edit a plug-in's options through a form that the plug-in describes. The constructor
 * copies the bytes of the options and reads the usable fields into m_form, edit shows them and
 * writes the answers into the copy, and getOptions returns that copy. m_fields and m_form.fields
 * run in parallel, so index n means the same field in both. After an edit the text pointers in the
 * copy point into m_form, so the object must outlive their use.
 */
#include "job/PFOptionForm.h"

#include "platform/files/Text.h"

using FormField = plat::OptionForm::Field;
using Storage = QPFormField::Storage;

// Checks a description before at() relies on it. Text storage must go with a text kind, and the
// value must be aligned and lie within the record: a uint32 at offset 6 is refused, as 6 isn't a
// multiple of 4.
static bool isUsable(const QPFormField& field, std::size_t recordSize)
{
    const std::size_t size = field.storage == Storage::uint16 ? 2 : field.storage == Storage::uint32 ? 4 : 8;
    const bool isText = field.kind > QPFormField::Kind::character;
    return field.label && field.kind <= QPFormField::Kind::fileToSave && isText == (field.storage == Storage::text)
        && field.offset % size == 0 && field.offset + size <= recordSize;
}

PFOptionForm::PFOptionForm(
    std::u16string title, const QPOptionForm* form, const QPOptions* options, std::u16string extension)
    : m_form {.title = std::move(title)}
{
    // Leaves the form empty; edit then succeeds without showing anything.
    if (!form || !options)
        return;
    const auto* bytes = reinterpret_cast<const std::byte*>(options);
    // The size comes from the options themselves, so the members after the common header are
    // copied too.
    m_record.assign(bytes, bytes + options->size);
    for (const QPFormField& field : std::span(form->fields, form->fieldCount)) {
        if (isUsable(field, m_record.size())) {
            // Keeps a pointer to the plug-in's description, which must therefore outlive this
            // object.
            m_fields.push_back(&field);
            m_form.fields.push_back(read(field));
            m_form.fields.back().extension = extension;
        }
    }
}

// Valid only for a field that passed isUsable, with a T that matches its storage.
template <typename T>
T& PFOptionForm::at(const QPFormField& field)
{
    return *reinterpret_cast<T*>(m_record.data() + field.offset);
}

FormField PFOptionForm::read(const QPFormField& field)
{
    static_assert(int(QPFormField::Kind::fileToSave) == int(FormField::Kind::fileToSave)); // both have the same order
    FormField shown {.kind = static_cast<FormField::Kind>(field.kind),
        .label = field.label,
        .most = field.storage == Storage::uint16 ? std::uint32_t {UINT16_MAX} : INT32_MAX,
        .isRequired = field.isRequired != 0};
    // Stays unset for a field that always counts.
    if (field.counts != QPFormField::Counts::always)
        shown.neededFlag = field.counts == QPFormField::Counts::whileFlagIsSet;
    // For a double, the test for more than 0 also turns NaN into 0, and the limit applies before
    // the cast, which would be undefined for a larger value. Fractions are cut: 2.9 shows as 2.
    if (field.storage == Storage::text)
        shown.text = at<const char16_t*>(field) ? at<const char16_t*>(field) : u"";
    else if (field.storage == Storage::float64)
        shown.number =
            at<double>(field) > 0 ? static_cast<std::uint32_t>(std::min<double>(at<double>(field), shown.most)) : 0;
    else
        shown.number = field.storage == Storage::uint16 ? at<std::uint16_t>(field) : at<std::uint32_t>(field);
    // Matters for uint32 storage, whose values can exceed INT32_MAX.
    shown.number = std::min(shown.number, shown.most);

    if (shown.kind == FormField::Kind::character && shown.number != 0)
        shown.text = static_cast<char16_t>(shown.number);
    shown.choices = plat::splitAt(field.choices ? field.choices : u"", u';');
    return shown;
}

void PFOptionForm::write(const QPFormField& field, const FormField& edited)
{
    // An empty text gives its closing zero here, which read shows as empty again.
    const std::uint32_t number = field.kind == QPFormField::Kind::character ? edited.text[0] : edited.number;
    // Stores a pointer and not a copy, so edited must be the element in m_form and not a
    // temporary.
    if (field.storage == Storage::text)
        at<const char16_t*>(field) = edited.text.c_str();
    else if (field.storage == Storage::float64)
        at<double>(field) = number;
    else if (field.storage == Storage::uint16)
        at<std::uint16_t>(field) = static_cast<std::uint16_t>(number);
    else
        at<std::uint32_t>(field) = number;
}

bool PFOptionForm::namesFile() const
{
    return std::ranges::any_of(m_form.fields,
        [](const FormField& field) { return field.kind == FormField::Kind::fileToSave && !field.text.empty(); });
}

bool PFOptionForm::edit(plat::WindowNumber parent)
{
    if (isEmpty())
        return true;
    // The answers are matched by index, so a changed number of fields is refused like a cancelled
    // form, before anything is written.
    if (!plat::userInterface().editOptions(parent, m_form) || m_form.fields.size() != m_fields.size())
        return false;
    for (std::size_t index = 0; index < m_fields.size(); ++index)
        write(*m_fields[index], m_form.fields[index]);
    return true;
}

const QPOptions* PFOptionForm::getOptions() const
{
    // Points into m_record and is valid as long as this object.
    return isEmpty() ? nullptr : reinterpret_cast<const QPOptions*>(m_record.data());
}
