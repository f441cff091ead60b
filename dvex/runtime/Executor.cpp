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

// Runs the task after the delay.
void Executor::postAfter (Milliseconds delay, Task task)
{
    std::lock_guard lock (state->mutex);
    if (state->stopping)
        return;
    const auto entry = state->laterTasks.emplace (Clock::now() + delay, std::move (task));
    const bool isNextTask = entry == state->laterTasks.begin();
    if (isNextTask && state->isClockWatched)
        state->clockWatcherAlarm.notify_one();           // the clock watcher would sleep until a later task is due
    else if (isNextTask)
        state->wakeOneThread();
}

// Waits for the tasks that run. Tasks that haven't begun are dropped.
void Executor::stop()
{
    // Dropped tasks are destroyed without the lock, because what they hold may use this executor.
    std::deque<Task> droppedReadyTasks;
    std::multimap<Clock::time_point, Task> droppedLaterTasks;
    {
        std::lock_guard lock (state->mutex);
        state->stopping = true;
        droppedReadyTasks.swap (state->readyTasks);
        droppedLaterTasks.swap (state->laterTasks);
        state->idleThreadAlarm.notify_all();
        state->clockWatcherAlarm.notify_all();
    }

    for (auto& thread : std::exchange (threads, {}))
    {
        const bool isThisThread = thread.get_id() == std::this_thread::get_id();         // a task stops the executor
        if (isThisThread)
            thread.detach();
        else
            thread.join();
    }
}

// Wakes a thread that has nothing to do, or else the clock watcher.
void Executor::State::wakeOneThread()
{
    if (idleThreads > 0)
        idleThreadAlarm.notify_one();
    else if (isClockWatched)
        clockWatcherAlarm.notify_one();
}

// Runs tasks on one thread, until the executor is stopped. While there is nothing to do, one thread is the clock watcher, and sleeps until the next
// later task is due. All others sleep until a task comes.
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
            const auto dueTime = laterTasks.begin()->first;
            isClockWatched = true;
            clockWatcherAlarm.wait_until (lock, dueTime);
            isClockWatched = false;
        }
        else
        {
            ++idleThreads;
            idleThreadAlarm.wait (lock);
            --idleThreads;
        }
    }
}

bool Executor::State::needsClockWatcher() const { return ! laterTasks.empty() && ! isClockWatched; }

// Runs the first of the tasks that are ready, without the lock.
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
    task = nullptr;                                      // what the task holds is destroyed without the lock, too
    lock.lock();
}
}
