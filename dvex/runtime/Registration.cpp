#include "runtime/Registration.h"

#include <utility>

#include "runtime/Log.h"

namespace runtime
{
void Registration::run (std::function<void()> step)
{
    std::lock_guard lock (mutex);
    if (closed)
        return;
    steps.push_back (std::move (step));
    if (std::exchange (active, true))
        return;
    executor.post ([self = shared_from_this()] { self->runSteps(); });
}

void Registration::runSteps()
{
    std::function<void()> step;
    {
        std::lock_guard lock (mutex);
        if (steps.empty())
        {
            active = false;
            return;
        }
        step = std::move (steps.front());
        steps.pop_front();
    }
    step();
    step = nullptr;
    executor.post ([self = shared_from_this()] { self->runSteps(); });   // others get their turn between two steps
}

bool Registration::deliver (const std::function<void()>& call)
{
    {
        std::lock_guard lock (mutex);
        if (closed)
            return false;
        calling = true;
        caller = std::this_thread::get_id();
    }

    try
    {
        call();
    }
    catch (const std::exception& error)
    {
        log (kind + " " + label + ": the callback threw: " + error.what());
    }

    bool release = false;
    {
        std::lock_guard lock (mutex);
        calling = false;
        caller = {};
        release = closedInside && waiting == 0 && ! std::exchange (released, true);   // a waiting close() does it itself
        called.notify_all();
    }
    if (release)
        releaseCallback();                               // removed from inside its own call
    return true;
}

void Registration::close()
{
    std::deque<std::function<void()>> dropped;
    {
        std::unique_lock lock (mutex);
        closed = true;
        dropped.swap (steps);
        if (calling && caller == std::this_thread::get_id())
        {
            closedInside = true;
            return;
        }
        ++waiting;
        called.wait (lock, [this] { return ! calling; });
        --waiting;
        if (std::exchange (released, true))
            return;
    }
    releaseCallback();
}

bool Registration::isBusy() const
{
    std::lock_guard lock (mutex);
    return active;
}
}
