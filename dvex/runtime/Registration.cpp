#include "runtime/Registration.h"

#include "runtime/Log.h"

namespace runtime
{
void Registration::runInTurn (std::function<void()> step)
{
    std::lock_guard lock (mutex);
    if (closed)
        return;
    steps.push_back (std::move (step));
    if (hasSteps)
        return;
    hasSteps = true;
    executor.post ([self = shared_from_this()] { self->runNextStep(); });
}

void Registration::runNextStep()
{
    std::function<void()> step;
    {
        std::lock_guard lock (mutex);
        if (steps.empty())
        {
            hasSteps = false;
            return;
        }
        step = std::move (steps.front());
        steps.pop_front();
    }
    step();
    step = nullptr;                                      // what the step holds goes before the next one can begin
    executor.post ([self = shared_from_this()] { self->runNextStep(); });       // other registrations get their turn between two steps
}

// Carries out one call of the registered callback. False: the registration was closed, so nothing is called any more.
bool Registration::deliver (const std::function<void()>& call)
{
    {
        std::lock_guard lock (mutex);
        if (closed)
            return false;
        callingThread = std::this_thread::get_id();
    }

    try
    {
        call();
    }
    catch (const std::exception& error)
    {
        log (kind + " " + label + ": the callback threw: " + error.what());
    }

    bool mustRelease = false;
    {
        std::lock_guard lock (mutex);
        callingThread.reset();
        mustRelease = closedByCallback && closesWaiting == 0;    // a close() that waits releases the callback itself
        callEnded.notify_all();
    }
    if (mustRelease)
        releaseOnce();
    return true;
}

// Nothing is called any more once this returns: it waits for a call that runs. Only the callback itself can't wait for its own end; then
// deliver() releases it afterwards.
void Registration::close()
{
    std::deque<std::function<void()>> droppedSteps;      // destroyed without the lock
    {
        std::unique_lock lock (mutex);
        closed = true;
        droppedSteps.swap (steps);
        if (callingThread == std::this_thread::get_id())
        {
            closedByCallback = true;
            return;
        }
        ++closesWaiting;
        callEnded.wait (lock, [this] { return ! callingThread; });
        --closesWaiting;
    }
    releaseOnce();
}

// Several threads may close a registration at the same time, but its callback can be released only once.
void Registration::releaseOnce()
{
    const bool wasReleased = released.exchange (true);
    if (! wasReleased)
        releaseCallback();
}

bool Registration::isBusy() const
{
    std::lock_guard lock (mutex);
    return hasSteps;
}
}
