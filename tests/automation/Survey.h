/*
 * Collects what the getters of a report and of the objects below it return, as lines of the form
 * "path = value". The constructor of Survey enters the root and then visits objects in the order
 * of their discovery; visit() picks the members from the type description, read() calls them, and
 * show() turns a result into text and queues an object that is new. Two such lists of facts can be
 * compared with differences(), and samplesOf() supplies values to put into a member of a given
 * type.
 */
#pragma once

#include "interfaces/Types.h"
#include "lumo/Host.h"

#include <deque>
#include <set>

// Walks over the objects of a report by way of their type descriptions, so that it knows every member by itself.

inline std::string utf8(std::u16string_view text) { return KTString(text).toUtf8(); }

// Finds the description by the id that the object reports about itself. The id has to be among
// interfaces::getTypes(), as the result is dereferenced at once.
inline const plat::TypeDescription& typeOf(const Late& object)
{
    Ref<plat::ITypeInfo> info;
    plat::TypeAttributes attributes;
    EXPECT_EQ(object.object()->getTypeInfo(info), plat::S_OK);
    EXPECT_EQ(info->getAttributes(attributes), plat::S_OK);
    return *plat::findType(interfaces::getTypes(), attributes.id);
}

// The objects that can be reached from a report, and all that their getters say.
class Survey {
public:
    struct Object {
        std::string path;
        Late late;
        const plat::TypeDescription* type;
    };

    explicit Survey(const Late& root, std::size_t limit = SIZE_MAX)
    {
        show("", root);
        // The size is read anew in each step because visit() appends what it finds. The limit
        // bounds the objects visited, not those found.
        for (std::size_t index = 0; index < std::min(objects.size(), limit); ++index)
            visit(objects[index]);
    }

    // Has to be a deque: visit() and read() hold a reference to an element while show() appends,
    // and push_back() on a deque leaves such references valid.
    std::deque<Object> objects;
    std::vector<std::string> facts;

private:
    // An object is shown as the path by which it was first reached, so facts also tell whether two
    // members lead to the same object. A null object or an array becomes "-".
    std::string show(const std::string& path, const Late& value)
    {
        if (!value.object())
            return value.getType() == plat::vt::dispatch || value.getArray() ? "-" : value.string();
        // COM gives one object the same IUnknown pointer through all its interfaces, so that is
        // the key. A known object is not queued again, which ends the walk where objects refer to
        // each other.
        auto [known, isNew] = m_paths.try_emplace(value.as<plat::IUnknown>().get(), path);
        if (isNew)
            objects.push_back({path, value, &typeOf(value)});
        return known->second;
    }

    void read(const Object& object, std::u16string_view member, std::optional<int> argument = {})
    {
        // The argument is appended to the name, as in ".Areas.Item1".
        const std::string path = object.path + "." + utf8(member) + (argument ? std::to_string(*argument) : "");
        const Late::Outcome outcome = object.late.invoke(member, CallKind::get | CallKind::method,
            argument ? std::vector<Variant> {*argument} : std::vector<Variant>());
        // A refused call leaves no fact, so callers may try arguments that don't fit.
        if (!failed(outcome.result))
            facts.push_back(path + " = " + show(path, outcome.value));
    }

    void visit(const Object& object)
    {
        // These members are skipped on every type, so a difference in them can't show in the
        // facts.
        static const std::set<std::u16string_view> leftOut = {u"Parent", u"_NewEnum", u"Application", u"Database",
            u"ExportOptions", u"PageEngine", u"PrintingStatus", u"UseCount", u"HasSavedData", u"NeedUpdatePages",
            u"LastGetFormulaSyntax", u"SQLQueryString"};
        for (const plat::FunctionDescription& member : object.type->functions) {
            // OpenSubreport is a method, but it is read like a getter so that the walk enters
            // subreports.
            const bool isRead =
                member.kind == CallKind::get || (member.name == u"OpenSubreport" && member.parameters.empty());
            if (!isRead || leftOut.contains(member.name))
                continue;
            if (member.parameters.empty()) {
                read(object, member.name);
            } else if (member.name == u"Item") {
                const Late count = object.late.invoke(u"Count", CallKind::get, {}).value; // empty after a failure
                for (int position = 1; position <= count.number(); ++position)
                    read(object, member.name, position);
            } else {
                // Other getters with parameters are tried with one number after another, and those
                // that are accepted leave facts.
                for (int argument : {0, 1, 2, 8, 45, 60, 100, 180, 220})
                    read(object, member.name, argument);
            }
        }
    }

    std::map<plat::IUnknown*, std::string> m_paths;
};

// The facts that only one of the two has.
inline std::vector<std::string> differences(std::vector<std::string> first, std::vector<std::string> second)
{
    // Both lists are sorted first, as the set algorithm requires. Repeated facts count: a line
    // found twice in one list and once in the other is reported once.
    std::vector<std::string> found;
    std::ranges::sort(first);
    std::ranges::sort(second);
    std::ranges::set_symmetric_difference(first, second, std::back_inserter(found));
    return found;
}

// Values of the type, some of which a member will refuse.
inline std::vector<Variant> samplesOf(const plat::TypeReference& type)
{
    std::vector<Variant> samples;
    switch (type.type) {
    case plat::vt::userDefined:
        // An enumeration gets all its constants, and -7 and 1000 whether or not a constant has
        // these values.
        samples = {-7, 1000};
        for (const plat::ConstantDescription& constant : type.referred->constants)
            samples.push_back(constant.value);
        return samples;
    case plat::vt::boolean:
        return {false, true};
    case plat::vt::bstr:
        return {u"", u"x"};
    case plat::vt::dispatch:
    case plat::vt::pointer:
        return {Ref<plat::IDispatch>()};
    case plat::vt::variant:
        return {Variant::missing(), 1};
    default:
        return {0, 2, 70};
    }
}
