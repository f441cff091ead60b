// The byte stream of the formula files: fixed header, then little-endian values and texts with their length.
#pragma once

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

// Thrown for a short or damaged file, and for a formula too long to be stored. The store catches it.
struct ArchiveError : std::runtime_error
{
    using std::runtime_error::runtime_error;
};

constexpr uint32_t formulaFileKey = 0x31304c46;       // "FL01"

inline std::string getArchiveHeader()
{
    return { "\x16\0\0\0serialization::archive\x11\0\x04\x04\x04\x08\x01\0\0\0", 36 };
}

class ArchiveWriter
{
public:
    ArchiveWriter() : bytes (getArchiveHeader()) {}

    // Appends a number as its bytes in memory.
    template <typename Number> void write (Number number)
    {
        static_assert (std::is_arithmetic_v<Number>);
        bytes.append (reinterpret_cast<const char*> (&number), sizeof (number));
    }
    void write (bool value) { write<uint8_t> (value ? 1 : 0); }
    void writeText (std::string_view text)
    {
        write (static_cast<int32_t> (text.size()));
        bytes.append (text);
    }
    void writeRaw (std::string_view raw) { bytes.append (raw); }

    const std::string& getBytes() const { return bytes; }

private:
    std::string bytes;
};

class ArchiveReader
{
public:
    explicit ArchiveReader (std::string_view file) : unreadBytes (file)
    {
        if (readRaw (getArchiveHeader().size()) != getArchiveHeader())
            throw ArchiveError ("not a formula file");
    }

    // Reads a number that was written as its bytes in memory.
    template <typename Number> Number read()
    {
        static_assert (std::is_arithmetic_v<Number> && ! std::is_same_v<Number, bool>, "readBool reads a bool");
        Number number;
        std::memcpy (&number, readRaw (sizeof (number)).data(), sizeof (number));
        return number;
    }
    bool readBool() { return read<uint8_t>() != 0; }

    // Takes the next bytes of the file as they are.
    std::string_view readRaw (size_t length)
    {
        if (length > unreadBytes.size())
            throw ArchiveError ("file ends too early");
        const auto raw = unreadBytes.substr (0, length);
        unreadBytes.remove_prefix (length);
        return raw;
    }
    std::string readText() { return std::string (readRaw (readCount (1))); }

    // Reads how many entries follow. A count is impossible if the rest of the file is too short for so many entries of the smallest size.
    size_t readCount (size_t smallestEntry)
    {
        const auto count = read<int32_t>();
        if (count < 0 || static_cast<size_t> (count) > unreadBytes.size() / smallestEntry)
            throw ArchiveError ("impossible count");
        return static_cast<size_t> (count);
    }

private:
    std::string_view unreadBytes;
};
