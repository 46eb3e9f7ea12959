#pragma once

#include "prompting/PromptSet.h"

// Everything that one page shows.
struct PromptPageContent {
    const PromptSet& questions;
    const PromptingContext& context;
    std::span<const KTString> complaints; // one for each question; empty for none
    KTString title;
    KTString contextHandle;
    KTString focus; // as the last page submitted it
    bool isViewOnly = false;
};

// Returns an HTML document that needs no other file. Its script hands the form (see PromptForm.h) to
// `window.external.submit(contextHandle, value)`.
KTString writePromptPage(const PromptPageContent&);

// The functions of the page's script that a window's own keys may call.
inline constexpr std::u16string_view promptOkFunction = u"promptOk";
inline constexpr std::u16string_view promptCancelFunction = u"promptCancel";

// The constant parts of the page.
extern const std::u16string_view promptPageStyle;
extern const std::u16string_view promptPageScript;
