#include "QZ_Common/WebImage.h"

#include <dvex/http.h>
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <png.h>

#include "QZ_Common/Files.h"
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

// Decodes a file, but gives up after two seconds: some files would take minutes. The result is false if the file can't be decoded.
bool decodeInTime (GdkPixbufLoader* loader, std::string_view content, size_t pieceLength)
{
    const auto start = juce::Time::getMillisecondCounter();
    while (! content.empty())
    {
        const auto piece = content.substr (0, pieceLength);
        const bool isTooLate = juce::Time::getMillisecondCounter() - start >= longestReading;
        if (isTooLate || ! gdk_pixbuf_loader_write (loader, reinterpret_cast<const guchar*> (piece.data()), piece.size(), nullptr))
            return false;
        content.remove_prefix (piece.size());
    }
    return true;
}

// Decodes a picture with GTK's library. Callers make sure that it isn't too large, because some versions of the library don't.
juce::Image decodeWithGtk (const char* format, std::string_view content, size_t pieceLength = usualPieceLength)
{
    const std::unique_ptr<GdkPixbufLoader, void (*) (void*)> loader (gdk_pixbuf_loader_new_with_type (format, nullptr), g_object_unref);
    if (loader == nullptr)
        return {};
    const bool isDecoded = decodeInTime (loader.get(), content, pieceLength);
    const bool isComplete = gdk_pixbuf_loader_close (loader.get(), nullptr);
    const auto* picture = isDecoded && isComplete ? gdk_pixbuf_loader_get_pixbuf (loader.get()) : nullptr;
    if (picture == nullptr)
        return {};
    return makeImage (gdk_pixbuf_read_pixels (picture), gdk_pixbuf_get_width (picture), gdk_pixbuf_get_height (picture),
                      gdk_pixbuf_get_rowstride (picture), gdk_pixbuf_get_n_channels (picture));
}

// Whether a chunk of a PNG belongs to the picture, unlike texts, for example. A chunk begins with four bytes for its length and four for its name.
bool isPartOfPicture (std::string_view chunk)
{
    constexpr std::string_view namesInPicture = "IHDR gAMA PLTE tRNS IDAT IEND";
    const auto name = chunk.substr (4, 4);
    return namesInPicture.find (name) != std::string_view::npos;
}

// Removes the texts from a PNG. Even in a short file, they could make libpng take gigabytes of memory.
std::string removeTextsFromPng (std::string_view png)
{
    constexpr size_t signatureLength = 8, lengthWithoutData = 12;
    std::string picture (png.substr (0, signatureLength));
    png.remove_prefix (signatureLength);
    while (png.size() >= lengthWithoutData)
    {
        const auto dataLength = juce::ByteOrder::bigEndianInt (png.data());
        const auto chunk = png.substr (0, lengthWithoutData + dataLength);
        if (isPartOfPicture (chunk))
            picture += chunk;
        png.remove_prefix (chunk.size());
    }
    return picture;
}

// Decodes the pixels of a PNG that libpng has begun to read.
juce::Image readPixels (png_image& png)
{
    png.format = PNG_FORMAT_RGBA;
    std::vector<juce::uint8> rows (PNG_IMAGE_SIZE (png));
    if (! png_image_finish_read (&png, nullptr, rows.data(), 0, nullptr))
        return {};
    return makeImage (rows.data(), (int) png.width, (int) png.height, (int) PNG_IMAGE_ROW_STRIDE (png), 4);
}

// Decodes a PNG. Only pictures with 16 bits per colour are decoded by GTK's library, because libpng would make them too light.
juce::Image readPng (std::string_view content)
{
    const auto picture = removeTextsFromPng (content);
    png_image png {};
    png.version = PNG_IMAGE_VERSION;
    const std::unique_ptr<png_image, void (*) (png_image*)> freedAtTheEnd (&png, png_image_free);
    if (! png_image_begin_read_from_memory (&png, picture.data(), picture.size()) || isTooLarge (png.width, png.height))
        return {};
    const bool has16BitsPerColour = (png.format & PNG_FORMAT_FLAG_LINEAR) != 0;
    return has16BitsPerColour ? decodeWithGtk ("png", picture) : readPixels (png);
}

// A JPEG consists of segments. Each begins with the byte 0xff and its kind. Most kinds have their length in the next two bytes.
juce::uint8 getKind (std::string_view segment) { return segment[0] == '\xff' ? static_cast<juce::uint8> (segment[1]) : 0; }
bool hasLength (juce::uint8 kind) { return kind >= 0xc0 && kind != 0xff && (kind < 0xd0 || kind > 0xd9); }
int readNumber (std::string_view segment, size_t place) { return juce::ByteOrder::bigEndianShort (&segment[place]); }
size_t getLength (std::string_view segment) { return hasLength (getKind (segment)) ? 2 + static_cast<size_t> (readNumber (segment, 2)) : 1; }

// Whether this kind of JPEG segment contains the height and width of the picture.
bool hasPictureSize (juce::uint8 kind) { return kind >= 0xc0 && kind < 0xd0 && kind != 0xc4 && kind != 0xc8 && kind != 0xcc; }

// Finds the segment of a JPEG that contains the height and width of the picture. Empty: there is none.
std::string_view findSegmentWithSize (std::string_view jpeg)
{
    constexpr size_t signatureLength = 2, shortestWithSize = 9;
    jpeg.remove_prefix (signatureLength);
    while (jpeg.size() >= shortestWithSize)
    {
        if (hasPictureSize (getKind (jpeg)))
            return jpeg;
        jpeg.remove_prefix (std::min (getLength (jpeg), jpeg.size()));
    }
    return {};
}

// Decodes a JPEG, unless it is too large. It is decoded in small pieces, so that one that takes too long can be given up.
juce::Image readJpeg (std::string_view content)
{
    constexpr size_t heightPlace = 5, widthPlace = 7;
    const auto segment = findSegmentWithSize (content);
    if (segment.empty() || isTooLarge (readNumber (segment, widthPlace), readNumber (segment, heightPlace)))
        return {};
    return decodeWithGtk ("jpeg", content, jpegPieceLength);
}

juce::Image readGif (std::string_view content)
{
    constexpr size_t widthPlace = 6, heightPlace = 8, headerLength = 10;
    if (content.size() < headerLength)
        return {};
    const auto width = juce::ByteOrder::littleEndianShort (&content[widthPlace]), height = juce::ByteOrder::littleEndianShort (&content[heightPlace]);
    return isTooLarge (width, height) ? juce::Image() : decodeWithGtk ("gif", content);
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

// The part of a web address that follows the server, such as "/pictures/1.png".
static juce::String getPath (const juce::String& address)
{
    return address.fromFirstOccurrenceOf ("://", false, false).fromFirstOccurrenceOf ("/", true, false);
}

// Whether a web address names its server by an IPv6 address, which isn't supported. Such addresses have many colons:
// "https://[2001:db8::1]/1.png" has more than "https://server:443/1.png".
static bool hasIpv6Server (const juce::String& address) { return address.retainCharacters (":").length() > 2; }

// The port of a web address. An address without a port means the usual one of http or https.
static int getPort (const juce::URL& url)
{
    const int usualPort = url.getScheme() == "http" ? 80 : 443;
    return url.getPort() != 0 ? url.getPort() : usualPort;
}

// Reads a downloaded picture, and stores it in this file for the next time. A null image means that it can't be read.
static juce::Image readAndStore (const std::string& content, const juce::File& file)
{
    const auto image = readWebImage (content.data(), content.size());
    if (image.isValid())
        replaceFile (file, content.data(), content.size());
    return image;
}

// Downloads a picture from the web. `onFetched` gets the picture later, or a null image if that fails.
void WebImageCache::fetch (const juce::String& address, std::function<void (const juce::Image&)> onFetched) const
{
    // An address without a path names no picture, and IPv6 servers aren't supported. In both cases, `onFetched` gets a
    // null image, but not at once: toMessageThread() makes a function that calls `onFetched` after the present event.
    const auto path = getPath (address);
    if (path.isEmpty() || hasIpv6Server (address))
        return toMessageThread (onFetched) (juce::Image());

    const auto takeAnswer = [file = getFile (address), onFetched] (const std::string& content, const std::string&, dvex::getter_indicator status)
    {
        const bool hasFailed = status == dvex::getter_indicator::failed;
        onFetched (hasFailed ? juce::Image() : readAndStore (content, file));
    };
    const juce::URL url (address);
    const auto server = url.getScheme() + "://" + url.getDomain();
    dvex::QZdata_get (server.toStdString(), static_cast<unsigned> (getPort (url)), path.toStdString(), toMessageThread (takeAnswer));
}

// Deletes all pictures but those of these addresses.
void WebImageCache::deleteAllExcept (const juce::StringArray& addresses) const
{
    for (const auto& file : listPictures (folder))
        if (std::none_of (addresses.begin(), addresses.end(), [&] (const auto& address) { return getFile (address) == file; }))
            file.deleteFile();
}
