#include "runtime/Registration.h"

#include "runtime/Log.h"

namespace runtime
{
// Runs a step on another thread, after all earlier steps of this registration.
void Registration::runInTurn (std::function<void()> step)
{
    std::lock_guard lock (mutex);
    if (closed)
        return;
    steps.push_back (std::move (step));
    if (! isRunningSteps)
        startNextStep();
}

void Registration::startNextStep()
{
    isRunningSteps = true;
    executor.post ([self = shared_from_this()] { self->runNextStep(); });
}

// Runs and destroys the next step, and then has the executor run the one after it.
void Registration::runNextStep()
{
    auto step = takeNextStep();
    if (step == nullptr)
        return;
    step();
    step = nullptr;
    startNextStep();
}

// Takes the next step from the queue. Null: all steps have run.
std::function<void()> Registration::takeNextStep()
{
    std::lock_guard lock (mutex);
    if (steps.empty())
    {
        isRunningSteps = false;
        return nullptr;
    }
    auto step = std::move (steps.front());
    steps.pop_front();
    return step;
}

// Calls the registered callback. False: the registration is closed.
bool Registration::deliver (const std::function<void()>& call)
{
    if (! beginCall())
        return false;
    try
    {
        call();
    }
    catch (const std::exception& error)
    {
        log (interfaceName + " " + label + ": the callback threw: " + error.what());
    }
    endCall();
    return true;
}

// Notes which thread calls the callback, because close() waits for the end of a call on another thread. False: the registration is closed.
bool Registration::beginCall()
{
    std::lock_guard lock (mutex);
    if (! closed)
        callingThread = std::this_thread::get_id();
    return ! closed;
}

// Notes that a call of the callback has ended, and destroys the callback if this was its last call.
void Registration::endCall()
{
    if (destroysCallbackAfterCall)                       // needs no lock: only the callback itself can have set this, on this thread
        destroyCallback();
    std::lock_guard lock (mutex);
    callingThread.reset();
    callEnded.notify_all();
}

// Lets nothing call the callback any more, and destroys it as soon as it isn't running. Calls that were still to come are cancelled.
void Registration::close()
{
    const auto cancelledCalls = cancelSteps();           // destroyed at the end of this function, because their destructors may use this registration
    if (isInsideCallback())
        destroysCallbackAfterCall = true;                // The callback is closing its own registration, and is still running.
    else
    {
        waitForEndOfCall();
        destroyCallback();
    }
}

// Lets no further step begin, and returns the waiting steps. The caller destroys them after the lock is released, as their destructors may need it.
std::deque<std::function<void()>> Registration::cancelSteps()
{
    std::lock_guard lock (mutex);
    closed = true;
    return std::exchange (steps, {});
}
}
