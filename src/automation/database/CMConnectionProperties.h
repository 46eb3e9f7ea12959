#pragma once

#include "automation/base/VCOMBases.h"
#include "query/base/QEProperty.h"

// The host's view of the logon properties of a connection, or of a property's children.
class CMConnectionProperties : public VCOMCollection {
public:
    CMConnectionProperties(RDReportDocument&, QEPropertyBag&);
    static Ref<CMConnectionProperties> create(RDReportDocument&, QEPropertyBag&);

    Ref<KTCollection> getNewEnum();
    std::size_t getCount() const { return getVisibleProperties().size(); }
    KTResult<Variant> getItem(std::u16string_view name);
    Ref<IDispatch> getItemAt(std::size_t index) const; // null past the end
    Variant getNameIDs() const;

    KTCode add(std::u16string_view name, const Variant& value);
    KTCode remove(const Variant& nameOrProperty);
    void deleteAll();

private:
    std::vector<QEProperty*> getVisibleProperties() const; // without data objects and stored queries
    Ref<IDispatch> wrap(QEProperty&) const;

    QERef<QEPropertyBag> m_properties;
};

class CMConnectionProperty : public VCOMDualWrapper {
public:
    CMConnectionProperty(RDReportDocument&, QEPropertyBag&, QEProperty&);

    KTString getName() const { return m_property->getName(); }
    void setName(std::u16string_view name) { m_property->setName(name); }
    KTString getLocalizedName() const { return m_property->getLocalizedName(); }
    void setLocalizedName(std::u16string_view name) { m_property->setLocalizedName(name); }
    KTString getDescription() const { return m_property->getDescription(); }
    void setDescription(std::u16string_view text) { m_property->setDescription(text); }
    Variant getValue() const { return m_property->getValue(); }
    void setValue(const Variant&);
    Ref<CMConnectionProperties> getChildProperties() const;

private:
    QERef<QEPropertyBag> m_properties; // that it belongs to
    QERef<QEProperty> m_property;
};
