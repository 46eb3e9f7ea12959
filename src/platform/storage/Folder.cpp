/*
 * Orders the names in a folder and duplicates a folder with all that lies below it. copy calls
 * itself for inner storages and gives each stream new StreamData made from the bytes of the old
 * one.
 */
#include "platform/storage/Folder.h"

#include "platform/files/Text.h"

namespace plat {

bool ElementOrder::operator()(std::u16string_view a, std::u16string_view b) const
{
    if (a.size() != b.size())
        return a.size() < b.size();
    for (std::size_t i = 0; i < a.size(); ++i) {
        if (a[i] == b[i])
            continue;
        const char16_t upperA = toUpper(a[i]);
        const char16_t upperB = toUpper(b[i]);
        if (upperA != upperB)
            return upperA < upperB;
    }
    // Names that differ only in case are equal here, so a folder holds either "Data" or "DATA".
    return false;
}

Folder Folder::copy() const
{
    Folder result = *this;
    for (auto& [name, element] : result.elements) {
        if (element.stream)
            element.stream = std::make_shared<StreamData>(element.stream->getBytes());
        else
            element.folder = std::make_shared<Folder>(element.folder->copy());
    }
    return result;
}

} // namespace plat
