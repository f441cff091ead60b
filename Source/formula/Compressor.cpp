#include "formula/Compressor.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace {

constexpr int windowSize = 4096;
constexpr int lookAhead = 60;
constexpr int threshold = 2;                          // matches up to this length are sent as literals
constexpr int matchSymbol = 255 - threshold;          // a match is sent as this plus its length
constexpr int symbolCount = matchSymbol + lookAhead + 1;
constexpr int treeSize = 2 * symbolCount - 1;
constexpr int root = treeSize - 1;
constexpr unsigned frequencyLimit = 0x8000;

// The fixed prefix code of the upper six bits of a distance.
struct DistanceCode
{
    std::array<uint8_t, 64> length {}, code {};
    std::array<uint8_t, 256> upper {};                // by the first byte read

    constexpr DistanceCode()
    {
        constexpr std::array<int, 6> runs { 1, 3, 8, 12, 24, 16 };       // how many codes have 3, 4, ... 8 bits
        unsigned next = 0;
        size_t value = 0;
        for (unsigned i = 0; i < runs.size(); ++i)
            for (int k = 0; k < runs[i]; ++k, ++value)
            {
                length[value] = static_cast<uint8_t> (3 + i);
                code[value] = static_cast<uint8_t> (next);
                for (unsigned end = next + (1u << (5 - i)); next < end; ++next)
                    upper[next] = static_cast<uint8_t> (value);
            }
    }
};
constexpr DistanceCode distanceCode;

// The adaptive Huffman code: nodes stand in the order of their frequencies.
class SymbolTree
{
public:
    SymbolTree()
    {
        for (int i = 0; i < symbolCount; ++i)
        {
            frequency[i] = 1;
            child[i] = i + treeSize;
            parent[i + treeSize] = i;
        }
        for (int i = 0, j = symbolCount; j <= root; i += 2, ++j)
        {
            frequency[j] = frequency[i] + frequency[i + 1];
            child[j] = i;
            parent[i] = parent[i + 1] = j;
        }
        frequency[treeSize] = 0xffff;                 // stops the search for the last smaller node
        parent[root] = 0;
    }

    template <typename PutBit> void encode (int symbol, PutBit putBit)
    {
        std::array<bool, treeSize> bits {};
        size_t count = 0;
        for (int node = parent[symbol + treeSize]; node != root; node = parent[node])
            bits[count++] = (node & 1) != 0;
        while (count > 0)
            putBit (bits[--count]);
        update (symbol);
    }

    template <typename GetBit> int decode (GetBit getBit)
    {
        int node = child[root];
        while (node < treeSize)
            node = child[node + (getBit() ? 1 : 0)];
        update (node - treeSize);
        return node - treeSize;
    }

private:
    void update (int symbol)
    {
        if (frequency[root] == frequencyLimit)
            rebuild();

        for (int node = parent[symbol + treeSize];;)
        {
            const unsigned increased = ++frequency[node];
            if (increased > frequency[node + 1])
            {
                int last = node + 1;
                while (increased > frequency[last + 1])
                    ++last;
                std::swap (frequency[node], frequency[last]);
                std::swap (child[node], child[last]);
                adopt (node);
                adopt (last);
                node = last;
            }
            if (node == root)
                return;
            node = parent[node];
        }
    }

    void adopt (int node)
    {
        parent[child[node]] = node;
        if (child[node] < treeSize)
            parent[child[node] + 1] = node;
    }

    void rebuild()
    {
        int leaves = 0;
        for (int i = 0; i < treeSize; ++i)
            if (child[i] >= treeSize)
            {
                frequency[leaves] = (frequency[i] + 1) / 2;
                child[leaves++] = child[i];
            }

        for (int i = 0, j = symbolCount; j < treeSize; i += 2, ++j)
        {
            const unsigned sum = frequency[i] + frequency[i + 1];
            int place = j;
            while (sum < frequency[place - 1])
                --place;
            std::copy_backward (&frequency[place], &frequency[j], &frequency[j + 1]);
            std::copy_backward (&child[place], &child[j], &child[j + 1]);
            frequency[place] = sum;
            child[place] = i;
        }
        for (int i = 0; i < treeSize; ++i)
            adopt (i);
    }

    unsigned frequency[treeSize + 1] {};
    int child[treeSize] {};                           // the first of two neighbours; of a leaf: its symbol + treeSize
    int parent[treeSize + symbolCount] {};            // also by symbol + treeSize
};

class Compressor
{
public:
    explicit Compressor (std::string_view sourceToUse) : source (sourceToUse)
    {
        // What follows a short source in the window decides between equally long matches, so it is fixed: results never differ.
        std::fill (std::begin (window), std::end (window), static_cast<uint8_t> (0xff));
        std::fill_n (window, windowSize - lookAhead, static_cast<uint8_t> (' '));
        std::fill (std::begin (right) + windowSize + 1, std::end (right), none);
        std::fill_n (parent, windowSize, none);
    }

    std::string run()
    {
        for (int i = 0; i < 4; ++i)
            output.push_back (static_cast<char> (source.size() >> (8 * i)));
        if (source.empty())
            return output;

        int oldest = 0, current = windowSize - lookAhead, remaining = 0;
        while (remaining < lookAhead && position < source.size())
            window[current + remaining++] = next();
        for (int i = 1; i <= lookAhead; ++i)
            insert (current - i);
        insert (current);

        const auto advance = [&]
        {
            oldest = (oldest + 1) % windowSize;
            current = (current + 1) % windowSize;
        };
        while (remaining > 0)
        {
            int length = std::min (matchLength, remaining);
            if (length <= threshold)
            {
                length = 1;
                put (window[current]);
            }
            else
            {
                put (matchSymbol + length);
                putDistance (matchDistance);
            }

            for (int i = 0; i < length; ++i)
            {
                remove (oldest);
                if (position < source.size())
                {
                    window[oldest] = next();
                    if (oldest < lookAhead - 1)          // the beginning stands behind the end again: matches needn't wrap
                        window[oldest + windowSize] = window[oldest];
                    advance();
                    insert (current);
                }
                else
                {
                    advance();
                    if (--remaining > 0)
                        insert (current);
                }
            }
        }
        while (bitCount != 0)
            putBit (false);
        return output;
    }

private:
    static constexpr int none = windowSize;

    uint8_t next() { return static_cast<uint8_t> (source[position++]); }

    // Puts a position into the tree of its first byte and finds the longest, then nearest match.
    void insert (int node)
    {
        const uint8_t* key = window + node;
        int place = windowSize + 1 + key[0], order = 1;
        left[node] = right[node] = none;
        matchLength = 0;
        for (;;)
        {
            int& next = order >= 0 ? right[place] : left[place];
            if (next == none)
            {
                next = node;
                parent[node] = place;
                return;
            }
            place = next;

            int length = 1;
            while (length < lookAhead && (order = key[length] - window[place + length]) == 0)
                ++length;
            const int distance = ((node - place) & (windowSize - 1)) - 1;
            if (length > threshold && (length > matchLength || (length == matchLength && distance < matchDistance)))
            {
                matchLength = length;
                matchDistance = distance;
                if (length == lookAhead)
                    break;
            }
        }

        // Equal over the whole length: the newer position takes the older one's place.
        left[node] = left[place];
        right[node] = right[place];
        parent[left[place]] = parent[right[place]] = node;
        replace (place, node);
    }

    void remove (int node)
    {
        if (parent[node] == none)
            return;
        int heir = right[node] == none ? left[node] : right[node];
        if (right[node] != none && left[node] != none)
        {
            heir = left[node];
            if (right[heir] != none)
            {
                while (right[heir] != none)
                    heir = right[heir];
                right[parent[heir]] = left[heir];
                parent[left[heir]] = parent[heir];
                left[heir] = left[node];
                parent[left[node]] = heir;
            }
            right[heir] = right[node];
            parent[right[node]] = heir;
        }
        replace (node, heir);
    }

    void replace (int node, int heir)
    {
        parent[heir] = parent[node];
        (right[parent[node]] == node ? right : left)[parent[node]] = heir;
        parent[node] = none;
    }

    void put (int symbol)
    {
        tree.encode (symbol, [this] (bool bit) { putBit (bit); });
    }

    void putDistance (int distance)
    {
        const auto upper = static_cast<size_t> (distance >> 6);
        for (int i = 0; i < distanceCode.length[upper]; ++i)
            putBit (((distanceCode.code[upper] >> (7 - i)) & 1) != 0);
        for (int i = 5; i >= 0; --i)
            putBit (((distance >> i) & 1) != 0);
    }

    void putBit (bool bit)
    {
        bits = static_cast<uint8_t> (bits << 1 | (bit ? 1 : 0));
        if (++bitCount == 8)
        {
            output.push_back (static_cast<char> (bits));
            bitCount = 0;
        }
    }

    std::string_view source;
    size_t position = 0;
    std::string output;
    uint8_t bits = 0;
    int bitCount = 0;
    int matchLength = 0, matchDistance = 0;
    SymbolTree tree;
    uint8_t window[windowSize + lookAhead - 1] {};
    // Search trees over the positions in the window: one for each first byte, whose root is right[windowSize + 1 + byte].
    int left[windowSize + 1] {}, right[windowSize + 257] {}, parent[windowSize + 1] {};
};

}

std::string lzhufCompress (std::string_view source)
{
    return Compressor (source).run();
}

std::string lzhufExpand (std::string_view source)
{
    if (source.size() < 4)
        return {};
    size_t length = 0;
    for (size_t i = 0; i < 4; ++i)
        length |= static_cast<size_t> (static_cast<uint8_t> (source[i])) << (8 * i);
    length = std::min (length, maxStoredBytes);

    size_t bit = 32;
    const auto getBit = [&]
    {
        const size_t byte = bit / 8;
        const bool result = byte < source.size() && ((static_cast<uint8_t> (source[byte]) >> (7 - bit % 8)) & 1) != 0;
        ++bit;
        return result;
    };
    const auto getBits = [&] (int count)
    {
        unsigned result = 0;
        while (count-- > 0)
            result = result << 1 | (getBit() ? 1u : 0u);
        return result;
    };

    SymbolTree tree;
    std::array<uint8_t, windowSize> window {};
    std::fill_n (window.begin(), windowSize - lookAhead, static_cast<uint8_t> (' '));
    size_t current = windowSize - lookAhead;
    std::string output;
    const auto write = [&] (uint8_t byte)
    {
        output.push_back (static_cast<char> (byte));
        window[current] = byte;
        current = (current + 1) % windowSize;
    };

    while (output.size() < length)
    {
        const int symbol = tree.decode (getBit);
        if (symbol < 256)
        {
            write (static_cast<uint8_t> (symbol));
            continue;
        }
        const unsigned first = getBits (8);              // the code of the upper bits, and the first of the lower six
        const unsigned upper = distanceCode.upper[first];
        const int missing = distanceCode.length[upper] - 2;
        const unsigned lower = (first << missing | getBits (missing)) & 0x3f;
        const size_t start = current + windowSize - (upper << 6 | lower) - 1;
        for (int i = 0; i < symbol - matchSymbol && output.size() < length; ++i)
            write (window[(start + static_cast<size_t> (i)) % windowSize]);
    }
    return output;
}
