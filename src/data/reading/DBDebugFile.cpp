#include "data/reading/DBDebugFile.h"

#include "ktlib/base/KTScope.h"

#include "ktlib/files/KTSettings.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"

const DBDebugSwitches& getQueryEngineDebugSwitches()
{
    auto isOn = [](const KTString& name) { return GetAppProfileInt(u"QueryEngine", name, 0) != 0; };
    static const DBDebugSwitches switches {
        .writesRowset = isOn(u"WriteRowsetToXml"),
        .writesSession = isOn(u"WriteSessionToXml"),
        .writesQueryInfo = isOn(u"WriteQueryInfoToXml"),
    };
    return switches;
}

DBDebugFile::DBDebugFile(KTString name)
    : m_name(std::move(name))
    , m_isGood(m_file.createInTempFolder(m_name).succeeded())
{
    write(u"<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
    open(m_name);
}

DBDebugFile::~DBDebugFile()
{
    KTDoIfPossible([this] {
        close(m_name);
        if (!m_isGood || m_file.getFile().close().failed())
            return;
        if (!plat::renameFile(m_file.getPath(), KTString(plat::tempFolder()) + m_name + u".xml").failed())
            m_file.keep();
    });
}

void DBDebugFile::open(std::u16string_view element) { write(KTString(u"<") + element + u">"); }

void DBDebugFile::close(std::u16string_view element) { write(KTString(u"</") + element + u">"); }

void DBDebugFile::add(std::u16string_view element, KTString text)
{
    text.replace(u"&", u"&amp;");
    text.replace(u"<", u"&lt;");
    text.replace(u">", u"&gt;");
    write(KTString(u"<") + element + u">" + text + u"</" + element + u">");
}

void DBDebugFile::write(const KTString& line)
{
    std::string bytes = line.toUtf8() + "\n";
    m_isGood = m_isGood && m_file.getFile().write(bytes.data(), bytes.size()).succeeded();
}
