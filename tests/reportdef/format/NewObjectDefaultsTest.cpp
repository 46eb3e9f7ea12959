/*
 * Checks that defaults for new objects are read from the NewObject settings by kind of value, with
 * strings and memos sharing the Text keys and blobs having no border defaults.
 */
#include "main/ScratchSettings.h"
#include "reportdef/format/RDNewObjectDefaults.h"

TEST(NewObjectDefaults, comeFromTheSettingsOfTheirType)
{
    const ScratchSettings settings(
        "[NewObject]\nCurrencyHorizontalAlignment = Centre\nTextExpand = Yes\n"
        "TextRotation = 45\nDateExpand = Yes\nDateRotation = 90\nTextTopLineStyle = Double\n");
    EXPECT_EQ(getObjectFormatDefaults(RDValueType::currency)->horizontalAlignment, vxHorCenterAlign);
    EXPECT_EQ(getObjectFormatDefaults(RDValueType::int32s)->horizontalAlignment, vxDefaultAlign);
    // A rotation of 45 still lets the text grow; 90 stops the date.
    EXPECT_TRUE(getObjectFormatDefaults(RDValueType::string)->canGrow);
    EXPECT_FALSE(getObjectFormatDefaults(RDValueType::date)->canGrow); // rotated text can't
    EXPECT_EQ(getBorderDefaults(RDValueType::persistentMemo)->topLineStyle, vxLSDoubleLine);
    EXPECT_EQ(getBorderDefaults(RDValueType::blob), nullptr);
}
