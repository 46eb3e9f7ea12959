/*
 * Keeps the running state of one group's summaries and works out their results from it. Records
 * are added one by one, or the state of an array with the same list of descriptions is merged in,
 * and getResult can be called at any point between. All summaries share three arrays of numbers,
 * texts and lists, in which firstNumber and slot mark the part that a summary uses. Copies of an
 * array share their lists, so accumulating and merging reach a list through changeList.
 */
#include "print/totaller/DSSummaryValueArray.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/ktlib.h"
#include "print/records/SRRecord.h"
#include "print/totaller/DSCountedValueList.h"
#include "print/totaller/DSSummaryOperations.h"

using Storage = DSSummaryInfo::Storage;

// takeExtremeText compares the result with exactly 1 or -1, so any other positive or negative
// value would not count as better.
static int compareTexts(std::u16string_view a, std::u16string_view b, KTCase letterCase)
{
    return letterCase == KTCase::exact ? StrCmp(a, b) : StrCmpI(a, b);
}

// --- Results

int DSSummaryValue::compare(const DSSummaryValue& other, const DSSummaryInfo& info) const
{
    // The flags subtract as 0 and 1: a missing value against a present one gives -1, and two
    // missing ones are equal.
    if (!hasValue || !other.hasValue)
        return hasValue - other.hasValue;
    if (isTextType(info.resultType))
        return compareTexts(text, other.text, info.letterCase);
    return (number > other.number) - (number < other.number);
}

void DSSummaryValue::divideBy(const DSSummaryValue& base)
{
    constexpr double hundredPercent = 10000;
    // Settled before the division, which relies on it. With 2500 of a base of 10000, that is 25.00
    // of 100.00, the result is 0.25 * 10000 = 2500, or 25.00 percent.
    hasValue = hasValue && base.hasValue && base.number != 0;
    number = hasValue ? number / base.number * hundredPercent : 0;
}

const void* DSSummaryValue::toBytes(RDValueType type, RDValueBytes& buffer) const
{
    if (!hasValue)
        return nullptr;
    if (isTextType(type)) {
        auto bytes = std::as_bytes(std::span(text.c_str(), text.size() + 1));
        buffer.assign(bytes.begin(), bytes.end());
    } else {
        fromOrderedNumber(type, number, buffer);
    }
    return buffer.data();
}

// --- Accumulating

DSSummaryValueArray::DSSummaryValueArray(const DSSummaryInfoList& list)
    : m_list(&list)
    , m_numbers(list.getNumberCount())
    , m_texts(list.getTextCount())
    , m_lists(list.getListCount())
{
}

KTCode DSSummaryValueArray::accumulate(SRRecord& record)
{
    for (std::size_t i = 0; i < m_list->size(); ++i) {
        const DSSummaryInfo& info = (*m_list)[i];
        if (info.storage == Storage::sharedList)
            continue;
        const void* value = TRY(record.getStoredValue(info.valueSource ? info.valueSource : info.summarizedField));
        TRY(accumulate(i, value, info.secondField ? TRY(record.getStoredValue(info.secondField)) : nullptr));
    }
    return success;
}

KTCode DSSummaryValueArray::accumulate(std::size_t index, const void* value, const void* secondValue)
{
    const DSSummaryInfo& info = (*m_list)[index];
    const DSSummaryOperation& operation = *findSummaryOperation(info.operation);
    if (!value || (operation.needsSecondValue && !secondValue))
        return success;
    // Null values have returned above, so such a summary keeps the value of the latest record that
    // had one.
    if (info.restartsWithEachRecord)
        clearValue(index);
    double* state = m_numbers.data() + info.firstNumber;
    switch (info.storage) {
    case Storage::numbers:
        // The state holds plain counts while the server's come in hundredths, so 1200 adds 12.
        // Without a value source, each value that isn't null adds 1.
        if (info.operation == RDSummaryOperation::count) // the server's counts are added up
            *state += info.valueSource ? std::trunc(valueToDouble(info.inputType, value) / 100) : 1;
        else
            operation.accumulate(state, toOrderedNumber(info.inputType, value),
                secondValue ? toOrderedNumber(info.secondType, secondValue) : 0);
        break;
    case Storage::text:
        takeExtremeText(info, textOfValue(value));
        break;
    case Storage::ownList:
        if (DSCountedValueList* list = changeList(info))
            list->add(value);
        else
            return KTRStoreError(codes::memoryFull);
        break;
    case Storage::sharedList:
        break;
    }
    return success;
}

void DSSummaryValueArray::takeExtremeText(const DSSummaryInfo& info, std::u16string_view text)
{
    std::u16string& extreme = m_texts[info.slot];
    const int better = info.operation == RDSummaryOperation::maximum ? 1 : -1;
    // The number counts calls, not texts: a merged array adds 1 however many it has seen. At 0 the
    // new text wins without a comparison, so one left over from before a clear has no influence.
    const int order = m_numbers[info.firstNumber]++ == 0 ? better : compareTexts(text, extreme, info.letterCase);
    // With case ignored, "Abc" and "abc" are equal, and "Abc" stays in either order of arrival
    // since A has the lower code.
    if (order == better || (order == 0 && text < extreme)) // whatever their case, the order of the records has no say
        extreme = text;
}

DSCountedValueList* DSSummaryValueArray::changeList(const DSSummaryInfo& info)
{
    std::shared_ptr<DSCountedValueList>& list = m_lists[info.slot];
    if (!list)
        list = DSCountedValueList::create(info);
    else if (list.use_count() > 1)
        list = list->clone();
    return list.get();
}

void DSSummaryValueArray::mergeValue(std::size_t index, const DSSummaryValueArray& other)
{
    const DSSummaryInfo& info = (*m_list)[index];
    switch (info.storage) {
    case Storage::numbers:
        findSummaryOperation(info.operation)->merge(&m_numbers[info.firstNumber], &other.m_numbers[info.firstNumber]);
        break;
    case Storage::text:
        // An array that has seen no text must be left out, since its empty text would win as a
        // minimum.
        if (other.m_numbers[info.firstNumber] > 0)
            takeExtremeText(info, other.m_texts[info.slot]);
        break;
    case Storage::ownList:
        if (other.m_lists[info.slot])
            changeList(info)->merge(*other.m_lists[info.slot]);
        break;
    case Storage::sharedList:
        break;
    }
}

void DSSummaryValueArray::mergeAll(const DSSummaryValueArray& other)
{
    for (std::size_t i = 0; i < m_list->size(); ++i)
        mergeValue(i, other);
}

void DSSummaryValueArray::clearValue(std::size_t index)
{
    const DSSummaryInfo& info = (*m_list)[index];
    // Texts stay where they are, as the zero count lets the next one replace them. Resetting the
    // list below drops only this array's share of it.
    std::fill_n(m_numbers.begin() + info.firstNumber, info.numberCount, 0.0);
    if (info.storage == Storage::ownList)
        m_lists[info.slot].reset();
}

void DSSummaryValueArray::clear()
{
    std::ranges::fill(m_numbers, 0.0);
    std::ranges::fill(m_lists, nullptr);
}

void pickResult(const DSSummaryInfo& info, DSCountedValueList* list, DSSummaryValue& result)
{
    // Without values a distinct count is 0, while the other operations have no result. With a list
    // this starts as false, and pick has to set it.
    result.hasValue = !list && info.operation == RDSummaryOperation::distinctCount;
    result.number = 0;
    result.text.clear();
    if (list)
        findSummaryOperation(info.operation)->pick(*list, info.parameter, result);
}

void DSSummaryValueArray::getResult(std::size_t index, DSSummaryValue& result) const
{
    const DSSummaryInfo& info = (*m_list)[index];
    const DSSummaryOperation& operation = *findSummaryOperation(info.operation);
    if (operation.pick)
        return pickResult(info, m_lists[info.slot].get(), result);
    const std::optional<double> number = operation.getResult(&m_numbers[info.firstNumber]);
    result.hasValue = number.has_value();
    result.number = number.value_or(0);
    result.text.clear();
    if (number && info.storage == Storage::text)
        result.text = m_texts[info.slot];
}
