#pragma once

// Initialises the module and connects the layers: it tells report documents how to create their database, data sources
// and pages. Further calls do nothing. The library's entry points call it, and so must a program that links the engine
// directly, before it creates a document.
void startEngine();
