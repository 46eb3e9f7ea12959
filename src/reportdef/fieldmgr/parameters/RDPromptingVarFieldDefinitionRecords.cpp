// The record of a parameter. It has all that the component knows, so that the parameter can be made again where the
// component has lost it.
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/prompting.h"
#include "prompting/PromptManager.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/report/RDRecordFields.h"

struct RDPromptingVarFieldDefinition::Stored {
    std::uint16_t parameterId = 0;
    KTString promptText;
    std::int16_t madeForLink = 0;
    RDFieldDefinition* linkedField = nullptr; // written when it is in the file
    RDFieldSlot* linkedSlot = nullptr; // to be read into
    RDValueType valueType = RDValueType::string;
    std::vector<RDDefaultValue> defaultValues;
    bool hasRangeLimit = false;
    double maximum = 0;
    double minimum = 0;
    KTString editMask;
    KTDate minimumDate = noDate; // of dates
    KTDate maximumDate = noDate;
    KTTime minimumTime = noTime; // of times
    KTTime maximumTime = noTime;
    KTDate firstDay = noDate; // of dates with times
    KTTime firstTime = noTime;
    KTDate lastDay = noDate;
    KTTime lastTime = noTime;
    VXParameterFieldType parameterType = vxReportParameter;
    bool allowsNull = false;
    bool disallowsEditing = false;
    bool allowsMultipleValues = false;
    bool allowsDiscreteValues = false;
    bool allowsRangeValues = false;
    bool isPlacedInGroup = false;
    std::uint16_t groupNumber = 0;
    bool isExclusiveGroup = false;
    KTString creationName;
    bool allowsBothKinds = false; // discrete values and ranges
    std::int32_t vendorCode = 0;
    bool showsDescriptionOnly = false;
    VXParameterPicklistSortMethod sortMethod = vxNoSort;
    bool isSortedByDescription = false;
    std::int32_t promptingKind = 0;
    KTString linkedFieldName;
    KTString key;
    std::int16_t trailingWord = 0;
    bool isReportsOwn = false;
    bool isTypedByLink = false;

    KTCode storeDefaultValues(KTRecordArchive&) const;
    KTCode loadDefaultValues(KTRecordArchive&);
    KTCode storeDescriptions(KTRecordArchive&) const;
    KTCode loadDescriptions(KTRecordArchive&);
    RDValueBytes getLimit(bool isMaximum) const;
    void correct(const RDFieldManager&);
    RDParameterSettings getSettings() const;

    static KTRecordLayout layout(); // what follows the record of all fields
};

// --- Default values: first all values, behind their number, and further back their descriptions

KTCode RDPromptingVarFieldDefinition::Stored::storeDefaultValues(KTRecordArchive& archive) const
{
    TRY(storeCount(archive, defaultValues.size(), UINT16_MAX));
    for (const RDDefaultValue& one : defaultValues)
        TRY(storeValueOfType(archive, valueType, one.value));
    return success;
}

KTCode RDPromptingVarFieldDefinition::Stored::loadDefaultValues(KTRecordArchive& archive)
{
    const bool hasShortLengths = archive.getRecordVersion() < layout().version;
    std::uint16_t count = 0;
    TRY(archive.loadCount(count, hasShortLengths ? sizeof(std::uint16_t) : sizeof(std::uint32_t)));
    for (; count > 0; --count)
        defaultValues.push_back({TRY(loadValueOfType(archive, valueType, hasShortLengths)), {}});
    return success;
}

KTCode RDPromptingVarFieldDefinition::Stored::storeDescriptions(KTRecordArchive& archive) const
{
    for (const RDDefaultValue& one : defaultValues)
        TRY(archive.store(one.description));
    return success;
}

KTCode RDPromptingVarFieldDefinition::Stored::loadDescriptions(KTRecordArchive& archive)
{
    for (RDDefaultValue& one : defaultValues) {
        if (archive.getNBytesLeftInRecord() == 0)
            break;
        TRY(archive.load(one.description));
    }
    return success;
}

// --- The record

KTRecordLayout RDPromptingVarFieldDefinition::Stored::layout()
{
    static constexpr KTRecordKind linkedFieldKind {
        .store =
            [](KTRecordArchive& archive, const void* stored) {
                return storeFieldRef(archive, static_cast<const Stored*>(stored)->linkedField);
            },
        .load =
            [](KTRecordArchive& archive, void* stored) {
                return loadFieldRef(archive, *static_cast<Stored*>(stored)->linkedSlot, &isA<RDFieldDefinition>);
            },
        .dump = [](KTString& out,
                    const void* stored) { dumpFieldRef(out, static_cast<const Stored*>(stored)->linkedField); },
    };
    static constexpr KTRecordKind defaultValuesKind {
        .store = byHandKind<&Stored::storeDefaultValues, &Stored::loadDefaultValues>.store,
        .load = byHandKind<&Stored::storeDefaultValues, &Stored::loadDefaultValues>.load,
        .dump =
            [](KTString& out, const void* object) {
                const auto& stored = *static_cast<const Stored*>(object);
                const char16_t* between = u"";
                for (const RDDefaultValue& one : stored.defaultValues) {
                    KTResult<KTString> text = engineValueToPromptText(stored.valueType, one.value);
                    out += std::exchange(between, u", ");
                    out += (text.failed() ? KTString() : text.take()) + u" (" + one.description + u")";
                }
            },
    };
    static constexpr KTRecordField fields[] = {
        stored<&Stored::parameterId>("parameterId"),
        stored<&Stored::promptText>("promptText"),
        stored<&Stored::madeForLink>("madeForLink"),
        {"linkedField", &linkedFieldKind, &findWhole},
        stored<&Stored::valueType>("valueType"),
        {"defaultValues", &defaultValuesKind, &findWhole},
        stored<&Stored::hasRangeLimit>("hasRangeLimit"),
        stored<&Stored::maximum>("maximum"),
        stored<&Stored::minimum>("minimum"),
        stored<&Stored::editMask>("editMask"), // what follows came later
        stored<&Stored::minimumDate>("minimumDate"),
        stored<&Stored::maximumDate>("maximumDate"),
        stored<&Stored::minimumTime>("minimumTime"),
        stored<&Stored::maximumTime>("maximumTime"),
        stored<&Stored::firstDay>("firstDay"),
        stored<&Stored::firstTime>("firstTime"),
        stored<&Stored::lastDay>("lastDay"),
        stored<&Stored::lastTime>("lastTime"),
        stored<&Stored::parameterType>("parameterType"),
        stored<&Stored::allowsNull>("allowsNull"),
        stored<&Stored::disallowsEditing>("disallowsEditing"),
        stored<&Stored::allowsMultipleValues>("allowsMultipleValues"),
        stored<&Stored::allowsDiscreteValues>("allowsDiscreteValues"),
        stored<&Stored::allowsRangeValues>("allowsRangeValues"),
        stored<&Stored::isPlacedInGroup>("isPlacedInGroup"),
        stored<&Stored::groupNumber>("groupNumber"),
        stored<&Stored::isExclusiveGroup>("isExclusiveGroup"),
        stored<&Stored::creationName>("creationName"),
        stored<&Stored::allowsBothKinds>("allowsBothKinds"),
        stored<&Stored::vendorCode>("vendorCode"),
        stored<&Stored::showsDescriptionOnly>("showsDescriptionOnly"),
        stored<&Stored::sortMethod>("sortMethod"),
        stored<&Stored::isSortedByDescription>("isSortedByDescription"),
        byHand<&Stored::storeDescriptions, &Stored::loadDescriptions>("descriptions"),
        stored<&Stored::promptingKind>("promptingKind"),
        stored<&Stored::linkedFieldName>("linkedFieldName"),
        stored<&Stored::key>("key"),
        stored<&Stored::trailingWord>("trailingWord"),
        stored<&Stored::isReportsOwn>("isReportsOwn"),
        stored<&Stored::isTypedByLink>("isTypedByLink"),
    };
    return {.type = RecordType::promptingVarField, .version = 0x0701, .level = 4, .fields = fields};
}

static constexpr std::size_t leastStoredFields = 10; // up to the edit mask

KTCode RDPromptingVarFieldDefinition::storePrompt(KTRecordArchive& archive) const
{
    Stored stored = TRY(getStored());
    for (const KTRecordField& field : Stored::layout().fields)
        TRY(field.kind->store(archive, field.find(&stored)));
    return success;
}

KTCode RDPromptingVarFieldDefinition::loadPrompt(KTRecordArchive& archive)
{
    Stored stored;
    stored.creationName = getName();
    stored.linkedSlot = &m_linkedField;
    const std::span<const KTRecordField> fields = Stored::layout().fields;
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (i >= leastStoredFields && archive.getNBytesLeftInRecord() == 0)
            break;
        TRY(fields[i].kind->load(archive, fields[i].find(&stored)));
    }
    stored.correct(*getFieldManager());
    return takeStored(stored);
}

static KTCode asStorageFailure(KTCode code)
{
    return code.failed() ? KTRStoreError(codes::fieldStorageFailed, code) : success;
}

const KTRecordKind RDPromptingVarFieldDefinition::storedPromptKind {
    .store =
        [](KTRecordArchive& archive, const void* object) {
            return asStorageFailure(static_cast<const RDPromptingVarFieldDefinition*>(object)->storePrompt(archive));
        },
    .load =
        [](KTRecordArchive& archive, void* object) {
            return asStorageFailure(static_cast<RDPromptingVarFieldDefinition*>(object)->loadPrompt(archive));
        },
    .dump =
        [](KTString& out, const void* object) {
            const KTErrorChain errors = GetKTErrorChain();
            KTResult<Stored> stored = static_cast<const RDPromptingVarFieldDefinition*>(object)->getStored();
            if (stored.succeeded())
                dumpInnerRecord(out, Stored::layout(), &*stored);
            else
                out += u"none";
            SetKTErrorChain(errors);
        },
};

KTRecordLayout RDPromptingVarFieldDefinition::layout()
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDPromptingVarFieldDefinition, RDFieldDefinition>("field"),
        {"prompt", &storedPromptKind, &findWhole},
    };
    return {.type = RecordType::promptingVarField, .version = 0x0701, .level = 4, .fields = fields};
}

std::optional<KTRecordLayout> RDPromptingVarFieldDefinition::getPageLayout() const
{
    return plainPageLayout(PageRecordType::promptingVarField);
}

// --- Writing

KTResult<RDPromptingVarFieldDefinition::Stored> RDPromptingVarFieldDefinition::getStored() const
{
    const Prompt* prompt = getPromptObject();
    if (!prompt)
        return KTRStoreError(codes::parameterComponentFailed);
    const RDParameterLimits limits = getLimits();
    const RDValueType type = getValueType();

    Stored stored;
    stored.parameterId = m_parameterId;
    stored.promptText = prompt->text;
    stored.madeForLink = m_madeForLink;
    if (type != RDValueType::boolean)
        stored.linkedFieldName = prompt->linkedFieldName;
    RDFieldDefinition* linkedField = prompt->linkedFieldName.isEmpty()
        ? nullptr
        : getFieldManager()->findDatabaseFieldByName(prompt->linkedFieldName);
    if (linkedField && linkedField->isNeeded())
        stored.linkedField = linkedField;
    stored.valueType = type;
    for (std::size_t i = 0; i < getNDefaultValues(); ++i)
        stored.defaultValues.push_back(TRY(getNthDefaultValue(i)));

    stored.hasRangeLimit = prompt->hasRangeLimit;
    stored.maximum = limits.maximum;
    stored.minimum = limits.minimum;
    if (type == RDValueType::dateTime) {
        stored.firstDay = limits.minimumDate;
        stored.firstTime = limits.minimumTime;
        stored.lastDay = limits.maximumDate;
        stored.lastTime = limits.maximumTime;
    } else {
        stored.minimumDate = limits.minimumDate;
        stored.maximumDate = limits.maximumDate;
        stored.minimumTime = limits.minimumTime;
        stored.maximumTime = limits.maximumTime;
    }

    stored.editMask = prompt->editMask;
    stored.parameterType = parameterType;
    stored.allowsNull = prompt->allowsNull;
    stored.disallowsEditing = isEditingDisallowed() && !usesExternalValueList();
    stored.allowsMultipleValues = prompt->allowsMultipleValues;
    stored.allowsDiscreteValues = prompt->allowsDiscreteValues;
    stored.allowsRangeValues = prompt->allowsRangeValues;
    stored.allowsBothKinds = prompt->allowsDiscreteValues && prompt->allowsRangeValues;
    stored.isPlacedInGroup = isPlacedInGroup();
    stored.groupNumber = getBooleanGroupNumber();
    stored.isExclusiveGroup = isExclusiveGroup();
    stored.creationName = m_creationName;
    stored.vendorCode = vendorCode;
    stored.showsDescriptionOnly = prompt->showsDescriptionOnly;
    stored.sortMethod = getSortMethod();
    stored.isSortedByDescription = prompt->isSortedByDescription;
    stored.promptingKind = promptingKind;
    stored.key = m_key;
    stored.trailingWord = m_trailingWord;
    stored.isReportsOwn = isReportsOwn;
    stored.isTypedByLink = isTypedByLink;
    return stored;
}

// --- Reading

void RDPromptingVarFieldDefinition::Stored::correct(const RDFieldManager& manager)
{
    if (parameterType == vxQueryParameter)
        parameterType = vxStoreProcedureParameter;
    if (parameterType == vxReportParameter)
        allowsNull = false;
    if (defaultValues.size() < 2)
        disallowsEditing = false;
    allowsDiscreteValues |= allowsBothKinds;
    allowsRangeValues |= allowsBothKinds;
    if (valueType == RDValueType::boolean || !manager.findDatabaseFieldByName(linkedFieldName))
        linkedFieldName.clear();

    KTString localMask;
    if (localMask.loadString(codes::passwordMask) && editMask.equalsNoCase(localMask))
        editMask = u"Password";
    if (parameterType != vxReportParameter && isPasswordEditMask(editMask))
        editMask.clear();

    if (valueType == RDValueType::boolean && defaultValues.size() < 2) {
        const bool isTrue = !defaultValues.empty() && !defaultValues[0].value.empty()
            && readValue<std::int16_t>(defaultValues[0].value) != 0;
        defaultValues.resize(1);
        defaultValues[0].value = toValueBytes(static_cast<std::int16_t>(isTrue));
        defaultValues.push_back({toValueBytes(static_cast<std::int16_t>(!isTrue)), {}});
    }
}

// A limit that wasn't set is stored as the outermost value, where the other one was set, else as none.
template <typename T>
static RDValueBytes getSetLimit(const std::array<T, 2>& limits, const std::array<T, 2>& outermost, bool isMaximum)
{
    const bool isSet = limits[isMaximum] != outermost[isMaximum] || limits[!isMaximum] == outermost[!isMaximum];
    return isSet ? toValueBytes(limits[isMaximum]) : RDValueBytes();
}

RDValueBytes RDPromptingVarFieldDefinition::Stored::getLimit(bool isMaximum) const
{
    using Limits = RDParameterLimits;
    using Moment = std::array<std::int32_t, 2>;
    if (!hasRangeLimit)
        return {};
    const double number = isMaximum ? maximum : minimum;
    switch (valueType) {
    case RDValueType::number:
    case RDValueType::currency:
        if (std::abs(number) >= Limits::greatestNumber)
            return {};
        break;
    case RDValueType::string:
        if (number == (isMaximum ? Limits::longestText : 0))
            return {};
        break;
    case RDValueType::date:
        if (minimumDate == noDate || maximumDate == noDate)
            return {};
        return getSetLimit<KTDate>({minimumDate, maximumDate}, {Limits::firstDate, Limits::lastDate}, isMaximum);
    case RDValueType::time:
        if (minimumTime == noTime || maximumTime == noTime)
            return {};
        return getSetLimit<KTTime>({minimumTime, maximumTime}, {0, Limits::lastTime}, isMaximum);
    case RDValueType::dateTime:
        if (firstDay == noDate || lastDay == noDate)
            return {};
        return getSetLimit<Moment>({Moment {firstDay, firstTime}, Moment {lastDay, lastTime}},
            {Moment {Limits::firstDate, 0}, Moment {Limits::lastDate, Limits::lastTime}}, isMaximum);
    default:
        return {};
    }
    KTResult<RDValueBytes> bytes = variantToEngineValue(RDValueType::number, number);
    return bytes.failed() ? RDValueBytes() : bytes.take();
}

RDParameterSettings RDPromptingVarFieldDefinition::Stored::getSettings() const
{
    return {.promptText = promptText,
        .valueType = valueType,
        .pickList = RDPickList {defaultValues, showsDescriptionOnly, sortMethod, isSortedByDescription},
        .editMask = editMask,
        .linkedFieldName = linkedFieldName,
        .allowsNull = allowsNull,
        .allowsMultipleValues = allowsMultipleValues,
        .allowsDiscreteValues = allowsDiscreteValues,
        .allowsRangeValues = allowsRangeValues,
        .disallowsEditing = disallowsEditing,
        .hasRangeLimit = hasRangeLimit,
        .minimum = getLimit(false),
        .maximum = getLimit(true),
        .isGroupVisible = false,
        .isPlacedInGroup = isPlacedInGroup,
        .groupNumber = groupNumber,
        .isExclusiveGroup = isExclusiveGroup,
        .madeForLink = madeForLink};
}

bool RDPromptingVarFieldDefinition::bindToComponent()
{
    const RDPromptingVarFieldDefinition* owner = getFieldManager()->findPromptingVarFieldByKey(m_key);
    if (owner && owner != this)
        m_key.clear(); // a copy of a field that is there asks for itself
    if (m_key.isEmpty())
        return false;
    DiagnosticLogger log;
    if (log.isLoggingEnabled())
        log.InitDiagnosticLogger(u"Loading parameter from prompt manager");
    if (getPromptObject())
        return true;
    if (getParameterObject()) {
        log.addInformation(u"Could not load prompt group from repository for parameter: ", getName());
        (void)getPromptingModelOfReport()->removeParameter(m_key); // its group is missing, which is why it is removed
    } else {
        log.addInformation(u"Could not load parameter from prompt manager: ", getName());
    }
    m_key.clear();
    return false;
}

KTCode RDPromptingVarFieldDefinition::takeStored(const Stored& stored)
{
    takeStoredId(stored.parameterId);
    m_madeForLink = stored.madeForLink;
    m_creationName = stored.creationName;
    m_trailingWord = stored.trailingWord;
    isReportsOwn = stored.isReportsOwn;
    parameterType = stored.parameterType;
    vendorCode = stored.vendorCode;
    promptingKind = stored.promptingKind;
    const std::uint32_t size = getParameterValueSize(stored.valueType);
    if (size == 0)
        return KTRStoreError(codes::fieldWithoutSize);
    storeValueType(stored.valueType, size);

    m_key = stored.key;
    RDParameterSettings settings = stored.getSettings();
    if (!bindToComponent()) {
        TRY(registerParameter(settings));
        TRY(applySettings(settings));
    } else {
        TRY(setValueType(stored.valueType)); // there, too
        if (getNDefaultValues() == 0)
            TRY(setDefaultValueList(*settings.pickList));
    }
    isTypedByLink = stored.isTypedByLink;
    setShowDescriptionOnly(stored.showsDescriptionOnly);
    setAllowNullValue(stored.allowsNull);
    return success;
}

KTCode RDPromptingVarFieldDefinition::finishLoading()
{
    if (m_key.isEmpty()) // a record that ended before anything was said of the prompt
        return KTRStoreError(codes::fieldStorageFailed);
    if (m_linkedField) {
        (void)setLinkedFieldName(m_linkedField->getFormulaName());
        m_linkedField.set(nullptr);
    }
    return success;
}
