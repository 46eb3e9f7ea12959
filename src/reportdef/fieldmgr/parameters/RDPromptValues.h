#pragma once

#include "prompting/PromptValue.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// Conversions of parameter values between the engine's layout, the Variants of hosts, and the texts that the prompting
// component keeps. A missing value is empty in all three forms, and so is a date outside the supported range.

PromptValueKind valueTypeToPromptValueKind(RDValueType); // string for types that no parameter has
RDValueType promptValueKindToValueType(PromptValueKind);

// These fail for types that no parameter has and for values that can't be converted to the type.
KTResult<plat::Variant> engineValueToVariant(RDValueType, std::span<const std::byte>);
KTResult<RDValueBytes> variantToEngineValue(RDValueType, const plat::Variant&);
KTResult<KTString> engineValueToPromptText(RDValueType, std::span<const std::byte>);
KTResult<RDValueBytes> promptTextToEngineValue(RDValueType, std::u16string_view text);

// The type of a parameter's limits: those of texts are lengths.
constexpr RDValueType limitTypeOf(RDValueType type) { return type == RDValueType::string ? RDValueType::number : type; }
