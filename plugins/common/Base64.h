#pragma once

// Appends the bytes in lines of 76 characters, with a line feed between them.
void appendBase64(std::string& out, std::string_view bytes);
