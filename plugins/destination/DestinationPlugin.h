#pragma once

#include "export/interface/QPEntries.h"
#include "plugins/common/PluginJob.h"

// A destination plug-in derives its job from this class and defines the two functions below. This library supplies the
// entry points. Members fail by throwing PluginError.
struct QPDJob : PluginJob {
    virtual void deliver(const QPDExportRecord&) = 0; // the files are complete

    QPDDestinationJobInfo info;
};

const QPDDestinationEntry& getDestination();
std::unique_ptr<QPDJob> createDestinationJob(const QPDJobRecord&, const QPOptions*);
