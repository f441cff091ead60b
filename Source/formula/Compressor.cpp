#include "formula/Compressor.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

namespace {

// A text is written as symbols: bytes, and lengths of matches. A match repeats earlier bytes, and the distance back to them follows.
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

    size_t readBits (size_t count)
    {
        size_t number = 0;
        for (size_t i = 0; i < count; ++i)
            number = number * 2 + (readBit() ? 1 : 0);
        return number;
    }

    size_t peekByte() const { return BitReader (*this).readBits (8); }
};

// The prefix codes for the upper bits of a distance. Small distances are frequent, and have short codes.
struct DistanceCodes
{
    std::array<uint8_t, 64> codes {}, lengths {};     // by the upper bits
    std::array<uint8_t, 256> upperBitsOfByte {};      // by a byte that begins with the code

    // The file format lays down how many codes there are of each length.
    struct CodesOfOneLength { size_t length, count; };
    static constexpr CodesOfOneLength codesByLength[] { { 3, 1 }, { 4, 3 }, { 5, 8 }, { 6, 12 }, { 7, 24 }, { 8, 16 } };

    // Lists all prefix codes in order, the shortest ones first.
    constexpr DistanceCodes()
    {
        size_t upperBits = 0, firstByte = 0;
        for (const auto& [length, count] : codesByLength)
            for (size_t i = 0; i < count; ++i)
            {
                const size_t bytesWithThisCode = size_t { 1 } << (8 - length);
                lengths[upperBits] = static_cast<uint8_t> (length);
                codes[upperBits] = static_cast<uint8_t> (firstByte / bytesWithThisCode);
                std::fill_n (upperBitsOfByte.begin() + firstByte, bytesWithThisCode, static_cast<uint8_t> (upperBits));
                firstByte += bytesWithThisCode;
                ++upperBits;
            }
    }
};
constexpr DistanceCodes distanceCodes;

// Writes a distance from 1 to 4096: a prefix code for the upper six bits, and the lower six as they are.
void writeDistance (size_t distance, BitWriter& writer)
{
    const size_t upperBits = (distance - 1) / 64, lowerBits = (distance - 1) % 64;
    writer.putBits (distanceCodes.codes[upperBits], distanceCodes.lengths[upperBits]);
    writer.putBits (lowerBits, 6);
}

// Reads a distance from 1 to 4096: a prefix code for the upper six bits, and the lower six as they are.
size_t readDistance (BitReader& reader)
{
    const size_t upperBits = distanceCodes.upperBitsOfByte[reader.peekByte()];
    reader.position += distanceCodes.lengths[upperBits];
    const size_t lowerBits = reader.readBits (6);
    return upperBits * 64 + lowerBits + 1;
}

// An adaptive Huffman code: the tree changes after each symbol, so that frequent symbols get short codes.
class SymbolTree
{
public:
    SymbolTree()
    {
        nodes.reserve (nodeCount);
        for (unsigned symbol = 0; symbol < symbolCount; ++symbol)
            nodes.push_back ({ .frequency = 1, .symbol = symbol });
        addNodesAboveLeaves();
    }

    // Writes a symbol in an adaptive Huffman code.
    void write (size_t symbol, BitWriter& writer)
    {
        writeCode (leafOfSymbol[symbol], writer);
        countSymbol (symbol);
    }

    // Reads the next symbol of an adaptive Huffman code.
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

    // Writes the Huffman code of a node: one bit for each step down from the root.
    void writeCode (unsigned node, BitWriter& writer) const
    {
        if (node == root)
            return;
        const unsigned parent = parents[node];
        writeCode (parent, writer);
        const bool isSecondChild = node != nodes[parent].firstChild;
        writer.putBit (isSecondChild);
    }

    // Makes a symbol more frequent in the Huffman tree, which stays sorted by frequency.
    void countSymbol (size_t symbol)
    {
        constexpr unsigned highestFrequency = 0x8000;
        if (nodes[root].frequency == highestFrequency)
            halveFrequencies();
        unsigned node = leafOfSymbol[symbol];
        while (node != root)
        {
            const unsigned lastEqual = findLastOfSameFrequency (node);
            if (node != lastEqual)
                swapNodes (node, lastEqual);
            ++nodes[lastEqual].frequency;
            node = parents[lastEqual];
        }
        ++nodes[root].frequency;
    }

    unsigned findLastOfSameFrequency (unsigned node) const
    {
        while (node != root && nodes[node + 1].frequency == nodes[node].frequency)
            ++node;
        return node;
    }

    void swapNodes (unsigned node1, unsigned node2)
    {
        std::swap (nodes[node1], nodes[node2]);
        updateLinksTo (node1);
        updateLinksTo (node2);
    }

    void halveFrequencies()
    {
        std::erase_if (nodes, [] (const Node& node) { return ! node.isLeaf(); });
        for (auto& leaf : nodes)
            leaf.frequency = (leaf.frequency + 1) / 2;
        addNodesAboveLeaves();
    }

    // Builds a Huffman tree above its leaves. Its nodes are sorted by frequency.
    void addNodesAboveLeaves()
    {
        for (unsigned child = 0; nodes.size() < nodeCount; child += 2)
        {
            const unsigned frequency = nodes[child].frequency + nodes[child + 1].frequency;
            const auto place = std::ranges::upper_bound (nodes, frequency, {}, &Node::frequency);
            nodes.insert (place, { .frequency = frequency, .firstChild = child });
        }
        for (unsigned node = 0; node < nodeCount; ++node)
            updateLinksTo (node);
    }

    // Tells the children of a node, or the symbol of a leaf, where the node stands.
    void updateLinksTo (unsigned node)
    {
        const auto& [frequency, symbol, firstChild] = nodes[node];
        if (nodes[node].isLeaf())
            leafOfSymbol[symbol] = node;
        else
            parents[firstChild] = parents[firstChild + 1] = node;
    }

    std::vector<Node> nodes;                          // in the order of their frequencies, so the root is the last
    std::array<unsigned, nodeCount> parents {};
    std::array<unsigned, symbolCount> leafOfSymbol {};
};

struct Match
{
    int length = 0, distance = 0;
};

// Goes through a text, and finds the longest match at each position. The places of each byte form a search tree, sorted by the bytes that follow.
class MatchFinder
{
public:
    // Begins at the first byte of the text. The blanks before it can be matched, too.
    explicit MatchFinder (std::string_view textToSearch) : text (textToSearch)
    {
        std::ranges::fill (leftChildren, none);
        std::ranges::fill (rightChildren, none);
        std::ranges::fill (parents, none);
        fillWindow();
        for (int place = beginOfText - 1; place >= beginOfText - longestMatch; --place)
            insertAndFindMatch (place);
        insertAndFindMatch (beginOfText);
    }

    bool isAtEnd() const { return position >= text.size(); }
    uint8_t getByte() const { return static_cast<uint8_t> (text[position]); }

    // The longest earlier part of the text that is repeated here.
    Match getMatch() const
    {
        const size_t bytesLeft = text.size() - position;
        return { static_cast<int> (std::min (static_cast<size_t> (match.length), bytesLeft)), match.distance };
    }

    // Goes on to the next byte of the text. In the ring buffer, a new byte takes the place of the oldest one.
    void advance()
    {
        const size_t newByte = position + longestMatch;
        const int oldestPlace = toPlace (newByte);
        remove (oldestPlace);
        if (newByte < text.size())
            copyToWindow (newByte);
        ++position;
        if (! isAtEnd())
            insertAndFindMatch (toPlace (position));
    }

private:
    static constexpr int none = windowSize;
    static constexpr int firstRoot = windowSize + 1;
    static constexpr int beginOfText = windowSize - longestMatch;    // blanks lie before it
    static constexpr int repeatedBytes = longestMatch - 1;

    static int toPlace (size_t positionInText) { return static_cast<int> ((positionInText + beginOfText) % windowSize); }

    // Fills the ring buffer with blanks, followed by the beginning of the text.
    void fillWindow()
    {
        constexpr uint8_t blank = ' ', behindText = 0xff;
        std::ranges::fill (window, behindText);
        std::fill_n (window, beginOfText, blank);
        for (size_t i = 0; i < std::min<size_t> (text.size(), longestMatch); ++i)
            copyToWindow (i);
    }

    // Copies a byte of the text to the ring buffer, whose first bytes are repeated behind its end.
    void copyToWindow (size_t positionInText)
    {
        const int place = toPlace (positionInText);
        window[place] = static_cast<uint8_t> (text[positionInText]);
        if (place < repeatedBytes)
            window[windowSize + place] = window[place];
    }

    // Adds a place to the binary search tree of its first byte, and finds the longest match on the way down.
    void insertAndFindMatch (int place)
    {
        match = {};
        leftChildren[place] = rightChildren[place] = none;
        int node = firstRoot + window[place];
        int* children = rightChildren;
        while (children[node] != none)
        {
            node = children[node];
            const int length = countEqualBytes (place, node), distance = (place - node + windowSize) % windowSize;
            if (length > match.length || (length == match.length && distance < match.distance))
                match = { length, distance };
            if (length == longestMatch)
                return replaceNode (node, place);
            children = window[place + length] > window[node + length] ? rightChildren : leftChildren;
        }
        setChild (children, node, place);
    }

    int countEqualBytes (int place1, int place2) const
    {
        const uint8_t* bytes = window + place1;
        return static_cast<int> (std::mismatch (bytes, bytes + longestMatch, window + place2).first - bytes);
    }

    // Removes a node from its binary search tree.
    void remove (int node)
    {
        const bool isInTree = parents[node] != none;
        if (! isInTree)
            return;
        if (leftChildren[node] == none)
            return replaceSubtree (node, rightChildren[node]);
        if (rightChildren[node] == none)
            return replaceSubtree (node, leftChildren[node]);
        int predecessor = leftChildren[node];
        while (rightChildren[predecessor] != none)
            predecessor = rightChildren[predecessor];
        replaceSubtree (predecessor, leftChildren[predecessor]);
        replaceNode (node, predecessor);
    }

    // Puts a node in the place of another one, whose parent and children it gets.
    void replaceNode (int node, int replacement)
    {
        setChild (leftChildren, replacement, leftChildren[node]);
        setChild (rightChildren, replacement, rightChildren[node]);
        replaceSubtree (node, replacement);
    }

    // Gives the parent of a node another child instead.
    void replaceSubtree (int node, int replacement)
    {
        const int parent = parents[node];
        setChild (rightChildren[parent] == node ? rightChildren : leftChildren, parent, replacement);
        parents[node] = none;
    }

    void setChild (int* children, int parent, int child)
    {
        children[parent] = child;
        parents[child] = parent;
    }

    std::string_view text;
    size_t position = 0;
    Match match;                                      // the longest one at this position, and the nearest of equally long ones
    uint8_t window[windowSize + repeatedBytes] {};
    int leftChildren[windowSize + 1] {}, rightChildren[firstRoot + 256] {}, parents[windowSize + 1] {};
};

// Writes how many bytes are repeated, and how far back they stand.
void writeMatch (const Match& match, SymbolTree& tree, BitWriter& writer)
{
    tree.write (static_cast<size_t> (firstMatchSymbol + match.length - shortestMatch), writer);
    writeDistance (static_cast<size_t> (match.distance), writer);
}

// Reads the next byte, or how many earlier bytes are repeated, and appends this to the text.
void expandNext (SymbolTree& tree, BitReader& reader, std::string& text)
{
    const size_t symbol = tree.read (reader);
    if (symbol < firstMatchSymbol)
        return text.push_back (static_cast<char> (symbol));
    const size_t length = symbol - firstMatchSymbol + shortestMatch, distance = readDistance (reader);
    for (size_t i = 0; i < length; ++i)
        text.push_back (text[text.size() - distance]);
}

}

// Compresses a text: repeated parts are replaced by references to earlier ones, and all is written in a Huffman code.
std::string lzhufCompress (std::string_view text)
{
    const auto textLength = static_cast<uint32_t> (text.size());
    BitWriter writer { std::string (reinterpret_cast<const char*> (&textLength), sizeof (textLength)) };
    SymbolTree tree;
    MatchFinder finder (text);
    while (! finder.isAtEnd())
    {
        const Match match = finder.getMatch();
        const bool isLongEnough = match.length >= shortestMatch;
        if (isLongEnough)
            writeMatch (match, tree, writer);
        else
            tree.write (finder.getByte(), writer);
        for (int i = 0; i < (isLongEnough ? match.length : 1); ++i)
            finder.advance();
    }
    return writer.bytes;
}

// Gives the text that lzhufCompress has compressed. Its first matches may repeat the zeros and blanks that are thought to stand before it.
std::string lzhufExpand (std::string_view source)
{
    uint32_t textLength = 0;
    if (source.size() < sizeof (textLength))
        return {};
    std::memcpy (&textLength, source.data(), sizeof (textLength));
    BitReader reader { source.substr (sizeof (textLength)) };
    SymbolTree tree;
    std::string text = std::string (longestMatch, '\0') + std::string (windowSize - longestMatch, ' ');
    const size_t beginOfText = text.size(), length = std::min<size_t> (textLength, maxStoredBytes);
    while (text.size() < beginOfText + length)
        expandNext (tree, reader, text);
    return text.substr (beginOfText, length);
}
