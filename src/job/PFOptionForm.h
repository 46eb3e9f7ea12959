#pragma once

#include "export/interface/QPOptionForm.h"
#include "platform/system/UserInterface.h"

// Translates between the option record of a plug-in and the form in which the user edits it.
class PFOptionForm {
public:
    // Either pointer may be null. Fields that don't lie within the record are left out.
    // The extension is that of the files of the chosen format.
    PFOptionForm(std::u16string title, const QPOptionForm*, const QPOptions*, std::u16string extension);

    bool namesFile() const; // whether one of its file names is filled in
    bool edit(plat::WindowNumber parent); // returns false if the user cancelled
    const QPOptions* getOptions() const; // as edited; its texts live as long as this object

private:
    bool isEmpty() const { return m_fields.empty(); }
    template <typename T>
    T& at(const QPFormField&);
    plat::OptionForm::Field read(const QPFormField&);
    void write(const QPFormField&, const plat::OptionForm::Field&);

    std::vector<std::byte> m_record;
    std::vector<const QPFormField*> m_fields;
    plat::OptionForm m_form; // with a field for each of the above
};
