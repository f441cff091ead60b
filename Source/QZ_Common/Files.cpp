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
    const int permissions = options.ownerOnly ? 0600 : 0644;
    const bool isWritten = safe_file::replace (path, { static_cast<const char*> (data), bytes }, permissions);
    if (! isWritten)
        getLogger().error ("cannot write {}: {}", path, std::strerror (errno));
    return isWritten;
}

bool replaceFile (const juce::File& file, const juce::String& text, const FileWriting& options)
{
    return replaceFile (file, text.toRawUTF8(), text.getNumBytesAsUTF8(), options);
}

void writeInBackground (std::function<void()> job) { static juce::ThreadPool backgroundWriter (1); backgroundWriter.addJob (std::move (job)); }

// Waits until all earlier jobs are done: the jobs run one after another.
void finishBackgroundWriting()
{
    juce::WaitableEvent earlierJobsAreDone;
    writeInBackground ([&earlierJobsAreDone] { earlierJobsAreDone.signal(); });
    earlierJobsAreDone.wait();
}

namespace
{
juce::StringArray unreadableFiles;                       // of the message thread, like its callback
std::function<void (const juce::String&)> unreadableFilesCallback;

void tellUserOfUnreadableFiles()
{
    if (unreadableFilesCallback != nullptr && ! unreadableFiles.isEmpty())
        unreadableFilesCallback (unreadableFiles.joinIntoString ("、"_s));
}
}

// An unreadable file is renamed to <name>.bad. The user is told its name.
void setFileAside (const juce::File& file)
{
    const auto path = file.getFullPathName().toStdString();
    const bool isRenamed = safe_file::setAside (path);
    getLogger().error ("cannot read {}{}", path, isRenamed ? ", kept as .bad" : " nor set it aside");
    juce::MessageManager::callAsync ([name = file.getFileName()]
    {
        if (unreadableFiles.addIfNotAlreadyThere (name))
            tellUserOfUnreadableFiles();
    });
}

void setUnreadableFilesCallback (std::function<void (const juce::String&)> callback)
{
    unreadableFilesCallback = std::move (callback);
    tellUserOfUnreadableFiles();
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
std::mutex unsavedFilesMutex;
std::map<juce::String, UnsavedFile> unsavedFiles;        // by path
std::function<void (const juce::String&)> showUnsavedSettings;
bool isNextTryPlanned = false;                           // to write the unsaved files

bool writeOrDelete (const juce::File& file, const std::string& content, const FileWriting& options)
{
    return content.empty() ? file.deleteFile() : replaceFile (file, content.data(), content.size(), options);
}

// Tells the user which of his settings can't be written, each once.
void tellUserOfUnsavedSettings()
{
    if (showUnsavedSettings == nullptr)
        return;
    juce::StringArray names;
    {
        const std::lock_guard lock (unsavedFilesMutex);
        for (auto& [path, file] : unsavedFiles)
        {
            if (! file.isUserTold && file.options.nameForUser.isNotEmpty())
                names.addIfNotAlreadyThere (file.options.nameForUser);
            file.isUserTold = true;
        }
    }
    if (! names.isEmpty())
        showUnsavedSettings (names.joinIntoString ("、"_s));
}

void saveAgain();

// Tells the user which settings couldn't be saved, and tries again after a few seconds.
void saveLater()
{
    tellUserOfUnsavedSettings();
    if (isNextTryPlanned)
        return;
    isNextTryPlanned = true;
    callAfterDelay (5000, &saveAgain);
}

void hideMessageAboutUnsavedSettings() { if (showUnsavedSettings != nullptr) showUnsavedSettings ({}); }

// Tries again to save the settings. Once all are saved, the message about unsaved settings disappears.
void saveAgain()
{
    isNextTryPlanned = false;
    if (saveUnsavedFiles())
        hideMessageAboutUnsavedSettings();
    else
        saveLater();
}
}

// Reads a file that the program writes. If the disk didn't take its newest content yet, this comes from memory.
std::optional<std::string> readOwnFile (const juce::File& file)
{
    {
        const std::lock_guard lock (unsavedFilesMutex);
        const auto unsaved = unsavedFiles.find (file.getFullPathName());
        if (unsaved != unsavedFiles.end())
            return unsaved->second.isToBeDeleted() ? std::nullopt : std::optional (unsaved->second.content);
    }
    std::string content;
    const auto result = safe_file::read (file.getFullPathName().toStdString(), content);
    if (result == safe_file::Reading::done)
        return content;
    if (result == safe_file::Reading::failed)
        setFileAside (file);
    return {};
}

// Reads a JSON file that the program has written before. `example` is a JSON text that shows how the file is built: if
// the example is {"names": []}, a file with {"names": 5} is damaged, because 5 isn't an array.
juce::var readJsonFile (const juce::File& file, const juce::String& example)
{
    const auto content = readOwnFile (file);
    if (! content || content->empty())
        return {};
    auto json = parseJson (*content);
    if (isBuiltLike (json, parseJson (example)))
        return json;

    // A damaged file is renamed. Otherwise, the program would overwrite it the next time it saves.
    setFileAside (file);
    return {};
}

void setUnsavedSettingsCallback (std::function<void (const juce::String&)> callback) { showUnsavedSettings = std::move (callback); }

// An empty content deletes the file. If the disk doesn't take the content, it is kept in memory and written later.
bool writeOwnFile (const juce::File& file, const std::string& content, const FileWriting& options)
{
    const std::lock_guard lock (unsavedFilesMutex);
    if (writeOrDelete (file, content, options))
    {
        unsavedFiles.erase (file.getFullPathName());
        return true;
    }
    auto& unsaved = unsavedFiles[file.getFullPathName()];
    unsaved.content = content;
    unsaved.options = options;
    juce::MessageManager::callAsync (&saveLater);
    return false;
}

bool writeJsonFile (const juce::File& file, const juce::var& json, const FileWriting& options)
{
    return writeOwnFile (file, json.isVoid() ? std::string() : juce::JSON::toString (json).toStdString(), options);
}

// If the disk is full, for example, the new contents of the program's files wait in memory (`unsavedFiles`). This tries
// once more to write all of them. False: some still can't be written.
bool saveUnsavedFiles()
{
    // Writes the new content of a file or, if this content is empty, deletes the file. True: the disk has done so.
    const auto trySaving = [] (const auto& entry)
    {
        const auto& [path, unsaved] = entry;
        return writeOrDelete (juce::File (path), unsaved.content, unsaved.options);
    };

    const std::lock_guard lock (unsavedFilesMutex);
    std::erase_if (unsavedFiles, trySaving);
    return unsavedFiles.empty();
}
