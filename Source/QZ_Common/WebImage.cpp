#include "QZ_Common/WebImage.h"

#include <dvex/http.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/ProgramReceiver.h"

namespace
{
juce::Image readImage (const juce::File& file)
{
    auto image = juce::ImageFileFormat::loadFrom (file);
    if (image.isNull())
        file.deleteFile();
    return image;
}

juce::Array<juce::File> listPictures (const juce::File& folder)
{
    return folder.isDirectory() ? folder.findChildFiles (juce::File::findFiles, false, "*.picture") : juce::Array<juce::File>();
}
}

// Names come from servers: nothing of them but their number gets into the file system.
juce::File WebImageCache::getFile (const juce::String& address) const
{
    return folder.getChildFile (juce::String::toHexString (address.hashCode64()) + ".picture");
}

juce::Image WebImageCache::find (const juce::String& address) const
{
    const auto file = getFile (address);
    return address.isNotEmpty() && file.existsAsFile() ? readImage (file) : juce::Image();
}

juce::Image WebImageCache::findLatest() const
{
    auto files = listPictures (folder);
    std::sort (files.begin(), files.end(), [] (const auto& a, const auto& b) { return a.getLastModificationTime() > b.getLastModificationTime(); });
    for (const auto& file : files)
        if (const auto image = readImage (file); image.isValid())
            return image;
    return {};
}

void WebImageCache::fetch (const juce::String& address, std::function<void (const juce::Image&)> onFetched) const
{
    const juce::URL url (address);
    const auto scheme = url.getScheme();
    const auto path = address.fromFirstOccurrenceOf ("://", false, false).fromFirstOccurrenceOf ("/", true, false);
    if (path.isEmpty() || address.retainCharacters (":").length() > 2)           // no server would know it
        return callLater (getProgramReceiver(), [onFetched = std::move (onFetched)] { onFetched ({}); });
    const int port = url.getPort() != 0 ? url.getPort() : scheme == "http" ? 80 : 443;
    dvex::QZdata_get ((scheme + "://" + url.getDomain()).toStdString(), static_cast<unsigned> (port), path.toStdString(),
                      toMessageThread (getProgramReceiver(), [file = getFile (address), onFetched = std::move (onFetched)] (auto&, const std::string& body, const std::string&, dvex::getter_indicator status)
    {
        const auto image = status == dvex::getter_indicator::failed ? juce::Image() : juce::ImageFileFormat::loadFrom (body.data(), body.size());
        if (image.isValid())
            replaceFile (file, body.data(), body.size());
        onFetched (image);
    }));
}

void WebImageCache::keepOnly (const juce::StringArray& addresses) const
{
    for (const auto& file : listPictures (folder))
        if (std::none_of (addresses.begin(), addresses.end(), [&] (const auto& address) { return getFile (address) == file; }))
            file.deleteFile();
}
