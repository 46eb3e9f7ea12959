/*
 * Moves values between a KTFileBuffer and memory, with all loading held below m_end. Strings,
 * counts and plain values come down to loadBlock(), which refuses a block that would cross that
 * limit. loadObjectOfClass() reads an object's number, then for a new object its class through
 * loadClass(), and lets the object serialize itself, which may call back into this archive.
 * m_objects and m_classes grow in stream order, because later numbers are positions in them.
 */
#include "ktlib/archive/KTArchive.h"

#include "ktlib/archive/KTArchivedClass.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

KTArchive::KTArchive(KTFileBase& file, Mode mode, std::size_t bufferSize, KTDoc* document)
    : m_file(file, bufferSize)
    , m_end(file.getLength())
    , m_mode(mode)
    , m_document(document)
{
}

KTArchive::~KTArchive() = default;

// --- Storing

KTCode KTArchive::store(const KTString& text)
{
    TRY(store(static_cast<std::uint32_t>(text.view().size())));
    return storeBlock(text.c_str(), text.view().size() * sizeof(char16_t));
}

// --- Loading

KTCode KTArchive::loadBlock(void* buffer, std::size_t length)
{
    if (m_file.getPosition() + length > m_end)
        return KTRStoreError(codes::endOfFile);
    const KTCode code = m_file.read(buffer, length);
    return code == codes::endOfFile ? KTRStoreError(code) : code;
}

template <typename T>
KTCode KTArchive::loadCheckedCount(T& count, std::size_t entrySize)
{
    T number = 0;
    TRY(load(number));
    // Dividing avoids an overflow, and the check comes before a caller reserves memory: with 10
    // bytes left and entries of 4, a count of 3 fails.
    if (number > (m_end - m_file.getPosition()) / entrySize)
        return KTRStoreError(codes::endOfFile);
    count = number;
    return success;
}
template KTCode KTArchive::loadCheckedCount(std::uint16_t&, std::size_t);
template KTCode KTArchive::loadCheckedCount(std::uint32_t&, std::size_t);

KTCode KTArchive::load(KTString& text)
{
    std::uint32_t count = 0;
    TRY(loadCount(count, sizeof(char16_t)));
    std::u16string units(count, u'\0');
    TRY(loadBlock(units.data(), count * sizeof(char16_t)));
    text = std::move(units);
    return success;
}

KTCode KTArchive::loadClass(const KTArchivedClass*& found)
{
    std::uint32_t number = 0;
    TRY(load(number));
    if (number == m_classes.size() + 1) {
        KTString name;
        TRY(load(name));
        // An unknown name is stored as null, so that later class numbers still match their
        // positions.
        m_classes.push_back(findArchivedClass(name.toUtf8()));
    }
    found = number > 0 && number <= m_classes.size() ? m_classes[number - 1] : nullptr;
    return found ? success : KTRStoreError(codes::notSupported);
}

KTCode KTArchive::loadObject(KTObject*& object) { return loadObjectOfClass(object, &isA<KTObject>); }

KTCode KTArchive::loadObjectOfClass(KTObject*& object, KTClassTest isWanted)
{
    // Null on every failure, which the static_cast in loadObject<T>() passes on.
    object = nullptr;
    std::uint32_t number = 0;
    TRY(load(number));
    if (number == 0)
        return success;
    if (number <= m_objects.size()) {
        KTObject* known = m_objects[number - 1].get();
        if (!isWanted(*known))
            return KTRStoreError(codes::notSupported);
        object = known;
        return success;
    }

    // A new object must have the next number: after three objects 4 is new and 5 is refused.
    if (number != m_objects.size() + 1 || m_depth == maxDepth)
        return KTRStoreError(codes::invalidFileHandle);
    const KTArchivedClass* itsClass = nullptr;
    TRY(loadClass(itsClass));
    std::unique_ptr<KTObject> made = itsClass->create();
    if (!isWanted(*made))
        return KTRStoreError(codes::notSupported);
    KTObject* loaded = made.get();
    m_objects.push_back(std::move(made)); // before its parts, which refer back to it
    ++m_depth;
    // No TRY here, since m_depth must go down after a failure too.
    KTCode code = loaded->serialize(*this);
    --m_depth;
    if (code.succeeded())
        object = loaded;
    return code;
}
