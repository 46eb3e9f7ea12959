#pragma once

#include <cmath>
#include <string>

// A made-up country of twelve regions in three rows, with winding borders. Each region also has a code: "AL", "BI".
namespace testCountry {

inline constexpr const char* regions[] = {
    "Alder", "Birch", "Cedar", "Dogwood", "Elm", "Fir", "Ginkgo", "Hazel", "Ironwood", "Juniper", "Katsura", "Larch"};

// Returns the GeoJSON position of a place on the straight grid, where a region is 1 wide and 1 high.
inline std::string positionOf(double x, double y)
{
    double east = x + 0.2 * std::sin(2.1 * y + 0.8 * x) + 0.05 * std::sin(9 * y + 3 * x) + 0.015 * std::sin(31 * y);
    double south = y + 0.2 * std::sin(1.7 * x + 0.5) + 0.05 * std::sin(8 * x - 2 * y) + 0.015 * std::sin(29 * x);
    return "[" + std::to_string(10 + 2 * east) + "," + std::to_string(50 - 1.3 * south) + "]";
}

inline std::string makeRegions()
{
    constexpr int steps = 32;
    std::string text = R"({"type":"FeatureCollection","features":[)";
    for (int index = 0; index < 12; ++index) {
        std::string name = regions[index];
        text += index > 0 ? "," : "";
        text += R"({"type":"Feature","properties":{"NAME":")" + name + R"(","land":"Arbor","code":")" + name[0]
            + static_cast<char>(std::toupper(name[1])) + R"("},"geometry":{"type":"Polygon","coordinates":[[)";
        double x = index % 4;
        double y = index / 4;
        text += positionOf(x, y);
        for (auto [dx, dy] : {std::pair(1.0, 0.0), {0, 1}, {-1, 0}, {0, -1}}) {
            for (int step = 0; step < steps; ++step)
                text += "," + positionOf(x += dx / steps, y += dy / steps);
        }
        text += "]]}}";
    }
    return text + "]}";
}

// A town "Alderton", "Birchton" and so on in each region.
inline std::string makeTowns()
{
    std::string text = R"({"type":"FeatureCollection","features":[)";
    for (int index = 0; index < 12; ++index) {
        text += std::string(index > 0 ? "," : "") + R"({"type":"Feature","properties":{"name":")" + regions[index]
            + R"(ton"},"geometry":{"type":"Point","coordinates":)" + positionOf(index % 4 + 0.5, index / 4 + 0.4)
            + "}}";
    }
    return text + "]}";
}

} // namespace testCountry
