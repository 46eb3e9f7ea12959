#pragma once

#include "reportdef/TestReport.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"

// Constructs an object for the section and adds it as it is, without a notification.
template <typename T, typename... Arguments>
T& make(RDSection& section, Arguments&&... arguments)
{
    std::unique_ptr<T> object;
    if constexpr (std::constructible_from<T, RDSection*, Arguments...>)
        object = std::make_unique<T>(&section, std::forward<Arguments>(arguments)...);
    else
        object = std::make_unique<T>(section, std::forward<Arguments>(arguments)...);
    return static_cast<T&>(section.addObject(std::move(object)));
}

// Gives a section enough height for the objects of a test.
inline RDSection& tall(RDSection& section)
{
    section.setHeightValue(3000);
    return section;
}

// Returns a copy made by way of the object's records. It refers to the same section, but isn't added to it.
inline std::unique_ptr<RDReportObject> saveAndLoad(TestReport& report, RDReportObject& object)
{
    TestArchive archive(report);
    EXPECT_TRUE(object.store(archive.toWrite()).succeeded());
    auto loaded = loadReportObject(archive.toRead(), *object.getSection());
    EXPECT_TRUE(loaded.succeeded());
    return loaded.succeeded() ? loaded.take() : nullptr;
}

inline void removeObjects(RDSection& section)
{
    while (!section.getObjects().empty())
        section.removeObject(*section.getObjects().back());
}
