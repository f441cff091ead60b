// The picture of the picture check: four digits, a little out of line, as a PNG.
#include <array>
#include <cstdint>
#include <random>

#include <png.h>

#include "services/WebFiles.h"

namespace service
{
namespace
{
constexpr int digitWidth = 5, digitHeight = 7, pixelsPerPoint = 4, digitDistance = 28, pictureHeight = 44;

// Seven rows of five points each, the leftmost point is the highest bit.
constexpr std::array<std::array<uint8_t, digitHeight>, 10> shapes { {
    { 14, 17, 19, 21, 25, 17, 14 }, { 4, 12, 4, 4, 4, 4, 14 },    { 14, 17, 1, 2, 4, 8, 31 },   { 31, 2, 4, 2, 1, 17, 14 },
    { 2, 6, 10, 18, 31, 2, 2 },     { 31, 16, 30, 1, 1, 17, 14 }, { 6, 8, 16, 30, 17, 17, 14 }, { 31, 1, 2, 4, 8, 8, 8 },
    { 14, 17, 17, 14, 17, 17, 14 }, { 14, 17, 17, 15, 1, 2, 12 } } };

constexpr uint32_t paper = 0xf0f0f0, speckle = 0xa0a0a0, ink = 0x303030;
}

// Turns a picture into the content of a PNG file. The pixels are colours (0xRRGGBB), row by row. The result is empty if
// this fails.
std::string pngOf (const std::vector<uint32_t>& pixels, int width, int height)
{
    png_image image {};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32> (width);
    image.height = static_cast<png_uint_32> (height);

    // In memory, the lowest byte of a pixel comes first: blue, green, red, and then its opacity, which is set here.
    image.format = PNG_FORMAT_BGRA;
    constexpr uint32_t fullOpacity = 0xff000000;
    std::vector<uint32_t> opaquePixels (pixels);
    for (auto& pixel : opaquePixels)
        pixel |= fullOpacity;

    // The first call gets no memory to write to, and only computes the size.
    constexpr int keepColourDepth = 0, noRowGaps = 0;
    constexpr auto noColourMap = nullptr;
    std::string png;
    png_alloc_size_t size = 0;
    if (! png_image_write_to_memory (&image, nullptr, &size, keepColourDepth, opaquePixels.data(), noRowGaps, noColourMap))
        return {};
    png.resize (size);
    const bool isWritten = png_image_write_to_memory (&image, png.data(), &size, keepColourDepth, opaquePixels.data(), noRowGaps, noColourMap);
    return isWritten ? png : std::string();
}

// Whether a digit has ink at this point of its shape.
static bool hasInk (char digit, int row, int column)
{
    const int pointsOfRow = shapes[static_cast<size_t> (digit - '0')][static_cast<size_t> (row)];
    return (pointsOfRow >> (digitWidth - 1 - column) & 1) != 0;          // The leftmost point is the highest bit.
}

static int randomBetween (int lowest, int highest)
{
    thread_local std::minstd_rand random { std::random_device()() };
    return std::uniform_int_distribution (lowest, highest) (random);
}

// Draws a digit a little out of line, and slanted to the left or to the right.
static void drawDigit (std::vector<uint32_t>& pixels, int width, char digit, int usualLeft, int usualTop)
{
    const int left = usualLeft + randomBetween (-2, 2), top = usualTop + randomBetween (-5, 5), slantPerTenRows = randomBetween (-2, 2);
    for (int y = 0; y < digitHeight * pixelsPerPoint; ++y)
        for (int x = 0; x < digitWidth * pixelsPerPoint; ++x)
            if (hasInk (digit, y / pixelsPerPoint, x / pixelsPerPoint))
                pixels[static_cast<size_t> ((top + y) * width + left + x + slantPerTenRows * y / 10)] = ink;
}

// Draws digits that people can read, but programs hardly.
std::string digitsPicture (const std::string& digits)
{
    constexpr int topMargin = 8, leftMargin = 8, rightMargin = 4, numSpeckles = 250;
    const int width = leftMargin + digitDistance * static_cast<int> (digits.size()) + rightMargin, numPixels = width * pictureHeight;
    std::vector<uint32_t> pixels (static_cast<size_t> (numPixels), paper);
    for (int i = 0; i < numSpeckles; ++i)
        pixels[static_cast<size_t> (randomBetween (0, numPixels - 1))] = speckle;
    int left = leftMargin;
    for (const char digit : digits)
    {
        drawDigit (pixels, width, digit, left, topMargin);
        left += digitDistance;
    }
    return pngOf (pixels, width, pictureHeight);
}
}
