#pragma once

#include "ktlib/base/KTString.h"
#include "platform/system/UserInterface.h"

#include <gmock/gmock.h>

// Takes the user's place while it exists. It submits the given forms in turn, closes the window when they are used up,
// and keeps the pages that it was shown.
class PromptUser final : public plat::UserInterface {
public:
    explicit PromptUser(std::vector<std::string> forms = {})
        : forms(std::move(forms))
    {
        plat::setUserInterface(this);
    }
    ~PromptUser() override { plat::setUserInterface(nullptr); }

    bool answerPrompts(plat::WindowNumber, const plat::Prompt& prompt) override
    {
        for (std::optional page = prompt.firstPage; page;) {
            pages.push_back(KTString(page->html).toUtf8());
            if (forms.empty())
                return false;
            constexpr std::u16string_view marker = u"name=PROMPTING_CONTEXTHANLDE value=\"";
            std::u16string handle = page->html.substr(page->html.find(marker) + marker.size());
            handle.resize(handle.find(u'"'));
            KTString form = KTString::fromUtf8(forms.front());
            forms.erase(forms.begin());
            page = prompt.submit({{u"PROMPTING_CONTEXTHANLDE", handle}, {u"PROMPTING_VALUE", form.string()}});
        }
        return true;
    }
    plat::Answer showMessage(plat::WindowNumber, const plat::MessageBox& message) override
    {
        messages.push_back(KTString(message.text).toUtf8());
        return plat::Answer::ok;
    }

    // Returns the texts that follow `start` on a page, each up to `end`, joined by "|".
    std::string find(std::size_t page, std::string_view start, char end) const
    {
        std::string found;
        const std::string& html = pages.at(page);
        for (std::size_t place = html.find(start); place != html.npos; place = html.find(start, place)) {
            place += start.size();
            if (std::string text = html.substr(place, html.find(end, place) - place); !text.empty())
                found += (found.empty() ? "" : "|") + text;
        }
        return found;
    }
    std::string getComplaints(std::size_t page) const { return find(page, "role=alert>", '<'); }
    std::string getOptions(std::size_t page) const { return find(page, "<option value=\"", '"'); }

    std::vector<std::string> forms;
    std::vector<std::string> pages;
    std::vector<std::string> messages;
};
