/*
 * Holds a field's formats for all value types in one shared struct, with eight parts that each see
 * their own section of it and keep their own formulas. Writing goes through change(), which first
 * copies the struct when something else holds it too. When the field gets another basis, fitTo
 * puts the present values aside under the former one and brings back or creates those of the new
 * one. evaluateConditionFormulas runs the formulas of the parts that a value type uses, and
 * returns the shared struct itself or a changed copy.
 */
#include "reportdef/format/RDFieldFormat.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "values/RDDefaultFieldFormats.h"

using Kind = RDFormattingKind;

// --- The parts

const void* RDFieldFormatPart::getPlainValues() const { return findIn(m_whole.get()); }

// The whole is asked to change first, so that a shared struct is copied before a pointer into it
// is handed out. A pointer taken earlier from getPlainValues may still lead into the former
// struct.
void* RDFieldFormatPart::changePlainValues() { return const_cast<void*>(findIn(m_whole.change())); }

static constexpr RDFormattingKind commonReferences[] = {Kind::suppressIfDuplicated};
static constexpr RDFormattingKind numericReferences[] = {Kind::suppressIfZero, Kind::negativeType,
    Kind::useThousandsSeparators, Kind::useLeadingZero, Kind::decimalPlaces, Kind::roundingType,
    Kind::currencySymbolType, Kind::oneSymbolPerPage, Kind::currencyPosition, Kind::thousandSymbol, Kind::decimalSymbol,
    Kind::currencySymbol, Kind::allowFieldClipping, Kind::reverseSign};
static constexpr RDFormattingKind booleanReferences[] = {Kind::booleanOutputType};
static constexpr RDFormattingKind dateReferences[] = {Kind::dateOrder, Kind::yearType, Kind::monthType, Kind::dayType,
    Kind::dayOfWeekType, Kind::windowsDefaultType, Kind::eraType, Kind::calendarType, Kind::datePrefixSeparator,
    Kind::dateFirstSeparator, Kind::dateSecondSeparator, Kind::dateSuffixSeparator, Kind::dayOfWeekSeparator,
    Kind::dayOfWeekPosition, Kind::dayOfWeekEnclosure};
static constexpr RDFormattingKind timeReferences[] = {Kind::timeBase, Kind::amPmType, Kind::hourType, Kind::minuteType,
    Kind::secondType, Kind::hourMinuteSeparator, Kind::minuteSecondSeparator, Kind::amString, Kind::pmString};
static constexpr RDFormattingKind dateTimeReferences[] = {Kind::dateTimeOrder, Kind::dateTimeSeparator};
static constexpr RDFormattingKind stringReferences[] = {Kind::wordWrap, Kind::firstLineIndent, Kind::leftIndent,
    Kind::rightIndent, Kind::maxNumberOfLines, Kind::textInterpretation, Kind::readingOrder};

static constexpr RDFormatRecord commonRecord {
    RecordType::commonFormat, 2, &RDCommonFieldFormatInstance::layout, commonReferences};
// The number and currency parts share this record, so their place in getParts is what tells them
// apart when they are stored and loaded.
static constexpr RDFormatRecord numericRecord {
    RecordType::numericFormat, 2, &RDNumericFieldFormatInstance::layout, numericReferences};
static constexpr RDFormatRecord booleanRecord {
    RecordType::booleanFormat, 2, &RDBooleanFieldFormatInstance::layout, booleanReferences};
static constexpr RDFormatRecord dateRecord {
    RecordType::dateFormat, 4, &RDDateFieldFormatInstance::layout, dateReferences};
static constexpr RDFormatRecord timeRecord {
    RecordType::timeFormat, 2, &RDTimeFieldFormatInstance::layout, timeReferences};
static constexpr RDFormatRecord dateTimeRecord {
    RecordType::dateTimeFormat, 2, &RDDateTimeFieldFormatInstance::layout, dateTimeReferences};
static constexpr RDFormatRecord stringRecord {
    RecordType::stringFormat, 2, &RDStringFieldFormatInstance::layout, stringReferences};

// The order matters beyond this function: store and load go through the parts in it, operator=
// pairs the parts of two formats by index, and dump takes its names by the same index. Moving a
// part would make existing archives load into the wrong one.
std::array<RDFieldFormatPart*, 8> RDFieldFormat::getParts()
{
    return {&common, &currency, &number, &boolean, &date, &time, &dateTime, &string};
}

std::array<const RDFieldFormatPart*, 8> RDFieldFormat::getParts() const
{
    return {&common, &currency, &number, &boolean, &date, &time, &dateTime, &string};
}

// Unused places stay null, and callers must skip them. A type without a format gives null even in
// the first place, which evaluateConditionFormulas takes as the sign that it isn't supported.
std::array<const RDFieldFormatPart*, 4> RDFieldFormat::getPartsOfType(RDValueType type) const
{
    // Currency is asked for before the numeric types, because it counts as one of them and would
    // otherwise get the number part.
    if (type == RDValueType::currency)
        return {&common, &currency};
    if (isNumericType(type))
        return {&common, &number};
    if (isTextType(type))
        return {&common, &string};
    switch (type) {
    case RDValueType::boolean:
        return {&common, &boolean};
    case RDValueType::date:
        return {&common, &date};
    case RDValueType::time:
        return {&common, &time};
    case RDValueType::dateTime:
        return {&common, &dateTime, &date, &time};
    default:
        return {};
    }
}

// Number and currency belong to the same family, so the family alone doesn't settle the part. For
// a currency value a kind of that family leads to the currency part, for every other type to the
// number part. Kinds of other families give the same part whatever the type is.
RDFormatOptionsBase* RDFieldFormat::getPart(RDFormattingKind formattingKind, RDValueType type)
{
    if (type == RDValueType::currency && currency.getFamily() == describe(formattingKind).family)
        return &currency;
    for (RDFieldFormatPart* part : getParts()) {
        if (part != &currency && part->getFamily() == describe(formattingKind).family)
            return part;
    }
    return nullptr;
}

// --- Values

// Most formats begin with the same ones, and many keep them.
static const RDFieldFormat::Values& getFirstValues()
{
    // The static pointer is an owner as well, so a format that uses these values is never their
    // only holder. Its first change() therefore makes a copy, and the common start values stay as
    // they are.
    static const RDFieldFormat::Values values = std::make_shared<RDFieldFormatInstance>();
    return values;
}

RDFieldFormat::RDFieldFormat()
    : RDFieldFormat(getFirstValues())
{
}

// Each part gets a reference to this format and a pointer to its member in the struct, and finds
// its values through both. That is why a part can't simply be taken over from another format.
RDFieldFormat::RDFieldFormat(Values values)
    : common(*this, &RDFieldFormatInstance::common, RDFormatFamily::common, commonRecord)
    , number(*this, &RDFieldFormatInstance::number, RDFormatFamily::number, numericRecord)
    , currency(*this, &RDFieldFormatInstance::currency, RDFormatFamily::number, numericRecord)
    , boolean(*this, &RDFieldFormatInstance::boolean, RDFormatFamily::boolean, booleanRecord)
    , date(*this, &RDFieldFormatInstance::date, RDFormatFamily::date, dateRecord)
    , time(*this, &RDFieldFormatInstance::time, RDFormatFamily::time, timeRecord)
    , dateTime(*this, &RDFieldFormatInstance::dateTime, RDFormatFamily::dateTime, dateTimeRecord)
    , string(*this, &RDFieldFormatInstance::string, RDFormatFamily::string, stringRecord)
    , m_values(std::move(values))
{
}

// The parts are built anew so that they refer to this format and not to the other. The assignment
// then brings the basis, the former values and clones of the formulas.
RDFieldFormat::RDFieldFormat(const RDFieldFormat& other)
    : RDFieldFormat(other.m_values)
{
    *this = other;
}

RDFieldFormat& RDFieldFormat::operator=(const RDFieldFormat& other)
{
    // Only pointers to the values are copied here. Both formats share the structs until one of
    // them calls change().
    m_values = other.m_values;
    m_basis = other.m_basis;
    m_first = other.m_first;
    m_formerValues = other.m_formerValues;
    std::array<RDFieldFormatPart*, 8> parts = getParts();
    std::array<const RDFieldFormatPart*, 8> otherParts = other.getParts();
    for (std::size_t i = 0; i < parts.size(); ++i)
        parts[i]->copyFormulas(*otherParts[i]);
    return *this;
}

// The reference is good for writing at once, not for keeping: when the values have been shared in
// the meantime, the next call returns another struct, and writes to the old one would reach its
// other holders.
RDFieldFormatInstance& RDFieldFormat::change()
{
    if (m_values.use_count() > 1)
        m_values = std::make_shared<RDFieldFormatInstance>(*m_values);
    return const_cast<RDFieldFormatInstance&>(*m_values); // created non-const, and no longer shared
}

void RDFieldFormat::markCustomised(RDValueType type)
{
    // With this flag off, fitTo no longer lays the user's defaults over the values.
    common.change().useSystemDefaults = false;
    if (isDateOrTimeType(type))
        date.change().windowsDefaultType = vxNotUsingWindowsDefaults;
}

void RDFieldFormat::applyDefault(RDFormatBasis basis)
{
    RDDefaultFieldFormats::getInstance().applyDefaultFormat(change(), basis);
    m_basis = basis;
}

// The first call for a format without a basis just notes it and leaves the values alone. After
// that, going from A to B and back to A first stores A's values and starts B from its defaults,
// then takes A's values out of the list again and stores B's.
void RDFieldFormat::fitTo(RDFormatBasis basis)
{
    if (!m_basis)
        m_basis = basis;
    if (m_basis == basis)
        return;
    const RDFormatBasis former = *m_basis;
    // This second holder makes the change() calls below work on a copy, so last keeps the values
    // as they were under the former basis.
    const Values last = m_values;
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    auto known = std::ranges::find(m_formerValues, basis, &FormerValues::first);
    // The entry is taken out because its basis becomes the current one. In this way fitTo itself
    // doesn't leave two entries for the same basis.
    if (known != m_formerValues.end()) {
        m_values = known->second;
        m_formerValues.erase(known);
        // takeChoices gets the values with which the former basis began and those with which it
        // ended, so it can tell what was altered in between. Without a recorded beginning both are
        // the same struct, and no difference shows.
        takeChoices(change(), basis, {former, m_first ? *m_first : *last, *last});
    } else {
        applyDefault(basis);
        // Nothing is known here about the new basis, so the defaults of the former one serve as
        // the beginning with which its last values are compared.
        RDFieldFormatInstance first;
        defaults.applyDefaultFormat(first, former);
        takeChoices(change(), basis, {former, first, *last});
    }
    m_formerValues.emplace_back(former, last);

    if (m_values->common.useSystemDefaults)
        defaults.applyUserDefaultFormat(change(), basis.type);
    m_basis = basis;
    // Sharing the pointer is enough to remember this state, since the next change() finds two
    // holders and writes to a copy.
    m_first = m_values;
    // Number and currency keep separate formulas, so these have to follow the value when its type
    // crosses from one to the other. Between two other numeric types nothing is copied, as both
    // use the number part.
    if (isNumericType(former.type) && isNumericType(basis.type) && former.type != basis.type) {
        if (former.type == RDValueType::currency)
            number.copyFormulas(currency);
        else if (basis.type == RDValueType::currency)
            currency.copyFormulas(number);
    }
}

// --- Formulas

static const RDDateFieldFormatInstance& followLocale(const RDDateFieldFormatInstance& date)
{
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    switch (date.windowsDefaultType) {
    case vxUseWindowsLongDate:
        return defaults.getLocaleLongDateFormats().date;
    case vxUseWindowsShortDate:
        return defaults.getLocaleFormats().date;
    default:
        return date;
    }
}

KTResult<RDFieldFormat::Values> RDFieldFormat::evaluateConditionFormulas(
    const RDEvaluation& evaluation, RDValueType type) const
{
    std::array<const RDFieldFormatPart*, 4> parts = getPartsOfType(type);
    // This is checked before the record, so an unsupported type fails even when there is nothing
    // to evaluate.
    if (!parts[0])
        return KTRStoreError(codes::notSupported);
    if (!evaluation.record)
        return m_values;

    std::shared_ptr<RDFieldFormatInstance> changed;
    // The copy is made at the first real change. When the formulas change nothing, the caller gets
    // the shared pointer and no struct is allocated.
    auto change = [&]() -> RDFieldFormatInstance& {
        if (!changed)
            changed = std::make_shared<RDFieldFormatInstance>(*m_values);
        return *changed;
    };
    for (const RDFieldFormatPart* part : parts) {
        if (!part || part->getFormulas().isEmpty())
            continue;
        // Each part has its own list of changes, so a final result ends the formulas of that part
        // only. It also starts from its plain values, not from what an earlier part has changed.
        RDFormatChanges changes;
        TRY(part->getFormulas().evaluate(evaluation, part->getPlainValues(), changes));
        // findIn looks up the part's section in the copy, because changePlainValues would write to
        // the format's own values.
        if (!changes.isEmpty())
            changes.applyTo(const_cast<void*>(part->findIn(change())));
    }

    // A formula that asks for a date of the locale gets it whole.
    const bool hasDate = type == RDValueType::date || type == RDValueType::dateTime;
    // This comes after all parts, as it replaces the date section as a whole, along with what
    // other date formulas have set in it. Without a compiled formula for this kind the stored date
    // values are used as they are.
    if (hasDate && date.getFormulas().hasCode(Kind::windowsDefaultType)) {
        const RDDateFieldFormatInstance& current = changed ? changed->date : m_values->date;
        const RDDateFieldFormatInstance& wanted = followLocale(current);
        if (current != wanted)
            change().date = wanted;
    }
    return changed ? Values(std::move(changed)) : m_values;
}

// All eight parts are attached, not just those of the present type, so formulas kept for another
// type are ready when the field changes to it. A failure in one part doesn't keep the others from
// being attached.
KTCode RDFieldFormat::attachConditionFormulas(RDFieldDefinition* formattedField)
{
    return doWithAll(
        getParts(), [&](RDFieldFormatPart* part) { return part->attachConditionFormulas(formattedField); });
}

KTCode RDFieldFormat::attachConditionFormulasToObject(KTObject* owner, RDFieldDefinition* formattedField)
{
    return doWithAll(getParts(),
        [&](RDFieldFormatPart* part) { return part->attachConditionFormulasToObject(owner, formattedField); });
}

// Fields used by formulas of parts that the present type doesn't need are visited as well.
void RDFieldFormat::visitConditionFormulas(RDFieldVisit& visit) const
{
    for (const RDFieldFormatPart* part : getParts())
        part->visitConditionFormulas(visit);
}

// --- Storage

// A report may be saved while a formula gives texts for a moment.
KTCode RDFieldFormat::storeFormerValues(KTRecordArchive& archive) const
{
    for (const auto& [basis, values] : m_formerValues) {
        TRY(archive.storeEnum(basis.type));
        TRY(archive.storeEnum(basis.unit));
        for (const RDFieldFormatPart* part : getParts())
            TRY(storeRecord(archive, part->getRecord().values(), part->findIn(*values)));
    }
    return success;
}

KTCode RDFieldFormat::loadFormerValues(KTRecordArchive& archive)
{
    m_formerValues.clear();
    // The entries run to the end of the record, so this must stay its last field: anything stored
    // after it would be read as another entry. A record with no bytes left gives an empty list.
    while (archive.getNBytesLeftInRecord() > 0) {
        RDValueType type {};
        RDFormatBasis::Unit unit {};
        TRY(archive.loadEnum(type));
        TRY(archive.loadEnum(unit));
        // A temporary format supplies the parts to load into. Its first write separates it from
        // the common start values, and afterwards only its values are kept.
        RDFieldFormat former;
        for (RDFieldFormatPart* part : former.getParts())
            TRY(loadRecord(archive, part->getRecord().values(), part->changePlainValues()));
        m_formerValues.emplace_back(RDFormatBasis(type, unit), former.getValues());
    }
    return success;
}

KTRecordLayout RDFieldFormat::layout()
{
    static constexpr KTRecordField fields[] = {
        byHand<&RDFieldFormat::storeFormerValues, &RDFieldFormat::loadFormerValues>("formerValues")};
    return {.type = RecordType::fieldFormat, .level = 0, .fields = fields};
}

static constexpr KTRecordLayout endLayout {.type = RecordType::endOfFieldFormat, .level = 0};

// The given values are stored in place of the format's own, while the former values still come
// from this format. The parts lie between the opening record and an end record without fields, and
// load must read them in the same order.
KTCode RDFieldFormat::store(KTRecordArchive& archive, const RDFieldFormatInstance& inPlaceOfItsOwn) const
{
    TRY(storeRecord(archive, *this));
    for (const RDFieldFormatPart* part : getParts())
        TRY(part->storeWith(archive, part->findIn(inPlaceOfItsOwn)));
    return storeRecord(archive, endLayout, this);
}

KTCode RDFieldFormat::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, *this));
    for (RDFieldFormatPart* part : getParts())
        TRY(part->load(archive));
    return loadRecord(archive, endLayout, this);
}

void RDFieldFormat::dump(KTString& out) const
{
    // The names must stay in the order of getParts.
    static constexpr const char16_t* names[] = {
        u"common", u"currency", u"number", u"boolean", u"date", u"time", u"dateTime", u"string"};
    std::array<const RDFieldFormatPart*, 8> parts = getParts();
    for (std::size_t i = 0; i < parts.size(); ++i) {
        out += names[i] + std::u16string(u" format:\n");
        parts[i]->dump(out);
    }
}
