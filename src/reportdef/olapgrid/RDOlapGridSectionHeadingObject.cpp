/*
 * The object keeps one element per labelled page dimension, each with its own copy of the grid's
 * condition, the fields that supply its text, and a text object. applySettings builds the elements
 * anew, while refreshFromGrid drops those whose condition has left the grid and updates the rest.
 * The lines point into the elements, so both methods clear them before touching the elements, and
 * layoutLines must run afterwards to fill them again. Remembered formats, kept by dimension name,
 * carry a label's look over to its successor.
 */
#include "reportdef/olapgrid/RDOlapGridSectionHeadingObject.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/grid/RDGridFonts.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

void RDSectHeadDimFmtInfo::takeFrom(const RDTextObject& label)
{
    size = label.getSize();
    objectFormat = label.getObjectFormat();
    fontColour = RDFontColour(label.getFont(), label.getTextColour());
    adornment = label.getAdornment();
}

void RDSectHeadDimFmtInfo::applyTo(RDTextObject& label) const
{
    label.setObjectFormat(objectFormat);
    label.setAdornment(adornment);
    // Without a remembered font the label keeps the one it has, but still takes the colour.
    if (fontColour.getFont())
        label.setFont(fontColour.getFont());
    label.setTextColour(fontColour.get().colour);
    label.setSize(size);
}

RDOlapGridSectionHeadingObject::RDOlapGridSectionHeadingObject(RDOlapGridObject& grid)
    : m_grid(grid)
{
    grid.adopt(*this);
}

RDOlapGridSectionHeadingObject::~RDOlapGridSectionHeadingObject() = default;

KTString RDOlapGridSectionHeadingObject::getDefaultToolTip() const
{
    return KTString::fromStringTable(codes::olapLabelsToolTip);
}

// --- Elements

bool RDOlapGridSectionHeadingObject::isShown() const
{
    // The two visible modes are named one by one, so a mode with any other value counts as hidden.
    return !m_elements.empty()
        && (m_settings.layoutMode == LayoutMode::above || m_settings.layoutMode == LayoutMode::left);
}

RDSectHeadElement* RDOlapGridSectionHeadingObject::findElement(const KTString& dimension) const
{
    auto found =
        std::ranges::find_if(m_elements, [&](const auto& one) { return one->condition->isOfDimension(dimension); });
    return found == m_elements.end() ? nullptr : found->get();
}

void RDOlapGridSectionHeadingObject::adopt(RDReportObject& label) const
{
    label.setContainerRef(std::make_unique<RDGridContainerRef>(
        RDGridContainerRef::Container::sectionHeading, getSection(), TwipPoint(), &m_grid));
}

KTCode RDOlapGridSectionHeadingObject::createLabel(RDSectHeadElement& element, const KTString& text)
{
    RDReportDefinition* report = getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    LogicalFont* font = findNewObjectFont(report->getFontManager(), RDNewObjectFont::text);
    element.label = std::make_unique<RDTextObject>(*getSection(), text, RDFontColour(font, 0));
    adopt(*element.label);
    // This is only a starting size; createElement replaces it when a format is remembered for the
    // dimension.
    element.label->setSize({RDGridGroup::defaultLabelWidth, font->getHeight()});
    return success;
}

// A column that stands for a level has a variant with the long names of the members.
KTCode RDOlapGridSectionHeadingObject::rebuildFields(RDSectHeadElement& element)
{
    const RDOlapGridDefinition& definition = m_grid.getDefinition();
    const OlapDimension* dimension = definition.view->findDimension(element.condition->getLookupName());
    // A dimension that the view does not know is treated like one that does not display unique
    // names.
    const bool showsLongNames = definition.qualifiesDimensions
        && (!dimension || getMemberDisplayKind(*dimension, true) != OlapDisplayKind::uniqueName);
    element.fields.clear();
    for (const RDFieldUse<>& own : element.condition->getMemberFields()) {
        RDFieldDefinition* field = own.get();
        // The cast holds because isLevelFieldOfDimension accepts nothing but database fields.
        if (showsLongNames && isLevelFieldOfDimension(*element.condition, *field))
            field = TRY(getLongLevelField(static_cast<RDDatabaseFieldDefinition&>(*field)));
        // A short level column and its long variant can both be among the member fields and end as
        // the same field, which is then listed once. The order is kept, since the first field with
        // a value supplies the text.
        if (std::ranges::count(element.fields, field, &RDFieldUse<>::get) == 0)
            element.fields.emplace_back(*this, field);
    }
    return success;
}

// Reads the caption of the dimension, and returns the label's own text.
KTResult<KTString> RDOlapGridSectionHeadingObject::computeText(RDSectHeadElement& element) const
{
    const RDOlapGridDefinition& definition = m_grid.getDefinition();
    const KTString dimension = element.condition->getLookupName();
    const OlapDimensionInfo& info = TRY(definition.view->getHierarchy(dimension))->getInfo();
    element.caption = info.caption.isEmpty() ? info.name : info.caption;
    // The fields supply the member's text here, so the caption is enough as the label's own.
    if (element.condition->usesMemberFields())
        return element.caption;
    // The member is the one current in the view, not the name held in the condition.
    const OlapMember* member = TRY(definition.view->getCurrentMember(dimension));
    return getMemberDisplayTextByName(*definition.view, dimension, member->uniqueName, definition.qualifiesDimensions);
}

void RDOlapGridSectionHeadingObject::rememberFormats()
{
    for (const auto& element : m_elements) {
        const KTString name = element->condition->getLookupName();
        // An entry is updated in place or added. Entries of dimensions without a label now are
        // left alone, so such a dimension gets its old look when it is labelled again.
        auto info = std::ranges::find(m_formatInfos, name, &RDSectHeadDimFmtInfo::name);
        if (info == m_formatInfos.end())
            info = m_formatInfos.emplace(m_formatInfos.end());
        info->name = name;
        info->takeFrom(*element->label);
    }
}

KTResult<std::unique_ptr<RDSectHeadElement>> RDOlapGridSectionHeadingObject::createElement(const KTString& dimension)
{
    const auto* condition = findQualifyConditionByName(m_grid.getDefinition().qualifyConditions, dimension);
    if (!condition)
        return KTRStoreError(codes::notSupported);
    auto element = std::make_unique<RDSectHeadElement>();
    // With its own copy, a member selected for the label stays out of the grid's condition until
    // handSelectionsToGrid is called.
    element->condition = condition->copy();
    TRY(rebuildFields(*element));
    TRY(createLabel(*element, TRY(computeText(*element))));
    // The search uses the condition's lookup name, as rememberFormats does, because the given
    // dimension may be the other of its two names.
    const auto info = std::ranges::find(m_formatInfos, condition->getLookupName(), &RDSectHeadDimFmtInfo::name);
    if (info != m_formatInfos.end())
        info->applyTo(*element->label);
    return element;
}

KTCode RDOlapGridSectionHeadingObject::applySettings(
    const Settings& settings, std::span<const KTString> dimensions, Size size)
{
    constexpr TwipSize presetAbove {8640, 1440}, presetBeside {1640, 1440};
    // This has to come before the new labels are made, since createElement reads the formats.
    rememberFormats();
    // The new elements are gathered apart, so when one fails the old labels, lines and settings
    // are still in place.
    std::vector<std::unique_ptr<RDSectHeadElement>> elements;
    for (const KTString& dimension : dimensions)
        elements.push_back(TRY(createElement(dimension)));

    const bool isAbove = settings.layoutMode == LayoutMode::above;
    // A size made for one mode is of no use in the other, so a change of mode brings the preset
    // even when the size should be kept. The same goes for an object that has no lines yet.
    if (size == Size::preset || settings.layoutMode != m_settings.layoutMode || m_lines.empty())
        setSize(isAbove ? presetAbove : presetBeside);
    m_lines.clear();
    m_elements = std::move(elements);
    m_settings = settings;
    // Above the grid the labels get at least its width: with a grid of 10000, the preset 8640
    // becomes 10000.
    if (isAbove)
        setWidth(std::max(getWidth(), m_grid.getGridSize().width));
    // fitWidth reads the elements and the gap, so both must be the new ones by now. The wrap width
    // is taken after it, so that the widest label fits.
    fitWidth();
    m_wrapWidth = getWidth();
    return success;
}

// All remembered formats go when a dimension does.
KTCode RDOlapGridSectionHeadingObject::refreshFromGrid()
{
    auto findCondition = [&](const auto& element) {
        return findQualifyConditionByName(
            m_grid.getDefinition().qualifyConditions, element->condition->getLookupName());
    };
    // When no dimension is missing, nothing is updated, not even conditions that have changed in
    // other ways.
    if (std::ranges::all_of(m_elements, findCondition))
        return success;
    m_lines.clear();
    m_formatInfos.clear();
    std::erase_if(m_elements, std::not_fn(findCondition));
    for (const auto& element : m_elements) {
        // The condition is looked up and copied before the old copy, which supplies the name, is
        // destroyed. The new copy brings the grid's selectedMember, so a text that was not handed
        // over is lost.
        element->condition = findCondition(element)->copy();
        TRY(rebuildFields(*element));
        TRY(element->label->setText(TRY(computeText(*element))));
    }
    return success;
}

void RDOlapGridSectionHeadingObject::selectMember(const KTString& dimension, const KTString& text) const
{
    // A dimension without a label is passed over silently.
    if (RDSectHeadElement* element = findElement(dimension))
        element->condition->selectedMember = text;
}

void RDOlapGridSectionHeadingObject::handSelectionsToGrid() const
{
    for (const auto& condition : m_grid.getDefinition().qualifyConditions) {
        // An empty text is handed over as well and clears the grid's. Conditions without a label
        // keep theirs.
        if (const RDSectHeadElement* element = findElement(condition->getLookupName()))
            condition->selectedMember = element->condition->selectedMember;
    }
}

// --- The labels inside

std::optional<std::size_t> RDOlapGridSectionHeadingObject::findLabelIndex(const RDReportObject& label) const
{
    // Labels are compared by address, so an equal label elsewhere does not count.
    auto found = std::ranges::find(m_elements, &label, [](const auto& element) { return element->label.get(); });
    return found == m_elements.end() ? std::nullopt : std::optional<std::size_t>(found - m_elements.begin());
}

bool RDOlapGridSectionHeadingObject::containsObject(const RDReportObject& object) const
{
    return findLabelIndex(object).has_value();
}

KTCode RDOlapGridSectionHeadingObject::setSection(RDSection* section)
{
    // The first failure ends the loop, which leaves the labels after it in their former section.
    TRY(RDReportObject::setSection(section));
    for (const auto& element : m_elements)
        TRY(element->label->setSection(section));
    return success;
}

void RDOlapGridSectionHeadingObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDReportObject::visitConditionFormulas(visit);
    for (const auto& element : m_elements) {
        element->label->visitConditionFormulas(visit);
        // The fields that supply the label's text are reported here too, as the label itself does
        // not hold them.
        for (const RDFieldUse<>& field : element->fields)
            field->visitFields(visit);
    }
}

void RDOlapGridSectionHeadingObject::propagateRefresh()
{
    for (const auto& element : m_elements)
        element->label->propagateRefresh();
}

void RDOlapGridSectionHeadingObject::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDReportObject::dependeeChanged(sender, change);
    if (change.code != KTChange::goingAway)
        return;
    // These uses belong to this object, so it must drop them itself, while the copied conditions
    // handle their own. An element left without fields shows its label's own text.
    for (const auto& element : m_elements)
        std::erase_if(element->fields, [&](const RDFieldUse<>& field) { return field.get() == &sender; });
}
