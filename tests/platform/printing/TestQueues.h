/*
 * Replaces the print service with one in memory, so that tests run without printers. The
 * constructor registers an inner Service, which answers from the public members of its owner and
 * adds each printed job to them. Tests change these members to steer the answers and read them
 * afterwards.
 */
#pragma once

#include "platform/files/File.h"
#include "platform/printing/PrintQueues.h"

#include <string>
#include <vector>

namespace plat {

// A print service with two queues, which remembers what it was sent. It serves as long as this object lives.
class TestQueues {
public:
    struct Sent {
        std::u16string queue;
        PrintJob job;
        std::string document;
    };
    std::vector<Sent> sent;
    // Runs at the start of getQueues, before isSilent is looked at, so it may still change that
    // answer.
    std::function<void()> onQuestion = [] {}; // for the queues
    // Takes away the queues and margins only; sheets, sources and printing go on as before.
    bool isSilent = false;
    std::vector<std::string> sources = {"auto", "tray-2"}; // of paper

    // The service keeps a reference to this object, so the object must stay where it is. The
    // destructor unregisters while the members still exist, and clears whatever is registered, so
    // two of these must not overlap.
    TestQueues() { setPrintQueues(std::make_unique<Service>(*this)); }
    ~TestQueues() { setPrintQueues(nullptr); }

private:
    class Service final : public PrintQueues {
    public:
        explicit Service(TestQueues& owner)
            : m_owner(owner)
        {
        }
        std::vector<PrintQueue> getQueues() override
        {
            m_owner.onQuestion();
            if (m_owner.isSilent)
                return {};
            return {{u"Office", u"ipp://localhost/printers/Office", true, 99},
                {u"Labels", u"ipp://localhost/printers/Labels", false, 1}};
        }
        std::optional<Size> getDefaultSheet(std::u16string_view queue) override
        {
            // Any name but Office gets the label's sheet, even an unknown one.
            return queue == u"Office" ? Size {11906, 16838} : Size {5760, 2880};
        }
        std::optional<SheetMargins> getMargins(std::u16string_view queue, Size) override
        {
            if (m_owner.isSilent || queue != u"Office")
                return std::nullopt;
            // Four different values, so that swapped or turned margins can be told apart.
            return SheetMargins {.left = 240, .top = 360, .right = 480, .bottom = 600};
        }
        std::vector<std::string> getSources(std::u16string_view) override { return m_owner.sources; }
        bool print(std::u16string_view queue, const PrintJob& job, const File& document) override
        {
            std::string bytes(document.getLength(), '\0');
            std::size_t done = 0;
            // A failed read leaves no job behind.
            if (document.readAt(0, bytes.data(), bytes.size(), done).failed())
                return false;
            m_owner.sent.push_back({std::u16string(queue), job, bytes});
            return true;
        }

    private:
        TestQueues& m_owner;
    };
};

} // namespace plat
