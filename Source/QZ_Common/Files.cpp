#include "QZ_Common/Files.h"

#include <map>
#include <mutex>

#include <juce_events/juce_events.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/MessageThread.h"
#include "platform/files/SafeFile.h"

bool replaceFile (const juce::File& file, const void* data, size_t bytes, const FileWriting& how)
{
    const auto path = file.getFullPathName().toStdString();
    const bool ok = safe_file::replace (path, { static_cast<const char*> (data), bytes }, how.ownerOnly ? 0600 : 0644);
    if (! ok)
        getLogger().error ("cannot write {}: {}", path, std::strerror (errno));
    return ok;
}

bool replaceFile (const juce::File& file, const juce::String& text, const FileWriting& how)
{
    return replaceFile (file, text.toRawUTF8(), text.getNumBytesAsUTF8(), how);
}

static juce::ThreadPool& backgroundWriter()
{
    static juce::ThreadPool pool (1);
    return pool;
}

void writeInBackground (std::function<void()> job) { backgroundWriter().addJob (std::move (job)); }

void finishBackgroundWriting()
{
    juce::WaitableEvent done;                            // the jobs run in order
    writeInBackground ([&done] { done.signal(); });
    done.wait();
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
    FileWriting how;
    bool isTold = false;                                 // to the user
};
std::mutex ownFiles;
std::map<juce::String, UnsavedFile> unsavedFiles;        // by path
std::function<void (const juce::String&)> unsavedSettingsCallback;

bool writeOrDelete (const juce::File& file, const UnsavedFile& wanted)
{
    return wanted.content.empty() ? file.deleteFile() : replaceFile (file, wanted.content.data(), wanted.content.size(), wanted.how);
}

void tellUnsaved()
{
    if (unsavedSettingsCallback == nullptr)
        return;
    juce::StringArray names;
    {
        const std::lock_guard lock (ownFiles);
        for (auto& [path, file] : unsavedFiles)
            if (! std::exchange (file.isTold, true) && file.how.name.isNotEmpty())
                names.addIfNotAlreadyThere (file.how.name);
    }
    if (! names.isEmpty())
        unsavedSettingsCallback (names.joinIntoString ("、"_s));
}

void retryLater()
{
    tellUnsaved();
    static bool waits = false;
    if (! std::exchange (waits, true))
        callAfterDelay (5000, []
        {
            waits = false;
            if (! saveUnsavedFiles())
                retryLater();
            else if (unsavedSettingsCallback != nullptr)
                unsavedSettingsCallback ({});
        });
}
}

std::optional<std::string> readOwnFile (const juce::File& file)
{
    {
        const std::lock_guard lock (ownFiles);
        if (const auto unsaved = unsavedFiles.find (file.getFullPathName()); unsaved != unsavedFiles.end())
            return unsaved->second.content.empty() ? std::nullopt : std::optional (unsaved->second.content);
    }
    std::string content;
    const auto reading = safe_file::read (file.getFullPathName().toStdString(), content);
    if (reading == safe_file::Reading::failed)
        setFileAside (file);
    return reading == safe_file::Reading::done ? std::optional (std::move (content)) : std::nullopt;
}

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

bool writeOwnFile (const juce::File& file, const std::string& content, const FileWriting& how)
{
    const UnsavedFile wanted { content, how };
    const std::lock_guard lock (ownFiles);
    if (writeOrDelete (file, wanted))
    {
        unsavedFiles.erase (file.getFullPathName());
        return true;
    }
    auto& unsaved = unsavedFiles[file.getFullPathName()];
    unsaved = { content, how, unsaved.isTold };
    juce::MessageManager::callAsync (&retryLater);
    return false;
}

bool writeJsonFile (const juce::File& file, const juce::var& json, const FileWriting& how)
{
    return writeOwnFile (file, json.isVoid() ? std::string() : juce::JSON::toString (json).toStdString(), how);
}

bool saveUnsavedFiles()
{
    const std::lock_guard lock (ownFiles);
    std::erase_if (unsavedFiles, [] (const auto& entry) { return writeOrDelete (juce::File (entry.first), entry.second); });
    return unsavedFiles.empty();
}
