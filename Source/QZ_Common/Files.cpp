#include "QZ_Common/Files.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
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

void setFileAside (const juce::File& file)
{
    const auto path = file.getFullPathName().toStdString();
    getLogger().error ("cannot read {}{}", path, safe_file::setAside (path) ? ", kept as .bad" : " nor set it aside");
}

juce::var readJsonFile (const juce::File& file)
{
    if (! file.existsAsFile() || file.getSize() == 0)
        return {};

    juce::MemoryBlock content;
    auto json = file.loadFileAsData (content) ? parseJson (content.toString().toStdString()) : juce::var();
    if (json.isVoid())
        setFileAside (file);
    return json;
}

static std::function<void()> unsavedSettingsCallback;

void setUnsavedSettingsCallback (std::function<void()> callback) { unsavedSettingsCallback = std::move (callback); }

bool writeJsonFile (const juce::File& file, const juce::var& json, const FileWriting& how)
{
    const bool ok = replaceFile (file, juce::JSON::toString (json), how);
    if (! ok)
        juce::MessageManager::callAsync ([]
        {
            if (const auto callback = std::exchange (unsavedSettingsCallback, nullptr))
                callback();
        });
    return ok;
}
