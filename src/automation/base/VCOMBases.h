#pragma once

#include "automation/base/VCOMFront.h"
#include "ktlib/automation/KTCollection.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/report/RDChange.h"
#include "reportdef/report/RDMakers.h"

// The base classes for the bodies of automation objects; VCOMFront.h explains how they are used.

// Tests the guards that concern the report as a whole. The document may be null.
KTCode checkDocument(const RDReportDocument*, VCOMGuard);
Ref<KTDualObject> getReportObject(RDReportDocument&); // null for a report that no host has opened

// --- How a member ends after it has changed the report

// Does what RDChange::getEffects says, and has data and pages follow the change. In a format event the design is
// unchanged, so only the job follows.
void reportChanged(RDReportDocument&, RDChange::Code = RDChange::untold, const RDChange& = {});

// --- Bases

// Represents an object of the engine.
class VCOMProxy : public KTProxy {
public:
    using KTProxy::KTProxy;

    KTCode check(VCOMGuard) const;
    RDReportDocument& getReportDocument() const; // for bodies, whose guard has found it
    RDReportDefinition& getDefinition() const;
    Ref<KTDualObject> getReport() const { return getReportObject(getReportDocument()); }
    Ref<KTDualObject> getParent() const { return getReport(); }
};

// A proxy that knows the class of its object.
template <typename Object, typename Base = VCOMProxy>
class VCOMProxyOf : public Base {
public:
    using Represented = Object;

    explicit VCOMProxyOf(Object& object)
        : Base(object)
    {
    }

    Object& getObject() const { return static_cast<Object&>(*this->getRealObject()); }
};

// Makes these bodies the proxy of the class that they represent.
template <typename Bodies, template <typename> class Front, typename... MoreFronts>
void registerProxy()
{
    using Represented = typename Bodies::Represented;
    registerProxyMaker(&isA<Represented>, [](KTObjectWithProxy& object) -> Ref<KTProxy> {
        return makeAutomationObject<Bodies, Front, MoreFronts...>(static_cast<Represented&>(object));
    });
}

// Has no counterpart in the engine. It is created for each request, and keeps the Report object alive.
class VCOMDualWrapper : public KTDualObject {
public:
    explicit VCOMDualWrapper(RDReportDocument&);

    KTCode check(VCOMGuard) const;
    KTDoc* getDocument() const override; // null once the document is destroyed
    RDReportDocument& getReportDocument() const;
    RDReportDefinition& getDefinition() const;
    Ref<KTDualObject> getReport() const { return getReportObject(getReportDocument()); }
    Ref<KTDualObject> getParent() const { return getReport(); }

private:
    std::weak_ptr<RDReportDocument*> m_document;
    Ref<KTDualObject> m_report;
};

// A view of a list that the engine keeps. `getItem(std::int32_t position)` or `getItem(const Variant& index)` is the
// body of Item; enumerators call it through the interface.
class VCOMCollection : public VCOMDualWrapper {
public:
    using VCOMDualWrapper::VCOMDualWrapper;

    Ref<KTCollection> getNewEnum() { return enumerate(*this); }

    // Returns an enumerator over any object that has the members Count and Item.
    static Ref<KTCollection> enumerate(KTDualObject& collection);
};

// A wrapper or collection that belongs to an engine object, and is dead when that object is.
template <typename Owner, typename Base = VCOMCollection>
class VCOMPartOf : public Base {
public:
    VCOMPartOf(RDReportDocument& document, Owner& owner)
        : Base(document)
        , m_owner(owner.getProxy())
    {
    }

    KTCode check(VCOMGuard guard) const { return m_owner->getRealObject() ? Base::check(guard) : refusals::objectGone; }
    Owner& getOwner() const { return static_cast<Owner&>(*m_owner->getRealObject()); }
    Owner* getParent() const { return &getOwner(); }

private:
    Ref<KTProxy> m_owner;
};
