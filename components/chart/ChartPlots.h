#pragma once

#include "chart/ChartCanvas.h"

// Lays out titles, legend and data, in this order. Each takes its room from what the one before has left.
std::shared_ptr<const ChartPicture> layOutChart(const ChartGraph&, TwipSize);

void addLegend(ChartCanvas&, ChartBox& room);

// These fill the room with the data of one family of types, and with its axes.
void plotGroups(ChartCanvas&, ChartBox room); // bars, lines and areas
void plotPoints(ChartCanvas&, ChartBox room); // scatter and bubble charts
void plotStock(ChartCanvas&, ChartBox room);
void plotDateBars(ChartCanvas&, ChartBox room);
void plotHistogram(ChartCanvas&, ChartBox room);
void plotPies(ChartCanvas&, ChartBox room);
void plotFunnel(ChartCanvas&, ChartBox room);
void plotRadar(ChartCanvas&, ChartBox room);
void plotDials(ChartCanvas&, ChartBox room);
void plotThreeD(ChartCanvas&, ChartBox room);

// Returns whether each point of a scatter or bubble chart has its own colour and its entry in the legend.
bool tellsPointsApart(const ChartCanvas&);
// Returns how many groups a pie chart or funnel shows.
int countPies(const ChartCanvas&);
