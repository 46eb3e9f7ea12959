#pragma once

#include "ktlib/automation/KTDualObject.h"

// An automation object without a counterpart in the engine. It is created for each request, and keeps its document's
// automation object alive.
class KTDualWrapperObject : public KTDualObject {
public:
    KTDualWrapperObject() = default;
    explicit KTDualWrapperObject(KTCOMObject* documentProxy);

    KTDoc* getDocument() const override // null once the document is destroyed
    {
        return m_documentProxy ? m_documentProxy->getDocument() : nullptr;
    }
    KTCOMObject* getDocumentProxy() const override { return m_documentProxy; }

private:
    KTCOMObject* m_documentProxy = nullptr;
    Ref<IUnknown> m_documentReference;
};
