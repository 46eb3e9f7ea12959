#pragma once

// These are called once, when the engine starts.
void registerChartProxy();
void registerMapProxy();
