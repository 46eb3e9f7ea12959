#pragma once

// Whether a report file of that name couldn't be opened, since it is that of a device elsewhere: "com3.rpt".
bool isReservedFileName(std::u16string_view path);
