/*
 * Writes and removes the entries by which other programs find this module's classes. Each class
 * has one key under its id and two under its names, with and without the version, which lead back
 * to the id. ClassesKey addresses a key by its path; the functions for a single class build on it,
 * and those for the whole server call them for each class and add the type library.
 */
#include "platform/com/Registration.h"

#include "platform/files/Settings.h"
#include "platform/system/System.h"

namespace plat {

namespace {

// One key with everything below it.
class ClassesKey {
public:
    explicit ClassesKey(std::u16string path)
        : m_path(std::move(path))
    {
    }
    // Only builds the longer path. Nothing is stored until write() is called on the result.
    ClassesKey operator/(std::u16string_view name) const { return ClassesKey(m_path + u'\\' + std::u16string(name)); }

    bool write(std::u16string_view text, std::u16string_view name = {}) const
    {
        return !writeSetting(SettingsRoot::classes, m_path, name, text).failed();
    }
    bool exists() const { return settingsKeyExists(SettingsRoot::classes, m_path); }
    bool remove() const { return !removeSettingsTree(SettingsRoot::classes, m_path).failed(); }

private:
    std::u16string m_path;
};

ClassesKey classKey(const Guid& id) { return ClassesKey(u"CLSID\\" + id.toText()); }

// Prefix "Lib", name "Report" and version "11" give "Lib.Report" here and "Lib.Report.11" from
// versionedName.
std::u16string newestName(const ServerClass& one)
{
    return std::u16string(one.prefix) + u'.' + std::u16string(one.name);
}

std::u16string versionedName(const ServerClass& one) { return newestName(one) + u'.' + std::u16string(one.version); }

// With an entry for another kind of server the rest of the key is that one's too.
bool isShared(const ClassesKey& key) { return (key / u"InprocServer").exists(); }

// InprocServer32 is this module's part of the key. In a shared key only that part goes, and the
// description and names stay for the other server.
bool removeClassKey(const ClassesKey& key) { return isShared(key) ? (key / u"InprocServer32").remove() : key.remove(); }

} // namespace

bool registerServerClass(const ServerClass& serverClass, const Guid& typeLibrary)
{
    const ClassesKey key = classKey(serverClass.id);
    const ClassesKey newest {newestName(serverClass)};
    const ClassesKey versioned {versionedName(serverClass)};
    const std::u16string description = std::u16string(serverClass.name) + u" Object";
    const std::u16string id = serverClass.id.toText();

    (void)removeClassKey(key);
    // The chain stops at the first write that fails. The names come after the server's path, so a
    // name is not written for an id that has no server entry yet. The result of the removal above
    // does not count; the writes alone decide.
    return key.write(description) //
        && (key / u"InprocServer32").write(modulePath())
        && (key / u"InprocServer32").write(u"Apartment", u"ThreadingModel") //
        && newest.write(description) //
        && (newest / u"CLSID").write(id) //
        && (newest / u"CurVer").write(versionedName(serverClass)) //
        && versioned.write(description) //
        && (versioned / u"CLSID").write(id) && (key / u"VersionIndependentProgID").write(newestName(serverClass))
        && (key / u"ProgID").write(versionedName(serverClass)) //
        && (key / u"TypeLib").write(typeLibrary.toText());
}

bool unregisterServerClass(const ServerClass& serverClass)
{
    const ClassesKey key = classKey(serverClass.id);
    const bool keepsNames = isShared(key);
    if (!removeClassKey(key))
        return false;
    // The names lead to the class id, which the other server still uses, so they must stay.
    if (keepsNames)
        return true;
    // Both removals run before their results are combined. Joining the calls directly with &&
    // would leave the versioned name behind whenever the first removal failed.
    const bool newestGone = ClassesKey(newestName(serverClass)).remove();
    const bool versionedGone = ClassesKey(versionedName(serverClass)).remove();
    return newestGone && versionedGone;
}

HResult registerServer(const ServerDescription& server)
{
    // The results of the single classes do not affect the return value, which depends on the
    // entries written below.
    for (const ServerClass& one : server.classes)
        (void)registerServerClass(one, server.typeLibrary);
    // 1024: containers show the object by what it draws itself.
    if (!(classKey(server.embeddable) / u"MiscStatus\\1").write(u"1024"))
        return REGDB_E_WRITEREGDB;
    // Each class's TypeLib entry holds this same id, which leads from the class to this key.
    const ClassesKey library {u"TypeLib\\" + server.typeLibrary.toText()};
    return library.write(server.typeLibraryName) && (library / u"Module").write(modulePath()) ? S_OK
                                                                                              : REGDB_E_WRITEREGDB;
}

HResult unregisterServer(const ServerDescription& server)
{
    for (const ServerClass& one : server.classes)
        (void)unregisterServerClass(one);
    (void)ClassesKey(u"TypeLib\\" + server.typeLibrary.toText()).remove();
    // Removal is best effort: entries that could not be removed do not turn the result into a
    // failure.
    return S_OK;
}

} // namespace plat
