#include "ktlib/files/KTMemFile.h"
#include "query/QERoot.h"
#include "query/stored/QESessionFile.h"

#include "Target.h"

#include <cstring>

// Reads a stored session, and the input as a connection text.
void readInput(std::span<const std::byte> input)
{
    auto root = plat::makeObject<QERoot>();
    KTMemFile file(std::vector<std::byte>(input.begin(), input.end()));
    (void)plat::makeObject<QESessionReader>(*root)->read(file);

    std::u16string text(input.size() / 2, u'\0');
    std::memcpy(text.data(), input.data(), text.size() * 2);
    auto properties = plat::makeObject<QEPropertyBag>();
    QEReadConnectionText(text, *properties);
    (void)QELogon::read(*properties);
    (void)QEWriteConnectionText(*properties);
}
