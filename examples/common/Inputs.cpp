#include "Inputs.h"

#include "Objects.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <set>

bool Inputs::take(const std::string& option, const std::string& value)
{
    const std::size_t sign = value.find('=');
    if (option == "--user")
        user = value;
    else if (option == "--param" && sign != std::string::npos)
        parameters.emplace_back(value.substr(0, sign), value.substr(sign + 1));
    else
        return false;
    return true;
}

std::vector<Ref<IDatabaseTable>> getTables(const Engine& engine, IReport& report)
{
    return getItems<IDatabaseTable>(
        engine, *engine.get(*engine.get(report, &IReport::get_Database), &IDatabase::get_Tables));
}

// The report says which server gets the password, so each one is shown first. An empty user or password leaves what the
// report has.
static void logOn(
    const Engine& engine, const Ref<IReport>& report, const std::string& user, const std::string& password)
{
    std::vector<Ref<IDatabaseTable>> tables;
    for (const Ref<IReport>& part : withSubreports(engine, report))
        std::ranges::copy(getTables(engine, *part), std::back_inserter(tables));

    const std::string doing = user.empty() ? "log on" : "log on as " + user;
    std::set<std::string> servers;
    for (const Ref<IDatabaseTable>& table : tables)
        servers.insert(plat::toUtf8(engine.get(*table, &IDatabaseTable::get_ConnectBufferString).view()));
    for (const std::string& server : servers)
        std::fprintf(stderr, "%s to %s\n", doing.c_str(), server.c_str());
    for (const Ref<IDatabaseTable>& table : tables)
        engine.check(table->SetLogOnInfo(u"", {}, plat::fromUtf8(user), plat::fromUtf8(password)), doing);
}

// Numbers and the order of a date are not left to the engine, which follows the user's locale: in a German one 19.75
// would be 1975, and in an American one 01/11/2026 the 11th of January.
static std::optional<plat::Variant> parseValue(const Engine& engine, const std::string& text, VXFieldValueType type)
{
    if (type <= vxCurrencyField) {
        double number = 0;
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number))
            return std::nullopt;
        return number;
    }
    const bool hasDay = type == vxDateField || type == vxDateTimeField;
    if (hasDay && text.find_first_not_of("0123456789") != 4) // the year comes first
        return std::nullopt;
    const plat::VariantType wanted = hasDay || type == vxTimeField ? plat::vt::date
        : type == vxBooleanField                                   ? plat::vt::boolean
                                                                   : plat::vt::bstr;
    plat::Variant value = plat::fromUtf8(text);
    if (failed(engine.getServices().changeType(value, wanted)))
        return std::nullopt;
    return value;
}

// The value joins those that there are, unless it is the first one.
static void giveValue(const Engine& engine, IParameterFieldDefinition& parameter, const std::string& name,
    const std::string& text, bool isFirst)
{
    const VXFieldValueType type = engine.get(parameter, &IParameterFieldDefinition::get_ValueType);
    const auto parse = [&](const std::string& part) {
        const std::optional<plat::Variant> value = parseValue(engine, part, type);
        if (!value)
            throw std::runtime_error("\"" + text + "\" is not of the type of the parameter " + name
                + ". Write numbers as 19.75 and dates as 2026-12-31");
        return *value;
    };

    const std::string doing = "set the parameter " + name + " to " + text;
    const bool takesRanges =
        engine.get(parameter, &IParameterFieldDefinition::get_DiscreteOrRangeKind) != vxDiscreteValue;
    const std::size_t dots = takesRanges ? text.find("..") : std::string::npos;
    if (dots == std::string::npos) {
        const plat::Variant value = parse(text);
        engine.check(isFirst ? parameter.SetCurrentValue(value, {}) : parameter.AddCurrentValue(value), doing);
        return;
    }

    const std::string lower = text.substr(0, dots), upper = text.substr(dots + 2);
    const int bounds = (lower.empty() ? vxRangeNoLowerBound : vxRangeIncludeLowerBound)
        | (upper.empty() ? vxRangeNoUpperBound : vxRangeIncludeUpperBound);
    // An open end needs a value, too, which doesn't count.
    const plat::Variant first = parse(lower.empty() ? upper : lower), last = parse(upper.empty() ? lower : upper);
    if (isFirst)
        engine.check(parameter.ClearCurrentValueAndRange(), doing);
    engine.check(parameter.AddCurrentRange(first, last, VXRangeInfo(bounds)), doing);
}

void Inputs::giveTo(const Engine& engine, const Ref<IReport>& report) const
{
    if (user) {
        const char* password = std::getenv("MOBELUX_PASSWORD");
        logOn(engine, report, *user, password ? password : "");
    }

    if (parameters.empty())
        return;
    const std::vector<Ref<IReport>> parts = withSubreports(engine, report);
    std::set<std::string> given;
    for (const auto& [name, text] : parameters) {
        const bool isFirst = given.insert(name).second;
        bool isKnown = false;
        for (const Ref<IReport>& part : parts) {
            Ref<IParameterFieldDefinition> parameter;
            if (failed(engine.get(*part, &IReport::get_ParameterFields)
                           ->GetItemByName(plat::fromUtf8(name), {}, parameter)))
                continue;
            isKnown = true;
            if (!isFirst && !engine.get(*parameter, &IParameterFieldDefinition::get_EnableMultipleValues))
                throw std::runtime_error("the parameter " + name + " takes a single value");
            giveValue(engine, *parameter, name, text, isFirst);
        }
        if (!isKnown)
            throw std::runtime_error("the report has no parameter " + name);
    }
}
