/*
 * Describes the connection to one cube, compares it with others, opens its session and keeps it
 * all in the report's records. The connection text stays enciphered in m_connectionText and is
 * deciphered for each use, while password is held apart and merged in just before opening.
 * openCube relies on connect, which tries the present text and then asks the user, and it keeps
 * the session and the text that worked. A state read from a file waits in m_savedState until a
 * session has taken it over.
 */
#include "reportdef/olap/RDOlapCubeInfo.h"

#include "cube/OlapSession.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTDoc.h"
#include "messages/olap.h"
#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/system/UserInterface.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olap/OlapHelp.h"
#include "reportdef/olap/OlapTexts.h"

void RDOlapCubeInfo::assignFrom(const RDOlapCubeInfo& other)
{
    // Works on a copy, so this cube stays whole if copying throws. It keeps its own owner and
    // saved state, and the other's password isn't taken over.
    RDOlapCubeInfo copy = other;
    copy.m_owner = m_owner;
    copy.password.clear();
    copy.m_savedState = m_savedState;
    *this = std::move(copy);
}

KTString RDOlapCubeInfo::getConnectionText() const { return decipherOlapPassword(m_connectionText); }

void RDOlapCubeInfo::setConnectionText(const KTString& text)
{
    m_connectionText = encipherOlapPassword(text, OlapCipher::scrambled);
}

// --- Kinds of provider

static bool containsNoCase(const KTString& text, std::u16string_view part)
{
    return text.findIgnoringCase(part) != KTString::notFound;
}

bool RDOlapCubeInfo::isOleDbForOlap() const
{
    if (containsNoCase(provider, u"OLE DB") || containsNoCase(provider, u"OLEDB for OLAP"))
        return true;
    if (!containsNoCase(provider, u"Tolbeck Info Cube"))
        return false;
    // The name of this provider doesn't decide alone: the text must also have both of the first
    // two marks, or else the third.
    const KTString text = getConnectionText();
    return (containsNoCase(text, u"zu_oledb") && containsNoCase(text, u"provider=\"MSOLAP\""))
        || containsNoCase(text, u"ulma:odbo:");
}

bool RDOlapCubeInfo::isEssbase() const
{
    // The name that is searched for has 16 characters, which leaves room for three more.
    constexpr std::int32_t longestName = 19; // longer ones are those of other products
    return provider.find(u"Hyperion Essbase") != KTString::notFound && provider.getCharCount() <= longestName;
}

// --- Comparing

bool RDOlapCubeInfo::equalsDriverName(KTString one, KTString other)
{
    auto level = [](const KTString& name) {
        // Levels out the second character: "abc.dll" and "adc.dll" both become "adc.dll" and so
        // count as the same driver.
        return name.getCharCount() < 2 ? name : name.left(1) + u"d" + name.mid(2);
    };
    return level(one).equalsNoCase(level(other));
}

static std::map<std::u16string, KTString> getComparedParameters(const OlapConnectionText& text)
{
    // The map sorts by name, so the order of the parameters doesn't matter. Of several with the
    // same name the last one counts.
    std::map<std::u16string, KTString> parameters;
    for (const OlapConnectionText::Parameter& parameter : text.parameters) {
        const KTString& name = parameter.name;
        // Another password doesn't make another cube. A leading comma is dropped, so ",Cube" and
        // "Cube" are the same name.
        if (!parameter.isPassword())
            parameters[name.mid(name.find(u",") == KTString::notFound ? 0 : 1).string()] = parameter.value;
    }
    return parameters;
}

bool RDOlapCubeInfo::equalsConnectionText(const KTString& enciphered, const KTString& otherEnciphered)
{
    const OlapConnectionText one = createConnectionProperties(enciphered);
    const OlapConnectionText other = createConnectionProperties(otherEnciphered);
    return one.head == other.head && one.name == other.name
        && std::ranges::equal(getComparedParameters(one), getComparedParameters(other),
            [](const auto& a, const auto& b) { return a.first == b.first && a.second.equalsNoCase(b.second); });
}

bool RDOlapCubeInfo::matches(const RDOlapCubeInfo& other) const
{
    // A shared open session settles it, whatever the texts say. Two closed cubes both have a null
    // session, which proves nothing, hence the first test.
    if (m_session && m_session == other.m_session)
        return true;
    using Info = RDOlapCubeInfo;
    for (auto text : {&Info::provider, &Info::text2, &Info::serverName, &Info::databaseName, &Info::userName}) {
        if (!(this->*text).equalsNoCase(other.*text))
            return false;
    }
    return equalsDriverName(driverDll, other.driverDll)
        && equalsConnectionText(m_connectionText, other.m_connectionText);
}

// --- Opening

static bool alwaysAttemptOlapLogon()
{
    auto setting = plat::readSetting(plat::SettingsRoot::user, u"DatabaseOptions", u"AlwaysAttemptOlapLogon");
    // Anything but "no" counts as yes, and so does a missing setting.
    return !setting || !KTString(*setting).equalsNoCase(u"no");
}

KTString RDOlapCubeInfo::getFolder() const
{
    // A cube of a subreport uses the folder of the main report, too. Without an owner or a
    // document the folder is empty.
    const KTDoc* document = m_owner ? m_owner->getMainReport().getDocument() : nullptr;
    if (!document)
        return {};
    const plat::PathParts path = plat::splitPath(document->getPathName());
    return path.drive + path.folder;
}

KTString RDOlapCubeInfo::getTextWithPassword() const
{
    if (password.isEmpty())
        return getConnectionText();
    OlapConnectionText text = createConnectionProperties(m_connectionText);
    // The former passwords go first, so that the text doesn't end up with two.
    std::erase_if(text.parameters, std::mem_fn(&OlapConnectionText::Parameter::isPassword));
    text.set(OlapConnectionText::passwordKey, password);
    return text.format();
}

// Returns the edited text, or nothing if the user cancelled. What the dialog doesn't show stays in the text.
static KTResult<std::optional<KTString>> promptForConnection(const KTString& connectionText)
{
    using Text = OlapConnectionText;
    using Source = plat::CubeConnection::Source;
    static constexpr std::int32_t connectionTopic = 1;
    static constexpr std::pair<std::u16string_view, std::u16string plat::CubeConnection::*> fields[] = {
        {Text::dataSourceKey, &plat::CubeConnection::dataSource},
        {Text::cubeKey, &plat::CubeConnection::descriptionFile},
        {Text::userKey, &plat::CubeConnection::user},
        {Text::passwordKey, &plat::CubeConnection::password},
    };

    Text text = Text::parse(connectionText);
    plat::CubeConnection question;
    question.source = text.head.view() == Text::odbcHead ? Source::odbc : Source::dataFile;
    for (const auto& [key, field] : fields)
        question.*field = text.get(key).string();
    question.showHelp = [] { OlapHelpCallback()(connectionTopic); };
    try {
        plat::UserInterface& user = plat::userInterface();
        if (!user.editCubeConnection(user.activeWindow(), question))
            return std::nullopt;
    } catch (...) {
        return KTRStoreError(codes::olapPromptFailed, KTRStoreException());
    }

    const std::u16string_view head = question.source == Source::odbc ? Text::odbcHead : Text::sqliteHead;
    // The other parameters belong to the former kind of source, so the text starts anew. The
    // fields of the dialog survive, as question still holds them.
    if (text.head.view() != head)
        text = {.head = head, .parameters = {}, .name = {}};
    std::erase_if(text.parameters, std::mem_fn(&Text::Parameter::isPassword));
    for (const auto& [key, field] : fields) {
        // A field that the user emptied overwrites its old value, but an empty one that the text
        // doesn't have isn't added. An emptied password is thus left out, its parameter being gone
        // already.
        if (text.find(key) || !(question.*field).empty())
            text.set(key, question.*field);
    }
    return text.format();
}

namespace {

struct WaitCursor {
    WaitCursor() { plat::userInterface().showWaitCursor(true); }
    ~WaitCursor() { plat::userInterface().showWaitCursor(false); }
};

} // namespace

static KTResult<std::shared_ptr<OlapSession>> openSession(
    const KTString& text, const KTString& folder, const RDReportDefinition* owner)
{
    // Ends with this function, so the wait cursor is gone when connect shows its dialog.
    const WaitCursor cursor;
    const RDDatabase* database = owner ? owner->getDatabase() : nullptr;
    return OlapSession::open(text, folder, database ? database->getQueryCancellation() : nullptr);
}

KTResult<std::shared_ptr<OlapSession>> RDOlapCubeInfo::connect()
{
    const KTString text = getTextWithPassword();
    m_openFailure = {};
    if (alwaysAttemptOlapLogon()) {
        auto session = openSession(text, getFolder(), m_owner);
        if (session.succeeded() || (m_owner && m_owner->isCancelled())) // then the user needn't be asked
            return session;
        // Kept for bindViewToCube, which reports it if the user then cancels the dialog.
        m_openFailure = GetKTErrorChain();
        KTRIgnoreError();
    }
    // When the setting is "no", the user is asked before any attempt. Cancelling gives a null
    // session and not an error.
    const std::optional<KTString> edited = TRY(promptForConnection(text));
    return edited ? TRY(openSession(*edited, getFolder(), m_owner)) : nullptr;
}

KTResult<std::shared_ptr<OlapSession>> RDOlapCubeInfo::openCube()
{
    if (m_session)
        return m_session;
    std::shared_ptr<OlapSession> session = TRY(connect());
    if (!session)
        return nullptr;
    // The user may have edited the text, so the one that worked replaces the stored one.
    setConnectionText(session->getConnectionText());
    // The code is looked at only after the session is kept. If the state can't be set, the caller
    // gets the error, but the cube stays open and m_savedState isn't dropped.
    const KTCode code = m_savedState ? session->setState(*m_savedState) : success;
    m_session = std::move(session); // not before, since without memory it would lack its state from now on
    TRY(code);
    m_savedState.reset();
    return m_session;
}

KTCode RDOlapCubeInfo::verifyConnection() const
{
    if (m_session)
        return m_session->check();
    // This check shows no dialog. Where connect would ask the user first, it fails at once, unless
    // there is a password to try.
    if (password.isEmpty() && !alwaysAttemptOlapLogon())
        return KTRStoreError(codes::olapConnectionFailed);
    return openSession(getTextWithPassword(), getFolder(), m_owner).code();
}

// --- Records

// A text without a password is stored exactly as it is, since it may be another provider's.
static KTString withoutPassword(const KTString& enciphered)
{
    OlapConnectionText text = createConnectionProperties(enciphered);
    // Without a head the text begins with a parameter, which the loop below would miss. If X is a
    // secret name, a head "X=1" is cut to "X=".
    const KTString firstName = text.head.left(text.head.find(u"="));
    bool hadPassword = OlapConnectionText::Parameter {firstName, {}}.isSecret(); // a text without a head
    if (hadPassword)
        text.head = firstName + u"=";
    for (OlapConnectionText::Parameter& parameter : text.parameters) {
        // An empty secret doesn't count, so a text with no other one is stored unchanged.
        if (parameter.isSecret() && !parameter.value.isEmpty()) {
            parameter.value.clear();
            hadPassword = true;
        }
    }
    return hadPassword ? encipherOlapPassword(text.format(), OlapCipher::scrambled) : enciphered;
}

KTCode RDOlapCubeInfo::store(KTRecordArchive& archive) const
{
    TRY(archive.startRecord(RecordType::cubeInfo, 0x0700, 2));
    // The empty text takes the place of userName, so load finds its seven texts, but the user's
    // name isn't stored.
    for (const KTString& text : {provider, text2, driverDll, serverName, databaseName, KTString()})
        TRY(archive.store(text));
    TRY(archive.store(withoutPassword(m_connectionText)));
    // A cube that wasn't opened writes back the state it was loaded with. With neither, nothing is
    // added, and load sees that the record has ended.
    if (m_session || m_savedState)
        TRY(archive.store(m_session ? m_session->getState() : *m_savedState));
    return archive.endRecord();
}

KTCode RDOlapCubeInfo::load(KTRecordArchive& archive)
{
    std::uint16_t version = 0x0700;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(RecordType::cubeInfo, version, RecordType::endOfDocument, length));
    for (KTString* text : {&provider, &text2, &driverDll, &serverName, &databaseName, &userName, &m_connectionText})
        TRY(archive.load(*text));
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(archive.load(m_savedState.emplace()));
    convertLoadedText();
    return archive.skipRestOfRecord();
}

// Older files have the text in the clear, often as the quoted value of "URI=" that is followed by the user's name.
void RDOlapCubeInfo::convertLoadedText()
{
    constexpr std::uint16_t firstEncipheringVersion = 0x0A00;
    if (!m_owner || m_owner->getFileVersion() >= firstEncipheringVersion) {
        // Deciphering reads the keyed form and plain text as well, so a text without this first
        // letter is brought to the scrambled form whichever it has.
        if (!m_connectionText.view().starts_with(u'z'))
            setConnectionText(getConnectionText());
        return;
    }
    KTString text = m_connectionText;
    constexpr std::u16string_view uriStart = u"URI=\"";
    if (const std::int32_t start = text.find(uriStart.substr(0, 4)); start != KTString::notFound) {
        // With the text URI="abc";USR=me and the database "Sales", this leaves abc";USR=me. There
        // ";USR=" is at 4, so 3 characters stay, and the result is abc#Sales.
        text = text.mid(start + std::ssize(uriStart));
        const std::int32_t user = text.find(u";USR=");
        text = text.left((user > 0 ? user : text.getCharCount()) - 1); // without the closing quote
        // A text that has a "#" already gets no second one.
        if (!databaseName.isEmpty() && text.find(u"#") == KTString::notFound)
            text += u"#" + databaseName;
    }
    setConnectionText(text);
}
