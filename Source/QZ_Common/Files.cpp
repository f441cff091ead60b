#include "QZ_Common/Files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"

namespace
{
bool writeAll (int handle, const char* data, size_t bytes)
{
    while (bytes > 0)
    {
        const auto written = ::write (handle, data, bytes);
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return false;
        data += written;
        bytes -= (size_t) written;
    }
    return true;
}
}

bool replaceFile (const juce::File& file, const void* data, size_t bytes, const FileWriting& how)
{
    const auto path = file.getFullPathName().toStdString();
    const auto temporary = path + ".tmp";

    file.getParentDirectory().createDirectory();
    ::unlink (temporary.c_str());                        // left by a crash, perhaps with other rights
    const int handle = ::open (temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, how.ownerOnly ? 0600 : 0644);

    bool ok = handle >= 0 && writeAll (handle, static_cast<const char*> (data), bytes) && ::fsync (handle) == 0;
    if (handle >= 0)
        ok = ::close (handle) == 0 && ok;
    ok = ok && ::rename (temporary.c_str(), path.c_str()) == 0;

    if (! ok)
    {
        getLogger().error ("cannot write {}: {}", path, std::strerror (errno));
        ::unlink (temporary.c_str());
    }
    return ok;
}

bool replaceFile (const juce::File& file, const juce::String& text, const FileWriting& how)
{
    return replaceFile (file, text.toRawUTF8(), text.getNumBytesAsUTF8(), how);
}

void setFileAside (const juce::File& file)
{
    const auto path = file.getFullPathName().toStdString();
    getLogger().error ("cannot read {}, kept as .bad", path);
    ::rename (path.c_str(), (path + ".bad").c_str());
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

bool writeJsonFile (const juce::File& file, const juce::var& json, const FileWriting& how)
{
    return replaceFile (file, juce::JSON::toString (json), how);
}
