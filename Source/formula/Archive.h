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
    std::string header ("\x16\0\0\0serialization::archive\x11\0\x04\x04\x04\x08\x01\0\0\0", 36);
    return header;
}

class ArchiveWriter
{
public:
    ArchiveWriter() : bytes (getArchiveHeader()) {}

    template <typename T> void write (T value)
    {
        static_assert (std::is_arithmetic_v<T>);
        char area[sizeof (T)];
        std::memcpy (area, &value, sizeof (T));
        bytes.append (area, sizeof (T));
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
    explicit ArchiveReader (std::string_view source) : bytes (source)
    {
        if (readRaw (36) != getArchiveHeader())
            throw ArchiveError ("not a formula file");
    }

    template <typename T> T read()
    {
        static_assert (std::is_arithmetic_v<T> && ! std::is_same_v<T, bool>);
        T value;
        std::memcpy (&value, readRaw (sizeof (T)).data(), sizeof (T));
        return value;
    }
    bool readBool() { return read<uint8_t>() != 0; }
    std::string_view readRaw (size_t length)
    {
        if (length > bytes.size() - position)
            throw ArchiveError ("file ends too early");
        position += length;
        return bytes.substr (position - length, length);
    }
    std::string readText() { return std::string (readRaw (readCount (1))); }

    // Never more than the rest of the file can hold.
    size_t readCount (size_t bytesEach)
    {
        const auto count = read<int32_t>();
        if (count < 0 || static_cast<size_t> (count) > (bytes.size() - position) / bytesEach)
            throw ArchiveError ("impossible count");
        return static_cast<size_t> (count);
    }

private:
    std::string_view bytes;
    size_t position = 0;
};
