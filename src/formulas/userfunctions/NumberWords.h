#pragma once

// Spells a number in English words: "twelve thousand three hundred forty-five and 60/100".
// Form 0 writes the decimals as a fraction, form 1 spells them as one ("and sixty hundredths"), form 2 reads them digit
// by digit ("point six zero"). The result is empty if the number is too large to have a name.
std::string spellNumber(double number, int decimals, int form);
