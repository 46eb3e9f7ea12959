// Whatever was called before, a run gives what a fresh report of the same design gives, and one that was saved and
// opened.
//
//   HISTORIES=100000 FIRST_HISTORY=500 build/bin/test-history     tries more sequences than ./check does

#include "history/RandomReport.h"

#include <ranges>

namespace {

// Runs one sequence, and describes the first difference. Without one the result is empty.
class History {
public:
    History(const SampleShop& shop, const ScratchFolder& folder)
        : m_shop(shop)
        , m_folder(folder)
    {
    }

    std::string findDifference(const std::vector<Step>& steps) const
    {
        RandomReport kept(m_shop, makeFolder("kept"));
        std::string calls;
        for (std::size_t index = 0; index < steps.size(); ++index) {
            const Step& step = steps[index];
            if (step.kind != Step::Kind::output) {
                step.kind == Step::Kind::design ? kept.change(step) : kept.disturb(step);
                calls += "  " + kept.log + "\n";
                continue;
            }
            const std::string shown = kept.run(step);
            if (std::getenv("HISTORY_STATS"))
                std::cout << "STAT " << kept.log << " "
                          << (shown.starts_with("error") ? shown.substr(0, 150)
                                     : shown.empty()     ? "empty"
                                                         : "ok")
                          << "\n";
            calls += "  " + kept.log + "\n";
            RandomReport fresh(m_shop, makeFolder("fresh"));
            design(fresh, std::span(steps).first(index));
            if (const std::string expected = fresh.run(step); shown != expected)
                return calls + showDifference(shown, expected);
        }
        auto last = std::ranges::find(std::views::reverse(steps), Step::Kind::output, &Step::kind).base();
        return last == steps.begin() ? std::string() : compareWithFile(std::span(steps.begin(), last));
    }

    // Leaves out steps for as long as there is a difference.
    std::vector<Step> shorten(std::vector<Step> steps) const
    {
        for (std::size_t length = steps.size() / 2; length > 0; length /= 2) {
            for (std::size_t place = 0; place + length <= steps.size();) {
                std::vector<Step> fewer = steps;
                fewer.erase(fewer.begin() + place, fewer.begin() + place + length);
                if (findDifference(fewer).empty())
                    place += length;
                else
                    steps = std::move(fewer);
            }
        }
        return steps;
    }

private:
    static std::string design(RandomReport& report, std::span<const Step> steps)
    {
        std::string calls;
        for (const Step& step : steps) {
            if (step.kind == Step::Kind::design) {
                report.change(step);
                calls += "  " + report.log + "\n";
            }
        }
        return calls;
    }

    // The last step is a run.
    std::string compareWithFile(std::span<const Step> steps) const
    {
        RandomReport report(m_shop, makeFolder("filed"));
        const std::string calls = design(report, steps.first(steps.size() - 1));
        if (!report.prepareForFile())
            return {};
        const std::string expected = report.run(steps.back());
        report.reopen();
        const std::string shown = report.run(steps.back());
        return shown == expected ? std::string() : calls + "  opened again\n" + showDifference(shown, expected);
    }

    std::string makeFolder(const char* name) const
    {
        std::filesystem::create_directories(m_folder / name);
        return m_folder / name;
    }

    const SampleShop& m_shop;
    const ScratchFolder& m_folder;
};

} // namespace

TEST(History, neverShowsInWhatAReportPrints)
{
    const SampleShop shop;
    const ScratchFolder folder;
    const History history(shop, folder);
    const std::uint32_t first = readNumber("FIRST_HISTORY", 0);
    const std::uint32_t count = readNumber("HISTORIES", 300);
    for (std::uint32_t seed = first; seed < first + count; ++seed) {
        Draw draw(seed);
        std::vector<Step> steps(static_cast<std::size_t>(4 + draw.below(30)));
        std::ranges::generate(steps, [&] { return RandomReport::drawStep(draw); });
        if (!history.findDifference(steps).empty())
            ADD_FAILURE() << "history " << seed << "\n" << history.findDifference(history.shorten(steps));
    }
}
