#pragma once

// The automation objects of cross-tabs, as the module reaches them.

void registerGridProxies(); // once, when the engine starts
