#pragma once

// Returns the context in the engine's help for a topic of the provider's dialogs.
std::uint32_t getOlapHelpContext(std::int32_t topic);

// The provider's dialogs call this when the user asks for help.
struct OlapHelpCallback {
    void operator()(std::int32_t topic) const;
};
