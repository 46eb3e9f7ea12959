// What a parameter is, how it comes into being, and copies.
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"
#include "prompting/PromptManager.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// Shared by all reports of the process, and atomic because fields may be made on several threads.
static std::atomic<std::uint16_t> nextParameterId = 0;

// Numbers begin again after the last one, so those of the report are passed over.
static std::uint16_t drawParameterId(const RDFieldManager* manager)
{
    std::uint16_t id = nextParameterId++;
    // The number of tries is bounded so that the search ends even when every number is in use.
    // Without a manager the first number is taken unchecked.
    for (int tries = 0; tries < UINT16_MAX && manager && manager->findPromptingVarFieldByParameterID(id); ++tries)
        id = nextParameterId++;
    return id;
}

void RDPromptingVarFieldDefinition::takeStoredId(std::uint16_t id)
{
    if (getFieldManager()->findPromptingVarFieldByParameterID(id)) // a copy of that field
        return;
    // The manager is told after the change: the field already has the new id, and the argument is
    // the former one.
    getFieldManager()->parameterIdChanged(*this, std::exchange(m_parameterId, id));
    // Raises the counter above the stored id, but never lowers it: with the id 40 a counter of 12
    // becomes 41, and one of 50 stays. A failed exchange reloads next, so the loop also ends when
    // another thread has gone higher. UINT16_MAX is left out because one more would wrap to 0.
    std::uint16_t next = nextParameterId;
    while (next <= id && id < UINT16_MAX
        && !nextParameterId.compare_exchange_weak(next, static_cast<std::uint16_t>(id + 1))) { }
}

RDPromptingVarFieldDefinition::RDPromptingVarFieldDefinition(
    RDFieldManager* manager, const KTString& name, const KTString& promptManagerKey)
    : RDFieldDefinition(manager)
    , m_key(promptManagerKey)
    , m_parameterId(drawParameterId(manager))
    , m_creationName(name)
{
    // Stored directly, as setName would also rename the component's parameter when a key is given.
    storeName(name);
    // With a known key the type comes from the component. A field from create has no key yet and
    // gets its type in applyPrompt.
    if (const PromptParameter* parameter = getParameterObject()) {
        const RDValueType type = promptValueKindToValueType(parameter->kind);
        storeValueType(type, getParameterValueSize(type));
    }
}

RDPromptingVarFieldDefinition::~RDPromptingVarFieldDefinition()
{
    // This also cleans up after create: when a step behind registerParameter fails, the field is
    // destroyed and takes its parameter along. Before that step the key is empty, and there is
    // nothing to remove.
    if (getParameterObject() && !getFieldManager()->isClosing()) // then the component is destroyed, too
        KTDoIfPossible([this] { (void)getPromptingModelOfReport()->removeParameter(m_key); });
}

void RDPromptingVarFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldDefinition::dependeeChanged(sender, change);
    // The hold must let go of the linked field before that field is gone.
    if (change.code == KTChange::goingAway && m_linkedField.getField() == &sender)
        m_linkedField.set(nullptr);
}

// --- Names and uses

// The component is renamed first, so that notified dependents find the new name there too.
void RDPromptingVarFieldDefinition::setName(const KTString& name)
{
    if (PromptParameter* parameter = getParameterObject())
        getPromptingModelOfReport()->rename(*parameter, name);
    RDFieldDefinition::setName(name);
}

// The question mark is part of the name for lookups as well, since getLookupName returns this
// text.
KTString RDPromptingVarFieldDefinition::getDisplayName() const { return u"?" + getName(); }

void RDPromptingVarFieldDefinition::setDatabaseUses(std::size_t count)
{
    // The counter moves with each call, so uses stay balanced: from 1 to 3 adds two, and 0 gives
    // back all that were added here.
    for (; m_databaseUses < count; ++m_databaseUses)
        addUse();
    for (; m_databaseUses > count; --m_databaseUses)
        removeUse();
}

// --- In the component

PromptManager* RDPromptingVarFieldDefinition::getPromptingModelOfReport() const
{
    return getReport() ? getReport()->getPromptManager() : nullptr;
}

PromptParameter* RDPromptingVarFieldDefinition::getParameterObject() const
{
    // The object is looked up on every call and not kept, so one that has left the component
    // yields null and no stale pointer.
    PromptManager* prompts = m_key.isEmpty() ? nullptr : getPromptingModelOfReport();
    return prompts ? prompts->find<PromptParameter>(m_key) : nullptr;
}

PromptGroup* RDPromptingVarFieldDefinition::getPromptGroupObject() const
{
    const PromptParameter* parameter = getParameterObject();
    // A parameter that was found proves that there is a component, so it isn't tested again.
    return parameter ? getPromptingModelOfReport()->find<PromptGroup>(parameter->groupUri) : nullptr;
}

Prompt* RDPromptingVarFieldDefinition::getPromptObject() const
{
    const PromptParameter* parameter = getParameterObject();
    return parameter ? getPromptingModelOfReport()->findPrompt(*parameter) : nullptr;
}

// --- Making parameters

// Names in the component are those that people look for when they share a group. A field takes another one when its own
// is in use there.
KTCode RDPromptingVarFieldDefinition::registerParameter(const RDParameterSettings& settings)
{
    PromptManager* prompts = getPromptingModelOfReport();
    if (!prompts)
        return KTRStoreError(codes::parameterComponentFailed);
    const PromptValueKind kind = valueTypeToPromptValueKind(settings.valueType);
    PromptGroup group {.uri = {},
        .name = prompts->makeUniqueName<PromptGroup>(getName() + u" Prompt Group"),
        .prompts = {Prompt {.name = getName() + u" Prompt", .text = settings.promptText, .kind = kind}},
        .sourceUri = {},
        .isHidden = !settings.isGroupVisible};
    PromptParameter parameter {
        .uri = {}, .name = prompts->makeUniqueName<PromptParameter>(getName()), .kind = kind, .groupUri = {}};
    // The group goes first because the parameter has to name its uri, which is known only once the
    // group is added.
    const PromptGroup* addedGroup = TRY(prompts->addObject(std::move(group)));
    const PromptParameter* addedParameter = nullptr;
    // Runs on every exit before dismiss. The captures are references, so it sees whether the
    // parameter was added by then. If adding it failed, only the group is removed; otherwise the
    // parameter goes before the group it refers to.
    KTAtEnd undo([&] {
        if (addedParameter)
            prompts->removeEntry<PromptParameter>(addedParameter->uri);
        prompts->removeEntry<PromptGroup>(addedGroup->uri);
    });
    parameter.groupUri = addedGroup->uri;
    addedParameter = TRY(prompts->addObject(std::move(parameter)));
    m_key = addedParameter->uri;
    undo.dismiss();
    return success;
}

KTCode RDPromptingVarFieldDefinition::applyPrompt(const RDParameterSettings& settings)
{
    // The type goes first because it alone can end this method: when it is refused, none of the
    // settings below has been touched.
    TRY(setValueType(settings.valueType));
    setPromptText(settings.promptText);
    setAllowNullValue(settings.allowsNull);
    setAllowDiscreteValues(settings.allowsDiscreteValues);
    setAllowRangeValues(settings.allowsRangeValues);
    setDisallowEditing(settings.disallowsEditing);
    (void)setLinkedFieldName(settings.linkedFieldName);
    setPlacedInGroup(settings.isPlacedInGroup);
    setBooleanGroupNumber(settings.groupNumber);
    setExclusiveGroup(settings.isExclusiveGroup);
    return success;
}

// Whatever is given here takes the place of what is there.
KTCode RDPromptingVarFieldDefinition::applyValues(const RDParameterSettings& settings)
{
    (void)setEditMask(settings.editMask);
    setRangeLimitEnabled(settings.hasRangeLimit);
    if (settings.pickList)
        TRY(setDefaultValueList(*settings.pickList));
    // Limits of texts are read as numbers in hundredths: stored as 800, a minimum reaches
    // setMinimumValue as the length 8.
    const RDValueType limitType = limitTypeOf(settings.valueType);
    // An empty limit is skipped and not cleared, so one that is already there stays. applySettings
    // therefore clears both beforehand.
    if (!settings.minimum.empty())
        TRY(setMinimumValue(TRY(engineValueToVariant(limitType, settings.minimum))));
    if (!settings.maximum.empty())
        TRY(setMaximumValue(TRY(engineValueToVariant(limitType, settings.maximum))));
    setAllowMultipleValues(settings.allowsMultipleValues);
    return success;
}

KTCode RDPromptingVarFieldDefinition::applySettings(const RDParameterSettings& settings)
{
    TRY(applyPrompt(settings));
    // Without this, a change from 1 to 10 into "at most 20" would keep the old minimum of 1, as
    // applyValues passes over empty limits.
    if (settings.hasRangeLimit) {
        TRY(setMinimumValue({}));
        TRY(setMaximumValue({}));
    }
    return applyValues(settings);
}

KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> RDPromptingVarFieldDefinition::create(RDFieldManager& manager,
    const KTString& name, const RDParameterSettings& settings, RDPromptingVarFieldDefinition* source)
{
    auto field = std::make_unique<RDPromptingVarFieldDefinition>(&manager, name);
    field->m_madeForLink = settings.madeForLink;
    // Registration has to come before the settings, since the setters do nothing while the key is
    // unknown in the component.
    TRY(field->registerParameter(settings));
    TRY(field->applyPrompt(settings));
    if (source) {
        // The place between the two steps decides who wins. The copy replaces the prompts with
        // those of the source, including the text that applyPrompt has set, while the pick list,
        // limits and edit mask given in the settings are applied on top of it.
        TRY(source->copyPromptSettingsTo(*field));
        // The copy has brought the source's parameterType along, but the new field belongs to the
        // report even if the source is a database parameter.
        field->parameterType = vxReportParameter;
    }
    TRY(field->applyValues(settings));
    return field;
}

KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> RDPromptingVarFieldDefinition::createFromDatabaseParameter(
    RDFieldManager& manager, const RDDatabaseParameter& asked)
{
    // What no parameter can hold, such as a memo, is asked for as a text.
    const RDValueType type = promptValueKindToValueType(valueTypeToPromptValueKind(asked.valueType));
    RDParameterSettings settings {.promptText = asked.promptText, .valueType = type};
    settings.allowsNull = asked.allowsNull;
    settings.allowsMultipleValues = asked.allowsMultipleValues;
    settings.allowsDiscreteValues = asked.allowsDiscreteValues;
    settings.allowsRangeValues = asked.allowsRangeValues;
    settings.isPlacedInGroup = asked.isInGroup;
    settings.groupNumber = asked.groupNumber;
    settings.isExclusiveGroup = asked.isExclusiveGroup;
    auto field = TRY(create(manager, asked.name, settings));
    // Set afterwards, because a field from create is a report parameter.
    field->parameterType = vxStoreProcedureParameter;
    return field;
}

// --- Copies

void RDPromptingVarFieldDefinition::copyDefinitionFrom(const RDPromptingVarFieldDefinition& other)
{
    if (&other == this)
        return;
    promptingKind = other.promptingKind;
    // From here on both fields have the same id, so an id is unique only among fields that aren't
    // copies of each other.
    getFieldManager()->parameterIdChanged(*this, std::exchange(m_parameterId, other.m_parameterId));
    const Prompt* source = other.getPromptObject();
    // Only the rows are taken over, not the prompt's text or its other settings. If the other
    // field has no prompt, the rows here are emptied.
    if (Prompt* prompt = getPromptObject())
        prompt->rows = source ? source->rows : std::vector<PromptRow>();
    // The value type isn't copied, so rows that were just taken over may not fit this field.
    dropUnreadableValues(); // of another type
    parameterType = other.parameterType;
    vendorCode = other.vendorCode;
    m_madeForLink = other.m_madeForLink;
    m_creationName = other.m_creationName;
    setAllowMultipleValues(other.allowsMultipleValues());
    setPlacedInGroup(other.isPlacedInGroup());
    setBooleanGroupNumber(other.getBooleanGroupNumber());
    setExclusiveGroup(other.isExclusiveGroup());
}

// The target keeps its keys, and the names of its parameter and group.
KTCode RDPromptingVarFieldDefinition::copyPromptSettingsTo(RDPromptingVarFieldDefinition& target) const
{
    if (&target == this)
        return success;
    const PromptParameter* parameter = getParameterObject();
    const PromptGroup* group = getPromptGroupObject();
    PromptParameter* targetParameter = target.getParameterObject();
    PromptGroup* targetGroup = target.getPromptGroupObject();
    // Checked before anything is changed, so a failure here leaves the target as it was.
    if (!parameter || !group || !targetParameter || !targetGroup)
        return KTRStoreError(codes::parameterComponentFailed);

    KTString sourceUri = group->sourceUri;
    PromptManager& targetPrompts = *target.getPromptingModelOfReport();
    const PromptValueSource* valueSource = getValueListSource();
    // Within one report the uri is known and both groups share the source. Otherwise a copy with
    // the same levels is added to the target's component under a free name, and the target refers
    // to that one.
    if (valueSource && !targetPrompts.find<PromptValueSource>(sourceUri)) { // of another report
        const KTString name = targetPrompts.makeUniqueName<PromptValueSource>(valueSource->name);
        sourceUri =
            TRY(targetPrompts.addObject(PromptValueSource {.uri = {}, .name = name, .levels = valueSource->levels}))
                ->uri;
    }
    targetParameter->initialValues = parameter->initialValues;
    targetParameter->binding = parameter->binding;
    // Two parameters can share a group. Then the prompts are the same objects already, and only
    // what belongs to the parameter itself is copied.
    if (targetGroup != group) {
        targetGroup->prompts = group->prompts;
        targetGroup->isHidden = group->isHidden;
        // The setter is used because it also removes the target's former source when no other
        // group needs it. An empty uri returns the target to its own rows.
        target.setValueListSourceId(sourceUri);
    }

    // Unlike copyDefinitionFrom, this leaves the target its own id, creation name and
    // m_madeForLink.
    target.parameterType = parameterType;
    target.vendorCode = vendorCode;
    target.promptingKind = promptingKind;
    // The prompts taken over above carry the source's kind, so the target has to get the same
    // type. A failure here comes after the prompts have been replaced, and they aren't put back.
    TRY(target.setValueType(getValueType()));
    target.isTypedByLink = isTypedByLink;
    target.setBooleanGroupNumber(getBooleanGroupNumber());
    target.setPlacedInGroup(isPlacedInGroup());
    target.setExclusiveGroup(isExclusiveGroup());
    return success;
}
