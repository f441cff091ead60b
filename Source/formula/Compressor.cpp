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

// How a match's distance is written: a fixed code of 3 to 8 bits for its upper six bits, the shorter the nearer, then its lower six bits.
struct DistanceCode
{
    std::array<uint8_t, 64> length {}, code {};       // for each value of the upper bits; the code's bits stand at the left of its byte
    std::array<uint8_t, 256> upperBits {};            // for each byte that can be read: the upper bits whose code it begins with

    // Counts through all bytes that can be read: each code takes those that begin with it.
    constexpr DistanceCode()
    {
        constexpr std::array<int, 6> codesOfLength { 1, 3, 8, 12, 24, 16 };      // how many codes have 3, 4, ... 8 bits
        unsigned byte = 0;
        size_t upper = 0;
        for (unsigned i = 0; i < codesOfLength.size(); ++i)
            for (int k = 0; k < codesOfLength[i]; ++k, ++upper)
            {
                const unsigned codeLength = 3 + i;
                length[upper] = static_cast<uint8_t> (codeLength);
                code[upper] = static_cast<uint8_t> (byte);
                const unsigned nextCode = byte + (1u << (8 - codeLength));           // whatever bits follow the code in its byte
                for (; byte < nextCode; ++byte)
                    upperBits[byte] = static_cast<uint8_t> (upper);
            }
    }
};
constexpr DistanceCode distanceCode;

// An adaptive Huffman code: a tree whose leaves are the symbols, and the way from the root to a leaf is its code. After each symbol the tree
// changes, so that frequent symbols get short codes. Nodes stand in the order of their frequencies, and the children of a node side by side.
class SymbolTree
{
public:
    // All symbols are equally frequent at first.
    SymbolTree()
    {
        for (int symbol = 0; symbol < symbolCount; ++symbol)
        {
            frequency[symbol] = 1;
            child[symbol] = toLeaf (symbol);
            parent[toLeaf (symbol)] = symbol;
        }
        for (int left = 0, node = symbolCount; node <= root; left += 2, ++node)
        {
            frequency[node] = frequency[left] + frequency[left + 1];
            child[node] = left;
            parent[left] = parent[left + 1] = node;
        }
        frequency[treeSize] = 0xffff;                 // above all others: here a search for a larger one stops
        parent[root] = 0;
    }

    // Writes a symbol's code: the way from the root to its leaf, bit by bit.
    template <typename PutBit> void encode (int symbol, PutBit putBit)
    {
        std::array<bool, treeSize> wayUp {};
        size_t count = 0;
        for (int node = parent[toLeaf (symbol)]; node != root; node = parent[node])
            wayUp[count++] = isRightChild (node);
        while (count > 0)
            putBit (wayUp[--count]);
        countSymbol (symbol);
    }

    // Reads a symbol: each bit says on which side the way goes on, until there is a leaf.
    template <typename GetBit> int decode (GetBit getBit)
    {
        int node = child[root];
        while (! isLeaf (node))
            node = child[node + (getBit() ? 1 : 0)];
        const int symbol = node - treeSize;
        countSymbol (symbol);
        return symbol;
    }

private:
    static int toLeaf (int symbol) { return symbol + treeSize; }
    static bool isLeaf (int node) { return node >= treeSize; }
    static bool isRightChild (int node) { return (node & 1) != 0; }

    // The symbol, and all nodes above it, have become more frequent by one. A node that is now more frequent than its right neighbour
    // changes places with the last node that is less frequent: so all stay in order.
    void countSymbol (int symbol)
    {
        if (frequency[root] == frequencyLimit)
            rebuild();

        for (int node = parent[toLeaf (symbol)];;)
        {
            const unsigned increased = ++frequency[node];
            if (increased > frequency[node + 1])
            {
                int last = node + 1;
                while (increased > frequency[last + 1])
                    ++last;
                std::swap (frequency[node], frequency[last]);
                std::swap (child[node], child[last]);
                adoptChildren (node);
                adoptChildren (last);
                node = last;
            }
            if (node == root)
                return;
            node = parent[node];
        }
    }

    // Tells what lies below a node that this is its parent now: one leaf, or two neighbouring nodes.
    void adoptChildren (int node)
    {
        parent[child[node]] = node;
        if (! isLeaf (child[node]))
            parent[child[node] + 1] = node;
    }

    // Halves the frequencies of all symbols, so that the counters never overflow, and builds the tree anew.
    void rebuild()
    {
        int leaves = 0;
        for (int node = 0; node < treeSize; ++node)
            if (isLeaf (child[node]))
            {
                frequency[leaves] = (frequency[node] + 1) / 2;
                child[leaves] = child[node];
                ++leaves;
            }

        // Each pair of neighbours gets a node above it, which takes its place in the order of frequencies.
        for (int left = 0, end = symbolCount; end < treeSize; left += 2, ++end)
        {
            const unsigned sum = frequency[left] + frequency[left + 1];
            int place = end;
            while (sum < frequency[place - 1])
                --place;
            std::copy_backward (&frequency[place], &frequency[end], &frequency[end + 1]);
            std::copy_backward (&child[place], &child[end], &child[end + 1]);
            frequency[place] = sum;
            child[place] = left;
        }
        for (int node = 0; node < treeSize; ++node)
            adoptChildren (node);
    }

    unsigned frequency[treeSize + 1] {};
    int child[treeSize] {};                           // the left one of two neighbours, or a leaf
    int parent[treeSize + symbolCount] {};            // of nodes, then of leaves
};

// Replaces what stood in the last 4096 bytes before by its distance and length.
class Compressor
{
public:
    explicit Compressor (std::string_view sourceToUse) : source (sourceToUse)
    {
        // The search reads on behind a short source, and what it finds there decides between matches of equal length. So this is fixed,
        // too: blanks as far as the source begins, then 0xff. The same source always gives the same bytes.
        std::fill (std::begin (window), std::end (window), static_cast<uint8_t> (0xff));
        std::fill_n (window, windowSize - lookAhead, static_cast<uint8_t> (' '));
        std::fill (std::begin (right) + firstRoot, std::end (right), none);
        std::fill_n (parent, windowSize, none);
    }

    // The length of the source in four bytes, then its single bytes and matches.
    std::string run()
    {
        for (int i = 0; i < 4; ++i)
            output.push_back (static_cast<char> (source.size() >> (8 * i)));
        if (source.empty())
            return output;

        readFirstBytes();
        while (remaining > 0)
        {
            int length = std::min (matchLength, remaining);
            if (length > threshold)
            {
                put (matchSymbol + length);
                putDistance (matchDistance);
            }
            else
            {
                length = 1;
                put (window[current]);
            }
            for (int i = 0; i < length; ++i)
                advance();
        }
        while (bitCount != 0)                         // fills the last byte
            putBit (false);
        return output;
    }

private:
    static constexpr int none = windowSize;
    static constexpr int firstRoot = windowSize + 1;

    uint8_t readByte() { return static_cast<uint8_t> (source[position++]); }

    // The window is a ring. Before `current` stands what was written already, from there on what comes next.
    void readFirstBytes()
    {
        while (remaining < lookAhead && position < source.size())
            window[current + remaining++] = readByte();
        for (int i = 1; i <= lookAhead; ++i)
            insertAndFindMatch (current - i);
        insertAndFindMatch (current);
    }

    // Goes on by one byte. The next byte of the source takes the place of the oldest in the window.
    void advance()
    {
        remove (oldest);
        if (position < source.size())
        {
            window[oldest] = readByte();
            if (oldest < lookAhead - 1)               // the ring's beginning stands behind its end again: so matches needn't wrap
                window[oldest + windowSize] = window[oldest];
        }
        else
            --remaining;
        oldest = (oldest + 1) % windowSize;
        current = (current + 1) % windowSize;
        if (remaining > 0)
            insertAndFindMatch (current);
    }

    // Puts a position of the window into the search tree of its first byte. The way down there leads past all that begin alike: the
    // longest match, and the nearest among equally long ones, becomes matchLength and matchDistance.
    void insertAndFindMatch (int node)
    {
        const uint8_t* key = window + node;
        int place = firstRoot + key[0], order = 1;        // a tree hangs on the right of its root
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
        replaceBelowParent (place, node);
    }

    // Takes a position out of its search tree. Its heir there is its only child, or else the nearest smaller position.
    void remove (int node)
    {
        if (parent[node] == none)
            return;
        const bool hasTwoChildren = right[node] != none && left[node] != none;
        int heir = right[node] == none ? left[node] : right[node];
        if (hasTwoChildren)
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
        replaceBelowParent (node, heir);
    }

    // In the search tree, the heir hangs below the node's parent from now on.
    void replaceBelowParent (int node, int heir)
    {
        int* side = right[parent[node]] == node ? right : left;
        side[parent[node]] = heir;
        parent[heir] = parent[node];
        parent[node] = none;
    }

    void put (int symbol)
    {
        tree.encode (symbol, [this] (bool bit) { putBit (bit); });
    }

    // The code of the upper six bits, then the lower six as they are.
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
        ++bitCount;
        if (bitCount == 8)
        {
            output.push_back (static_cast<char> (bits));
            bitCount = 0;
        }
    }

    std::string_view source;
    size_t position = 0;                              // of the next byte that is read
    std::string output;
    uint8_t bits = 0;                                 // of the next byte of the output
    int bitCount = 0;
    int matchLength = 0, matchDistance = 0;           // of the longest match for what stands at `current`
    SymbolTree tree;

    uint8_t window[windowSize + lookAhead - 1] {};
    int oldest = 0, current = windowSize - lookAhead;     // positions in the window
    int remaining = 0;                                // how many bytes from `current` on were read, but not written yet

    // Search trees over the positions in the window: one for each first byte, whose root is right[firstRoot + byte].
    int left[windowSize + 1] {}, right[windowSize + 257] {}, parent[windowSize + 1] {};
};

struct BitReader
{
    std::string_view source;
    size_t position;                                  // of the next bit

    // Behind the end of the source all bits are 0.
    bool readBit()
    {
        const size_t byte = position / 8, bitsBehind = 7 - position % 8;
        ++position;
        return byte < source.size() && ((static_cast<uint8_t> (source[byte]) >> bitsBehind) & 1) != 0;
    }

    unsigned readBits (int count)
    {
        unsigned result = 0;
        for (int i = 0; i < count; ++i)
            result = result << 1 | (readBit() ? 1u : 0u);
        return result;
    }
};

// The distance of a match: a code for its upper six bits, then its lower six bits.
unsigned readDistance (BitReader& reader)
{
    const unsigned firstByte = reader.readBits (8);      // the code, and those lower bits for which it leaves room
    const unsigned upper = distanceCode.upperBits[firstByte];
    const int lowerBitsRead = 8 - distanceCode.length[upper];
    const int missingBits = 6 - lowerBitsRead;
    const unsigned lower = (firstByte << missingBits | reader.readBits (missingBits)) & 0x3f;
    return upper << 6 | lower;
}

}

std::string lzhufCompress (std::string_view source)
{
    return Compressor (source).run();
}

// The source begins with the length of the text in four bytes. Single bytes and matches follow: what stood before, some way back.
std::string lzhufExpand (std::string_view source)
{
    if (source.size() < 4)
        return {};
    size_t length = 0;
    for (size_t i = 0; i < 4; ++i)
        length |= static_cast<size_t> (static_cast<uint8_t> (source[i])) << (8 * i);
    length = std::min (length, maxStoredBytes);

    BitReader reader { source, 32 };
    SymbolTree tree;
    std::array<uint8_t, windowSize> window {};           // a ring of the latest bytes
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
        const int symbol = tree.decode ([&] { return reader.readBit(); });
        if (symbol < 256)
        {
            write (static_cast<uint8_t> (symbol));
            continue;
        }
        const int matchLength = symbol - matchSymbol;
        const size_t start = current + windowSize - readDistance (reader) - 1;
        for (size_t i = 0; i < static_cast<size_t> (matchLength) && output.size() < length; ++i)
            write (window[(start + i) % windowSize]);
    }
    return output;
}
