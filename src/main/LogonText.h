#pragma once

#include "ktlib/base/KTString.h"

// The printable forms in which report files store user names and passwords.

// Enciphers the text with this installation's own key, which is created on first use. If there is no key and none can
// be created, the result is empty, so the password is left out and asked for at logon.
KTString encodeLogonText(std::u16string_view text);

// Reads an enciphered, a scrambled or a plain text. The result is empty if the text was enciphered by another
// installation or was tampered with.
KTString decodeLogonText(std::u16string_view stored);

// Returns the scrambled form of older files. It needs no key and protects nothing, so it is only for converting them.
KTString scrambleText(std::u16string_view text);
