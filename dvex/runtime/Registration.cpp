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

// A registration belongs to a callback: a function that the program has registered to get new data, such as prices.
// This ends the registration. No further call begins, and the callback is destroyed as soon as it isn't running.
void Registration::close()
{
    // Steps are functions that wait for their turn, for example to call the callback. Those that still wait never run.
    // They are destroyed at the end of this function, when the mutex is free, as the destructor of a step may lock it.
    const auto waitingSteps = forbidCallsAndTakeSteps();

    // If the callback itself is closing its registration, the callback is still running, and can't be destroyed yet.
    if (isInsideCallback())
        destroysCallbackAfterCall = true;
    else
    {
        // The callback may still be running on another thread.
        waitForEndOfCall();
        destroyCallback();
    }
}

// A registration is a callback that the program has registered, for instance to hear of new prices. Each call of the
// callback waits in the queue `steps` for its turn. This forbids all further calls, and returns those that still wait.
std::deque<std::function<void()>> Registration::forbidCallsAndTakeSteps()
{
    std::lock_guard lock (mutex);
    closed = true;

    // The steps aren't destroyed here, but by the caller, who doesn't hold the lock: their destructors may need it.
    return std::exchange (steps, {});
}
}
