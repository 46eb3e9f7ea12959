#pragma once

#include "prompting/PromptValue.h"
#include "reportdef/fieldmgr/RDTypedValue.h"

// Values of parameters between the engine's layout, the Variants of hosts, and the texts that the prompting component
// keeps. No value is an empty layout, an empty Variant and an empty text. Dates that no report may hold are none.

PromptValueKind valueTypeToPromptValueKind(RDValueType); // string for types that no parameter has
RDValueType promptValueKindToValueType(PromptValueKind);

// Errors for types that no parameter has and for values that can't stand for one of the type.
KTResult<plat::Variant> engineValueToVariant(RDValueType, std::span<const std::byte>);
KTResult<RDValueBytes> variantToEngineValue(RDValueType, const plat::Variant&);
KTResult<KTString> engineValueToPromptText(RDValueType, std::span<const std::byte>);
KTResult<RDValueBytes> promptTextToEngineValue(RDValueType, std::u16string_view text);

// The type of a parameter's limits: those of texts are lengths.
constexpr RDValueType limitTypeOf(RDValueType type) { return type == RDValueType::string ? RDValueType::number : type; }
