// Adding objects to a section, finding and deleting them.
#include "automation/fields/SummaryRequests.h"
#include "automation/layout/CMSections.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "automation/layout/RDSectionProxy.h"
#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDataBrowser.h"
#include "interfaces/IReportObjectsFront.h"
#include "ktlib/base/KTScope.h"
#include "messages/document.h"
#include "platform/pictures/Picture.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/format/RDNewObjectDefaults.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/RDFieldObject.h"
#include "reportdef/reportobj/RDTextObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"
#include "values/PFFormattedValue.h"
#include "values/RDDefaultFieldFormats.h"

using Added = RDSectionProxy::Added;

static constexpr Twips inch = 1440;

// Common last step of the add methods. It takes ownership of the new object, hands it to the
// definition, makes its section high enough and returns the proxy for the host. If a step after
// the insertion throws, the object is removed again and the section gets its old height back.
Added RDSectionProxy::insertNewObject(std::unique_ptr<RDReportObject> created, TwipPoint place, TwipSize size)
{
    // The section is asked of the object, not of this proxy, because makeOutline may have given a
    // line or box to an earlier section than the one the host called.
    RDSection& section = *created->getSection();
    const Twips height = section.getHeight();
    const TwipRect rect = TwipRect {0, 0, size.width, size.height}.offsetBy(place.x, place.y);
    created->setFollowsContent(true);
    RDReportObject& object = getDefinition().insertObject(std::move(created), section, rect);
    // The hint goes out while the object still exists, since it carries a pointer to it. A failure
    // to send it must not prevent the deletion, hence KTDoIfPossible. The height comes last,
    // because growSection may have raised it already.
    KTAtEnd undo([&] {
        KTDoIfPossible([&] { getDefinition().sendChangeHint(RDChange::objectDeleted, {.object = &object}); });
        section.deleteObject(object);
        section.setHeightValue(height);
    });
    // A drawing can end in another section, so its own section only has to reach down to its top;
    // insertDrawing has already grown the section where it ends. Other objects need room down to
    // the lower edge of their border.
    growSection(section, isA<RDDrawingObject>(object) ? place.y : object.getRectWithBorder().bottom);
    // Fetched before the undo is dismissed, so that an object for which no proxy can be made does
    // not stay in the report.
    Ref<KTProxy> proxy = object.getProxy();
    undo.dismiss();
    return proxy;
}

// --- Fields

static TwipSize measureSample(RDValueType type, std::uint32_t valueSize, const LogicalFont& font)
{
    // Without a default format for the type the width is 0; the height is that of the font either
    // way.
    const RDFieldFormatInstance* format = RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type);
    return {format ? measureWidestValue(type, valueSize, *format, font) : 0, font.getHeight()};
}

// Builds a field object that belongs to no section list yet, with the default format and border
// for the field's value type. A type without these defaults can't be shown as a field and is
// refused with the field's formula form.
static KTResult<std::unique_ptr<RDFieldObject>> makeFieldObject(
    RDSection& section, RDFieldDefinition& field, LogicalFont* font)
{
    const RDReportObjectFormatInstance* formatDefaults = getObjectFormatDefaults(field.getValueType());
    const RDAdornmentTypeInstance* borderDefaults = getBorderDefaults(field.getValueType());
    if (!formatDefaults || !borderDefaults)
        return KTRStoreErrorAt(field.getFormulaForm(), codes::invalidValueType);
    RDReportObjectFormat format;
    format.change() = *formatDefaults;
    RDAdornmentType border;
    border.change() = *borderDefaults;
    return std::make_unique<RDFieldObject>(section, field, &format, &border, nullptr, font, 0);
}

// Shared by the plain, special and summary fields. The object may show another field than the one
// given, because findFieldForAreaPair first picks the field that fits the area pair of this
// section. Nothing is inserted until that, the font and the object have succeeded.
Added RDSectionProxy::createFieldObject(RDFieldDefinition& given, TwipPoint place)
{
    RDFieldDefinition& field = *TRY(findFieldForAreaPair(given, getObject().getAreaPair()));
    LogicalFont* font = findNewObjectFont(getDefinition().getFontManager(),
        isA<RDGroupNameFieldDefinition>(field) ? RDNewObjectFont::groupNameField : RDNewObjectFont::field);
    std::unique_ptr<RDFieldObject> object = TRY(makeFieldObject(getObject(), field, font));
    // When the object can't tell its fitting size, it gets one inch by the height of its font.
    const TwipSize size = object->getFittingSize().value_or(TwipSize {inch, font->getHeight()});
    return insertNewObject(std::move(object), place, size);
}

Added RDSectionProxy::addFieldObject(const Variant& given, Twips left, Twips top)
{
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
    return createFieldObject(*field, {left, top});
}

Added RDSectionProxy::addBlobFieldObject(const Variant& given, Twips left, Twips top)
{
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
    // Fields of other value types are refused here; they go through addFieldObject.
    if (field->getValueType() != RDValueType::blob)
        return KTRStoreErrorAt(field->getFormulaForm(), codes::invalidValueType);
    auto object = std::make_unique<RDBlobFieldObject>(getObject(), *field);
    // This square inch stays the size when no sample picture is found or the sample can't be
    // loaded as a picture. The object then gets neither blob data nor a natural size.
    TwipSize size {inch, inch};
    // The bytes are shared, because the object takes the same sample that was loaded here to learn
    // the size.
    auto sample = std::make_shared<RDValueBytes>(findSamplePicture(DBDatabaseDefinition::of(getDefinition()), *field));
    if (const std::shared_ptr<const plat::Picture> picture = plat::Picture::load(*sample)) {
        size = {picture->getSizeInTwips().width, picture->getSizeInTwips().height};
        object->setBlobData(sample);
        object->setNaturalSize(size);
    }
    return insertNewObject(std::move(object), {left, top}, size);
}

Added RDSectionProxy::addSpecialVarFieldObject(VXSpecialVarType type, Twips left, Twips top)
{
    // The test relies on the order of the enumeration: the types from vxSVTPrintDate to
    // vxSVTPageNofM must stay contiguous, and a type added outside that range is refused.
    if (type < vxSVTPrintDate || type > vxSVTPageNofM)
        return refusals::invalidArgument;
    // A report keeps one field for each special type, so a second object of the same type shows
    // the field that is already there.
    return createFieldObject(getDefinition().getFieldManager().getOrCreateSpecialVarField(type), {left, top});
}

Added RDSectionProxy::addSummaryFieldObject(
    const Variant& field, VXSummaryType type, Twips left, Twips top, const Variant& second)
{
    // Tested before findOrCreateSummary, so that a refused section leaves no new summary field
    // behind in the report.
    if (!getObject().acceptsSummaries())
        return refuse(codes::invalidSection, codes::onlyInReportOrGroup);
    // The summary is made for the area pair of this section and its group level, so the same field
    // and type give different summaries in different groups.
    RDAreaPair& group = getObject().getAreaPair();
    RDSummaryFieldDefinition& summary =
        *TRY(findOrCreateSummary(getReportDocument(), {group, group.getGroupLevel(), field, type, second}));
    // A section shows a summary once. If it is there already, the host gets an empty reference
    // with success, not an error.
    if (getObject().findFieldObjectForField(summary))
        return Ref<KTProxy>();
    return createFieldObject(summary, {left, top});
}

namespace {

// One type of unbound field that a host can ask for. The value is formula source and not a text to
// display, and sampleSize is the size handed to measureSample for the width of the object.
struct UnboundType {
    VXFieldValueType type;
    const char16_t* word; // in its name
    const char16_t* value;
    std::uint32_t sampleSize;
};

} // namespace

// A type that has no row here is refused by addUnboundFieldObject. The word becomes the middle of
// the name, as in UnboundNumber1.
static constexpr UnboundType unboundTypes[] = {
    {vxNumberField, u"Number", u"0.0", 8},
    {vxCurrencyField, u"Currency", u"$0.0", 8},
    {vxBooleanField, u"Boolean", u"True", 2},
    {vxDateField, u"Date", u"Date(0, 0, 0)", 4},
    {vxTimeField, u"Time", u"Time(0, 0, 0)", 4},
    {vxStringField, u"String", u"Space(10)", 11},
    {vxDateTimeField, u"DateTime", u"DateTime(0, 0, 0, 0, 0, 0)", 8},
};

// Returns the first free name, counting from 1. With UnboundDate1 and UnboundDate2 taken, it gives
// UnboundDate3. If all numbers up to the last are taken, it refuses instead of trying longer ones.
static KTResult<KTString> makeUnboundName(RDReportDefinition& definition, const UnboundType& type)
{
    constexpr std::int32_t lastNumber = 15999;
    for (std::int32_t number = 1; number <= lastNumber; ++number) {
        KTString digits;
        digits.formatInt32s(number);
        KTString name = KTString(u"Unbound") + type.word + digits;
        // The name goes to the formula and to the object that shows it, so it has to be free among
        // both the formula fields and the named objects.
        if (!definition.getFieldManager().findFormulaFieldByName(name)
            && !definition.getNameManager().lookupNamedObject(name))
            return name;
    }
    return refusals::outOfMemory;
}

// Creates a formula that yields a fixed value of the wanted type, then a field object that shows
// it. The type and name are settled first, so a refusal for either of them leaves no formula
// behind.
Added RDSectionProxy::addUnboundFieldObject(VXFieldValueType given, Twips left, Twips top)
{
    auto type = std::ranges::find(unboundTypes, given, &UnboundType::type);
    if (type == std::end(unboundTypes))
        return refusals::invalidArgument;
    RDReportDefinition& definition = getDefinition();
    const KTString name = TRY(makeUnboundName(definition, *type));
    RDFormulaFieldDefinition& formula = definition.getFieldManager().createFormulaField(name, {});
    // For a date the text is "WhileReadingRecords;" and, on the next line, "Date(0, 0, 0)". The
    // syntax is stated, so the text is read alike whatever syntax the report prefers for its own
    // formulas.
    formula.setFormulaText(KTString(u"WhileReadingRecords; \n") + type->value, FLSyntax::vortane);
    (void)formula.check();
    // No object shows the formula until the insertion below, so it is held for the rest of the
    // method, through the notification and the steps that can fail.
    const RDFieldHold<> hold(&formula);
    reportChanged(getReportDocument(), RDChange::formulaAdded);

    LogicalFont* font = findNewObjectFont(definition.getFontManager(), RDNewObjectFont::field);
    // createFieldObject is passed over, because this object needs a name and takes its width from
    // the widest value of the type.
    std::unique_ptr<RDFieldObject> object = TRY(makeFieldObject(getObject(), formula, font));
    object->setName(name);
    return insertNewObject(
        std::move(object), {left, top}, measureSample(fromAutomationValueType(given), type->sampleSize, *font));
}

// --- Texts and pictures

Added RDSectionProxy::addTextObject(std::u16string_view text, Twips left, Twips top, const Variant& formatText)
{
    if (!isBoolVariant(formatText, KTMissing::allowed))
        return refusals::invalidArgument;
    LogicalFont* font = findNewObjectFont(getDefinition().getFontManager(), RDNewObjectFont::text);
    auto object = std::make_unique<RDTextObject>(getObject(), text, RDFontColour(font));
    // The object has its place before it is asked for its size; insertNewObject then receives the
    // same place again for the frame.
    object->setPosition({left, top});
    // A text without a fitting size starts with an empty frame of 0 by 0.
    const TwipSize size = object->getFittingSize().value_or(TwipSize());
    return insertNewObject(std::move(object), {left, top}, size);
}

Added RDSectionProxy::addPictureObject(std::u16string_view path, Twips left, Twips top)
{
    // A quarter of an inch each way (360 of 1440 twips), for a picture that doesn't state its
    // natural size.
    constexpr TwipSize withoutExtent {360, 360};
    auto item = std::make_unique<RDOleItem>(getReportDocument());
    // The file is loaded before an object exists, so a file that can't be read leaves the section
    // as it was and the error carries the path.
    if (const KTCode code = item->createFromImageFile(path); code.failed())
        return KTRStoreErrorAt(path, code, code);
    const TwipSize size = item->getNaturalSize().value_or(withoutExtent);
    return insertNewObject(std::make_unique<RDOleObject>(getObject(), std::move(item)), {left, top}, size);
}

// --- Lines and boxes

// Orders the corners from top to bottom, so that the object is the same after saving and opening. It belongs to the
// earlier of the two sections.
KTResult<RDSectionProxy::Outline> RDSectionProxy::makeOutline(
    TwipPoint start, TwipPoint end, const Variant& given) const
{
    const RDReportDefinition& definition = getDefinition();
    RDSection* first = &getObject();
    // Without an end section the outline starts and ends in the section of this proxy.
    RDSection* last = given.isMissing() ? first : TRY(sectionFromVariant(getDefinition(), given));
    const bool endsEarlier = definition.getSectionIndex(*last) < definition.getSectionIndex(*first);
    if (endsEarlier) {
        // The object will be added to this other section, so that one has to allow design changes
        // as well.
        TRY(checkSection(last, VCOMGuard::design));
        std::swap(first, last);
    }
    // Only the heights change places. Within one section, (100, 500) to (900, 200) becomes (100,
    // 200) to (900, 500). Across sections each height follows its own section: a start at 300 in
    // the third and an end at 50 in the first become a start at 50 in the first and an end at 300
    // in the third. The callers settle the horizontal order.
    if (endsEarlier || (last == first && end.y < start.y))
        std::swap(start.y, end.y);
    return Outline {first, {.start = start, .endSection = last, .end = end}};
}

static void orderHorizontally(RDDrawingObject::Shape& shape)
{
    if (shape.end.x < shape.start.x)
        std::swap(shape.start.x, shape.end.x);
}

// Grows the section where the drawing ends, then inserts the drawing into the one where it starts.
// If the insertion throws, insertNewObject cleans up its own section and the undo here puts back
// the height of the end section.
Added RDSectionProxy::insertDrawing(std::unique_ptr<RDDrawingObject> drawing)
{
    // Position, end point and end section are read now, because the drawing is moved away into
    // insertNewObject below.
    const TwipPoint start = drawing->getPosition();
    const TwipPoint end = drawing->endPoint;
    // The differences are taken in 64 bits: from -2,000,000,000 to 2,000,000,000 is 4,000,000,000,
    // too much for 32 bits. The height needs the absolute value, since each y counts from the top
    // of its own section: from 500 in one section to 200 in the next gives 300.
    const TwipSize size {toTwips(std::int64_t {end.x} - start.x), toTwips(std::abs(std::int64_t {end.y} - start.y))};
    RDSection* endSection = drawing->getEndSection();
    const Twips height = endSection ? endSection->getHeight() : 0;
    KTAtEnd undo([&] {
        if (endSection)
            endSection->setHeightValue(height);
    });
    if (endSection)
        growSection(*endSection, end.y);
    Added added = insertNewObject(std::move(drawing), start, size);
    // insertNewObject returns no failure code of its own, so when this line is reached the drawing
    // is in place and the new height has to stay.
    undo.dismiss();
    return added;
}

// Lines are horizontal or vertical, never slanted. With equal heights in one section the line runs
// from left to right. Otherwise right is ignored: (100, 200, 900, 700) gives a line from (100,
// 200) to (100, 700).
Added RDSectionProxy::addLineObject(Twips left, Twips top, Twips right, Twips bottom, const Variant& endSection)
{
    auto [section, shape] = TRY(makeOutline({left, top}, {right, bottom}, endSection));
    if (shape.endSection == section && top == bottom)
        orderHorizontally(shape);
    else
        shape.end.x = left; // any other line is vertical
    return insertDrawing(std::make_unique<RDLineObject>(*section, shape));
}

Added RDSectionProxy::addBoxObject(Twips left, Twips top, Twips right, Twips bottom, const Variant& endSection)
{
    auto [section, shape] = TRY(makeOutline({left, top}, {right, bottom}, endSection));
    // With the heights ordered by makeOutline, this makes start the upper left corner: a box given
    // from 900 to 100 runs from 100 to 900.
    orderHorizontally(shape);
    return insertDrawing(std::make_unique<RDBoxObject>(*section, shape, RDBoxObject::Style()));
}

// --- Cross-tabs

Added RDSectionProxy::addCrossTabObject(Twips left, Twips top)
{
    // Tested before the cross-tab is created, so a section of the page or the details is refused
    // without side effects.
    if (getObject().getKind() != RDAreaPairKind::report && getObject().getKind() != RDAreaPairKind::group)
        return refuse(codes::invalidSection, codes::onlyInReportOrGroup);
    KTResult<std::unique_ptr<RDCrossTabObject>> crossTab = RDCrossTabObject::create(getObject());
    // Whatever code the creation failed with, the host is told that there are too many cross-tabs.
    if (crossTab.failed())
        return refuse(refusals::outOfMemory, codes::tooManyCrossTabs);
    return insertNewObject(std::move(*crossTab), {left, top}, {inch, inch});
}

// --- Subreports

Added RDSectionProxy::createSubreportObject(RDReportDocument& subreport, TwipPoint place)
{
    // The child document is already in the report when this method starts. If the object that
    // should show it can't be inserted, the child is abandoned, or it would stay in the report
    // without an object.
    KTAtEnd undo([&, id = subreport.getChildID()] { getReportDocument().abandonChild(id); });
    LogicalFont* font = findNewObjectFont(getDefinition().getFontManager(), RDNewObjectFont::field);
    auto object = std::make_unique<RDSubreportObject>(getObject(), font, 0, subreport.getChildID());
    object->setPromptingVarLinks(std::make_unique<RDSubreportPromptingVarLinkObject>());
    RDAdornmentType border;
    RDAdornmentTypeInstance& lines = border.change();
    lines.leftLineStyle = lines.rightLineStyle = lines.topLineStyle = lines.bottomLineStyle = vxLSSingleLine;
    object->setAdornment(border);

    // The object is as wide as the contents of the subreport reach. A subreport that has nothing
    // in it gives 0 and gets 6 inches, 8640 twips; the height is half an inch, 720 twips.
    const Twips width = subreport.getDefinition().getMaximumSectionRight();
    Added added = insertNewObject(std::move(object), place, {width > 0 ? width : 6 * inch, inch / 2});
    undo.dismiss();
    return added;
}

Added RDSectionProxy::addSubreportObject(std::u16string_view name, Twips left, Twips top)
{
    // Subreports don't nest, so a section inside a subreport refuses. This is tested before the
    // child document is created.
    if (name.empty() || getReportDocument().isSubreport())
        return refusals::invalidArgument;
    return createSubreportObject(*TRY(getReportDocument().createSubreport(name)), {left, top});
}

Added RDSectionProxy::importSubreport(std::u16string_view path, Twips left, Twips top)
{
    if (getReportDocument().isSubreport())
        return refusals::invalidArgument;
    KTResult<RDReportDocument*> subreport = getReportDocument().importSubreport(path);
    // This code tells the host the exact reason, so it is passed on as it is. Other failures of
    // the import become one refusal that names the path.
    if (subreport.code() == codes::subreportsDontNest)
        return subreport.code();
    if (subreport.failed())
        return refuse(refusals::invalidArgument, codes::reportNotImported, path);
    return createSubreportObject(**subreport, {left, top});
}

// --- Finding and deleting

static KTResult<RDReportObject*> findObjectByName(const RDSection& section, const KTString& name, KTCode refusal)
{
    // Case is ignored and the first match in the order of the section wins, so a later object with
    // the same name is reached by position only. The caller chooses the refusal: a bad index for
    // the collection, an invalid argument for a deletion.
    for (const std::unique_ptr<RDReportObject>& object : section.getObjects()) {
        if (object->getName().equalsNoCase(name))
            return object.get();
    }
    return refuse(refusal, codes::noSuchItem, name);
}

static KTResult<RDReportObject*> findObjectByPosition(const RDSection& section, std::int32_t position)
{
    // indexOfPosition checks the host's position against the current count first; a position
    // outside it returns from here before the list is touched.
    return section.getObjects()[TRY(indexOfPosition(position, section.getObjects().size()))].get();
}

namespace {

// The collection of the objects in one section. It keeps no list of its own but reads that of the
// section in each call, so count and positions shift as soon as an object is added or deleted.
class CMReportObjects : public VCOMPartOf<RDSection> {
public:
    using VCOMPartOf::VCOMPartOf;

    std::size_t getCount() const { return getOwner().getObjects().size(); }
    KTResult<RDReportObject*> getItem(const Variant& index) const
    {
        // A whole number is a position and a string is a name, so the string "2" looks for an
        // object called 2. Variants of other types are refused.
        if (isIntegerVariant(index))
            return findObjectByPosition(getOwner(), variantToLong(index));
        if (isStringVariant(index))
            return findObjectByName(getOwner(), variantToString(index), refusals::badIndex);
        return refuse(refusals::badIndex, codes::argumentTypeRefused);
    }
};

} // namespace

Ref<KTDualObject> RDSectionProxy::getReportObjects() const
{
    return makeAutomationObject<CMReportObjects, IReportObjectsFront>(getReportDocument(), getObject());
}

// Accepts what the collection accepts and also the object itself.
KTResult<RDReportObject*> RDSectionProxy::findObjectToDelete(const Variant& which) const
{
    if (isIntegerVariant(which))
        return findObjectByPosition(getObject(), variantToLong(which));
    if (isStringVariant(which))
        return findObjectByName(getObject(), variantToString(which), refusals::invalidArgument);
    auto* object = objectFromVariant<RDReportObject>(which);
    // An object from another section is refused, although the variant holds a real object, because
    // a section deletes only its own.
    if (!object || !getObject().indexOfObject(*object))
        return refusals::invalidArgument;
    return object;
}

// The heading of a field in the details is the first text in the page header that reads like it. It stays while another
// object there shows the field.
static RDReportObject* findColumnHeading(const RDReportDefinition& definition, const RDReportObject& object)
{
    // Returns null when there is nothing to take along: the object is no field object, the report
    // has no page area pair, or the object lies outside the details.
    const RDFieldDefinition* field = isA<RDFieldObject>(object) ? object.getFieldDefinition() : nullptr;
    const RDAreaPair* page = definition.getPageAreaPair();
    if (!field || !page || object.getSection()->getKind() != RDAreaPairKind::detail)
        return nullptr;
    // All detail sections are searched, not just that of the object, because one heading serves
    // the whole column.
    for (const RDSection* section : definition.getSections()) {
        if (section->getKind() == RDAreaPairKind::detail
            && std::ranges::any_of(section->getObjects(), [&](const auto& other) {
                   return other.get() != &object && isA<RDFieldObject>(*other) && other->getFieldDefinition() == field;
               }))
            return nullptr;
    }
    const KTString heading = field->getHeadingText();
    // Only the first section of the page header is searched. An empty heading text is not looked
    // up at all, so no blank text object is taken for a heading.
    return heading.isEmpty() ? nullptr : page->getHeaderArea().getSection(0)->findTextObjectByText(heading);
}

// Deletes an object together with its column heading. The heading goes first, and each deletion is
// announced beforehand.
KTCode RDSectionProxy::deleteObject(const Variant& which)
{
    RDReportDocument& document = getReportDocument();
    RDReportObject* object = TRY(findObjectToDelete(which));
    // Has to be found before anything is deleted, since the search reads the field and the section
    // of the object.
    RDReportObject* heading = findColumnHeading(getDefinition(), *object);
    // The proxies tell whether deleting one object has taken the other along.
    for (const Ref<KTProxy>& proxy : {heading ? heading->getProxy() : nullptr, object->getProxy()}) {
        auto* doomed = proxy ? static_cast<RDReportObject*>(proxy->getRealObject()) : nullptr;
        if (!doomed)
            continue;
        // Listeners get a pointer to the object, so they are told while it still exists.
        document.notify(RDChange::objectDeleted, {.object = doomed});
        doomed->getSection()->deleteObject(*doomed);
    }
    // A second call would delete another object, so a lack of memory is no failure any more.
    KTDoIfPossible([&] { reportChanged(document, RDChange::unmarked); });
    return success;
}
