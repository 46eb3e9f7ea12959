#pragma once

#include "print/totaller/DSSummaryInfo.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

class DSCountedValueList;
class SRRecord;

// The result of a summary. A total of zero is a value; only a summary that has seen no value has none.
struct DSSummaryValue {
    bool hasValue = false;
    double number = 0; // hundredths, counts too; for dates, times and Booleans see toOrderedNumber
    std::u16string text; // in place of the number when the result is a text

    int compare(const DSSummaryValue&, const DSSummaryInfo&) const; // no value comes first
    void divideBy(const DSSummaryValue& base); // makes it a percentage; there is none of a base of zero
    const void* toBytes(RDValueType, RDValueBytes& buffer) const; // null without a value
};

// Picks the result of a median, a mode, a distinct count and the like. The list is null without values.
void pickResult(const DSSummaryInfo&, DSCountedValueList*, DSSummaryValue&);

// The growing state of all summaries of one group. The list of their descriptions must outlive it. A copy is cheap:
// the values that medians, modes and distinct counts collect are shared until one side changes them.
class DSSummaryValueArray {
public:
    DSSummaryValueArray() = default;
    explicit DSSummaryValueArray(const DSSummaryInfoList&);

    KTCode accumulate(SRRecord&); // all summaries
    KTCode accumulate(std::size_t index, const void* value, const void* secondValue); // nulls are skipped
    void mergeValue(std::size_t index, const DSSummaryValueArray&); // from an array of the same list
    void mergeAll(const DSSummaryValueArray&);
    void clearValue(std::size_t index);
    void clear();

    void getResult(std::size_t index, DSSummaryValue&) const; // at any time; percentages are not yet divided

private:
    DSCountedValueList* changeList(const DSSummaryInfo&); // null when the type of the values has no list
    void takeExtremeText(const DSSummaryInfo&, std::u16string_view);

    const DSSummaryInfoList* m_list = nullptr;
    std::vector<double> m_numbers;
    std::vector<std::u16string> m_texts; // maxima and minima
    std::vector<std::shared_ptr<DSCountedValueList>> m_lists; // null while empty
};
