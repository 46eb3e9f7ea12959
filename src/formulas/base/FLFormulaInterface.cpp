#include "formulas/base/FLFormulaInterface.h"

#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/ktlib.h"

FLFormulaInterface::FLFormulaInterface() = default;
FLFormulaInterface::~FLFormulaInterface() = default;

KTCode FLFormulaInterface::initialize(bool threadSafe)
{
    m_variables = std::make_unique<FLFormulaVariableManager>(*this);
    m_userFunctions = std::make_unique<FLUserFunctionManager>();
    TRY(m_userFunctions->initialize(threadSafe));
    m_compiler = std::make_unique<FLFormulaCompiler>(*this);
    m_evaluator = std::make_unique<FLFormulaEvaluator>(*this);
    return success;
}

FLUserFunctionManager& FLFormulaInterface::getUserFunctions()
{
    FLUserFunctionManager* shared = getSharedUserFunctionManager();
    return shared ? *shared : *m_userFunctions;
}

// --- The clock

void FLFormulaInterface::setPrintDateTime(std::uint32_t date, std::uint32_t time)
{
    m_printDate = date;
    m_printTime = time;
    getPrintDate();
    getPrintTime();
}

std::int32_t FLFormulaInterface::getPrintDate()
{
    if (m_printDate == notFetched)
        m_printDate = static_cast<std::uint32_t>(GetTodayDate());
    return static_cast<std::int32_t>(m_printDate);
}

std::int32_t FLFormulaInterface::getPrintTime()
{
    if (m_printTime == notFetched)
        m_printTime = static_cast<std::uint32_t>(GetThisTime());
    return static_cast<std::int32_t>(m_printTime);
}

// --- Nothing is known here.

KTResult<FLField*> FLFormulaInterface::findFieldByName(std::u16string_view) { return codes::notImplemented; }
KTResult<FLField*> FLFormulaInterface::getSummaryField(const FLSummaryRequest&) { return codes::notImplemented; }
KTResult<FLField*> FLFormulaInterface::getSpecialVarField(int) { return codes::notImplemented; }
KTResult<FLField*> FLFormulaInterface::getGroupNameField(int, RDAreaPair*) { return codes::notImplemented; }

RDAreaPair* FLFormulaInterface::findGroupAreaPair(FLField&, std::optional<std::uint32_t>) { return nullptr; }
KTResult<std::uint16_t> FLFormulaInterface::getAreaPairLevel(RDAreaPair*) { return codes::notImplemented; }

KTCode FLFormulaInterface::getFieldBytes(FLRecord, FLField&, const void*& bytes, KTRef<FLDataValue>&)
{
    bytes = nullptr;
    return codes::notImplemented;
}

KTCode FLFormulaInterface::getFieldValues(FLRecord, FLField&, FLFieldValues&) { return codes::notImplemented; }
KTResult<std::uint16_t> FLFormulaInterface::getDrillDownGroupLevel() { return codes::notImplemented; }
KTResult<std::int32_t> FLFormulaInterface::getHierarchyLevel(std::int32_t) { return codes::notImplemented; }
KTResult<std::int32_t> FLFormulaInterface::countHierarchicalChildren(std::int32_t) { return codes::notImplemented; }

bool FLFormulaInterface::getGridValueType(KTObject*, std::u16string_view, RDValueType& out)
{
    out = RDValueType::string;
    return true;
}

KTCode FLFormulaInterface::getNextBusinessDays(std::int32_t, std::int32_t, std::vector<std::int32_t>&)
{
    return codes::notImplemented;
}

KTResult<bool> FLFormulaInterface::isBusinessDay(std::int32_t) { return codes::notImplemented; }
KTCode FLFormulaInterface::checkNewCustomFunctionName(std::u16string_view) { return codes::notImplemented; }

// --- Names of formulas that belong to a property

// By kind, from 1 on.
static constexpr std::u16string_view formattingFormulaNames[] = {
    u"Suppress_If_Duplicate",
    u"Suppress_If_Zero",
    u"Negative_Type",
    u"Use_Thousands_Separators",
    u"Use_Leading_Zero",
    u"N_Decimal_Places",
    u"Rounding_Type",
    u"Currency_Symbol_Type",
    u"Use_One_Currency_Symbol_Per_Page",
    u"Currency_Position_Type",
    u"Thousand_Symbol",
    u"Decimal_Symbol",
    u"Currency_Symbol",
    u"Allow_Field_Clipping",
    u"Boolean_Output_Type",
    u"Date_Windows_Default_Type",
    u"Date_Order",
    u"Year_Type",
    u"Month_Type",
    u"Day_Type",
    u"Date_First_Separator",
    u"Date_Second_Separator",
    u"Day_Of_Week_Type",
    u"Day_Of_Week_Separator",
    u"Time_Base",
    u"AM_PM_Type",
    u"Hour_Type",
    u"Minute_Type",
    u"Second_Type",
    u"Hour_Minute_Separator",
    u"Minute_Second_Separator",
    u"AM_String",
    u"PM_String",
    u"Date_Time_Order",
    u"Date_Time_Separator_String",
    u"Word_Wrap",
    u"First_Line_Indent",
    u"Left_Indent",
    u"Right_Indent",
    u"Max_N_Lines",
    u"Left_Line_Style",
    u"Right_Line_Style",
    u"Top_Line_Style",
    u"Bottom_Line_Style",
    u"Tight_Horizontal",
    u"Tight_Vertical",
    u"Drop_Shadow",
    u"Fore_Color",
    u"Back_Color",
    u"Line_Width",
    u"Fill_Style",
    u"Object_Visibility",
    u"Hor_Alignment",
    u"Ver_Alignment",
    u"Keep_Object_Together",
    u"Split_Adornment",
    u"Expand",
    u"Tool_Tip_Text",
    u"Section_Visibility",
    u"Show_Area",
    u"New_Page_Before",
    u"New_Page_After",
    u"Keep_Area_Or_Section_Together",
    u"Suppress_Blank_Section",
    u"Reset_Page_N_After",
    u"Print_At_Bottom_Of_Page",
    u"Underlay_Section",
    u"Section_Back_Color",
    u"Font_Color",
    u"On_Demand_Subreport",
    u"Era_Type",
    u"Calendar_Type",
    u"Date_Zero_Separator",
    u"Date_Third_Separator",
    u"Day_Of_Week_Position",
    u"Hyperlink_Text",
    u"Text_Interpretation",
    u"Day_Of_Week_Enclosure",
    u"Use_Reverse_Sign_For_Display",
    u"Rotation",
    u"Font_Size",
    u"Font_Strikeout",
    u"Font_Underline",
    u"Font_Style",
    u"Font_Name",
    u"Subreport_Tab_Text",
    u"Css_Class_Text",
    u"Chart_Color_Format_Formula",
    u"Display_String",
    u"Text_ReadingOrder",
    u"DeltaX_Value_Formula",
    u"DeltaWidth_Value_Formula",
    u"Graphic_Location",
};

KTString getFormattingFormulaName(RDFormattingKind kind)
{
    std::size_t index = static_cast<std::size_t>(kind) - 1;
    return index < std::size(formattingFormulaNames) ? KTString(formattingFormulaNames[index]) : KTString();
}

KTString getSelectionFormulaName(FLFormulaKind kind)
{
    switch (kind) {
    case FLFormulaKind::recordSelection:
        return u"Record Selection";
    case FLFormulaKind::groupSelection:
        return u"Group Selection";
    case FLFormulaKind::recordSearch:
        return u"Record Search";
    case FLFormulaKind::groupSearch:
        return u"Group Search";
    case FLFormulaKind::runningTotalCondition:
        return u"Running Total Condition Formula";
    case FLFormulaKind::topNValue:
        return u"TopN/Percentage Value Formula";
    case FLFormulaKind::groupSortOrder:
        return u"Group Sort Order Formula";
    default: // also numbers that are none of these
        return {};
    }
}
