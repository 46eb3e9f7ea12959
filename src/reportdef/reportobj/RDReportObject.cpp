/*
 * Keeps what an object placed in a section needs: geometry, formats, condition formulas,
 * hyperlink, guideline connections and XML tag. Section, report and formatting state are reached
 * through m_container, so an object without a section has no report and counts as not formatting.
 * Most setters ask isFormatting() to choose between m_overrides and the designed members, and
 * clearRuntimeOverrides drops the overrides together. To change one property of a format, the code
 * copies the format in effect, alters the copy and hands it to setObjectFormat, which stores it in
 * the right place and attaches its formulas to this object.
 */
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"

#include "ktlib/base/KTEraseLast.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/format/RDSectionOptions.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDGuideline.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

// Formatting-formula kinds

RDReportObject::RDReportObject(RDSection* section)
    : m_container(section ? std::make_unique<RDSectionContainerRef>(section) : nullptr)
    , m_frame(section ? Frame::sized : Frame::unknown)
{
}

// Fills the designed members directly. setObjectFormat would attach formulas through the virtual
// getFieldDefinition, which can't reach a subclass while the base is still being constructed.
RDReportObject::RDReportObject(
    RDSection* section, const RDReportObjectFormat* objectFormat, const RDAdornmentType* adornment)
    : RDReportObject(section)
{
    if (objectFormat)
        m_objectFormat = *objectFormat;
    if (adornment)
        m_adornment = *adornment;
}

RDReportObject::~RDReportObject()
{
    changed(KTChange::goingAway);
    // The members outlive this body, so m_container still leads to the report here. The qualified
    // call spells out that no subclass's getReport can run at this point.
    if (RDReportDefinition* report = RDReportObject::getReport())
        report->removeHyperlinkObject(*this);
    // Ends only because disconnect takes the connection out of m_connections. The last one is
    // fetched afresh in each round, so no iterator has to survive the removal.
    while (!m_connections.empty())
        m_connections.back()->guideline.disconnect(*m_connections.back());
}

// --- Kind

bool RDReportObject::isInGridSectionHeading() const { return m_container && m_container->isGridSectionHeadingRef(); }

KTString RDReportObject::getObjectKindName() const
{
    struct Row {
        KTClassTest isOfKind;
        KTCode name;
    };
    // The first matching row wins: where an object could pass two tests, the more specific one has
    // to stand higher. An object that passes none gets the general name.
    static constexpr Row rows[] = {
        {&isA<RDTextObject>, codes::textObjectName},
        {&isA<RDSubreportObject>, codes::subreportObjectName},
        {&isA<RDCrossTabObject>, codes::crossTabObjectName},
        {&isA<RDOlapGridObject>, codes::olapObjectName},
        {&isA<RDOleObject>, codes::oleObjectName},
        {&isA<RDFieldObject>, codes::fieldObjectName},
        {&isA<RDMapObject>, codes::mapObjectName},
        {&isA<RDAnalysisObject>, codes::chartObjectName},
        {&isA<RDLineObject>, codes::lineObjectName},
        {&isA<RDBoxObject>, codes::boxObjectName},
    };
    auto found = std::ranges::find_if(rows, [&](const Row& row) { return row.isOfKind(*this); });
    return KTString::fromStringTable(found == std::end(rows) ? codes::reportObjectName : found->name);
}

KTString RDReportObject::getFormattedTypeName() const
{
    if (isA<RDTextObject>(*this))
        return u"FormattedText";
    if (isA<RDSubreportObject>(*this))
        return u"FormattedSubreport";
    if (isA<RDGridObject>(*this))
        return u"FormattedGrid";
    if (isA<RDOleObject>(*this) || isA<RDAnalysisObject>(*this))
        return u"FormattedPicture";
    // Only field objects are asked for their field; whatever else gets this far is an
    // UnknownObject.
    RDFieldDefinition* field = isA<RDFieldObject>(*this) ? getFieldDefinition() : nullptr;
    if (!field)
        return u"UnknownObject";
    // The order of the tests matters, as 14 also lies within 0 to 15. Thus 14 gives
    // FormattedPicture, 15 FormattedField, 16 to 19 UnknownObject, 20 to 24 FormattedPicture, and
    // 25 UnknownObject again.
    auto type = static_cast<int>(field->getValueType());
    constexpr int blob = 14, firstPicture = 20, lastPicture = 24, dateTime = 15;
    if (type == blob || (type >= firstPicture && type <= lastPicture))
        return u"FormattedPicture";
    return type >= 0 && type <= dateTime ? u"FormattedField" : u"UnknownObject";
}

// --- Place

KTCode RDReportObject::setSection(RDSection* section)
{
    // Must run before the container changes, while getSection() still returns the old section.
    // Connections to vertical guidelines survive the move, and a null section leaves both kinds
    // alone.
    if (section && getSection() && section != getSection())
        detachFromGuidelines(false); // horizontal ones belong to a section
    // An existing reference is redirected rather than replaced, so its kind, such as that of a
    // grid section heading, is kept. Without a reference, a null section changes nothing.
    if (m_container)
        m_container->setContainer(section);
    else if (section)
        m_container = std::make_unique<RDSectionContainerRef>(section);
    return success;
}

RDReportDefinition* RDReportObject::getReport() const
{
    RDSection* section = getSection();
    return section ? section->getReport() : nullptr;
}

bool RDReportObject::isFormatting() const
{
    RDSection* section = getSection();
    return section && section->isFormatting();
}

TwipPoint RDReportObject::getPosition() const
{
    // An override counts only when both coordinates are set; otherwise the designed position
    // applies.
    TwipPoint forRun = m_overrides.position;
    if (forRun.x != Overrides::none && forRun.y != Overrides::none)
        return forRun;
    return m_container ? m_container->getPosition() : TwipPoint();
}

void RDReportObject::setPosition(TwipPoint position)
{
    // Without a container there is nowhere to keep a designed position, and the call has no
    // effect.
    position = {limitReach(position.x), limitReach(position.y)};
    if (isFormatting())
        m_overrides.position = position;
    else if (m_container)
        m_container->setPosition(position);
}

// An override is a position in the section; a designed position is one in the container.
TwipPoint RDReportObject::getPositionToSet() const
{
    // If the container starts 100 to the right in its section, an offset of 40 is a position of
    // 140. Were setTop to pass 140 back as x, each call would move the object another 100 to the
    // right.
    return isFormatting() || !m_container ? getPosition() : m_container->getOffset();
}

// While formatting, the other coordinate comes from the position in effect. The first setLeft of a
// run therefore fixes the top as well, which getPosition needs before it accepts the override.
void RDReportObject::setLeft(Twips left) { setPosition({left, getPositionToSet().y}); }

void RDReportObject::setTop(Twips top) { setPosition({getPositionToSet().x, top}); }

TwipSize RDReportObject::getSize() const
{
    // Needs both dimensions, while getWidth and getHeight each look at their own. They agree
    // because setSize, setWidth and setHeight write both.
    const TwipSize forRun = m_overrides.size;
    return forRun.width != Overrides::none && forRun.height != Overrides::none ? forRun : m_size;
}

Twips RDReportObject::getHeight() const
{
    return m_overrides.size.height != Overrides::none ? m_overrides.size.height : m_size.height;
}

void RDReportObject::setSize(TwipSize size)
{
    (isFormatting() ? m_overrides.size : m_size) = {limitReach(size.width), limitReach(size.height)};
}

// These two don't fit the content as setSize does in some classes.
void RDReportObject::setWidth(Twips width)
{
    // The qualified call keeps a subclass's setSize out. Outside formatting the height is read
    // from m_size, so that the design is completed from the design.
    RDReportObject::setSize({width, isFormatting() ? getSize().height : m_size.height});
}

void RDReportObject::setFollowsContent(bool follows)
{
    // Setting false gives Frame::sized, so an object whose frame was unknown doesn't become
    // unknown again.
    if (isFormatting())
        m_overrides.followsContent = follows;
    else
        m_frame = follows ? Frame::followsContent : Frame::sized;
}

TwipRect RDReportObject::getRect() const
{
    const TwipPoint position = getPosition();
    const TwipSize size = getSize();
    return TwipRect {0, 0, size.width, size.height}.offsetBy(position.x, position.y);
}

void RDReportObject::setRect(const TwipRect& rect)
{
    setPosition({rect.left, rect.top});
    // Called virtually, so a subclass that fits its content in setSize does so here too.
    setSize({rect.width(), rect.height()});
}

TwipRect RDReportObject::getRectWithBorder() const { return m_adornment->getOuterBounds(getRect()); }

// Both extents are counted outwards: with the object's top at 100 and the border's at 80 this is
// 20, and with bottoms at 300 and 315 the other is 15.
Twips RDReportObject::getTopBorderExtent() const { return getRect().top - getRectWithBorder().top; }

Twips RDReportObject::getBottomBorderExtent() const { return getRectWithBorder().bottom - getRect().bottom; }

bool RDReportObject::isInPageArea() const
{
    RDSection* section = getSection();
    return section && section->getAreaPair().getKind() == RDAreaPairKind::page;
}

bool RDReportObject::isGrowable() const
{
    // Grids and subreports can grow whatever their format says, drawing objects can't even if it
    // allows it, and the rest follow canGrow of the format in effect.
    return !isA<RDDrawingObject>(*this)
        && (getObjectFormat()->canGrow || isA<RDGridObject>(*this) || isA<RDSubreportObject>(*this));
}

bool RDReportObject::hasSizeAffectingFormulas() const
{
    const RDReportObjectFormat& format = getObjectFormat();
    if (format.hasFormula(RDFormattingKind::keepObjectTogether) || format.hasFormula(RDFormattingKind::canGrow)
        || getAdornment().hasHeightAffectingFormulas())
        return true;
    // Of the font formulas only those for name and size count, since they can change the height of
    // a line. The font of a text object isn't looked at here.
    const RDFontColour* fontColour = isA<RDTextObject>(*this) ? nullptr : getFontColour();
    return fontColour
        && (fontColour->getFormulas().get(RDFormattingKind::fontName)
            || fontColour->getFormulas().get(RDFormattingKind::fontSize));
}

// --- Formats

const RDReportObjectFormat& RDReportObject::getObjectFormat() const
{
    return m_overrides.objectFormat ? *m_overrides.objectFormat : m_objectFormat;
}

void RDReportObject::setObjectFormat(const RDReportObjectFormat& format)
{
    // The hyperlink target goes only with a change of the design. A format set for a run is
    // temporary, so the target has to be there still when the run is over.
    applyFormat(format, m_objectFormat, m_overrides.objectFormat);
    // A format without a link, or with one of another kind, takes the target along: it would come back from the file.
    if (!isFormatting() && !RDHyperlinkInfo::isNeededFor(format->hyperlinkType))
        m_hyperlink.reset();
}

void RDReportObject::beginFormatForRun(RDFormatFamily family)
{
    // Meant to be called while formatting: the setter then copies the design into a new override.
    // The null check keeps a second call in the same run from overwriting what was set since the
    // first.
    if (family == RDFormatFamily::objectFormat && !m_overrides.objectFormat)
        setObjectFormat(m_objectFormat);
    else if (family == RDFormatFamily::border && !m_overrides.adornment)
        setAdornment(m_adornment);
}

bool RDReportObject::hasRuntimeState() const
{
    // followsContent counts as soon as it holds a value, even false. Position and size count when
    // even one part differs from the unset value.
    const Overrides& now = m_overrides;
    return now.objectFormat || now.adornment || now.followsContent || now.position != Overrides().position
        || now.size != Overrides().size;
}

// Goes through the virtual function, so that a subclass can drop its own overrides at the same
// moment.
void RDReportObject::endFormatting() { clearRuntimeOverrides(); }

// Destroys the overriding formats. References that getObjectFormat or getAdornment returned during
// the run mustn't be used afterwards.
void RDReportObject::clearRuntimeOverrides() { m_overrides = {}; }

KTCode RDReportObject::prepareDataSource(DSDataContext&, bool& isReady)
{
    isReady = true;
    return success;
}

// --- Conditions

// The formats in effect are the object's own, whatever way leads to them.
RDFormatOptionsBase* RDReportObject::getFormatOptionsForKind(RDFormattingKind kind)
{
    // Each family leads to the part that holds its formulas. Field format families leave the
    // switch and are resolved below; families that don't belong to a report object give null.
    switch (describe(kind).family) {
    case RDFormatFamily::border:
        return &const_cast<RDAdornmentType&>(getAdornment());
    case RDFormatFamily::fontColour:
        return const_cast<RDFontColour*>(getFontColour());
    case RDFormatFamily::objectFormat:
        return &const_cast<RDReportObjectFormat&>(getObjectFormat());
    case RDFormatFamily::common:
    case RDFormatFamily::string:
    case RDFormatFamily::number:
    case RDFormatFamily::boolean:
    case RDFormatFamily::date:
    case RDFormatFamily::time:
    case RDFormatFamily::dateTime:
        break;
    case RDFormatFamily::none:
    case RDFormatFamily::sectionOptions:
    case RDFormatFamily::subreport:
        return nullptr;
    }
    // Null for an object without a field format. The part depends on the type of the value shown,
    // and an object without a field is treated as showing a string.
    auto* format = const_cast<RDFieldFormat*>(getFieldFormat());
    RDFieldDefinition* field = getFieldDefinition();
    return format ? format->getPart(kind, field ? field->getValueType() : RDValueType::string) : nullptr;
}

RDFormulaFieldDefinition* RDReportObject::getConditionFormula(RDFormattingKind kind)
{
    RDFormatOptionsBase* options = getFormatOptionsForKind(kind);
    return options ? options->getConditionFormula(kind) : nullptr;
}

void RDReportObject::setConditionFormula(RDFormattingKind kind, RDFormulaFieldDefinition* formula)
{
    // Has to come before the options are looked up. Otherwise they would be those of the design,
    // and the formula would outlast the run.
    if (isFormatting())
        beginFormatForRun(describe(kind).family);
    RDFormatOptionsBase* options = getFormatOptionsForKind(kind);
    // A kind for which this object has no options is ignored without notice.
    if (!options)
        return;
    // The formula is read back afterwards, and only if the options hold it is it given this object
    // as context. One that this object already owns is left as it is.
    options->setConditionFormula(formula, kind);
    // It may ask for the value that this object shows. Its creator may not have known the object.
    if (formula && formula->getOwnerObject() != this && options->getConditionFormula(kind) == formula)
        (void)formula->setContextObject(this, getFieldDefinition());
}

void RDReportObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    // Visits the design only; formulas in overriding formats aren't reported.
    m_objectFormat.visitConditionFormulas(visit);
    m_adornment.visitConditionFormulas(visit);
    if (m_hyperlink)
        m_hyperlink->visitFields(visit);
}

bool RDReportObject::isSuppressibleByFormula() const
{
    RDSection* section = getSection();
    if (!section)
        return false;
    // A formula on the section or its area counts too, as suppressing either hides the object. A
    // fixed suppress setting without a formula doesn't count.
    return section->getSectionOptions().getFormulas().get(RDFormattingKind::suppressSection)
        || section->getAreaOptions().getFormulas().get(RDFormattingKind::suppressSection)
        || m_objectFormat.getFormulas().get(RDFormattingKind::suppressObject);
}

// --- Hyperlinks

void RDReportObject::setHyperlinkType(VXHyperlinkType type)
{
    // This comes before the target is created, because setObjectFormat drops the target when the
    // new type needs none.
    if (type != getHyperlinkType()) {
        RDReportObjectFormat format = getObjectFormat();
        format.setHyperlinkType(type);
        setObjectFormat(format);
    }
    if (isFormatting())
        return; // where the link leads belongs to the design
    // Also for a type that was there: links that led nowhere aren't stored.
    if (RDHyperlinkInfo::isNeededFor(type) && !m_hyperlink)
        m_hyperlink = std::make_unique<RDHyperlinkInfo>(*this);
}

KTString RDReportObject::getHyperlinkText(bool& isFormula) const
{
    // A formula takes precedence over the plain text. What is returned then is the formula's
    // source, not its result.
    const RDFormulaFieldDefinition* formula = getObjectFormat().getFormulas().get(RDFormattingKind::hyperlinkText);
    isFormula = formula;
    return formula ? formula->getText() : getObjectFormat()->hyperlinkText;
}

bool RDReportObject::hasHyperlinkText() const
{
    const RDFormulaFieldDefinition* formula = getObjectFormat().getFormulas().get(RDFormattingKind::hyperlinkText);
    return !getObjectFormat()->hyperlinkText.isEmpty() || (formula && !formula->getText().isEmpty());
}

bool RDReportObject::setHyperlinkText(const KTString& text, bool isFormula)
{
    RDReportObjectFormat format = getObjectFormat();
    if (!isFormula) {
        // A formula left in place would hide the new text from getHyperlinkText.
        format.setConditionFormula(nullptr, RDFormattingKind::hyperlinkText);
        format.change().hyperlinkText = text;
    } else if (RDFormulaFieldDefinition* formula = format.getFormulas().get(RDFormattingKind::hyperlinkText)) {
        // Rewrites the formula that is there, so that repeated calls don't pile up new ones in the
        // report.
        formula->setFormulaText(text, FLSyntax::vortane);
    } else {
        // A new formula is created by the report's field manager. Failing here leaves the object
        // unchanged, as only the copy of the format has been touched.
        RDReportDefinition* report = getReport();
        if (!report)
            return false;
        RDFormulaFieldDefinition& created = report->getFieldManager().createFormattingFormula(
            text, {FLFormulaKind::formatting, RDResultKind::text, RDFormattingKind::hyperlinkText});
        format.setConditionFormula(&created, RDFormattingKind::hyperlinkText);
    }
    setObjectFormat(format);
    return true;
}

void RDReportObject::recheckHyperlinkFormulas()
{
    if (m_hyperlink)
        m_hyperlink->recheckFormulas();
}

// Of a plain address or a formula; a formula that ends with the field's name shows the field's value as address.
static VXHyperlinkType typeOfText(
    const KTString& text, const RDFormulaFieldDefinition* formula, const RDFieldDefinition* field)
{
    KTString web, mail;
    web.loadString(codes::webAddressStart);
    mail.loadString(codes::mailAddressStart);
    if (!text.isEmpty()) {
        // The comparison is case-sensitive, and plain text that starts with neither prefix counts
        // as Html.
        if (text.startsWith(web, KTCase::exact))
            return vxHyperlinkWebsite;
        return text.startsWith(mail, KTCase::exact) ? vxHyperlinkEmail : vxHyperlinkHtml;
    }
    if (!formula || !field || field->getValueType() != RDValueType::string)
        return vxHyperlinkWebsite;
    // Every text ends with an empty string, so without the check for an empty name any formula
    // would seem to show the field.
    const KTString name = field->getFormulaForm();
    if (name.isEmpty() || !formula->getText().view().ends_with(name.view()))
        return vxHyperlinkWebsite;
    // Skips the first character, which is the opening quote when the formula starts with a string
    // literal, and so compares the prefix with the literal's content.
    return formula->getText().mid(1).startsWith(mail, KTCase::exact) ? vxHyperlinkEmailFieldValue
                                                                     : vxHyperlinkWebsiteFieldValue;
}

VXHyperlinkType RDReportObject::deduceHyperlinkType() const
{
    // Once there is a target, the link text no longer matters. A report URI or data context
    // outranks a bookmark: bookmark and context together give ReportObject, a bookmark alone
    // Drilldown, and a target with all three empty is undefined.
    if (m_hyperlink) {
        auto has = [&](RDHyperlinkInfo::Part part) { return !m_hyperlink->getText(part).isEmpty(); };
        if (has(RDHyperlinkInfo::reportURI) || has(RDHyperlinkInfo::dataContext))
            return vxHyperlinkReportObject;
        return has(RDHyperlinkInfo::bookmark) ? vxHyperlinkDrilldown : vxHyperlinkUndefined;
    }
    // typeOfText answers Website when it gets neither text nor formula, so an object without a
    // link has to be sorted out first.
    if (!hasHyperlinkText())
        return vxHyperlinkUndefined;
    return typeOfText(m_objectFormat->hyperlinkText, m_objectFormat.getFormulas().get(RDFormattingKind::hyperlinkText),
        isA<RDFieldObject>(*this) ? getFieldDefinition() : nullptr);
}

void RDReportObject::upgradeHyperlinkType()
{
    // Only a missing type is deduced; a stored one is kept. The value is written straight into the
    // design, without the attaching of formulas and the dropping of the target that
    // setObjectFormat does.
    if (m_objectFormat->hyperlinkType == vxHyperlinkUndefined)
        m_objectFormat.change().hyperlinkType = deduceHyperlinkType();
    RDReportDefinition* report = getReport();
    // The destructor takes the object out of the report's list again.
    if (report && m_objectFormat->hyperlinkType != vxHyperlinkUndefined)
        report->addHyperlinkObject(*this);
}

KTString RDReportObject::getToolTipText() const
{
    const KTString& text = m_objectFormat->toolTipText;
    return text.isEmpty() ? getDefaultToolTip() : text;
}

// --- Guidelines

void RDReportObject::addConnection(RDGuidelineConnection& connection) { m_connections.push_back(&connection); }

// The list holds plain pointers, so this forgets the connection without destroying it.
void RDReportObject::removeConnection(RDGuidelineConnection& connection) { KTEraseLast(m_connections, &connection); }

bool RDReportObject::attachIfAligned(RDGuideline& guideline)
{
    if (guideline.isVertical()) {
        // Only the edge across the guideline matters. The other one gets a neutral value, middle
        // here and centre below, so a vertical guideline is never taken for one at the baseline.
        std::optional<RDHorizontalEdge> edge = findHorizontalEdge(getRect(), guideline.position);
        if (edge)
            guideline.connect(*this, *edge, RDVerticalEdge::middle);
        return edge.has_value();
    }
    // Vertical guidelines have been dealt with above, so drawing objects are kept from horizontal
    // ones only.
    if (isA<RDDrawingObject>(*this))
        return false;
    std::optional<RDVerticalEdge> edge = findVerticalEdge(getRect(), getBaseline(), guideline.position);
    if (edge)
        guideline.connect(*this, RDHorizontalEdge::centre, *edge);
    return edge.has_value();
}

bool RDReportObject::detachFrom(RDGuideline& guideline)
{
    auto found = std::ranges::find_if(
        m_connections, [&](const RDGuidelineConnection* connection) { return &connection->guideline == &guideline; });
    if (found == m_connections.end())
        return false;
    // Removes an element from m_connections and so invalidates found, which mustn't be used after
    // this.
    guideline.disconnect(**found);
    return true;
}

void RDReportObject::detachFromGuidelines(bool vertical)
{
    // Runs backwards because disconnect shortens the list. Removing index 2 of three leaves 0 and
    // 1 in place, whereas a forward loop would skip the element that moves up.
    for (std::size_t i = m_connections.size(); i-- > 0;) {
        RDGuidelineConnection& connection = *m_connections[i];
        if (connection.guideline.isVertical() == vertical)
            connection.guideline.disconnect(connection);
    }
}

RDGuideline* RDReportObject::getBaselineGuideline() const
{
    auto found = std::ranges::find(m_connections, RDVerticalEdge::baseline, &RDGuidelineConnection::verticalEdge);
    return found == m_connections.end() ? nullptr : &(*found)->guideline;
}

// --- XML

KTCode RDReportObject::assignDefaultXmlTag()
{
    // The report is reached through the section, so once this check has passed, getSection() below
    // can be used without another.
    RDReportDefinition* report = getReport();
    if (!report)
        return KTRStoreError(codes::notSupported);
    // With unique names, a field object is named after its field and any other after its kind.
    // Otherwise objects of the same formatted type share one name.
    if (report->settings.usesUniqueTagNames) {
        RDFieldDefinition* field = isA<RDFieldObject>(*this) ? getFieldDefinition() : nullptr;
        m_xmlTag.name = report->xmlTagNames.makeUnique(field ? field->getName() : getObjectKindName(), field);
    } else {
        m_xmlTag.name = getFormattedTypeName();
    }
    // The name is recorded in both modes, not only when it had to be unique.
    report->xmlTagNames.add(m_xmlTag.name);
    // Asks the area pair itself rather than isInPageArea, which subclasses can override. The flag
    // is only ever set here: an object that was left out before stays so.
    const bool isOnEveryPage = getSection()->getAreaPair().getKind() == RDAreaPairKind::page;
    if (isOnEveryPage || isA<RDDrawingObject>(*this) || isA<RDOleObject>(*this) || isA<RDAnalysisObject>(*this))
        m_xmlTag.isLeftOut = 1;
    return success;
}
