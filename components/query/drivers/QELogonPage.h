#pragma once

#include "ktlib/base/KTCode.h"
#include "query/base/QEProperty.h"

// How the logon dialog shows a property.
enum class QEControl : std::uint32_t { edit = 1, choice = 4, choiceOrText = 5, fileBrowse = 7 };

// The page of the logon dialog on which a driver asks for its properties.
class QELogonPage {
public:
    // The page describes properties of this bag and is added to it.
    explicit QELogonPage(QEPropertyBag& properties);

    // Returns the property of that name, creating it if needed. Its children hold the descriptors.
    QEProperty& add(std::u16string_view name, KTCode label, QEControl = QEControl::edit, std::uint32_t flags = 0);
    // Removes the page and all descriptors, so that only the values stay.
    static void removeFrom(QEPropertyBag& properties);

private:
    QEPropertyBag& m_properties;
    QEProperty& m_page;
};
