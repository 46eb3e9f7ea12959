#include "plugins/mail/MailJob.h"

#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "plugins/common/Base64.h"
#include "plugins/destination/Program.h"

#include <ranges>

namespace {

using Addresses = std::vector<std::string>;

// All parts are in Base64, where this can't occur.
constexpr std::string_view boundary = "=_part";

std::string textOf(const char16_t* text) { return text ? plat::toUtf8(text) : ""; }

// To sendmail, some first characters would mean an option, a program or a file.
void checkAddress(std::string_view address)
{
    auto isRefused = [](unsigned char c) { return c <= ' ' || std::strchr("<>()\"\\:|\x7F", c); };
    if (address.starts_with('-') || address.starts_with('/') || std::ranges::any_of(address, isRefused))
        throw PluginError {u"This is no mail address: " + plat::fromUtf8(address)};
}

// Of an entry "Name <address>", only the address is kept.
Addresses splitAddresses(const char16_t* list)
{
    if (list && !plat::isReadAlike(list))
        throw PluginError {u"This is no mail address: " + std::u16string(list)};
    Addresses addresses;
    std::string entry;
    bool isQuoted = false;
    for (const char c : textOf(list) + ';') {
        isQuoted = isQuoted != (c == '"');
        if (isQuoted || (c != ';' && c != ',')) {
            entry += c;
            continue;
        }
        entry.erase(entry.find_last_not_of(' ') + 1).erase(0, entry.find_first_not_of(' '));
        if (const std::size_t open = entry.rfind('<'); open != entry.npos && entry.ends_with('>'))
            entry = entry.substr(open + 1, entry.size() - open - 2);
        checkAddress(entry);
        if (!entry.empty())
            addresses.push_back(std::exchange(entry, {}));
    }
    checkAddress(entry); // what an open quote has left
    return addresses;
}

std::string makeAddressHeader(const std::string& name, const Addresses& addresses)
{
    std::string header;
    for (const std::string& address : addresses)
        header += (header.empty() ? name + ": " : ",\n ") + address;
    return header.empty() ? header : header + "\n";
}

// Anything but short plain text is encoded, so that it can't end its header.
std::string encodeHeaderText(std::string_view text)
{
    constexpr std::size_t longestPlain = 68;
    constexpr std::size_t bytesPerWord = 39;
    if (text.size() <= longestPlain
        && std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~' && c != '='; }))
        return std::string(text);
    std::string words;
    while (!text.empty()) {
        std::size_t length = std::min(text.size(), bytesPerWord);
        while (length < text.size() && (text[length] & 0xC0) == 0x80)
            --length;
        appendBase64(words += words.empty() ? "=?UTF-8?B?" : "\n =?UTF-8?B?", text.substr(0, length));
        words += "?=";
        text.remove_prefix(length);
    }
    return words;
}

std::string encodeFileName(std::u16string_view name)
{
    std::u16string encoded;
    for (const unsigned char byte : plat::toUtf8(name)) {
        if (byte < 0x80 && (std::isalnum(byte) || byte == '.' || byte == '-' || byte == '_'))
            encoded += byte;
        else
            plat::appendHex(encoded += u'%', byte, 2);
    }
    const bool isPlain = encoded.find(u'%') == encoded.npos;
    return (isPlain ? "filename=" : "filename*=UTF-8''") + plat::toUtf8(encoded);
}

// Programs for mail choose by the type how they show a document, and whether they find its words.
std::string_view findContentType(std::u16string_view extension)
{
    static constexpr std::pair<std::u16string_view, std::string_view> types[] = {{u"pdf", "application/pdf"},
        {u"html", "text/html; charset=UTF-8"}, {u"png", "image/png"}, {u"jpg", "image/jpeg"},
        {u"rtf", "application/rtf"}, {u"doc", "application/msword"}, {u"xls", "application/vnd.ms-excel"},
        {u"csv", "text/csv; charset=UTF-8"}, {u"tsv", "text/tab-separated-values; charset=UTF-8"},
        {u"txt", "text/plain; charset=UTF-8"}, {u"ttx", "text/plain; charset=UTF-8"}, {u"xml", "application/xml"},
        {u"xsd", "application/xml"}};
    const auto known = std::ranges::find(types, extension, &std::pair<std::u16string_view, std::string_view>::first);
    return known == std::end(types) ? "application/octet-stream" : known->second;
}

// Collects the message in a file without a name, so that sendmail never sees a part of it.
class Message {
public:
    Message() { checkTemporary(file.openScratch()); }

    void add(std::string_view text) { checkTemporary(file.write(text.data(), text.size())); }

    void addPart(const std::string& headers)
    {
        add("\n--" + std::string(boundary) + "\n" + headers + "Content-Transfer-Encoding: base64\n\n");
    }

    void addEncoded(std::string_view bytes)
    {
        std::string encoded;
        appendBase64(encoded, bytes);
        add(encoded + "\n");
    }

    void attach(const std::u16string& path, const std::u16string& name, std::string_view type)
    {
        addPart(
            "Content-Type: " + std::string(type) + "\nContent-Disposition: attachment; " + encodeFileName(name) + "\n");
        plat::File attached;
        check(attached.open(path, 0));
        std::string bytes(57 * 1024, '\0'); // whole lines of Base64
        for (std::size_t count = bytes.size(); count == bytes.size();) {
            check(attached.read(bytes.data(), bytes.size(), count));
            addEncoded({bytes.data(), count});
        }
    }

    void finish()
    {
        add("\n--" + std::string(boundary) + "--\n");
        checkTemporary(file.seek(0));
    }

    plat::File file;

private:
    static void check(plat::FileError error)
    {
        if (error.failed())
            throw PluginError {u"The mail could not be put together."};
    }
};

} // namespace

void sendMail(const Mail& mail, const QPDJobRecord& job, const QPDExportRecord& exported)
{
    const std::array lists {splitAddresses(mail.to), splitAddresses(mail.cc), splitAddresses(mail.bcc)};
    if (std::ranges::all_of(lists, &Addresses::empty))
        throw PluginError {u"No recipient was given."};

    Message message;
    message.add(makeAddressHeader("To", lists[0]) + makeAddressHeader("Cc", lists[1])
        + "Subject: " + encodeHeaderText(textOf(mail.subject))
        + "\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=\"" + std::string(boundary) + "\"\n");
    message.addPart("Content-Type: text/plain; charset=UTF-8\n");
    message.addEncoded(textOf(mail.message));
    for (std::uint16_t i = 0; i < exported.paths.count; ++i) {
        const QPDOutputFileRecord* file = i < job.files.count ? job.files.elements[i] : nullptr;
        const plat::PathParts path = plat::splitPath(exported.paths.elements[i]);
        // The extension of the format counts, since the host may have chosen any name.
        const std::u16string extension = file && file->extension ? file->extension
            : path.extension.empty()                             ? u""
                                                                 : path.extension.substr(1);
        message.attach(exported.paths.elements[i],
            !file || file->isNamed ? path.name + path.extension : file->suggestedName, findContentType(extension));
    }
    message.finish();

    std::vector<std::string> arguments {"sendmail", "-oi", "--"};
    std::ranges::copy(lists | std::views::join, std::back_inserter(arguments));
    runProgram(std::move(arguments), message.file.getDescriptor(), {});
}

std::string encodeMail(const Mail& mail)
{
    return "to=" + textOf(mail.to) + "\ncc=" + textOf(mail.cc) + "\nbcc=" + textOf(mail.bcc)
        + "\nsubject=" + textOf(mail.subject) + "\nmessage=" + textOf(mail.message);
}
