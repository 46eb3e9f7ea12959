#pragma once

// What the reader of a page wants to find in it. Hosts see the numbers.
struct PFEncapsulationProperties {
    static constexpr std::uint16_t imageTypeMask = 0x00FF;
    static constexpr std::uint16_t bitmapImages = 0x0101; // the only value with which a page can be written
    enum ValueFormat : std::uint32_t {
        fieldValues = 0x01,
        hiddenFields = 0x02,
        laidOutStrings = 0x04,
        horizontalPages = 0x40,
    };
    enum Placeholder : std::uint32_t { delaysTotalPageCount = 1, allowsPlaceholders = 2 };
    enum class Pictures { bitmaps = 1, metafiles = 2, both = 3 };

    std::uint16_t imageOptions = bitmapImages;
    std::uint32_t valueFormat = laidOutStrings;
    std::uint32_t placeholders = 0;
    Pictures chartPictures = Pictures::both; // also of maps
    bool cutsClippedText = false; // characters that can't be seen are left out
    // A PNG or JPEG comes as it is. Other photos become JPEGs, and other pictures with transparent parts PNGs.
    bool keepsPictureFiles = false;
    bool includesTypedFormats = false; // those of numbers, dates and times; such a page has no CSS classes

    bool has(ValueFormat flag) const { return valueFormat & flag; }
};
