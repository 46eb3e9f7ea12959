#pragma once

#include "platform/com/Dispatch.h"
#include "platform/com/Object.h"

#include <vector>

namespace plat {

struct IConnectionPoint;

struct IConnectionPointContainer : IUnknown {
    static constexpr Guid iid {"{B196B284-BAB4-101A-B69C-00AA00341D07}"};

    // CONNECT_E_NOCONNECTION when the object raises no such events.
    virtual HResult findConnectionPoint(const Guid& events, Ref<IConnectionPoint>& out) = 0;

protected:
    ~IConnectionPointContainer() = default;
};

// Where sinks for one kind of event connect.
struct IConnectionPoint : IUnknown {
    static constexpr Guid iid {"{B196B286-BAB4-101A-B69C-00AA00341D07}"};

    virtual Guid getConnectionInterface() = 0;
    virtual HResult advise(IUnknown* sink, std::uint32_t& cookie) = 0;
    virtual HResult unadvise(std::uint32_t cookie) = 0;

protected:
    ~IConnectionPoint() = default;
};

// Told when a property of the object has changed.
struct IPropertyNotifySink : IUnknown {
    static constexpr Guid iid {"{9BFBBC02-EFF1-101A-84ED-00AA00341D07}"};

    virtual HResult onChanged(std::int32_t member) = 0;

protected:
    ~IPropertyNotifySink() = default;
};

// A member of the object that raises the events. Its owner answers IConnectionPointContainer from then on.
class ConnectionPoint : private IConnectionPoint {
public:
    enum class Sinks {
        typed, // must have the event interface
        dispatch, // IDispatch will do too
    };
    ConnectionPoint(Object& owner, const Guid& events, Sinks sinks = Sinks::typed);
    virtual ~ConnectionPoint() = default;
    ConnectionPoint(const ConnectionPoint&) = delete;
    ConnectionPoint& operator=(const ConnectionPoint&) = delete;

    bool hasSinks() const { return !m_connections.empty(); }

    // Goes through the sinks in the order of their connection. Those that leave meanwhile are passed over, those that
    // come aren't called.
    class Walk {
    public:
        explicit Walk(const ConnectionPoint& point)
            : m_point(point)
            , m_end(point.m_nextCookie)
        {
        }
        Ref<IUnknown> next(); // none at the end; it is of the event interface, or IDispatch

    private:
        const ConnectionPoint& m_point;
        std::uint32_t m_cookie = 0;
        std::uint32_t m_end;
    };

    // Calls a method of every dispatch sink with the arguments in their natural order. What a sink answers or throws
    // doesn't keep the next one from being called. Arguments by reference are how sinks answer.
    void fire(std::int32_t member, std::span<const Variant> arguments) const;

private:
    friend class Object;

    struct Container final : IConnectionPointContainer {
        explicit Container(Object& its)
            : owner(its)
        {
        }
        HResult queryInterface(const Guid& id, void** out) override;
        std::uint32_t addRef() override;
        std::uint32_t release() override;
        HResult findConnectionPoint(const Guid& events, Ref<IConnectionPoint>& out) override;

        Object& owner;
    };
    struct Connection {
        std::uint32_t cookie; // rises with each connection
        Ref<IUnknown> sink;
    };

    HResult queryInterface(const Guid& id, void** out) override;
    std::uint32_t addRef() override; // counts on the owner
    std::uint32_t release() override;
    Guid getConnectionInterface() override { return m_events; }
    HResult advise(IUnknown* sink, std::uint32_t& cookie) override;
    HResult unadvise(std::uint32_t cookie) override;

    Container m_container;
    ConnectionPoint* m_next; // of the same owner
    Guid m_events;
    Sinks m_sinks;
    std::vector<Connection> m_connections;
    std::uint32_t m_nextCookie = 1;
};

} // namespace plat
