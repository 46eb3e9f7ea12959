#pragma once

class FontManager;
class LogicalFont;

// The default fonts and colours of new objects. They are read once from settings such as "TextFontFace" and
// "TextFontPointSize" in the section "NewObject".
enum class RDNewObjectFont { field, text, summaryField, fieldHeading, groupNameField, chart };

LogicalFont* findNewObjectFont(FontManager&, RDNewObjectFont);
std::uint32_t getNewObjectColour(RDNewObjectFont);
