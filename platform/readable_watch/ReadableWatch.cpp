#include "platform/readable_watch/ReadableWatch.h"

#include <map>

#include <juce_events/juce_events.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace platform
{
namespace
{
// Has a single callback in the message loop for all descriptors. It is never removed, as the loop may still call removed ones after a dialog.
class Watches final : private juce::DeletedAtShutdown
{
public:
    Watches()
    {
        lengthenCallbackList();
        juce::LinuxEventLoop::registerFdCallback (epollDescriptor, [this] (int) { callNext(); });
    }

    ~Watches() override
    {
        juce::LinuxEventLoop::unregisterFdCallback (epollDescriptor);
        close (epollDescriptor);
        clearSingletonInstance();
    }

    // From now on, calls back whenever the descriptor can be read.
    void add (int descriptor, std::function<void()> callback)
    {
        callbacks[descriptor] = std::move (callback);
        epoll_event event { .events = EPOLLIN, .data = { .fd = descriptor } };
        epoll_ctl (epollDescriptor, EPOLL_CTL_ADD, descriptor, &event);
    }

    void remove (int descriptor)
    {
        callbacks.erase (descriptor);
        epoll_ctl (epollDescriptor, EPOLL_CTL_DEL, descriptor, nullptr);
    }

    JUCE_DECLARE_SINGLETON (Watches, false)

private:
    // The message loop lists the callbacks of all descriptors that can be read, and calls them. The program could crash
    // if this list needed more memory during a callback, so it gets enough here.
    static void lengthenCallbackList()
    {
        // Makes 16 descriptors that can be read at once, with callbacks that do nothing.
        constexpr int readableAtOnce = 1;
        std::array<int, 16> readableDescriptors {};
        for (auto& descriptor : readableDescriptors)
        {
            descriptor = eventfd (readableAtOnce, EFD_CLOEXEC);
            juce::LinuxEventLoop::registerFdCallback (descriptor, [] (int) {});
        }

        // The message loop runs once and lists the 16 callbacks. The list keeps its memory after that.
        juce::MessageManager::getInstance()->runDispatchLoopUntil (0);
        for (const int descriptor : readableDescriptors)
        {
            juce::LinuxEventLoop::unregisterFdCallback (descriptor);
            close (descriptor);
        }
    }

    // Calls back for one of the descriptors that can be read. The message loop calls this again as long as there are more.
    void callNext()
    {
        epoll_event event {};
        if (epoll_wait (epollDescriptor, &event, 1, 0) != 1)
            return;
        const auto entry = callbacks.find (event.data.fd);
        if (entry == callbacks.end())
            return;
        const auto callback = entry->second;             // A copy, because the callback may remove its own entry.
        callback();
    }

    const int epollDescriptor = epoll_create1 (EPOLL_CLOEXEC);
    std::map<int, std::function<void()>> callbacks;      // by descriptor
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
