#include "formula/Compressor.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

namespace {

// A text is written as symbols. A symbol is either a byte, or the length of a match: so many bytes have stood in the text before, and the distance
// back to them follows.
constexpr int windowSize = 4096;                      // the largest distance
constexpr int shortestMatch = 3, longestMatch = 60;
constexpr int firstMatchSymbol = 256;                 // for a match of the shortest length
constexpr int symbolCount = firstMatchSymbol + longestMatch - shortestMatch + 1;

struct BitWriter
{
    std::string bytes;
    int freeBits = 0;                                 // at the end of the last byte

    // Appends a bit. The highest bit of a byte comes first.
    void putBit (bool bit)
    {
        if (freeBits == 0)
        {
            bytes.push_back ('\0');
            freeBits = 8;
        }
        --freeBits;
        if (bit)
            bytes.back() = static_cast<char> (bytes.back() | 1 << freeBits);
    }

    // Appends the lowest bits of a number, of which the highest comes first.
    void putBits (size_t number, size_t count)
    {
        for (size_t mask = size_t { 1 } << (count - 1); mask != 0; mask /= 2)
            putBit ((number & mask) != 0);
    }
};

struct BitReader
{
    std::string_view bytes;
    size_t position = 0;                              // of the next bit

    // The highest bit of a byte comes first. Behind the last byte, all bits are 0.
    bool readBit()
    {
        const size_t byte = position / 8, bitsBehind = 7 - position % 8;
        ++position;
        return byte < bytes.size() && (static_cast<uint8_t> (bytes[byte]) >> bitsBehind & 1) != 0;
    }

    // Reads some bits as one number, of which the highest bit comes first.
    size_t readBits (size_t count)
    {
        size_t number = 0;
        for (size_t i = 0; i < count; ++i)
            number = number * 2 + (readBit() ? 1 : 0);
        return number;
    }
};

// A distance is written in two parts: a code for distance / 64, which is its upper part, and six bits for the rest. Near matches are frequent,
// so small upper parts have short codes.
struct DistanceCodes
{
    std::array<uint8_t, 64> codes {}, lengths {};     // of each upper part
    std::array<uint8_t, 256> upperParts {};           // for each byte, the upper part whose code the byte begins with

    // The file format lays down how many codes there are of each length. The shortest ones belong to the smallest upper parts.
    struct CodesOfOneLength { size_t bits, codeCount; };
    static constexpr CodesOfOneLength codeLengths[] { { 3, 1 }, { 4, 3 }, { 5, 8 }, { 6, 12 }, { 7, 24 }, { 8, 16 } };

    // Gives each upper part its code. No code is the beginning of another one, so each of the 256 values of a byte begins with exactly one code.
    constexpr DistanceCodes()
    {
        size_t upperPart = 0, nextByteValue = 0;
        for (const auto& [bits, codeCount] : codeLengths)
        {
            const size_t bitsBehindCode = 8 - bits;
            const size_t byteValuesPerCode = size_t { 1 } << bitsBehindCode;
            for (const size_t end = upperPart + codeCount; upperPart < end; ++upperPart)
            {
                lengths[upperPart] = static_cast<uint8_t> (bits);
                codes[upperPart] = static_cast<uint8_t> (nextByteValue >> bitsBehindCode);
                std::fill_n (upperParts.begin() + nextByteValue, byteValuesPerCode, static_cast<uint8_t> (upperPart));
                nextByteValue += byteValuesPerCode;
            }
        }
    }
};
constexpr DistanceCodes distanceCodes;

// Writes a distance from 1 to 4096: a code for its upper part, which is short for small distances, and the other six bits as they are.
void writeDistance (size_t distance, BitWriter& writer)
{
    const size_t written = distance - 1, upperPart = written / 64;
    writer.putBits (distanceCodes.codes[upperPart], distanceCodes.lengths[upperPart]);
    writer.putBits (written % 64, 6);
}

// Reads a distance from 1 to 4096. It begins with a code of at most 8 bits, so the next byte tells which code this is.
size_t readDistance (BitReader& reader)
{
    BitReader readerAhead = reader;
    const size_t upperPart = distanceCodes.upperParts[readerAhead.readBits (8)];
    reader.position += distanceCodes.lengths[upperPart];
    return upperPart * 64 + reader.readBits (6) + 1;
}

// An adaptive Huffman code. Symbols are the leaves of a binary tree, and the way from the root to a leaf is the symbol's code. The tree changes
// after each symbol, so that frequent symbols get short codes.
class SymbolTree
{
public:
    // All symbols are equally frequent at first.
    SymbolTree()
    {
        nodes.reserve (nodeCount);
        for (unsigned symbol = 0; symbol < symbolCount; ++symbol)
            nodes.push_back ({ .frequency = 1, .symbol = symbol });
        addNodesAboveLeaves();
    }

    void write (size_t symbol, BitWriter& writer)
    {
        writeWayTo (leafOfSymbol[symbol], writer);
        countSymbol (symbol);
    }

    size_t read (BitReader& reader)
    {
        size_t node = root;
        while (! nodes[node].isLeaf())
            node = nodes[node].firstChild + (reader.readBit() ? 1 : 0);
        const size_t symbol = nodes[node].symbol;
        countSymbol (symbol);
        return symbol;
    }

private:
    static constexpr unsigned nodeCount = 2 * symbolCount - 1, root = nodeCount - 1, none = nodeCount;

    struct Node
    {
        unsigned frequency;
        unsigned symbol = none;                       // of a leaf
        unsigned firstChild = none;                   // of all other nodes. The second child follows the first one
        bool isLeaf() const { return firstChild == none; }
    };

    // Writes the way from the root to a node: for each step down 0 if it leads to the first child, and 1 if to the second.
    void writeWayTo (unsigned node, BitWriter& writer) const
    {
        if (node == root)
            return;
        writeWayTo (parents[node], writer);
        const bool isSecondChild = nodes[parents[node]].firstChild != node;
        writer.putBit (isSecondChild);
    }

    // Makes a symbol and all nodes above it more frequent by one. To keep the order, each first changes places with the last node of its frequency.
    void countSymbol (size_t symbol)
    {
        constexpr unsigned highestFrequency = 0x8000;
        if (nodes[root].frequency == highestFrequency)
            halveFrequencies();

        unsigned node = leafOfSymbol[symbol];
        while (node != root)
        {
            unsigned lastOfFrequency = node;
            while (nodes[lastOfFrequency + 1].frequency == nodes[node].frequency)
                ++lastOfFrequency;
            if (lastOfFrequency != node)
            {
                std::swap (nodes[node], nodes[lastOfFrequency]);
                updateLinksTo (node);
                updateLinksTo (lastOfFrequency);
            }
            ++nodes[lastOfFrequency].frequency;
            node = parents[lastOfFrequency];
        }
        ++nodes[root].frequency;
    }

    // Halves the frequencies of all symbols, and builds the tree above their leaves anew.
    void halveFrequencies()
    {
        std::erase_if (nodes, [] (const Node& node) { return ! node.isLeaf(); });
        for (auto& leaf : nodes)
            leaf.frequency = (leaf.frequency + 1) / 2;
        addNodesAboveLeaves();
    }

    // Gives each pair of neighbours a parent, until only the root has none. A parent is as frequent as both, and stands where this frequency belongs.
    void addNodesAboveLeaves()
    {
        for (unsigned firstChild = 0; nodes.size() < nodeCount; firstChild += 2)
        {
            const unsigned frequency = nodes[firstChild].frequency + nodes[firstChild + 1].frequency;
            auto place = nodes.end();
            while (std::prev (place)->frequency > frequency)
                --place;
            nodes.insert (place, { .frequency = frequency, .firstChild = firstChild });
        }
        for (unsigned node = 0; node < nodeCount; ++node)
            updateLinksTo (node);
    }

    // Notes for the children of a node, or for the symbol of a leaf, where the node stands now.
    void updateLinksTo (unsigned node)
    {
        if (nodes[node].isLeaf())
            leafOfSymbol[nodes[node].symbol] = node;
        else
            std::fill_n (parents.begin() + nodes[node].firstChild, 2, node);
    }

    std::vector<Node> nodes;                          // in the order of their frequencies, so the root is the last
    std::array<unsigned, nodeCount> parents {};
    std::array<unsigned, symbolCount> leafOfSymbol {};
};

struct Match
{
    int length = 0, distance = 0;
};

// Goes through a text, and finds the longest match at each position. The latest bytes and the next ones lie in a window. All places in the window
// with the same byte form a search tree, sorted by the bytes that follow there.
class MatchFinder
{
public:
    // Finds the match at the beginning of the text. Blanks are thought to stand before the text, so that its first blanks have a match, too.
    explicit MatchFinder (std::string_view textToSearch) : text (textToSearch)
    {
        fillWindow();
        std::ranges::fill (left, none);                  // all search trees are empty
        std::ranges::fill (right, none);
        std::ranges::fill (parents, none);

        constexpr int searchedBlanks = longestMatch;     // a match can't be longer
        const int beginOfText = toPlace (0);
        for (int blanksBack = 1; blanksBack <= searchedBlanks; ++blanksBack)
            insertAndFindMatch (beginOfText - blanksBack);
        insertAndFindMatch (beginOfText);
    }

    const Match& getMatch() const { return match; }

    // Goes on by one byte. At the far end of the longest possible match, a new byte comes into the window and takes the place of the oldest one.
    void advance()
    {
        const size_t newByte = position + longestMatch;
        remove (toPlace (newByte));
        if (newByte < text.size())
            copyToWindow (newByte);
        ++position;
        if (position < text.size())
            insertAndFindMatch (toPlace (position));
    }

private:
    static constexpr int none = windowSize;
    static constexpr int firstRoot = windowSize + 1;

    // Where in the window a byte of the text lies. Behind the last place, the text goes on at the first one.
    static int toPlace (size_t positionInText)
    {
        return static_cast<int> ((positionInText + windowSize - longestMatch) % windowSize);
    }

    // Fills the window with blanks and the first bytes of the text. Behind a short text stands 0xff, so that its matches are always the same.
    void fillWindow()
    {
        std::ranges::fill (window, uint8_t { 0xff });
        std::fill_n (window, toPlace (0), uint8_t { ' ' });
        for (size_t i = 0; i < std::min<size_t> (text.size(), longestMatch); ++i)
            copyToWindow (i);
    }

    // Copies a byte of the text to its place. The window's first bytes are repeated behind its end, for matches that begin at the last places.
    void copyToWindow (size_t positionInText)
    {
        const int place = toPlace (positionInText);
        window[place] = static_cast<uint8_t> (text[positionInText]);
        if (place < longestMatch - 1)
            window[place + windowSize] = window[place];
    }

    // Puts a place into the search tree of its byte. Of the places that it meets on the way down, the one with the most equal bytes is the match.
    void insertAndFindMatch (int place)
    {
        match = {};
        left[place] = right[place] = none;
        int node = firstRoot + window[place];
        int* leftOrRight = right;                     // the whole tree hangs on the right of its root
        while (leftOrRight[node] != none)
        {
            node = leftOrRight[node];
            const int length = countEqualBytes (place, node);
            const int distance = place > node ? place - node : place + windowSize - node;            // the window's end is followed by its beginning
            if (length > match.length || (length == match.length && distance < match.distance))
                match = { length, distance };
            if (length == longestMatch)
                return replaceInTree (node, place);          // of equal places, only the newest stays in the tree
            leftOrRight = window[place + length] > window[node + length] ? right : left;
        }
        setChild (leftOrRight, node, place);
    }

    int countEqualBytes (int place1, int place2) const
    {
        const uint8_t* bytes = window + place1;
        return static_cast<int> (std::mismatch (bytes, bytes + longestMatch, window + place2).first - bytes);
    }

    // Takes a place out of its search tree. Its only child takes its position there or, if it has two, the place that comes before it in the order.
    void remove (int place)
    {
        const bool isInTree = parents[place] != none;
        if (! isInTree)
            return;
        if (left[place] == none)
            return replaceBelowParent (place, right[place]);
        if (right[place] == none)
            return replaceBelowParent (place, left[place]);

        int placeBefore = left[place];
        while (right[placeBefore] != none)
            placeBefore = right[placeBefore];
        replaceBelowParent (placeBefore, left[placeBefore]);
        replaceInTree (place, placeBefore);
    }

    // Takes a place out of its search tree. The replacement gets its parent and both its children.
    void replaceInTree (int place, int replacement)
    {
        setChild (left, replacement, left[place]);
        setChild (right, replacement, right[place]);
        replaceBelowParent (place, replacement);
    }

    // Takes a place out of its search tree. The replacement, with all that is below it, becomes the child of the same parent.
    void replaceBelowParent (int place, int replacement)
    {
        const int parent = parents[place];
        setChild (right[parent] == place ? right : left, parent, replacement);
        parents[place] = none;
    }

    // leftOrRight: one of the two members
    void setChild (int* leftOrRight, int parent, int child)
    {
        leftOrRight[parent] = child;
        parents[child] = parent;
    }

    std::string_view text;
    size_t position = 0;
    Match match;                                      // the longest one at this position, and the nearest of equally long ones
    uint8_t window[windowSize + longestMatch - 1] {};
    int left[windowSize + 1] {}, right[firstRoot + 256] {}, parents[windowSize + 1] {};      // of places. Trees hang on the right of their roots
};

// Writes a match: a symbol for its length, and behind it how far back the same bytes stand.
void writeMatch (size_t length, size_t distance, SymbolTree& tree, BitWriter& writer)
{
    tree.write (firstMatchSymbol + length - shortestMatch, writer);
    writeDistance (distance, writer);
}

// Repeats bytes that have stood in the text before. If there are more of them than the distance back, the first ones are repeated again.
void appendMatch (size_t length, size_t distance, std::string& text)
{
    for (size_t i = 0; i < length; ++i)
        text.push_back (text[text.size() - distance]);
}

}

// Compresses a text: bytes that have stood in it before are replaced by how far back they are, and frequent symbols are written with few bits.
// The result begins with the length of the text in four bytes.
std::string lzhufCompress (std::string_view text)
{
    const auto textLength = static_cast<uint32_t> (text.size());
    BitWriter writer { std::string (reinterpret_cast<const char*> (&textLength), sizeof (textLength)) };
    SymbolTree tree;
    MatchFinder finder (text);
    size_t position = 0;
    while (position < text.size())
    {
        const Match match = finder.getMatch();
        const size_t matchLength = std::min (static_cast<size_t> (match.length), text.size() - position);        // it may reach behind the text
        const bool isMatchUsed = matchLength >= shortestMatch;
        if (isMatchUsed)
            writeMatch (matchLength, static_cast<size_t> (match.distance), tree, writer);
        else
            tree.write (static_cast<uint8_t> (text[position]), writer);

        const size_t nextPosition = position + (isMatchUsed ? matchLength : 1);
        for (; position < nextPosition; ++position)
            finder.advance();
    }
    return writer.bytes;
}

// Gives the text that lzhufCompress has compressed. A damaged source gives a wrong text.
std::string lzhufExpand (std::string_view source)
{
    uint32_t textLength = 0;
    if (source.size() < sizeof (textLength))
        return {};
    std::memcpy (&textLength, source.data(), sizeof (textLength));
    BitReader reader { source.substr (sizeof (textLength)) };
    SymbolTree tree;

    // The first matches may lie before the text, where blanks are thought to stand, and some zeros before them. They are cut off at the end.
    std::string text = std::string (longestMatch, '\0') + std::string (windowSize - longestMatch, ' ');
    const size_t length = std::min<size_t> (textLength, maxStoredBytes);
    while (text.size() < windowSize + length)
    {
        const size_t symbol = tree.read (reader);
        if (symbol < firstMatchSymbol)
            text.push_back (static_cast<char> (symbol));
        else
            appendMatch (symbol - firstMatchSymbol + shortestMatch, readDistance (reader), text);
    }
    return text.substr (windowSize, length);             // the last match of a damaged source may reach too far
}
