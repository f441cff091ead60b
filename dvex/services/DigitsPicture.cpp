// The picture of the picture check: four digits, a little out of line, as a PNG.
#include <algorithm>
#include <array>
#include <cstdint>
#include <random>

#include <png.h>

#include "services/WebFiles.h"

namespace service
{
namespace
{
constexpr int digitWidth = 5, digitHeight = 7, scale = 4, digitDistance = 28, height = 44;

// Seven rows of five points each, the leftmost point is the highest bit.
constexpr std::array<std::array<uint8_t, digitHeight>, 10> shapes { {
    { 14, 17, 19, 21, 25, 17, 14 }, { 4, 12, 4, 4, 4, 4, 14 },    { 14, 17, 1, 2, 4, 8, 31 },   { 31, 2, 4, 2, 1, 17, 14 },
    { 2, 6, 10, 18, 31, 2, 2 },     { 31, 16, 30, 1, 1, 17, 14 }, { 6, 8, 16, 30, 17, 17, 14 }, { 31, 1, 2, 4, 8, 8, 8 },
    { 14, 17, 17, 14, 17, 17, 14 }, { 14, 17, 17, 15, 1, 2, 12 } } };

constexpr uint32_t paper = 0xf0f0f0, speckle = 0xa0a0a0, ink = 0x303030;
}

// A picture as a PNG file; empty if it can't be written. The pixels are 0xRRGGBB.
std::string pngOf (const std::vector<uint32_t>& pixels, int width, int height)
{
    png_image image {};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32> (width);
    image.height = static_cast<png_uint_32> (height);
    image.format = PNG_FORMAT_BGRA;
    std::vector<uint32_t> opaquePixels (pixels);
    for (auto& pixel : opaquePixels)
        pixel |= 0xff000000;

    std::string png;
    png_alloc_size_t size = 0;                           // The first call only computes the size.
    if (! png_image_write_to_memory (&image, nullptr, &size, 0, opaquePixels.data(), 0, nullptr))
        return {};
    png.resize (size);
    return png_image_write_to_memory (&image, png.data(), &size, 0, opaquePixels.data(), 0, nullptr) ? png : std::string();
}

// Whether a digit has ink at this point of its shape.
static bool hasInk (char digit, int row, int column)
{
    const int pointsOfRow = shapes[static_cast<size_t> (digit - '0')][static_cast<size_t> (row)];
    return (pointsOfRow >> (digitWidth - 1 - column) & 1) != 0;          // The leftmost point is the highest bit.
}

// Draws the digits that a user has to type to show that he isn't a program. Speckles, shifts and a slant make them hard to read by machine.
std::string digitsPicture (const std::string& digits)
{
    constexpr int topMargin = 8, leftMargin = 8, rightMargin = 4, numSpeckles = 250;
    const int width = leftMargin + digitDistance * static_cast<int> (digits.size()) + rightMargin;
    std::vector<uint32_t> pixels (static_cast<size_t> (width * height), paper);
    const auto paint = [&] (int x, int y, uint32_t colour)
    {
        if (x >= 0 && x < width && y >= 0 && y < height)
            pixels[static_cast<size_t> (y * width + x)] = colour;
    };

    std::minstd_rand random { std::random_device()() };
    const auto randomBetween = [&random] (int low, int high) { return std::uniform_int_distribution (low, high) (random); };
    for (int i = 0; i < numSpeckles; ++i)
        paint (randomBetween (0, width - 1), randomBetween (0, height - 1), speckle);
    int leftOfDigit = leftMargin;
    for (const char digit : digits)
    {
        const int left = leftOfDigit + randomBetween (-2, 2), top = topMargin + randomBetween (-5, 5), shiftInTenRows = randomBetween (-2, 2);
        for (int y = 0; y < digitHeight * scale; ++y)
            for (int x = 0; x < digitWidth * scale; ++x)
                if (hasInk (digit, y / scale, x / scale))
                    paint (left + x + shiftInTenRows * y / 10, top + y, ink);
        leftOfDigit += digitDistance;
    }
    return pngOf (pixels, width, height);
}
}
