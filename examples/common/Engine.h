#pragma once

#include <mobelux.h>

#include <functional>
#include <stdexcept>
#include <string>

using plat::Ref;

// Loads the engine, and turns its failures into exceptions that say what was being done.
class Engine {
public:
    Engine();

    // Throws std::runtime_error with the engine's message when the result is a failure.
    void check(plat::HResult, const std::string& doing = {}) const;

    // Calls a member that returns something: get(*report, &IReport::get_Sections).
    template <typename Interface, typename Result>
    Result get(Interface& object, plat::HResult (Interface::*member)(Result&)) const
    {
        Result result {};
        check((object.*member)(result));
        return result;
    }

    // Makes an object of a class: create<IParameterValueInfos>(classes::ParameterValueInfos).
    template <typename Interface>
    Ref<Interface> create(const plat::Guid& classId) const
    {
        return m_module.create<Interface>(classId);
    }

    Ref<IReport> newReport() const;
    Ref<IReport> openReport(const std::string& path) const;
    // The file's extension chooses the format. An existing file is replaced only when the export succeeds.
    void exportReport(IReport&, const std::string& path) const;

    plat::IModuleServices& getServices() const { return m_module.getServices(); }

private:
    mobelux::Module m_module;
    Ref<IApplication> m_application;
};

// Runs the body of a program. When it throws, the message is printed and the result is 1.
int runProgram(const char* name, const std::function<void()>& body);
