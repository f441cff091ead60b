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
constexpr juce::int64 mostPixels = 10'000'000;           // a 4K screen has 8 million
constexpr juce::uint32 longestReading = 2000;            // milliseconds
constexpr size_t usualPieceLength = 65536, jpegPieceLength = 1024;   // bytes that are decoded at once: a few of a JPEG can take long

bool isTooLarge (juce::int64 width, juce::int64 height) { return width * height > mostPixels; }

// Makes an image from rows of pixels. Each pixel has red, green, blue and, with four channels, alpha.
juce::Image makeImage (const juce::uint8* rows, int width, int height, int rowLength, int numChannels)
{
    juce::Image image (juce::Image::ARGB, width, height, false);
    const juce::Image::BitmapData target (image, juce::Image::BitmapData::writeOnly);
    for (int y = 0; y < height; ++y)
    {
        const auto* colours = rows + y * rowLength;
        auto* pixel = reinterpret_cast<juce::PixelARGB*> (target.getLinePointer (y));
        for (int x = 0; x < width; ++x, colours += numChannels, ++pixel)
        {
            const juce::uint8 alpha = numChannels == 4 ? colours[3] : 255;
            *pixel = { alpha, colours[0], colours[1], colours[2] };
            pixel->premultiply();
        }
    }
    return image;
}

// Decodes a picture with GTK's library, piece by piece. After two seconds it gives up, because some files keep the library busy for minutes.
// Callers have to check the width and height before, because some versions of the library accept pictures that are too large.
juce::Image decodeWithGtk (const char* format, std::string_view content, size_t pieceLength)
{
    const std::unique_ptr<GdkPixbufLoader, void (*) (void*)> loader (gdk_pixbuf_loader_new_with_type (format, nullptr), g_object_unref);
    if (loader == nullptr)
        return {};

    const auto start = juce::Time::getMillisecondCounter();
    bool isReadable = true;
    while (isReadable && ! content.empty())
    {
        const auto piece = content.substr (0, pieceLength);
        const bool isInTime = juce::Time::getMillisecondCounter() - start < longestReading;
        isReadable = isInTime && gdk_pixbuf_loader_write (loader.get(), reinterpret_cast<const guchar*> (piece.data()), piece.size(), nullptr);
        content.remove_prefix (piece.size());
    }
    const bool isComplete = gdk_pixbuf_loader_close (loader.get(), nullptr);
    if (! isReadable || ! isComplete)
        return {};

    const auto* source = gdk_pixbuf_loader_get_pixbuf (loader.get());
    if (source == nullptr)
        return {};
    return makeImage (gdk_pixbuf_read_pixels (source), gdk_pixbuf_get_width (source), gdk_pixbuf_get_height (source),
                      gdk_pixbuf_get_rowstride (source), gdk_pixbuf_get_n_channels (source));
}

// A PNG consists of chunks, each with its length, name, data and checksum. Only the chunks with the picture are kept, because a text in
// a short file could make libpng take gigabytes of memory.
std::string removeTextsFromPng (std::string_view png)
{
    constexpr std::string_view pictureChunks = "IHDR gAMA PLTE tRNS IDAT IEND";
    constexpr size_t signatureLength = 8, lengthWithoutData = 12;
    std::string picture (png.substr (0, signatureLength));
    for (size_t place = signatureLength; place + lengthWithoutData <= png.size();)
    {
        const auto dataLength = juce::ByteOrder::bigEndianInt (&png[place]);
        const auto chunk = png.substr (place, lengthWithoutData + dataLength);
        const auto name = chunk.substr (4, 4);
        if (pictureChunks.find (name) != pictureChunks.npos)
            picture += chunk;
        place += chunk.size();
    }
    return picture;
}

// Decodes a PNG with libpng. This would make pictures with 16 bits per colour too light, so GTK's library decodes them.
juce::Image readPng (std::string_view content)
{
    const auto picture = removeTextsFromPng (content);   // which could make libpng take gigabytes of memory
    png_image png {};
    png.version = PNG_IMAGE_VERSION;
    const std::unique_ptr<png_image, void (*) (png_image*)> freedAtTheEnd (&png, png_image_free);
    if (! png_image_begin_read_from_memory (&png, picture.data(), picture.size()) || isTooLarge (png.width, png.height))
        return {};
    const bool has16BitsPerColour = (png.format & PNG_FORMAT_FLAG_LINEAR) != 0;
    if (has16BitsPerColour)
        return decodeWithGtk ("png", picture, usualPieceLength);
    png.format = PNG_FORMAT_RGBA;
    std::vector<juce::uint8> rows (PNG_IMAGE_SIZE (png));
    if (! png_image_finish_read (&png, nullptr, rows.data(), 0, nullptr))
        return {};
    return makeImage (rows.data(), (int) png.width, (int) png.height, (int) PNG_IMAGE_ROW_STRIDE (png), 4);
}

// A JPEG consists of segments. The second byte of each tells its kind. Most kinds have their length in the next two bytes.
bool hasLength (juce::uint8 kind) { return kind >= 0xc0 && kind != 0xff && (kind < 0xd0 || kind > 0xd9); }

// Whether this kind of JPEG segment contains the height and width of the picture.
bool hasPictureSize (juce::uint8 kind) { return kind >= 0xc0 && kind < 0xd0 && kind != 0xc4 && kind != 0xc8 && kind != 0xcc; }

// Skips the beginning of a JPEG, up to the segment with the height and width of the picture. Empty: there is none.
std::string_view skipToPictureSize (std::string_view jpeg)
{
    constexpr size_t signatureLength = 2, lengthWithSize = 9;
    jpeg.remove_prefix (signatureLength);
    while (jpeg.size() >= lengthWithSize)
    {
        const bool isSegment = jpeg[0] == '\xff';
        const auto kind = static_cast<juce::uint8> (jpeg[1]);
        if (isSegment && hasPictureSize (kind))
            return jpeg;
        const size_t step = isSegment && hasLength (kind) ? 2 + juce::ByteOrder::bigEndianShort (&jpeg[2]) : 1;
        jpeg.remove_prefix (std::min (step, jpeg.size()));
    }
    return {};
}

// Decodes a JPEG, unless it is too large.
juce::Image readJpeg (std::string_view content)
{
    const auto segment = skipToPictureSize (content);
    if (segment.empty())
        return {};
    const auto height = juce::ByteOrder::bigEndianShort (&segment[5]), width = juce::ByteOrder::bigEndianShort (&segment[7]);
    return isTooLarge (width, height) ? juce::Image() : decodeWithGtk ("jpeg", content, jpegPieceLength);
}

juce::Image readGif (std::string_view content)
{
    constexpr size_t widthPlace = 6, heightPlace = 8, headerLength = 10;
    if (content.size() < headerLength)
        return {};
    const auto width = juce::ByteOrder::littleEndianShort (&content[widthPlace]), height = juce::ByteOrder::littleEndianShort (&content[heightPlace]);
    return isTooLarge (width, height) ? juce::Image() : decodeWithGtk ("gif", content, usualPieceLength);
}

// A PNG or JPEG that was cut off is no error to its reader, so their end is looked for.
constexpr struct { std::string_view start, end; juce::Image (*read) (std::string_view content); } formats[] {
    { "\x89PNG", "IEND", readPng }, { "\xff\xd8\xff", "\xff\xd9", readJpeg }, { "GIF8", {}, readGif } };

// A file that can't be read is deleted, so that the picture is fetched anew.
juce::Image readOrDelete (const juce::File& file)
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

// Decodes a PNG, JPEG or GIF. Null: the picture is damaged, too large, or has another format.
juce::Image readWebImage (const void* data, size_t size)
{
    const std::string_view content (static_cast<const char*> (data), size);
    for (const auto& format : formats)
        if (content.starts_with (format.start) && content.find (format.end) != content.npos)
            return format.read (content);
    return {};
}

juce::Image readWebImage (const juce::File& file)
{
    std::string content;
    safe_file::read (file.getFullPathName().toStdString(), content);
    return readWebImage (content.data(), content.size());
}

// The file is named by the hash code of the address, because an address may have characters that a file name can't have.
juce::File WebImageCache::getFile (const juce::String& address) const
{
    return folder.getChildFile (juce::String::toHexString (address.hashCode64()) + ".picture");
}

juce::Image WebImageCache::find (const juce::String& address) const
{
    const auto file = getFile (address);
    return address.isNotEmpty() && file.existsAsFile() ? readOrDelete (file) : juce::Image();
}

// The newest picture in the folder that can be read.
juce::Image WebImageCache::findLatest() const
{
    auto newestFirst = listPictures (folder);
    std::sort (newestFirst.begin(), newestFirst.end(),
               [] (const auto& a, const auto& b) { return a.getLastModificationTime() > b.getLastModificationTime(); });
    for (const auto& file : newestFirst)
        if (const auto image = readOrDelete (file); image.isValid())
            return image;
    return {};
}

// Downloads a picture, and stores it for the next time. If that fails, onFetched gets a null image.
void WebImageCache::fetch (const juce::String& address, std::function<void (const juce::Image&)> onFetched) const
{
    const juce::URL url (address);
    const auto scheme = url.getScheme();
    const auto path = address.fromFirstOccurrenceOf ("://", false, false).fromFirstOccurrenceOf ("/", true, false);
    constexpr int mostColons = 2;                        // behind "https" and before the port
    const bool isUsable = path.isNotEmpty() && address.retainCharacters (":").length() <= mostColons;
    if (! isUsable)
        return callLater (getProgramReceiver(), [onFetched = std::move (onFetched)] { onFetched ({}); });

    const int usualPort = scheme == "http" ? 80 : 443;
    const int port = url.getPort() != 0 ? url.getPort() : usualPort;
    dvex::QZdata_get ((scheme + "://" + url.getDomain()).toStdString(), static_cast<unsigned> (port), path.toStdString(),
                      toMessageThread ([file = getFile (address), onFetched = std::move (onFetched)]
                          (const std::string& body, const std::string&, dvex::getter_indicator status)
    {
        const auto image = status == dvex::getter_indicator::failed ? juce::Image() : readWebImage (body.data(), body.size());
        if (image.isValid())
            replaceFile (file, body.data(), body.size());
        onFetched (image);
    }));
}

// Deletes all pictures but those of these addresses.
void WebImageCache::deleteAllExcept (const juce::StringArray& addresses) const
{
    for (const auto& file : listPictures (folder))
        if (std::none_of (addresses.begin(), addresses.end(), [&] (const auto& address) { return getFile (address) == file; }))
            file.deleteFile();
}
