#pragma once

#include <concepts>

// A notification from an object to its dependents: a code and, for some codes, a payload. A payload is a struct that
// names its code, and is declared beside the class that sends it. It is valid only during the notification.
//
//   changed(ValueTypeChanged {oldType});
//   if (const auto* changed = change.as<ValueTypeChanged>())
class KTChange {
public:
    enum Code : std::uint16_t {
        // The sender is being removed or destroyed. A class whose dependents ask for the sender's class sends this from
        // its own destructor, where the object is still complete.
        goingAway = 2,

        // Sent by fields
        invalidated = 0, // a formula or SQL expression must be checked again, once checks are no longer deferred
        valueTypeChanged = 4, // with ValueTypeChanged
        valueSizeChanged = 5, // with ValueSizeChanged
        textChanged = 10, // with TextChanged
        evaluationTimeChanged = 14, // with EvaluationTimeChanged
        fieldRemoved = 15,
        columnRenamed = 16, // with ColumnRenamed
        codeLost = 18, // a formula lost its code, because a formula that it refers to did
        compiledAgain = 19, // a formula has code again, so its users can be compiled too
        totalChanged = 20, // a total is computed in another way, so it isn't the one that the text of a formula names
        promptingChanged = 1065,
        renamed = 1066, // also sent after valueTypeChanged

        // Sent by the area pair of a group
        groupsRenumbered = 11,
        groupOptionsReplaced = 12,

        // Sent by cross-tabs and OLAP grids
        summarizedFieldChanged = 8, // with SummarizedFieldChanged
        dimensionsChanged = 13,
        axesExchanged = 1071,

        // Sent by data sources
        dataInvalidated = 21, // pages made from their records or totals are out of date

        // Sent by alerts
        alertRenamed = 1079,

        // Sent by paragraphs and texts
        elementChanged = 1081, // with ElementChanged
    };

    KTChange(Code plainCode)
        : code(plainCode)
    {
    }
    template <typename Payload>
    requires std::same_as<decltype(Payload::changeCode), const Code> KTChange(const Payload& payload)
        : code(Payload::changeCode)
        , m_payload(&payload)
        , m_payloadType(&typeTag<Payload>)
    {
    }

    // Returns null unless the change carries a payload of this type.
    template <typename Payload>
    const Payload* as() const
    {
        return m_payloadType == &typeTag<Payload> ? static_cast<const Payload*>(m_payload) : nullptr;
    }

    const Code code;

private:
    template <typename Payload>
    static inline char typeTag; // its address identifies the type

    const void* m_payload = nullptr;
    const char* m_payloadType = nullptr;
};
