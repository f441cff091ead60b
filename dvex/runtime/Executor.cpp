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
    const auto newTask = state->delayedTasks.emplace (Clock::now() + delay, std::move (task));
    if (newTask == state->delayedTasks.begin())
        state->wakeTimerThread();
}

// An executor runs tasks on a few threads. It is about to stop, and waits here until all of these threads have ended.
static void waitForEnd (std::vector<std::thread> threads)
{
    for (auto& thread : threads)
    {
        // A task on one of these threads may stop the executor. Its thread can't wait for itself, and ends later.
        const bool isPresentThread = thread.get_id() == std::this_thread::get_id();
        if (isPresentThread)
            thread.detach();
        else
            thread.join();
    }
}

// An executor runs tasks on a few threads, some of them after a delay. This waits for the tasks that are running, and
// ends the threads. The other tasks never run.
void Executor::stop()
{
    std::unique_lock lock (state->mutex);
    state->stopping = true;
    auto waitingTasks = std::exchange (state->readyTasks, {});
    auto delayedTasks = std::exchange (state->delayedTasks, {});

    // Wakes all threads that sleep, so that they end.
    state->idleThreadAlarm.notify_all();
    state->timerThreadAlarm.notify_all();

    // The threads need the lock to end.
    lock.unlock();
    waitForEnd (std::exchange (threads, {}));

    // Destroys the other tasks without the lock, because what they hold may use this executor meanwhile.
    delayedTasks.clear();
    waitingTasks.clear();
}

// An executor runs tasks on a few threads, and there is something to do for one more of them. This wakes an idle thread
// or, if there is none, the timer thread, which sleeps until the next delayed task is due. Busy threads needn't be
// woken: they look for further tasks by themselves.
void Executor::State::wakeOneThread()
{
    if (idleThreads > 0)
        idleThreadAlarm.notify_one();
    else if (isTimerThreadAsleep)
        timerThreadAlarm.notify_one();
}

// An executor runs tasks on a few threads. One of these, the timer thread, sleeps until the next delayed task is due. A
// new task is due earlier, so this wakes the timer thread or, if there is none yet, another thread that becomes it.
void Executor::State::wakeTimerThread()
{
    if (isTimerThreadAsleep)
        timerThreadAlarm.notify_one();
    else
        wakeOneThread();
}

// Runs tasks on each thread of the executor. Idle threads sleep, one of them only until the next delayed task is due.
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

// An executor runs tasks on a few threads, some of them after a delay. This lets the present thread sleep until the
// next delayed task is due, or until timerThreadAlarm wakes it earlier.
void Executor::State::sleepUntilNextTaskIsDue (std::unique_lock<std::mutex>& lock)
{
    // The tasks are sorted by the time when they are due.
    const auto dueTime = delayedTasks.begin()->first;

    // Tells the other threads that one is enough for this.
    isTimerThreadAsleep = true;
    timerThreadAlarm.wait_until (lock, dueTime);
    isTimerThreadAsleep = false;
}

void Executor::State::sleepUntilWoken (std::unique_lock<std::mutex>& lock)
{
    ++idleThreads;
    idleThreadAlarm.wait (lock);
    --idleThreads;
}

// Runs the next task. Meanwhile the lock is free, so that other threads can run further tasks.
void Executor::State::runNextTask (std::unique_lock<std::mutex>& lock)
{
    auto task = takeNextTask();
    lock.unlock();
    runAndDestroy (std::move (task));
    lock.lock();
}

// Takes the next task, and wakes another thread if there is more to do.
Executor::Task Executor::State::takeNextTask()
{
    auto task = std::move (readyTasks.front());
    readyTasks.pop_front();
    if (needsAnotherThread())
        wakeOneThread();
    return task;
}
}
