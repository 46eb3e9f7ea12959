#pragma once

#include "prompting/PromptSet.h"

// Checks `prompt.values`, as a user entered them, against the prompt's kind, flags, limits, mask and list, and brings
// them into their stored form. Returns the complaint, or an empty text.
KTString checkPromptValues(Prompt&, const PromptingContext&);

// Returns the sentences that describe the prompt's limits and mask.
KTString describePromptRules(const Prompt&, const PromptingContext&);

// Returns the text in the letter case that the mask asks for, or nothing if it doesn't fit. In a mask
//   0 is a digit, L a letter, A a letter or digit and & any character;
//   9, ?, a and C are the same but may be left out, and # is an optional digit, blank or sign;
//   > and < turn what follows into upper and lower case, and \ makes the next character stand for itself.
// All other characters stand for themselves.
std::optional<KTString> applyEditMask(std::u16string_view mask, std::u16string_view text);
