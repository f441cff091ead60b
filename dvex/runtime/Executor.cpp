#include "runtime/Executor.h"

#include <utility>

#include "runtime/Log.h"

namespace runtime
{
static thread_local bool isThreadOfExecutor = false;

// Runs a task, and destroys it with all that it holds.
static void runAndDestroy (Executor::Task task)
{
    try
    {
        task();
    }
    catch (const std::exception& error)
    {
        log (std::string ("A task failed: ") + error.what());
    }
}

bool Executor::isOwnThread() { return isThreadOfExecutor; }

Executor::Executor (unsigned threadCount)
{
    for (unsigned i = 0; i < threadCount; ++i)
        threads.emplace_back ([shared = state] { shared->runTasks(); });
}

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
    const auto entry = state->delayedTasks.emplace (Clock::now() + delay, std::move (task));
    const bool isNextTask = entry == state->delayedTasks.begin();
    if (isNextTask)
        state->wakeTimerThread();
}

// Waits for the tasks that run. All others are dropped, and destroyed without the lock, because what they hold may use this executor.
void Executor::stop()
{
    std::deque<Task> droppedReadyTasks;
    std::multimap<Clock::time_point, Task> droppedDelayedTasks;
    {
        std::lock_guard lock (state->mutex);
        state->stopping = true;
        droppedReadyTasks.swap (state->readyTasks);
        droppedDelayedTasks.swap (state->delayedTasks);
        state->idleThreadAlarm.notify_all();
        state->timerThreadAlarm.notify_all();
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

void Executor::State::wakeOneThread()
{
    if (idleThreads > 0)
        idleThreadAlarm.notify_one();
    else if (hasTimerThread)
        timerThreadAlarm.notify_one();
}

// Wakes the thread that waits for the next delayed task, or else any thread, which then does that.
void Executor::State::wakeTimerThread()
{
    if (hasTimerThread)
        timerThreadAlarm.notify_one();
    else
        wakeOneThread();
}

// Runs tasks on one thread until the executor is stopped.
void Executor::State::runTasks()
{
    isThreadOfExecutor = true;
    std::unique_lock lock (mutex);
    while (! stopping)
    {
        collectDueTasks();
        if (! readyTasks.empty())
            runNextTask (lock);
        else if (needsTimerThread())
            sleepUntilNextTaskIsDue (lock);
        else
            sleepUntilWoken (lock);
    }
}

// Makes those delayed tasks ready whose time has come.
void Executor::State::collectDueTasks()
{
    while (! delayedTasks.empty() && delayedTasks.begin()->first <= Clock::now())
    {
        readyTasks.push_back (std::move (delayedTasks.begin()->second));
        delayedTasks.erase (delayedTasks.begin());
    }
}

void Executor::State::sleepUntilNextTaskIsDue (std::unique_lock<std::mutex>& lock)
{
    const auto dueTime = delayedTasks.begin()->first;
    hasTimerThread = true;
    timerThreadAlarm.wait_until (lock, dueTime);
    hasTimerThread = false;
}

void Executor::State::sleepUntilWoken (std::unique_lock<std::mutex>& lock)
{
    ++idleThreads;
    idleThreadAlarm.wait (lock);
    --idleThreads;
}

// Runs the next task. Until it is destroyed, the lock is free, so that other threads can take further tasks.
void Executor::State::runNextTask (std::unique_lock<std::mutex>& lock)
{
    auto task = std::move (readyTasks.front());
    readyTasks.pop_front();
    if (needsAnotherThread())
        wakeOneThread();
    lock.unlock();
    runAndDestroy (std::move (task));
    lock.lock();
}
}
