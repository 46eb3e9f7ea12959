#pragma once

// Owns objects of upper libraries that share their owner's lifetime but are never called by it, at most one of each
// class. They are destroyed in the reverse order of their creation.
//
//   SRTempStorage& storage = document.getMainReport().attachments.get<SRTempStorage>(document);
class RDAttachments {
public:
    RDAttachments() = default;
    RDAttachments(const RDAttachments&) = delete;
    RDAttachments& operator=(const RDAttachments&) = delete;
    ~RDAttachments() { clear(); }

    template <typename T>
    T* find() const
    {
        for (const Entry& entry : m_entries) {
            if (entry.type == &typeTag<T>)
                return static_cast<T*>(entry.object.get());
        }
        return nullptr;
    }

    // Creates the object from the arguments on first use.
    template <typename T, typename... Arguments>
    T& get(Arguments&&... arguments)
    {
        if (T* found = find<T>())
            return *found;
        auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        m_entries.push_back({&typeTag<T>, object});
        return *object;
    }

    void clear()
    {
        while (!m_entries.empty()) {
            // Its destructor may look for the others.
            const std::shared_ptr<void> last = std::move(m_entries.back().object);
            m_entries.pop_back();
        }
    }

private:
    template <typename T>
    static inline char typeTag; // its address identifies the type

    struct Entry {
        const char* type;
        std::shared_ptr<void> object;
    };
    std::vector<Entry> m_entries;
};
