/*
 * Turns result codes into English sentences. messageText searches a constant table and, for a code
 * without a row, builds a text from its hexadecimal value, so a caller gets a readable message for
 * any code.
 */
#include "platform/com/Result.h"

#include "platform/files/Text.h"

#include <iterator>

namespace plat {

// To give another code its own text, add a row; the search takes its bounds from the array. The
// search runs from the top and the first match wins, so a second row for the same code would have
// no effect. Success codes have rows too, because messageText does not tell them from failures.
static constexpr struct {
    HResult result;
    // The views refer to string literals, which last as long as the module is loaded, so the table
    // needs no copies.
    std::u16string_view text;
} texts[] = {
    {S_OK, u"The operation completed successfully."},
    {S_FALSE, u"The answer is no."},
    {E_NOTIMPL, u"Not implemented."},
    {E_NOINTERFACE, u"The object does not support this interface."},
    {E_POINTER, u"The object or the place for the result is missing."},
    {E_ABORT, u"The operation was cancelled."},
    {E_FAIL, u"The operation failed."},
    {E_UNEXPECTED, u"Unexpected failure."},
    {E_ACCESSDENIED, u"The report does not allow this at the moment."},
    {E_OUTOFMEMORY, u"Not enough memory."},
    {E_INVALIDARG, u"An argument is out of range."},
    {DISP_E_MEMBERNOTFOUND, u"The object has no such member."},
    {DISP_E_PARAMNOTFOUND, u"A parameter is missing."},
    {DISP_E_TYPEMISMATCH, u"An argument has the wrong type."},
    {DISP_E_UNKNOWNNAME, u"Unknown name."},
    {DISP_E_EXCEPTION, u"The member failed."},
    {DISP_E_OVERFLOW, u"A value is too large for its type."},
    {DISP_E_BADINDEX, u"There is no item at this position."},
    {DISP_E_BADPARAMCOUNT, u"Wrong number of arguments."},
    {CONNECT_E_NOCONNECTION, u"There is no such connection."},
    {CONNECT_E_CANNOTCONNECT, u"The event sink lacks the interface for these events."},
    {CLASS_E_NOAGGREGATION, u"The object cannot be part of another one."},
    {CLASS_E_CLASSNOTAVAILABLE, u"The library does not make objects of this class."},
    {REGDB_E_WRITEREGDB, u"The class entries cannot be written."},
    {REGDB_E_CLASSNOTREG, u"The class is not registered."},
    {CO_E_ALREADYINITIALIZED, u"The object is initialised already."},
    {STG_E_FILENOTFOUND, u"File not found."},
    {STG_E_PATHNOTFOUND, u"Folder not found."},
    {STG_E_TOOMANYOPENFILES, u"Too many files are open."},
    {STG_E_ACCESSDENIED, u"Access to the file is denied."},
    {STG_E_LOCKVIOLATION, u"The file is in use."},
    {STG_E_FILEALREADYEXISTS, u"The file exists already."},
    {STG_E_MEDIUMFULL, u"The disk is full."},
    {STG_E_INVALIDNAME, u"Invalid file name."},
    {STG_E_NOTCURRENT, u"The file has changed since it was opened."},
    {STG_E_DOCFILECORRUPT, u"The file is damaged."},
};

std::u16string messageText(HResult result)
{
    // The row type has no name, so the lambda has to take it as auto.
    auto found =
        std::find_if(std::begin(texts), std::end(texts), [&](const auto& row) { return row.result == result; });
    if (found != std::end(texts))
        return std::u16string(found->text);

    std::u16string text = u"Error 0x";
    // Eight hexadecimal digits cover all 32 bits, and the cast to unsigned keeps the bit pattern
    // of codes with the top bit set. 0x80010108, which has no row, gives "Error 0x80010108."
    appendHex(text, static_cast<std::uint32_t>(result), 8);
    return text + u'.';
}

} // namespace plat
