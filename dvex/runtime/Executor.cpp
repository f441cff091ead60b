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

// Waits until all threads have ended. If one of them calls this, it can't wait for itself, and ends later.
static void waitForEnd (std::vector<std::thread> threads)
{
    for (auto& thread : threads)
        if (thread.get_id() == std::this_thread::get_id())
            thread.detach();
        else
            thread.join();
}

// Waits for the tasks that run, and destroys the others without the lock, because what they hold may use this executor.
void Executor::stop()
{
    std::unique_lock lock (state->mutex);
    state->stopping = true;
    auto waitingTasks = std::exchange (state->readyTasks, {});
    auto delayedTasks = std::exchange (state->delayedTasks, {});
    state->idleThreadAlarm.notify_all();
    state->timerThreadAlarm.notify_all();
    lock.unlock();
    waitForEnd (std::exchange (threads, {}));
    delayedTasks.clear();
    waitingTasks.clear();
}

// Wakes a thread to run a task: an idle one, or else the one that sleeps until the next delayed task is due.
void Executor::State::wakeOneThread()
{
    if (idleThreads > 0)
        idleThreadAlarm.notify_one();
    else if (isTimerThreadAsleep)
        timerThreadAlarm.notify_one();
}

// Wakes the thread that sleeps until the next delayed task is due, or any other thread if none sleeps for that.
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

// Lets a thread sleep until the next delayed task is due, or until it is woken.
void Executor::State::sleepUntilNextTaskIsDue (std::unique_lock<std::mutex>& lock)
{
    const auto dueTime = delayedTasks.begin()->first;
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
