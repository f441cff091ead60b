#include "runtime/Registration.h"

#include "runtime/Log.h"

namespace runtime
{
// Runs a step on a thread of the library, after all steps before it. Two steps of a registration never run at the same time.
void Registration::runInTurn (std::function<void()> step)
{
    std::lock_guard lock (mutex);
    if (closed)
        return;
    steps.push_back (std::move (step));
    if (isRunningSteps)
        return;
    isRunningSteps = true;
    executor.post ([self = shared_from_this()] { self->runNextStep(); });
}

void Registration::runNextStep()
{
    std::function<void()> step;
    {
        std::lock_guard lock (mutex);
        if (steps.empty())
        {
            isRunningSteps = false;
            return;
        }
        step = std::move (steps.front());
        steps.pop_front();
    }
    step();
    step = nullptr;                                      // destroys what the step holds before the next step can begin
    executor.post ([self = shared_from_this()] { self->runNextStep(); });       // other registrations get their turn between two steps
}

// Calls the registered callback once. False: the registration was closed, so the callback isn't called any more.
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

    if (closedByCallback)                                // close() couldn't destroy the callback while it was running
        destroyCallback();
    std::lock_guard lock (mutex);
    callingThread.reset();
    callEnded.notify_all();
    return true;
}

// Destroys the callback, so that it is never called again. If it runs at this moment on another thread, this waits for its end. If the callback
// itself closes its registration, deliver() destroys it at its end.
void Registration::close()
{
    std::deque<std::function<void()>> droppedSteps;      // destroyed without the lock, because what they hold may use this registration
    {
        std::unique_lock lock (mutex);
        closed = true;
        droppedSteps.swap (steps);
        if (callingThread == std::this_thread::get_id())
        {
            closedByCallback = true;
            return;
        }
        callEnded.wait (lock, [this] { return ! callingThread; });
    }
    destroyCallback();
}
}
