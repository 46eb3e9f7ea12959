#include "Target.h"
#include "ktlib/richtext/KTRichEditCtrl.h"

#include <cstdlib>

// Reads the input as RTF. What was read must come back equal from what is written.
void readInput(std::span<const std::byte> input)
{
    KTRichEditCtrl text;
    if (text.readRtf(std::string_view(reinterpret_cast<const char*>(input.data()), input.size())).failed())
        return;
    KTRichEditCtrl copy;
    if (copy.readRtf(text.writeRtf()).failed() || copy.getParagraphCount() != text.getParagraphCount()
        || copy.getText() != text.getText())
        std::abort();
}
