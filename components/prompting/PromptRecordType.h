#pragma once

// The types of the records in the streams of the prompt manager.
enum class PromptRecordType : std::uint16_t {
    row = 1,
    prompt = 2,
    value = 3,
    binding = 4,
    parameter = 5,
    group = 6,
    valueSource = 7,
    objectList = 8,
    attachment = 9,
    sourceField = 10,
    sourceLevel = 11,
    selectedLevel = 12,
    selection = 13,
};
