#include "QZ_Common/WebImage.h"

#include <dvex/http.h>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <png.h>

#include "QZ_Common/Files.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/ProgramReceiver.h"
#include "platform/files/SafeFile.h"

namespace
{
constexpr juce::int64 mostPoints = 10'000'000;           // a 4K screen has 8 million
constexpr juce::uint32 longestReading = 2000;            // milliseconds

bool isTooLarge (juce::int64 width, juce::int64 height) { return width * height > mostPoints; }

// Rows of red, green, blue and, with four channels, alpha.
juce::Image makeImage (const juce::uint8* rows, int width, int height, int rowLength, int numChannels)
{
    juce::Image image (juce::Image::ARGB, width, height, false);
    const juce::Image::BitmapData target (image, juce::Image::BitmapData::writeOnly);
    for (int y = 0; y < height; ++y)
    {
        const auto* point = rows + y * rowLength;
        auto* pixel = reinterpret_cast<juce::PixelARGB*> (target.getLinePointer (y));
        for (int x = 0; x < width; ++x, point += numChannels, ++pixel)
        {
            *pixel = { numChannels == 4 ? point[3] : juce::uint8 (255), point[0], point[1], point[2] };
            pixel->premultiply();
        }
    }
    return image;
}

// In pieces, until time is up: some pictures keep their loader busy for minutes. Their size must be known to be harmless: newer
// loaders can't be stopped by it.
juce::Image readInPieces (const char* format, std::string_view content, size_t piece)
{
    const std::unique_ptr<GdkPixbufLoader, void (*) (void*)> loader (gdk_pixbuf_loader_new_with_type (format, nullptr), g_object_unref);
    if (loader == nullptr)
        return {};
    const auto start = juce::Time::getMillisecondCounter();
    bool isWhole = true;
    for (; isWhole && ! content.empty(); content.remove_prefix (std::min (piece, content.size())))
        isWhole = juce::Time::getMillisecondCounter() - start < longestReading
               && gdk_pixbuf_loader_write (loader.get(), reinterpret_cast<const guchar*> (content.data()), std::min (piece, content.size()), nullptr);
    if (! gdk_pixbuf_loader_close (loader.get(), nullptr) || ! isWhole)
        return {};
    const auto* source = gdk_pixbuf_loader_get_pixbuf (loader.get());
    if (source == nullptr)
        return {};
    return makeImage (gdk_pixbuf_read_pixels (source), gdk_pixbuf_get_width (source), gdk_pixbuf_get_height (source),
                      gdk_pixbuf_get_rowstride (source), gdk_pixbuf_get_n_channels (source));
}

// Without texts and the like, which libpng would make room for: a short one can take gigabytes.
std::string getPictureOnly (std::string_view png)
{
    constexpr size_t signature = 8, frame = 12;          // frame: length, name and checksum of each chunk
    std::string picture (png.substr (0, signature));
    for (size_t place = signature; place + frame <= png.size();)
    {
        const auto chunk = png.substr (place, frame + juce::ByteOrder::bigEndianInt (&png[place]));
        if (std::string_view ("IHDR gAMA PLTE tRNS IDAT IEND").find (chunk.substr (4, 4)) != std::string_view::npos)
            picture += chunk;
        place += chunk.size();
    }
    return picture;
}

juce::Image readPng (std::string_view content)
{
    const auto picture = getPictureOnly (content);
    png_image png {};
    png.version = PNG_IMAGE_VERSION;
    const std::unique_ptr<png_image, void (*) (png_image*)> end (&png, png_image_free);
    if (! png_image_begin_read_from_memory (&png, picture.data(), picture.size()) || isTooLarge (png.width, png.height))
        return {};
    if ((png.format & PNG_FORMAT_FLAG_LINEAR) != 0)      // 16 bits for each colour: libpng makes them lighter, and mixes up interlaced ones
        return readInPieces ("png", picture, 65536);
    png.format = PNG_FORMAT_RGBA;
    std::vector<juce::uint8> rows (PNG_IMAGE_SIZE (png));
    if (! png_image_finish_read (&png, nullptr, rows.data(), 0, nullptr))
        return {};
    return makeImage (rows.data(), (int) png.width, (int) png.height, (int) PNG_IMAGE_ROW_STRIDE (png), 4);
}

juce::Image readJpeg (std::string_view content)
{
    const auto number = [content] (size_t place) { return juce::ByteOrder::bigEndianShort (&content[place]); };
    for (size_t place = 2; place + 9 <= content.size();)
    {
        const auto mark = static_cast<juce::uint8> (content[place + 1]);
        const bool isSegment = content[place] == '\xff' && mark >= 0xc0 && mark != 0xff && (mark < 0xd0 || mark > 0xd9);
        const bool hasSize = isSegment && mark < 0xd0 && mark != 0xc4 && mark != 0xc8 && mark != 0xcc;
        if (hasSize)
            return isTooLarge (number (place + 5), number (place + 7)) ? juce::Image()
                 : readInPieces ("jpeg", content, 1024);                                                    // a few bytes can take long
        place += isSegment ? 2u + number (place + 2) : 1u;
    }
    return {};
}

juce::Image readGif (std::string_view content)
{
    const auto number = [content] (size_t place) { return juce::ByteOrder::littleEndianShort (&content[place]); };
    return content.size() < 10 || isTooLarge (number (6), number (8)) ? juce::Image() : readInPieces ("gif", content, 65536);
}

// A PNG or JPEG that was cut off is no error to its reader, so their end is looked for.
constexpr struct { std::string_view start, end; juce::Image (*read) (std::string_view content); } formats[] {
    { "\x89PNG", "IEND", readPng }, { "\xff\xd8\xff", "\xff\xd9", readJpeg }, { "GIF8", {}, readGif } };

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
    return format != std::end (formats) ? format->read (content) : juce::Image();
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
                      toMessageThread (getProgramReceiver(), [file = getFile (address), onFetched = std::move (onFetched)]
                          (auto&, const std::string& body, const std::string&, dvex::getter_indicator status)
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
