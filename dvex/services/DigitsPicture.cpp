// The picture of the picture check: four digits, a little out of line, as an uncompressed PNG.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <random>

#include "services/WebFiles.h"

namespace service
{
namespace
{
constexpr int digitWidth = 5, digitHeight = 7, scale = 4, step = 28, height = 44;

// Seven rows of five points each, the leftmost point is the highest bit.
constexpr std::array<std::array<uint8_t, digitHeight>, 10> shapes { {
    { 14, 17, 19, 21, 25, 17, 14 }, { 4, 12, 4, 4, 4, 4, 14 },    { 14, 17, 1, 2, 4, 8, 31 },   { 31, 2, 4, 2, 1, 17, 14 },   { 2, 6, 10, 18, 31, 2, 2 },
    { 31, 16, 30, 1, 1, 17, 14 },   { 6, 8, 16, 30, 17, 17, 14 }, { 31, 1, 2, 4, 8, 8, 8 },     { 14, 17, 17, 14, 17, 17, 14 }, { 14, 17, 17, 15, 1, 2, 12 } } };

void appendNumber (std::string& text, uint32_t number)
{
    for (const int shift : { 24, 16, 8, 0 })
        text += static_cast<char> (number >> shift & 255);
}

uint32_t checksum (const std::string& bytes)             // CRC-32
{
    uint32_t sum = ~0u;
    for (const char c : bytes)
    {
        sum ^= static_cast<uint8_t> (c);
        for (int bit = 0; bit < 8; ++bit)
            sum = sum >> 1 ^ (sum & 1 ? 0xedb88320u : 0u);
    }
    return ~sum;
}

void appendChunk (std::string& png, const std::string& kind, const std::string& content)
{
    appendNumber (png, static_cast<uint32_t> (content.size()));
    png += kind + content;
    appendNumber (png, checksum (kind + content));
}

std::string greyPng (const std::string& points, int width)
{
    std::string rows;
    for (int y = 0; y < height; ++y)
        (rows += '\0').append (points, static_cast<size_t> (y * width), static_cast<size_t> (width));

    // One stored block holds up to 65,535 bytes, which is more than this picture.
    const auto size = static_cast<unsigned> (rows.size());
    std::string packed = "\x78\x01\x01";
    for (const unsigned part : { size, size >> 8, ~size, ~size >> 8 })
        packed += static_cast<char> (part);
    packed += rows;
    uint32_t a = 1, b = 0;                               // Adler-32
    for (const char c : rows)
    {
        a = (a + static_cast<uint8_t> (c)) % 65521;
        b = (b + a) % 65521;
    }
    appendNumber (packed, b << 16 | a);

    std::string header;
    appendNumber (header, static_cast<uint32_t> (width));
    appendNumber (header, height);
    header += std::string ("\x08\x00\x00\x00\x00", 5);   // 8 bits, grey

    std::string png = "\x89PNG\r\n\x1a\n";
    appendChunk (png, "IHDR", header);
    appendChunk (png, "IDAT", packed);
    appendChunk (png, "IEND", "");
    return png;
}
}

std::string digitsPicture (const std::string& digits)
{
    const int width = step * static_cast<int> (digits.size()) + 12;
    std::string points (static_cast<size_t> (width * height), '\xf0');
    const auto paint = [&] (int x, int y, char grey)
    {
        if (x >= 0 && x < width && y >= 0 && y < height)
            points[static_cast<size_t> (y * width + x)] = grey;
    };

    std::minstd_rand random { std::random_device()() };
    const auto between = [&random] (int low, int high) { return std::uniform_int_distribution (low, high) (random); };
    for (int i = 0; i < 250; ++i)
        paint (between (0, width - 1), between (0, height - 1), '\xa0');

    for (size_t i = 0; i < digits.size(); ++i)
    {
        const auto& shape = shapes[static_cast<size_t> (digits[i] - '0')];
        const int left = 8 + step * static_cast<int> (i) + between (-2, 2), top = 8 + between (-5, 5), lean = between (-2, 2);
        for (int y = 0; y < digitHeight * scale; ++y)
            for (int x = 0; x < digitWidth * scale; ++x)
                if (shape[static_cast<size_t> (y / scale)] >> (digitWidth - 1 - x / scale) & 1)
                    paint (left + x + lean * y / 10, top + y, '\x30');
    }
    return greyPng (points, width);
}
}
