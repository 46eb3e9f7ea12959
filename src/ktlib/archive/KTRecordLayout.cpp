/*
 * Stores, loads, dumps and compares objects by walking the tables of their layouts. It handles
 * values as untyped pointers: a field's `find` locates the value and its kind's functions do the
 * work. Storing and loading take the fields in table order, so that order is part of the format.
 * The fields lie inside the record; the parts follow it as content of the enclosing level, closed
 * by an empty end record if the layout names one.
 */
#include "ktlib/archive/KTRecordLayout.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

#include <charconv>

static bool applies(const KTRecordField& field, const void* object) { return !field.applies || field.applies(object); }

static const void* find(const KTRecordField& field, const void* object)
{
    return field.find(const_cast<void*>(object)); // which only looks
}

static KTCode storeFields(KTRecordArchive& archive, std::span<const KTRecordField> fields, const void* object)
{
    for (const KTRecordField& field : fields) {
        // Nothing in the stream marks a field that was left out. The loader must reach the same
        // answer from the fields it has loaded before.
        if (applies(field, object))
            TRY(field.kind->store(archive, find(field, object)));
    }
    return success;
}

KTCode storeRecord(KTRecordArchive& archive, const KTRecordLayout& layout, const void* object)
{
    TRY(archive.startRecord(layout.type, layout.version, layout.level));
    TRY(storeFields(archive, layout.fields, object));
    TRY(archive.endRecord());

    // The record is closed by now, so its length doesn't cover the parts.
    TRY(storeFields(archive, layout.parts, object));
    if (!layout.end)
        return success;
    TRY(archive.startRecord(layout.end, layout.version, 0));
    return archive.endRecord();
}

KTCode loadRecord(KTRecordArchive& archive, const KTRecordLayout& layout, void* object)
{
    const KTRecordType stopType = layout.stopType ? layout.stopType : RecordType::endOfDocument;
    std::uint16_t version = layout.version;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(layout.type, version, stopType, length));
    for (const KTRecordField& field : layout.fields) {
        // An older record may end early: if it has three of five fields, the last two members keep
        // their values. The check falls between fields, so a record that ends within a value makes
        // that load fail.
        if (archive.getNBytesLeftInRecord() == 0)
            break;
        if (applies(field, object))
            TRY(field.kind->load(archive, field.find(object)));
    }
    // Passes over what a newer writer appended. It also closes the record, so that the parts are
    // looked for behind it and not inside.
    TRY(archive.skipRestOfRecord(0, length));

    for (const KTRecordField& part : layout.parts) {
        if (applies(part, object))
            TRY(part.kind->load(archive, part.find(object)));
    }
    if (!layout.end)
        return success;
    // The first search replaced this with the stored version, which may be lower than what the end
    // record is allowed to have.
    version = layout.version;
    TRY(archive.loadNextRecordHeader(layout.end, version, stopType, length));
    return archive.skipRestOfRecord(0, length);
}

KTCode storeCount(KTRecordArchive& archive, std::size_t count, std::size_t max)
{
    if (count > max)
        return KTRStoreError(codes::notSupported);
    // `max` also selects the width, so it must be the limit of the type that the loader reads:
    // 65535 gives two bytes, anything larger four.
    return max > UINT16_MAX ? archive.store(static_cast<std::uint32_t>(count))
                            : archive.store(static_cast<std::uint16_t>(count));
}

// --- Dumps

static void dumpFields(KTString& out, std::span<const KTRecordField> fields, const void* object,
    std::u16string_view between, bool& isFirst)
{
    for (const KTRecordField& field : fields) {
        if (!applies(field, object))
            continue;
        // The flag belongs to the caller, so the separator also comes between the last field and
        // the first part.
        if (!std::exchange(isFirst, false))
            out += between;
        out += KTString::fromUtf8(field.name);
        out += u' ';
        field.kind->dump(out, find(field, object));
    }
}

void dumpRecord(KTString& out, const KTRecordLayout& layout, const void* object)
{
    bool isFirst = true;
    dumpFields(out, layout.fields, object, u"\n", isFirst);
    dumpFields(out, layout.parts, object, u"\n", isFirst);
    out += u'\n';
}

static bool isSameField(const KTRecordField& field, const void* object, const void* other)
{
    // A field that applies to one object only is a difference; one that applies to neither is not,
    // and its value isn't looked at.
    if (!applies(field, object) || !applies(field, other))
        return applies(field, object) == applies(field, other);
    const void* value = find(field, object);
    const void* otherValue = find(field, other);
    if (field.kind->isEqual)
        return field.kind->isEqual(value, otherValue);
    // What a dump leaves out doesn't count here: two byte vectors of the same length are dumped
    // alike and compare equal.
    KTString texts[2];
    field.kind->dump(texts[0], value);
    field.kind->dump(texts[1], otherValue);
    return texts[0] == texts[1];
}

bool isSameRecord(const KTRecordLayout& layout, const void* object, const void* other)
{
    auto isSame = [&](const KTRecordField& field) { return isSameField(field, object, other); };
    return std::ranges::all_of(layout.fields, isSame) && std::ranges::all_of(layout.parts, isSame);
}

void dumpInnerRecord(KTString& out, const KTRecordLayout& layout, const void* object)
{
    bool isFirst = true;
    out += u'{';
    dumpFields(out, layout.fields, object, u", ", isFirst);
    dumpFields(out, layout.parts, object, u", ", isFirst);
    out += u'}';
}

template <typename T>
static void dumpNumber(KTString& out, T value)
{
    // to_chars ignores the locale and writes a double in the shortest form that reads back as the
    // same number, so different finite values give different texts.
    char digits[400];
    out += KTString::fromUtf8({digits, std::to_chars(digits, std::end(digits), value).ptr});
}

void dumpValue(KTString& out, std::int64_t value) { dumpNumber(out, value); }

void dumpValue(KTString& out, double value) { dumpNumber(out, value); }

void dumpValue(KTString& out, const KTString& text)
{
    out += u'"';
    out += text;
    out += u'"';
}

void dumpValue(KTString& out, TwipPoint point)
{
    dumpNumber(out, point.x);
    out += u',';
    dumpNumber(out, point.y);
}

void dumpValue(KTString& out, TwipSize size)
{
    dumpNumber(out, size.width);
    out += u'x';
    dumpNumber(out, size.height);
}

void dumpValue(KTString& out, const TwipRect& rect)
{
    dumpValue(out, TwipPoint {rect.left, rect.top});
    out += u" to ";
    dumpValue(out, TwipPoint {rect.right, rect.bottom});
}
