#include "plugins/mail/MailJob.h"

const QPDDestinationEntry& getDestination()
{
    static const QPDDestinationEntry entry {.name = u"Mail (MAPI)", .description = u"Sends the document by mail."};
    return entry;
}

std::unique_ptr<QPDJob> createDestinationJob(const QPDJobRecord& record, const QPOptions* options)
{
    return std::make_unique<MailJob<QPDMapiOptions>>(record, options);
}
