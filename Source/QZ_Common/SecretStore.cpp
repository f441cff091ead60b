#include "QZ_Common/SecretStore.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include <dlfcn.h>

#include "QZ_Common/Log.h"
#include "QZ_Common/ProgramReceiver.h"

namespace
{
// The few declarations of libsecret that are needed; the library is looked for when the program runs.
struct Schema
{
    const char* name;
    int flags;
    struct { const char* name; int type; } attributes[32];
    int reserved;
    void* moreReserved[7];
};

class SecretLibrary
{
public:
    SecretLibrary()
    {
        // Without a session bus the library would try to start one.
        const auto runtimeFolder = juce::SystemStats::getEnvironmentVariable ("XDG_RUNTIME_DIR", {});
        const bool hasBus = juce::SystemStats::getEnvironmentVariable ("DBUS_SESSION_BUS_ADDRESS", {}).isNotEmpty()
                            || (runtimeFolder.isNotEmpty() && juce::File (runtimeFolder).getChildFile ("bus").exists());
        if (! hasBus)
            return;
        auto* library = ::dlopen ("libsecret-1.so.0", RTLD_NOW | RTLD_LOCAL);
        if (library == nullptr)
            return;
        findFunction (library, "secret_password_store_sync", storeFunction);
        findFunction (library, "secret_password_lookup_sync", lookupFunction);
        findFunction (library, "secret_password_clear_sync", clearFunction);
        findFunction (library, "secret_password_free", freeFunction);
        findFunction (library, "g_clear_error", clearErrorFunction);
        isLibraryAvailable = storeFunction && lookupFunction && clearFunction && freeFunction && clearErrorFunction;
    }

    // Whether the desktop's secret store answers. It is asked for a secret that doesn't exist, so that the user needn't unlock it.
    bool isStoreRunning()
    {
        if (! isLibraryAvailable)
            return false;
        const juce::String unknownUser;
        void* error = nullptr;
        lookup (unknownUser, &error);
        const bool hasAnswered = error == nullptr;
        clearErrorFunction (&error);
        return hasAnswered;
    }

    void store (const juce::String& name, const juce::String& secret)
    {
        if (! isLibraryAvailable)                        // storeFunction belongs to the library libsecret, which some computers lack.
            return;
        const auto label = "塔恩维克 "_s + name;
        const bool isStored = storeFunction (&schema, usualCollection, label.toRawUTF8(), secret.toRawUTF8(), notCancellable, withoutError,
                                             "user", name.toRawUTF8(), endOfAttributes);
        if (! isStored)
            getLogger().warn ("the secret store took nothing: the user has to sign in again next time");
    }

    void clear (const juce::String& name)
    {
        if (isLibraryAvailable)
            clearFunction (&schema, notCancellable, withoutError, "user", name.toRawUTF8(), endOfAttributes);
    }

    // Returns the secret that was stored for the user with this name, or an empty text.
    juce::String lookup (const juce::String& name, void** error = nullptr)
    {
        if (! isLibraryAvailable)
            return {};
        auto* found = lookupFunction (&schema, notCancellable, error, "user", name.toRawUTF8(), endOfAttributes);
        const auto secret = juce::String::fromUTF8 (found);
        freeFunction (found);
        return secret;
    }

private:
    static constexpr std::nullptr_t usualCollection {}, notCancellable {}, withoutError {}, endOfAttributes {};

    template <typename Function> static void findFunction (void* library, const char* name, Function& function)
    {
        function = reinterpret_cast<Function> (::dlsym (library, name));
    }

    Schema schema { "test.tarnwick.Login", 0, { { "user", 0 } }, 0, {} };
    int (*storeFunction) (const Schema*, const char*, const char*, const char*, void*, void*, ...) = nullptr;
    char* (*lookupFunction) (const Schema*, void*, void**, ...) = nullptr;
    int (*clearFunction) (const Schema*, void*, void*, ...) = nullptr;
    void (*freeFunction) (char*) = nullptr;
    void (*clearErrorFunction) (void**) = nullptr;
    bool isLibraryAvailable = false;
};

// Runs jobs on a thread of its own until the process ends, as the secret store may wait for the user to unlock it.
class Worker
{
public:
    void add (std::function<void (SecretLibrary&)> job)
    {
        const std::lock_guard lock (mutex);
        if (! isThreadStarted)
            std::thread ([this] { run(); }).detach();
        isThreadStarted = true;
        jobs.push_back (std::move (job));
        jobsHaveChanged.notify_all();
    }

    void waitUntilDone (std::chrono::milliseconds limit)
    {
        std::unique_lock lock (mutex);
        jobsHaveChanged.wait_for (lock, limit, [this] { return jobs.empty(); });
    }

private:
    // Does one job after the other, as long as the program runs.
    void run()
    {
        SecretLibrary library;
        while (true)
        {
            const auto& job = waitForJob();
            job (library);
            removeFinishedJob();
        }
    }

    // Waits until there is a job, and returns it. It stays in the list until it is done.
    const std::function<void (SecretLibrary&)>& waitForJob()
    {
        std::unique_lock lock (mutex);
        jobsHaveChanged.wait (lock, [this] { return ! jobs.empty(); });
        return jobs.front();
    }

    void removeFinishedJob()
    {
        const std::lock_guard lock (mutex);
        jobs.pop_front();
        jobsHaveChanged.notify_all();
    }

    std::mutex mutex;
    std::condition_variable jobsHaveChanged;
    std::deque<std::function<void (SecretLibrary&)>> jobs;
    bool isThreadStarted = false;
};

Worker& getWorker() { static auto& worker = *new Worker; return worker; }
}

void storeSecret (const juce::String& name, const juce::String& secret)
{
    getWorker().add ([name, secret] (SecretLibrary& library) { library.store (name, secret); });
}

void removeSecret (const juce::String& name) { getWorker().add ([name] (SecretLibrary& library) { library.clear (name); }); }

void findSecretStore (std::function<void (bool)> onAnswer)
{
    getWorker().add ([answer = toMessageThread (std::move (onAnswer))] (SecretLibrary& library) { answer (library.isStoreRunning()); });
}

void readSecret (const juce::String& name, std::function<void (const juce::String&)> onRead)
{
    getWorker().add ([name, answer = toMessageThread (std::move (onRead))] (SecretLibrary& library) { answer (library.lookup (name)); });
}

void finishSecrets() { getWorker().waitUntilDone (std::chrono::seconds (1)); }
