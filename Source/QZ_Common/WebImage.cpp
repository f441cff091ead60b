#include "QZ_Common/WebImage.h"

#include <dvex/http.h>
#include <gdk-pixbuf/gdk-pixbuf.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/ProgramReceiver.h"
#include "platform/files/SafeFile.h"

namespace
{
constexpr juce::int64 mostPoints = 10'000'000;           // a 4K screen has 8 million
constexpr juce::uint32 longestReading = 2000;            // milliseconds

// A PNG or JPEG that was cut off is no error to its loader, so their end is looked for. All are read in pieces, until time is
// up: some keep their loader busy for minutes. In a JPEG a few bytes are enough for that, so its pieces are small.
constexpr struct { const char* name; std::string_view start, end; size_t piece; } formats[] {
    { "png", "\x89PNG", "IEND", 65536 }, { "jpeg", "\xff\xd8\xff", "\xff\xd9", 1024 }, { "gif", "GIF8", {}, 65536 } };

// Called before the loader takes memory for the picture.
void refuseHugeImage (GdkPixbufLoader* loader, int width, int height)
{
    if (juce::int64 { width } * height > mostPoints)
        gdk_pixbuf_loader_set_size (loader, 0, 0);
}

juce::Image readKept (const juce::File& file)
{
    auto image = readWebImage (file);
    if (image.isNull())
        file.deleteFile();
    return image;
}

juce::Array<juce::File> listPictures (const juce::File& folder)
{
    return folder.isDirectory() ? folder.findChildFiles (juce::File::findFiles, false, "*.picture") : juce::Array<juce::File>();
}
}

// The toolkit's own readers crash on damaged files.
juce::Image readWebImage (const void* data, size_t size)
{
    const std::string_view content (static_cast<const char*> (data), size);
    const auto* format = std::find_if (std::begin (formats), std::end (formats), [content] (const auto& known)
    {
        return content.starts_with (known.start) && content.find (known.end) != content.npos;
    });
    if (format == std::end (formats))
        return {};

    const std::unique_ptr<GdkPixbufLoader, void (*) (void*)> loader (gdk_pixbuf_loader_new_with_type (format->name, nullptr), g_object_unref);
    if (loader == nullptr)
        return {};
    g_signal_connect (loader.get(), "size-prepared", G_CALLBACK (refuseHugeImage), nullptr);
    const auto start = juce::Time::getMillisecondCounter();
    bool isWhole = true;
    for (size_t done = 0; isWhole && done < size; done += format->piece)
        isWhole = juce::Time::getMillisecondCounter() - start < longestReading
               && gdk_pixbuf_loader_write (loader.get(), static_cast<const guchar*> (data) + done, std::min (format->piece, size - done), nullptr);
    if (! gdk_pixbuf_loader_close (loader.get(), nullptr) || ! isWhole)
        return {};
    const auto* source = gdk_pixbuf_loader_get_pixbuf (loader.get());
    if (source == nullptr)
        return {};

    juce::Image image (juce::Image::ARGB, gdk_pixbuf_get_width (source), gdk_pixbuf_get_height (source), false);
    juce::Image::BitmapData target (image, juce::Image::BitmapData::writeOnly);
    const int numChannels = gdk_pixbuf_get_n_channels (source);
    for (int y = 0; y < target.height; ++y)
    {
        const auto* point = gdk_pixbuf_read_pixels (source) + y * gdk_pixbuf_get_rowstride (source);
        for (int x = 0; x < target.width; ++x, point += numChannels)
            target.setPixelColour (x, y, juce::Colour (point[0], point[1], point[2], numChannels == 4 ? point[3] : juce::uint8 (255)));
    }
    return image;
}

juce::Image readWebImage (const juce::File& file)
{
    std::string content;
    safe_file::read (file.getFullPathName().toStdString(), content);
    return readWebImage (content.data(), content.size());
}

// Names come from servers: nothing of them but their number gets into the file system.
juce::File WebImageCache::getFile (const juce::String& address) const
{
    return folder.getChildFile (juce::String::toHexString (address.hashCode64()) + ".picture");
}

juce::Image WebImageCache::find (const juce::String& address) const
{
    const auto file = getFile (address);
    return address.isNotEmpty() && file.existsAsFile() ? readKept (file) : juce::Image();
}

juce::Image WebImageCache::findLatest() const
{
    auto files = listPictures (folder);
    std::sort (files.begin(), files.end(), [] (const auto& a, const auto& b) { return a.getLastModificationTime() > b.getLastModificationTime(); });
    for (const auto& file : files)
        if (const auto image = readKept (file); image.isValid())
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
        const auto image = status == dvex::getter_indicator::failed ? juce::Image() : readWebImage (body.data(), body.size());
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
