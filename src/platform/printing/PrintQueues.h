#pragma once

#include "platform/drawing/Geometry.h"
#include "platform/threads/ServerWait.h"

// The interface to the system's print service. Tests replace it with their own.
namespace plat {

class File;

struct PrintQueue {
    std::u16string name;
    std::u16string address;
    bool isDefault = false;
    std::int32_t mostCopies = 9999;
};

// The unprintable edges of a sheet, in twips.
struct SheetMargins {
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;
    bool operator==(const SheetMargins&) const = default;
};

// Options use the names of the Internet Printing Protocol.
struct PrintOption {
    std::string name;
    std::string value;
    bool operator==(const PrintOption&) const = default;
};

struct PrintJob {
    std::u16string title;
    Size sheet; // twips, upright
    std::string source; // of the paper; empty: the printer chooses
    std::vector<PrintOption> options;
};

class PrintQueues {
public:
    virtual ~PrintQueues() = default;

    // Returns no queues when there is no print service; that is not an error.
    virtual std::vector<PrintQueue> getQueues() = 0;
    virtual std::optional<Size> getDefaultSheet(std::u16string_view queue) = 0; // as in PrintJob
    virtual std::optional<SheetMargins> getMargins(std::u16string_view queue, Size sheet) = 0;
    virtual std::vector<std::string> getSources(std::u16string_view queue) = 0; // the names of its paper sources
    // The document is a PDF. After a failure nothing stays in the queue.
    virtual bool print(std::u16string_view queue, const PrintJob&, const File& document) = 0;
};

// Gives access for one call, in which the service may stay silent.
class PrintQueuesCall {
public:
    explicit PrintQueuesCall(PrintQueues& queues)
        : m_queues(queues)
    {
    }
    PrintQueues* operator->() const { return &m_queues; }

private:
    PrintQueues& m_queues;
    const ServerWait m_wait;
};

PrintQueuesCall getPrintQueues();
void setPrintQueues(std::unique_ptr<PrintQueues>); // null restores the system's service

} // namespace plat

// The entry of mobelux-print.so, which holds the connection to CUPS. That package needs 25 libraries, so it is loaded
// when a printer is first asked for.
extern "C" [[gnu::visibility("default")]] plat::PrintQueues* getCupsQueues();
