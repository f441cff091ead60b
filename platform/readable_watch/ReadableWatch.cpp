#include "platform/readable_watch/ReadableWatch.h"

#include <map>
#include <memory>

#include <juce_events/juce_events.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace platform
{
namespace
{
// The toolkit's event loop collects the callbacks of one round in a list, and the loop of a dialog inside one of them fills
// the same list again: what is left of the round then runs callbacks that may have gone, in memory that may have moved. So
// the toolkit gets a single callback for all descriptors, which stays until the program ends, and the list has its room before
// the first round.
class Watches final : private juce::DeletedAtShutdown
{
public:
    Watches()
    {
        reserveRoundOfToolkit();
        juce::LinuxEventLoop::registerFdCallback (poll, [this] (int) { readNext(); });
    }

    ~Watches() override
    {
        juce::LinuxEventLoop::unregisterFdCallback (poll);
        close (poll);
        clearSingletonInstance();
    }

    void add (int descriptor, std::function<void()> callback)
    {
        callbacks[descriptor] = std::make_shared<std::function<void()>> (std::move (callback));
        epoll_event event { .events = EPOLLIN, .data = { .fd = descriptor } };
        epoll_ctl (poll, EPOLL_CTL_ADD, descriptor, &event);
    }

    void remove (int descriptor)
    {
        callbacks.erase (descriptor);
        epoll_ctl (poll, EPOLL_CTL_DEL, descriptor, nullptr);
    }

    JUCE_DECLARE_SINGLETON (Watches, false)

private:
    // In each round, the toolkit's event loop lists the callbacks whose descriptors can be read. That list must never grow during a round, because it
    // would move in memory while the loop goes through it. So there is one round here with more descriptors than ever come later: the list keeps the
    // room that it got then.
    static void reserveRoundOfToolkit()
    {
        std::array<int, 16> ready {};                    // more than the toolkit and the program ever register
        for (auto& descriptor : ready)
        {
            descriptor = eventfd (1, EFD_CLOEXEC);
            juce::LinuxEventLoop::registerFdCallback (descriptor, [] (int) {});
        }
        juce::MessageManager::getInstance()->runDispatchLoopUntil (0);
        for (const int descriptor : ready)
        {
            juce::LinuxEventLoop::unregisterFdCallback (descriptor);
            close (descriptor);
        }
    }

    // Calls back for one descriptor that can be read. The others have to wait for the next round, since this callback may end their watches.
    void readNext()
    {
        epoll_event event {};
        if (epoll_wait (poll, &event, 1, 0) != 1)
            return;
        if (const auto found = callbacks.find (event.data.fd); found != callbacks.end())
        {
            const auto callback = found->second;         // lives until it has returned
            (*callback)();
        }
    }

    const int poll = epoll_create1 (EPOLL_CLOEXEC);
    std::map<int, std::shared_ptr<std::function<void()>>> callbacks;
};

JUCE_IMPLEMENT_SINGLETON (Watches)
}

ReadableWatch::ReadableWatch (int itsDescriptor, std::function<void()> onReadable) : descriptor (itsDescriptor)
{
    Watches::getInstance()->add (descriptor, std::move (onReadable));
}

ReadableWatch::~ReadableWatch()
{
    if (auto* watches = Watches::getInstanceWithoutCreating())
        watches->remove (descriptor);
}

}
