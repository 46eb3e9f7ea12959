#pragma once

#include "ktlib/objects/KTObject.h"
#include "platform/com/Connections.h"

class KTDoc;

// Names that every member of the object model uses.
using plat::Bstr;
using plat::DISP_E_BADINDEX;
using plat::DISP_E_TYPEMISMATCH;
using plat::E_ACCESSDENIED;
using plat::E_FAIL;
using plat::E_INVALIDARG;
using plat::E_NOTIMPL;
using plat::E_POINTER;
using plat::HResult;
using plat::IDispatch;
using plat::IUnknown;
using plat::Ref;
using plat::S_FALSE;
using plat::S_OK;
using plat::Variant;

// An object that hosts can hold. It is created by plat::makeObject() and destroyed with its last reference.
// A member of type KTConnectionPoint makes it a source of events.
class KTCOMObject : public KTObject, public plat::Object {
public:
    explicit KTCOMObject(KTDoc* document = nullptr);

    virtual KTDoc* getDocument() const { return m_document; } // the one it was made for

    template <typename Interface>
    Ref<Interface> getInterface()
    {
        return plat::query<Interface>(getIdentity().get());
    }

protected:
    void forgetDocument() { m_document = nullptr; }

private:
    KTDoc* m_document;
};

using KTConnectionPoint = plat::ConnectionPoint;
