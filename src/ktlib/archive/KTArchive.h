#pragma once

#include "ktlib/archive/KTPlainValue.h"
#include "ktlib/base/KTString.h"
#include "ktlib/files/KTFileBuffer.h"
#include "ktlib/objects/KTObject.h"

class KTDoc;
struct KTArchivedClass;

// The typed stream of the oldest reports: values without names or lengths, and objects by the names of their classes.
// Each class part begins with a version word, which its reader checks; see KTArchiveLayout.h.
//
// Objects share identity: a second reference gives the same object. Loaded objects belong to the archive.
class KTArchive {
public:
    enum class Mode { load, store };
    static constexpr int maxDepth = 300; // objects inside each other

    KTArchive(KTFileBase&, Mode, std::size_t bufferSize = 4096, KTDoc* = nullptr);
    virtual ~KTArchive();
    KTArchive(const KTArchive&) = delete;
    KTArchive& operator=(const KTArchive&) = delete;

    bool isLoading() const { return m_mode == Mode::load; }
    KTDoc* getDocument() const { return m_document; }
    void setDocument(KTDoc* document) { m_document = document; }

    template <KTPlainValue T>
    KTCode store(T value)
    {
        if constexpr (std::same_as<T, bool>)
            return store(static_cast<std::int16_t>(value));
        else
            return storeBlock(&value, sizeof value);
    }
    KTCode store(const KTString&);
    template <typename Enum>
    KTCode storeEnum(Enum value)
    {
        return store(static_cast<std::int32_t>(value));
    }
    KTCode storeBlock(const void* bytes, std::size_t length) { return m_file.write(bytes, length); }
    KTCode flush() { return m_file.flush(); }

    // Beyond the end these return endOfFile and leave the value unchanged.
    template <KTPlainValue T>
    KTCode load(T& value)
    {
        if constexpr (std::same_as<T, bool>) {
            std::int16_t flag = value;
            KTCode code = load(flag);
            value = flag != 0;
            return code;
        } else {
            return loadBlock(&value, sizeof value);
        }
    }
    KTCode load(KTString&);
    template <typename Enum>
    KTCode loadEnum(Enum& value)
    {
        std::int32_t number = 0;
        KTCode code = load(number);
        if (code.succeeded())
            value = static_cast<Enum>(number);
        return code;
    }
    KTCode loadBlock(void* buffer, std::size_t length);
    // Reads a count. Fails when the rest of the stream is too short for that many entries of this size.
    KTCode loadCount(std::uint16_t& count, std::size_t entrySize) { return loadCheckedCount(count, entrySize); }
    KTCode loadCount(std::uint32_t& count, std::size_t entrySize) { return loadCheckedCount(count, entrySize); }

    // Returns null for a stored null, and notSupported for a class that is unknown or isn't T.
    KTCode loadObject(KTObject*&);
    template <typename T>
    KTCode loadObject(T*& object)
    {
        KTObject* loaded = nullptr;
        KTCode code = loadObjectOfClass(loaded, &isA<T>);
        object = static_cast<T*>(loaded);
        return code;
    }

protected:
    KTFileBuffer m_file;
    std::uint64_t m_end; // of what can be loaded

private:
    template <typename T>
    KTCode loadCheckedCount(T& count, std::size_t entrySize);
    KTCode loadObjectOfClass(KTObject*&, KTClassTest);
    KTCode loadClass(const KTArchivedClass*&);

    Mode m_mode;
    KTDoc* m_document;
    int m_depth = 0;
    // Objects and classes are numbered from 1 as they first occur.
    std::vector<std::unique_ptr<KTObject>> m_objects;
    std::vector<const KTArchivedClass*> m_classes;
};
