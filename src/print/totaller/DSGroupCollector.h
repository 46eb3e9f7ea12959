#pragma once

#include "print/totaller/DSTotaller.h"

// Divides the records into groups and totals them, and hands the groups to the spilled totaller in the order of the
// report: each as soon as it begins when that order is the order of arrival, else all at the end.
class DSGroupCollector {
public:
    static std::unique_ptr<DSGroupCollector> create(
        const DSTotallerInfo&, DSTotaller::Input, DSSpilledTotaller&, std::vector<DSRestoredGroup>);
    virtual ~DSGroupCollector() = default;

    virtual KTCode addRecord(SRRecord&) = 0;
    virtual bool prefersSortedRecords() const { return false; } // see DSTotaller
    virtual KTCode finish() = 0;
};
