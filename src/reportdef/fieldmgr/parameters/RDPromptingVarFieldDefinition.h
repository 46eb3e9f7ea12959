#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/objects/KTRef.h"
#include "platform/com/Variant.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

struct Prompt;
struct PromptGroup;
struct PromptParameter;
struct PromptValueSource;
struct RDDatabaseParameter;

// A value to choose from when the user is asked.
struct RDDefaultValue {
    RDValueBytes value; // of the parameter's type
    KTString description;
};
struct RDPickList {
    std::vector<RDDefaultValue> values; // in the order in which they are offered
    bool showsDescriptionOnly = false;
    VXParameterPicklistSortMethod sortMethod = vxNoSort; // also 5 and 6: dates, up and down
    bool isSortedByDescription = false;
};

// The settings from which a parameter is created.
struct RDParameterSettings {
    KTString promptText;
    RDValueType valueType = RDValueType::string;
    std::optional<RDPickList> pickList; // without one, the existing default values are kept
    KTString editMask;
    KTString linkedFieldName; // the column whose values are offered
    bool allowsNull = false;
    bool allowsMultipleValues = false;
    bool allowsDiscreteValues = true;
    bool allowsRangeValues = false;
    bool disallowsEditing = false;
    bool hasRangeLimit = false;
    RDValueBytes minimum; // of the parameter's type; of texts their length as a number, in hundredths. Empty: none
    RDValueBytes maximum;
    bool isGroupVisible = false; // the prompt group is offered to other parameters
    bool isPlacedInGroup = false;
    std::uint16_t groupNumber = 0;
    bool isExclusiveGroup = false;
    std::int16_t madeForLink = 0; // not 0: created for a subreport link, and removed with it
};

// The limits of a parameter as plain numbers, for comparing and storing. Only those of the parameter's type are
// meaningful. Where just one limit is set, the other is the outermost value of the type.
struct RDParameterLimits {
    static constexpr double longestText = 65534;
    static constexpr double greatestNumber = 3.4028234663852886e38; // and the smallest one is its opposite
    static constexpr KTDate firstDate = 2361330;
    static constexpr KTDate lastDate = 5373464;
    static constexpr KTTime lastTime = secondsPerDay - 1;

    double minimum = 0; // the numbers themselves, no hundredths; of texts the length
    double maximum = 0;
    KTDate minimumDate = noDate;
    KTDate maximumDate = noDate;
    KTTime minimumTime = noTime;
    KTTime maximumTime = noTime;
};

// Whether the values of a parameter with this edit mask are never shown.
bool isPasswordEditMask(const KTString&);

// A value that the user gives before a run. The prompt and its offered values are kept by the prompting component
// (components/prompting), where other reports can share them; the field finds them by a key. If the key is unknown
// there, the getters return defaults and the setters do nothing.
class RDPromptingVarFieldDefinition final : public RDFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::promptingVar;

    RDPromptingVarFieldDefinition(RDFieldManager*, const KTString& name, const KTString& promptManagerKey = {});
    ~RDPromptingVarFieldDefinition() override; // takes the parameter out of the component

    // A failure leaves nothing behind, not in the component either.
    static KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> create(RDFieldManager&, const KTString& name,
        const RDParameterSettings&, RDPromptingVarFieldDefinition* source = nullptr);
    static KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> createFromDatabaseParameter(
        RDFieldManager&, const RDDatabaseParameter&);
    // Changes an existing parameter. Whether it was created for a link stays as it is.
    KTCode applySettings(const RDParameterSettings&);

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::parameter; }

    // --- Identity
    const KTString& getPromptManagerKey() const { return m_key; }
    // These return the component's objects for the key, or null.
    PromptParameter* getParameterObject() const;
    PromptGroup* getPromptGroupObject() const;
    Prompt* getPromptObject() const;
    std::uint16_t getParameterId() const { return m_parameterId; }
    void takeStoredId(std::uint16_t); // new parameters get higher ones
    const KTString& getCreationName() const { return m_creationName; }
    bool isMadeForLink() const { return m_madeForLink != 0; }
    static constexpr auto connectionParameter = static_cast<VXParameterFieldType>(3); // has no public name
    VXParameterFieldType parameterType = vxReportParameter;
    bool isAskedByDatabase() const
    {
        return parameterType == vxStoreProcedureParameter || parameterType == connectionParameter;
    }
    // Whether the report had it before a table asked for it, too. Then it keeps its settings, and stays when that table
    // goes.
    bool isReportsOwn = false;
    bool isTypedByLink = false; // Of a database parameter: it has the type of the field that is linked to it.
    std::int32_t vendorCode = 0; // of a database parameter
    std::int32_t promptingKind = 0; // 1 for a database parameter whose value is never asked for

    // --- The prompt. Setters notify the dependents only when the value changes.
    KTString getPromptText() const;
    void setPromptText(const KTString&);
    KTString getEditMask() const;
    bool setEditMask(const KTString&);
    bool allowsNullValue() const;
    void setAllowNullValue(bool);
    bool allowsMultipleValues() const;
    void setAllowMultipleValues(bool);
    bool allowsDiscreteValues() const;
    void setAllowDiscreteValues(bool);
    bool allowsRangeValues() const;
    void setAllowRangeValues(bool);
    bool isEditingDisallowed() const;
    void setDisallowEditing(bool);
    KTString getLinkedFieldName() const;
    bool setLinkedFieldName(const KTString&);
    bool isPlacedInGroup() const;
    bool isInBooleanGroup() const { return getValueType() == RDValueType::boolean && isPlacedInGroup(); }
    void setPlacedInGroup(bool);
    std::uint16_t getBooleanGroupNumber() const;
    void setBooleanGroupNumber(std::uint16_t);
    bool isExclusiveGroup() const;
    void setExclusiveGroup(bool);
    KTCode setValueType(RDValueType); // an error for types that no parameter has
    KTCode setTypeByLink(const RDFieldDefinition& linked);

    // --- Limits: values of the type; of texts the length as a number. Empty: none.
    bool isRangeLimitEnabled() const;
    void setRangeLimitEnabled(bool);
    plat::Variant getMinimumValue() const;
    plat::Variant getMaximumValue() const;
    KTCode setMinimumValue(const plat::Variant&);
    KTCode setMaximumValue(const plat::Variant&);
    RDParameterLimits getLimits() const;

    // --- Values to choose from
    std::size_t getNDefaultValues() const;
    KTResult<RDDefaultValue> getNthDefaultValue(std::size_t index) const; // an empty value past the last one
    KTCode addDefaultValue(const RDDefaultValue&, bool onlyIfNew);
    KTCode setNthDefaultValue(std::size_t index, const RDValueBytes&); // an empty value removes the row
    bool getNthValueDescription(std::size_t index, KTString&) const; // false, and an empty text, past the last one
    KTCode setNthValueDescription(std::size_t index, const KTString&);
    KTCode setDefaultValueList(const RDPickList&);
    void clearDefaultValues();
    VXParameterPicklistSortMethod getSortMethod() const;
    bool isSortBasedOnDescription() const;
    void setSortMethod(VXParameterPicklistSortMethod, bool onDescription);
    bool isShowDescriptionOnly() const;
    void setShowDescriptionOnly(bool);
    bool usesExternalValueList() const; // from a repository or a query
    PromptValueSource* getValueListSource() const; // null when the values are those above
    KTString getValueListSourceId() const;
    // An empty id returns to the values above. The former source is removed, unless another group uses it.
    void setValueListSourceId(const KTString&);

    // --- Copies
    void copyDefinitionFrom(const RDPromptingVarFieldDefinition&);
    KTCode copyPromptSettingsTo(RDPromptingVarFieldDefinition&) const;

    // Uses by the database itself, one for each table in use that asks for the value.
    std::size_t getDatabaseUses() const { return m_databaseUses; }
    void setDatabaseUses(std::size_t);

    bool isConstant() const override { return true; }
    bool holdsRanges() const override { return allowsRangeValues(); }
    bool holdsMultipleValues() const override { return allowsMultipleValues(); }
    void setName(const KTString&) override;
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getDisplayName(); }
    KTString getDefaultHeading() const override { return getName(); }
    KTCode finishLoading() override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

    // --- For designers
    static KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> createFromPromptingParameter(
        RDFieldManager&, const KTString& promptManagerKey);
    // Returns the name of the component's parameter, or an error when the key is unknown.
    static KTResult<KTString> getNameOfKey(RDFieldManager&, const KTString& promptManagerKey);
    KTResult<KTRef<DSCachedDataValue>> getNthDefaultDataValue(std::size_t index);
    // Hands out the source, or fails if the id names none. A null argument gives the source up.
    KTCode openValueListSource(const PromptValueSource**);

private:
    struct Stored; // a copy of all that the component has, from which it can be made again
    static const KTRecordKind storedPromptKind;

    PromptManager* getPromptingModelOfReport() const;
    KTCode registerParameter(const RDParameterSettings&); // with a group and a prompt of its own
    KTCode applyPrompt(const RDParameterSettings&);
    KTCode applyValues(const RDParameterSettings&);
    void dropUnreadableValues();
    KTCode storePrompt(KTRecordArchive&) const;
    KTCode loadPrompt(KTRecordArchive&);
    KTResult<Stored> getStored() const;
    KTCode takeStored(const Stored&);
    bool bindToComponent(); // false when it has to be created again there

    KTString m_key; // empty until the parameter is in the component
    std::uint16_t m_parameterId; // unique in the report, and in the process while the numbers last
    std::int16_t m_madeForLink = 0;
    KTString m_creationName;
    std::size_t m_databaseUses = 0;
    std::int16_t m_trailingWord = 0; // kept as stored
    RDFieldHold<> m_linkedField {*this}; // while the report is loaded
};
