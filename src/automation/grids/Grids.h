#pragma once

// The automation objects of cross-tabs and OLAP grids, as the module reaches them.

void registerGridProxies(); // once, when the engine starts
void registerOlapGridProxy(); // likewise
