#include "ktlib/archive/KTArchive.h"

#include "ktlib/archive/KTArchivedClass.h"
#include "ktlib/base/KTError.h"
#include "ktlib/objects/KTObArray.h"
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

// The number of what was stored before, or the next free one, and then true.
static bool isNew(std::unordered_map<const void*, std::uint32_t>& numbers, const void* key, std::uint32_t& number)
{
    auto [place, isInserted] = numbers.try_emplace(key, static_cast<std::uint32_t>(numbers.size() + 1));
    number = place->second;
    return isInserted;
}

KTCode KTArchive::storeObject(KTObject* object)
{
    if (!object)
        return store(std::uint32_t {0});
    const KTArchivedClass* itsClass = findArchivedClass(*object);
    if (!itsClass)
        return KTRStoreError(codes::notSupported);

    std::uint32_t number = 0;
    const bool isNewObject = isNew(m_objectNumbers, object, number);
    TRY(store(number));
    if (!isNewObject)
        return success;
    const bool isNewClass = isNew(m_classNumbers, itsClass, number);
    TRY(store(number));
    if (isNewClass)
        TRY(store(KTString::fromUtf8(itsClass->name)));
    return object->serialize(*this);
}

KTCode KTArchive::storeArray(const KTObArray& array)
{
    TRY(store(array.getCount()));
    for (KTObject* element : array.getElements())
        TRY(storeObject(element));
    return success;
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
        m_classes.push_back(findArchivedClass(name.toUtf8()));
    }
    found = number > 0 && number <= m_classes.size() ? m_classes[number - 1] : nullptr;
    return found ? success : KTRStoreError(codes::notSupported);
}

KTCode KTArchive::loadObject(KTObject*& object) { return loadObjectOfClass(object, &isA<KTObject>); }

KTCode KTArchive::loadObjectOfClass(KTObject*& object, KTClassTest isWanted)
{
    object = nullptr;
    std::uint32_t number = 0;
    TRY(load(number));
    if (number == 0)
        return success;
    if (number <= m_objects.size()) {
        KTObject* known = m_objects[number - 1].object;
        if (!isWanted(*known))
            return KTRStoreError(codes::notSupported);
        object = known;
        return success;
    }

    if (number != m_objects.size() + 1 || m_depth == maxDepth)
        return KTRStoreError(codes::invalidFileHandle);
    const KTArchivedClass* itsClass = nullptr;
    TRY(loadClass(itsClass));
    std::unique_ptr<KTObject> made = itsClass->create();
    if (!isWanted(*made))
        return KTRStoreError(codes::notSupported);
    KTObject* loaded = made.get();
    m_objects.push_back({loaded, std::move(made)}); // before its parts, which refer back to it
    ++m_depth;
    KTCode code = loaded->serialize(*this);
    --m_depth;
    m_objects[number - 1].isWhole = code.succeeded();
    if (code.succeeded())
        object = loaded;
    return code;
}

KTCode KTArchive::take(KTObject& object)
{
    auto found =
        std::find_if(m_objects.rbegin(), m_objects.rend(), [&](const auto& known) { return known.object == &object; });
    if (found == m_objects.rend() || !found->owned || !found->isWhole)
        return KTRStoreError(codes::notSupported);
    (void)found->owned.release(); // the caller holds it from now on
    return success;
}

KTCode KTArchive::loadArray(KTObArray& array, KTClassTest isElement, Elements elements)
{
    std::uint16_t count = 0;
    TRY(loadCount(count, sizeof(std::uint32_t)));
    for (; count > 0; --count) {
        KTObject* element = nullptr;
        TRY(loadObjectOfClass(element, isElement));
        if (element && elements == Elements::taken)
            TRY(take(*element));
        if (!array.add(element)) {
            if (elements == Elements::taken)
                delete element;
            return KTRStoreError(codes::notSupported);
        }
    }
    return success;
}
