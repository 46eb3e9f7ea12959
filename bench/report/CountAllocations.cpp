// count-allocations DATABASE FILE
//
// Exports the view "sales" in the file's format, and prints how often each row takes memory from the heap.

#include "../Allocations.h"
#include "Designer.h"

#include <iostream>

int main(int argumentCount, char** arguments)
{
    return runProgram("count-allocations", [&] {
        // The program's own name counts as an argument, so a database and a file make three.
        if (argumentCount != 3)
            throw std::runtime_error("usage: count-allocations DATABASE FILE");
        const Engine engine;
        const Ref<IReport> report = engine.newReport();
        Designer design(engine, report);
        design.addTable(arguments[1], u"sales");
        design.startSection(u"D", points(12), {.size = 8});
        // std::exchange hands out the old position and moves on by 90 points, so the six fields
        // start at 0, 90, 180 and so on to 450.
        for (std::int32_t left = 0; auto field : {u"{sales.order_id}", u"{sales.ordered_on}", u"{sales.product}",
                                        u"{sales.quantity}", u"{sales.price}", u"{sales.amount}"})
            design.addField(field, {std::exchange(left, left + points(90)), points(85)});
        // The records are read before the counter is noted, so reading them is not part of the
        // result.
        engine.check(report->ReadRecords());
        const Ref<IPrintingStatus> status = engine.get(*report, &IReport::get_PrintingStatus);
        // Whatever is allocated up to here, the status object included, drops out of the
        // difference.
        const std::size_t before = allocations;
        engine.exportReport(*report, arguments[2]);
        std::cout << static_cast<double>(allocations - before)
                / engine.get(*status, &IPrintingStatus::get_NumberOfRecordPrinted)
                  << "\n";
    });
}
