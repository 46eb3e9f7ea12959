#pragma once

#include <cstdint>

class FontManager;
class LogicalFont;

// The fonts and colours that new objects begin with: settings in the section "NewObject", such as "TextFontFace" and
// "TextFontPointSize". Read once.
enum class RDNewObjectFont { field, text, summaryField, fieldHeading, groupNameField, chart };

LogicalFont* findNewObjectFont(FontManager&, RDNewObjectFont);
std::uint32_t getNewObjectColour(RDNewObjectFont);
