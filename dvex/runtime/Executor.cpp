#include "runtime/Executor.h"

#include <utility>

#include "runtime/Log.h"

namespace runtime
{
static thread_local bool isThreadOfExecutor = false;

bool Executor::isOwnThread() { return isThreadOfExecutor; }

Executor::Executor (unsigned threadCount)
{
    for (unsigned i = 0; i < threadCount; ++i)
        threads.emplace_back ([shared = state] { shared->runTasks(); });
}

Executor::~Executor() { stop(); }

void Executor::post (Task task)
{
    std::lock_guard lock (state->mutex);
    if (state->stopping)
        return;
    state->readyTasks.push_back (std::move (task));
    state->wakeOneThread();
}

void Executor::postAfter (Milliseconds delay, Task task)
{
    std::lock_guard lock (state->mutex);
    if (state->stopping)
        return;
    const auto entry = state->laterTasks.emplace (Clock::now() + delay, std::move (task));
    const bool isNext = entry == state->laterTasks.begin();
    if (! isNext)
        return;
    if (state->isClockWatched)
        state->clockWatcherWanted.notify_one();          // the thread that watches the clock would sleep until a later time
    else
        state->wakeOneThread();
}

// Waits for the tasks that run. Those that still wait are dropped.
void Executor::stop()
{
    std::deque<Task> droppedReady;
    std::multimap<Clock::time_point, Task> droppedLater; // both are destroyed without the lock
    {
        std::lock_guard lock (state->mutex);
        state->stopping = true;
        droppedReady.swap (state->readyTasks);
        droppedLater.swap (state->laterTasks);
        state->taskCame.notify_all();
        state->clockWatcherWanted.notify_all();
    }

    for (auto& thread : std::exchange (threads, {}))
        if (thread.get_id() == std::this_thread::get_id())
            thread.detach();                             // stopped from inside a task: that task is the last
        else
            thread.join();
}

// A thread that has nothing to do, or else the one that watches the clock for later tasks.
void Executor::State::wakeOneThread()
{
    if (idleThreads > 0)
        taskCame.notify_one();
    else if (isClockWatched)
        clockWatcherWanted.notify_one();
}

// The life of one thread. While no task is ready, one of the threads sleeps until the next later task is due, and the others until a task comes.
void Executor::State::runTasks()
{
    isThreadOfExecutor = true;
    std::unique_lock lock (mutex);
    while (! stopping)
    {
        while (! laterTasks.empty() && laterTasks.begin()->first <= Clock::now())
        {
            readyTasks.push_back (std::move (laterTasks.begin()->second));
            laterTasks.erase (laterTasks.begin());
        }

        if (! readyTasks.empty())
            runNextTask (lock);
        else if (needsClockWatcher())
        {
            const auto due = laterTasks.begin()->first;  // a copy: the entry may go while this thread sleeps
            isClockWatched = true;
            clockWatcherWanted.wait_until (lock, due);
            isClockWatched = false;
        }
        else
        {
            ++idleThreads;
            taskCame.wait (lock);
            --idleThreads;
        }
    }
}

bool Executor::State::needsClockWatcher() const { return ! laterTasks.empty() && ! isClockWatched; }

// The lock is open while the task runs, and while what the task holds is destroyed.
void Executor::State::runNextTask (std::unique_lock<std::mutex>& lock)
{
    auto task = std::move (readyTasks.front());
    readyTasks.pop_front();
    const bool isMoreToDo = ! readyTasks.empty() || needsClockWatcher();
    if (isMoreToDo)
        wakeOneThread();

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
}
