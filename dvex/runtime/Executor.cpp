#include "runtime/Executor.h"

#include <utility>

#include "runtime/Log.h"

namespace runtime
{
static thread_local bool ownThread = false;

bool Executor::isOwnThread() { return ownThread; }

Executor::Executor (unsigned threadCount)
{
    for (unsigned i = 0; i < threadCount; ++i)
        threads.emplace_back ([shared = state] { shared->run(); });
}

Executor::~Executor() { stop(); }

void Executor::post (Task task)
{
    std::lock_guard lock (state->mutex);
    if (state->stopping)
        return;
    state->ready.push_back (std::move (task));
    state->wakeOne();
}

void Executor::postAfter (Milliseconds delay, Task task)
{
    std::lock_guard lock (state->mutex);
    if (state->stopping)
        return;
    const auto entry = state->timed.emplace (Clock::now() + delay, std::move (task));
    if (entry != state->timed.begin())
        return;
    if (state->clockWatched)
        state->clock.notify_one();                       // the thread that watches the clock sleeps until a later time
    else
        state->wakeOne();
}

void Executor::stop()
{
    std::deque<Task> ready;
    std::multimap<Clock::time_point, Task> timed;        // the dropped tasks are destroyed without the lock
    {
        std::lock_guard lock (state->mutex);
        state->stopping = true;
        ready.swap (state->ready);
        timed.swap (state->timed);
        state->work.notify_all();
        state->clock.notify_all();
    }

    for (auto& thread : std::exchange (threads, {}))
        if (thread.get_id() == std::this_thread::get_id())
            thread.detach();                             // stopped from inside a callback: that call is the last
        else
            thread.join();
}

void Executor::State::wakeOne()
{
    if (idle > 0)
        work.notify_one();
    else if (clockWatched)
        clock.notify_one();
}

void Executor::State::run()
{
    ownThread = true;
    std::unique_lock lock (mutex);
    while (! stopping)
    {
        while (! timed.empty() && timed.begin()->first <= Clock::now())
        {
            ready.push_back (std::move (timed.begin()->second));
            timed.erase (timed.begin());
        }

        if (! ready.empty())
        {
            auto task = std::move (ready.front());
            ready.pop_front();
            if (! ready.empty() || (! timed.empty() && ! clockWatched))
                wakeOne();                               // for the next task, or to watch the clock
            lock.unlock();
            try
            {
                task();
            }
            catch (const std::exception& error)
            {
                log (std::string ("A task failed: ") + error.what());
            }
            task = nullptr;
            lock.lock();
        }
        else if (! timed.empty() && ! clockWatched)
        {
            const auto due = timed.begin()->first;       // a copy: the entry may go while this thread sleeps
            clockWatched = true;
            clock.wait_until (lock, due);
            clockWatched = false;
        }
        else
        {
            ++idle;
            work.wait (lock);
            --idle;
        }
    }
}
}
