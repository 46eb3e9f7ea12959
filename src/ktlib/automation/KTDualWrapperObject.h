#pragma once

#include "ktlib/automation/KTDualObject.h"

// An automation object that stands for nothing lasting in the engine: it is made anew for each request, and keeps the
// object of its document alive.
class KTDualWrapperObject : public KTDualObject {
public:
    static const KTRuntimeClass runtimeClass;

    KTDualWrapperObject() = default;
    explicit KTDualWrapperObject(KTCOMObject* documentProxy);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    KTDoc* getDocument() const override // null once the document has gone
    {
        return m_documentProxy ? m_documentProxy->getDocument() : nullptr;
    }
    KTCOMObject* getDocumentProxy() const override { return m_documentProxy; }

private:
    KTCOMObject* m_documentProxy = nullptr;
    Ref<IUnknown> m_documentReference;
};
