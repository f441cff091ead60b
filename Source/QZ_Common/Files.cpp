#include "QZ_Common/Files.h"

#include <map>
#include <mutex>

#include <juce_events/juce_events.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/MessageThread.h"
#include "platform/files/SafeFile.h"

bool replaceFile (const juce::File& file, const void* data, size_t bytes, const FileWriting& options)
{
    const auto path = file.getFullPathName().toStdString();
    const bool ok = safe_file::replace (path, { static_cast<const char*> (data), bytes }, options.ownerOnly ? 0600 : 0644);
    if (! ok)
        getLogger().error ("cannot write {}: {}", path, std::strerror (errno));
    return ok;
}

bool replaceFile (const juce::File& file, const juce::String& text, const FileWriting& options)
{
    return replaceFile (file, text.toRawUTF8(), text.getNumBytesAsUTF8(), options);
}

static juce::ThreadPool& backgroundWriter()
{
    static juce::ThreadPool pool (1);
    return pool;
}

void writeInBackground (std::function<void()> job) { backgroundWriter().addJob (std::move (job)); }

void finishBackgroundWriting()
{
    juce::WaitableEvent earlierJobsAreDone;              // they run in their order
    writeInBackground ([&earlierJobsAreDone] { earlierJobsAreDone.signal(); });
    earlierJobsAreDone.wait();
}

namespace
{
juce::StringArray unreadableFiles;                       // of the message thread, like its callback
std::function<void (const juce::String&)> unreadableFilesCallback;

void tellUnreadable()
{
    if (unreadableFilesCallback != nullptr && ! unreadableFiles.isEmpty())
        unreadableFilesCallback (unreadableFiles.joinIntoString ("、"_s));
}
}

// An unreadable file is kept as <name>.bad. The user is told its name.
void setFileAside (const juce::File& file)
{
    const auto path = file.getFullPathName().toStdString();
    getLogger().error ("cannot read {}{}", path, safe_file::setAside (path) ? ", kept as .bad" : " nor set it aside");
    juce::MessageManager::callAsync ([name = file.getFileName()]
    {
        if (unreadableFiles.addIfNotAlreadyThere (name))
            tellUnreadable();
    });
}

void setUnreadableFilesCallback (std::function<void (const juce::String&)> callback)
{
    unreadableFilesCallback = std::move (callback);
    tellUnreadable();
}

namespace
{
struct UnsavedFile
{
    std::string content;
    FileWriting options;
    bool isUserTold = false;

    bool isToBeDeleted() const { return content.empty(); }
};
std::mutex ownFiles;
std::map<juce::String, UnsavedFile> unsavedFiles;        // by path
std::function<void (const juce::String&)> unsavedSettingsCallback;

bool writeOrDelete (const juce::File& file, const UnsavedFile& wanted)
{
    return wanted.isToBeDeleted() ? file.deleteFile() : replaceFile (file, wanted.content.data(), wanted.content.size(), wanted.options);
}

// Tells the user which of his settings can't be written, each once.
void tellUnsaved()
{
    if (unsavedSettingsCallback == nullptr)
        return;
    juce::StringArray names;
    {
        const std::lock_guard lock (ownFiles);
        for (auto& [path, file] : unsavedFiles)
        {
            if (! file.isUserTold && file.options.nameForUser.isNotEmpty())
                names.addIfNotAlreadyThere (file.options.nameForUser);
            file.isUserTold = true;
        }
    }
    if (! names.isEmpty())
        unsavedSettingsCallback (names.joinIntoString ("、"_s));
}

// What the disk didn't take is written again every few seconds, until all is saved.
void retryLater()
{
    tellUnsaved();
    static bool isRetryPlanned = false;
    if (isRetryPlanned)
        return;

    isRetryPlanned = true;
    callAfterDelay (5000, []
    {
        isRetryPlanned = false;
        if (! saveUnsavedFiles())
            retryLater();
        else if (unsavedSettingsCallback != nullptr)
            unsavedSettingsCallback ({});                // no names: the user's settings are saved
    });
}
}

// What the program wanted to write counts, even if the disk hasn't taken it yet.
std::optional<std::string> readOwnFile (const juce::File& file)
{
    {
        const std::lock_guard lock (ownFiles);
        if (const auto unsaved = unsavedFiles.find (file.getFullPathName()); unsaved != unsavedFiles.end())
            return unsaved->second.isToBeDeleted() ? std::nullopt : std::optional (unsaved->second.content);
    }
    std::string content;
    const auto reading = safe_file::read (file.getFullPathName().toStdString(), content);
    if (reading == safe_file::Reading::failed)
        setFileAside (file);
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

// A file that isn't built like the example counts as damaged.
juce::var readJsonFile (const juce::File& file, const juce::String& example)
{
    const auto content = readOwnFile (file);
    if (! content || content->empty())
        return {};

    auto json = parseJson (*content);
    if (isBuiltLike (json, parseJson (example)))
        return json;
    setFileAside (file);
    return {};
}

void setUnsavedSettingsCallback (std::function<void (const juce::String&)> callback) { unsavedSettingsCallback = std::move (callback); }

// An empty content deletes the file. What the disk doesn't take is kept and tried again.
bool writeOwnFile (const juce::File& file, const std::string& content, const FileWriting& options)
{
    const UnsavedFile wanted { content, options };
    const std::lock_guard lock (ownFiles);
    if (writeOrDelete (file, wanted))
    {
        unsavedFiles.erase (file.getFullPathName());
        return true;
    }
    auto& unsaved = unsavedFiles[file.getFullPathName()];
    unsaved = { content, options, unsaved.isUserTold };
    juce::MessageManager::callAsync (&retryLater);
    return false;
}

bool writeJsonFile (const juce::File& file, const juce::var& json, const FileWriting& options)
{
    return writeOwnFile (file, json.isVoid() ? std::string() : juce::JSON::toString (json).toStdString(), options);
}

// Tries once more to write what the disk didn't take. False: it still doesn't take all of it.
bool saveUnsavedFiles()
{
    const std::lock_guard lock (ownFiles);
    std::erase_if (unsavedFiles, [] (const auto& entry) { return writeOrDelete (juce::File (entry.first), entry.second); });
    return unsavedFiles.empty();
}
