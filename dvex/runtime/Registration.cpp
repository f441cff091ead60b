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

std::function<void()> Registration::takeNextStep()
{
    std::lock_guard lock (mutex);
    isRunningSteps = ! steps.empty();
    if (steps.empty())
        return nullptr;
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
        log (kind + " " + label + ": the callback threw: " + error.what());
    }
    endCall();
    return true;
}

bool Registration::beginCall()
{
    std::lock_guard lock (mutex);
    if (! closed)
        callingThread = std::this_thread::get_id();
    return ! closed;
}

// Destroys the callback if it has closed its own registration, and wakes the threads that wait until it has returned.
void Registration::endCall()
{
    if (isDestroyedAfterCall)
        destroyCallback();
    std::lock_guard lock (mutex);
    callingThread.reset();
    callEnded.notify_all();
}

// Destroys the callback after its last call. Waits until then, unless the callback itself calls this.
void Registration::close()
{
    std::unique_lock lock (mutex);
    closed = true;
    std::deque<std::function<void()>> droppedSteps;
    droppedSteps.swap (steps);
    isDestroyedAfterCall = callingThread == std::this_thread::get_id();
    if (! isDestroyedAfterCall)
        callEnded.wait (lock, [this] { return ! callingThread.has_value(); });
    lock.unlock();
    if (! isDestroyedAfterCall)
        destroyCallback();
}
}
