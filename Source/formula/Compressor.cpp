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

// Prefix codes for the numbers 0 to 63, with the lengths that the file format lays down. Small numbers have short codes.
struct PrefixCodes
{
    std::array<uint8_t, 64> codes {};
    std::array<uint8_t, 64> lengths { 3, 4, 4, 4, 5, 5, 5, 5, 5, 5, 5, 5, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 6, 7, 7, 7, 7, 7, 7, 7, 7,
                                      7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8 };
    std::array<uint8_t, 256> numbers {};              // for each byte, the number whose code it begins with

    // Gives each number a code. Many bytes begin with a short code, but only one with a code of 8 bits.
    constexpr PrefixCodes()
    {
        size_t firstByte = 0;
        for (size_t number = 0; number < codes.size(); ++number)
        {
            const int bitsBehind = 8 - lengths[number], byteCount = 1 << bitsBehind;
            codes[number] = static_cast<uint8_t> (firstByte >> bitsBehind);
            std::fill_n (numbers.begin() + firstByte, byteCount, static_cast<uint8_t> (number));
            firstByte += static_cast<size_t> (byteCount);
        }
    }
};
constexpr PrefixCodes prefixCodes;

// Writes a distance from 1 to 4096: a prefix code for the upper six bits, and the lower six as they are.
void writeDistance (size_t distance, BitWriter& writer)
{
    const size_t upperBits = (distance - 1) / 64, lowerBits = (distance - 1) % 64;
    writer.putBits (prefixCodes.codes[upperBits], prefixCodes.lengths[upperBits]);
    writer.putBits (lowerBits, 6);
}

// Reads a distance from 1 to 4096: a prefix code for the upper six bits, and the lower six as they are.
size_t readDistance (BitReader& reader)
{
    const size_t upperBits = prefixCodes.numbers[reader.peekByte()];
    reader.position += prefixCodes.lengths[upperBits];
    const size_t lowerBits = reader.readBits (6);
    return upperBits * 64 + lowerBits + 1;
}

// An adaptive Huffman code: the tree changes after each symbol, so that frequent symbols get short codes.
class SymbolTree
{
public:
    // Builds the first Huffman tree, in which all symbols are equally frequent.
    SymbolTree()
    {
        nodes.reserve (nodeCount);
        for (unsigned symbol = 0; symbol < symbolCount; ++symbol)
            nodes.push_back ({ .frequency = 1, .symbol = symbol });
        buildTreeAboveLeaves();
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

    // Counts a symbol in the Huffman tree, so that it gets a shorter code when it is frequent.
    void countSymbol (size_t symbol)
    {
        constexpr unsigned highestFrequency = 0x8000;
        if (nodes[root].frequency == highestFrequency)
            halveFrequencies();
        unsigned node = leafOfSymbol[symbol];
        while (node != root)
        {
            node = moveBehindEquals (node);
            ++nodes[node].frequency;
            node = parents[node];
        }
        ++nodes[root].frequency;
    }

    // Moves a node of the Huffman tree behind all others that are as frequent, and gives its new index. Nodes are sorted by frequency.
    unsigned moveBehindEquals (unsigned node)
    {
        unsigned last = node;
        while (nodes[last + 1].frequency == nodes[node].frequency)
            ++last;
        if (last != node)
        {
            std::swap (nodes[node], nodes[last]);
            updateLinksTo (node);
            updateLinksTo (last);
        }
        return last;
    }

    // Halves how often each symbol was counted, and builds the Huffman tree anew.
    void halveFrequencies()
    {
        std::erase_if (nodes, [] (const Node& node) { return ! node.isLeaf(); });
        for (auto& leaf : nodes)
            leaf.frequency = (leaf.frequency + 1) / 2;
        buildTreeAboveLeaves();
    }

    // Builds a Huffman tree: the two rarest nodes that have no parent get one, until only the root is left.
    void buildTreeAboveLeaves()
    {
        for (unsigned rarest = 0; nodes.size() < nodeCount; rarest += 2)
            addParent (rarest, rarest + 1);
        for (unsigned node = 0; node < nodeCount; ++node)
            updateLinksTo (node);
    }

    // Adds the parent of two nodes. It is more frequent than both, so it stands behind them.
    void addParent (unsigned firstChild, unsigned secondChild)
    {
        const unsigned frequency = nodes[firstChild].frequency + nodes[secondChild].frequency;
        const auto place = std::ranges::upper_bound (nodes, frequency, {}, &Node::frequency);
        nodes.insert (place, { .frequency = frequency, .firstChild = firstChild });
    }

    // Corrects what refers to a node of the Huffman tree after it has moved to this index.
    void updateLinksTo (unsigned index)
    {
        const Node& node = nodes[index];
        if (node.isLeaf())
            leafOfSymbol[node.symbol] = index;
        else
            parents[node.firstChild] = parents[node.firstChild + 1] = index;
    }

    std::vector<Node> nodes;                          // in the order of their frequencies, so the root is the last
    std::array<unsigned, nodeCount> parents {};
    std::array<unsigned, symbolCount> leafOfSymbol {};
};

struct Match
{
    int length = 0, distance = 0;
    bool isBetterThan (const Match& other) const { return length > other.length || (length == other.length && distance < other.distance); }
};

// Goes through a text, and finds the longest match at each position. The places of each byte form a search tree, sorted by the bytes that follow.
class MatchFinder
{
public:
    // Begins at the first byte of the text, which may repeat the blanks that are thought to stand before it.
    explicit MatchFinder (std::string_view textToSearch) : text (textToSearch)
    {
        std::ranges::fill (roots, none);
        fillWindow();
        for (int blank = 1; blank <= longestMatch; ++blank)
            insertAndFindMatch (beginOfText - blank);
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

    // Goes on by some bytes of the text.
    void advance (int byteCount)
    {
        for (int i = 0; i < byteCount; ++i)
        {
            loadByte (position + longestMatch);
            ++position;
            if (! isAtEnd())
                insertAndFindMatch (toPlace (position));
        }
    }

private:
    static constexpr int none = windowSize;
    static constexpr int beginOfText = windowSize - longestMatch;    // blanks lie before it
    static constexpr int repeatedBytes = longestMatch - 1;

    static int toPlace (size_t positionInText) { return static_cast<int> ((positionInText + beginOfText) % windowSize); }

    // Fills the ring buffer with blanks, followed by the beginning of the text.
    void fillWindow()
    {
        constexpr uint8_t blank = ' ', behindText = 0xff;
        std::ranges::fill (window, behindText);
        std::fill_n (window, beginOfText, blank);
        for (size_t i = 0; i < longestMatch; ++i)
            loadByte (i);
    }

    // Copies a byte of the text to the ring buffer, whose first bytes are repeated behind its end, so that parts of the text can be compared there.
    void loadByte (size_t positionInText)
    {
        const int place = toPlace (positionInText);
        remove (place);
        if (positionInText >= text.size())
            return;
        window[place] = static_cast<uint8_t> (text[positionInText]);
        if (place < repeatedBytes)
            window[windowSize + place] = window[place];
    }

    // Adds a place of the text to a binary search tree, and finds the longest match on the way down.
    void insertAndFindMatch (int place)
    {
        match = {};
        nodes[place] = {};
        int* link = &roots[window[place]];
        while (*link != none)
        {
            const int other = *link;
            const Match found { countEqualBytes (place, other), getDistance (other, place) };
            if (found.isBetterThan (match))
                match = found;
            if (found.length == longestMatch)
                return replaceNode (other, place);
            const bool isBehind = window[place + found.length] > window[other + found.length];
            link = isBehind ? &nodes[other].right : &nodes[other].left;
        }
        setLink (*link, place);
    }

    static int getDistance (int earlierPlace, int place) { return (place - earlierPlace + windowSize) % windowSize; }

    int countEqualBytes (int place1, int place2) const
    {
        const uint8_t* bytes = window + place1;
        return static_cast<int> (std::mismatch (bytes, bytes + longestMatch, window + place2).first - bytes);
    }

    // Removes a node from its binary search tree, if it is in one.
    void remove (int node)
    {
        const auto& [left, right, link] = nodes[node];
        if (link == nullptr)
            return;
        if (left == none)
            return replaceSubtree (node, right);
        if (right == none)
            return replaceSubtree (node, left);
        int nodeBefore = left;
        while (nodes[nodeBefore].right != none)
            nodeBefore = nodes[nodeBefore].right;
        remove (nodeBefore);
        replaceNode (node, nodeBefore);
    }

    // Puts a node in the place of another one, whose parent and children it gets.
    void replaceNode (int node, int replacement)
    {
        setLink (nodes[replacement].left, nodes[node].left);
        setLink (nodes[replacement].right, nodes[node].right);
        replaceSubtree (node, replacement);
    }

    // Gives the parent of a node another child instead.
    void replaceSubtree (int node, int replacement)
    {
        setLink (*nodes[node].link, replacement);
        nodes[node].link = nullptr;
    }

    void setLink (int& link, int node)
    {
        link = node;
        nodes[node].link = &link;
    }

    struct Node
    {
        int left = none, right = none;                // its children
        int* link = nullptr;                          // what refers to this node: its parent's `left` or `right`, or a root
    };

    std::string_view text;
    size_t position = 0;
    Match match;                                      // the longest one at this position, and the nearest of equally long ones
    uint8_t window[windowSize + repeatedBytes] {};
    int roots[256] {};                                // of the search tree for each byte
    Node nodes[windowSize + 1];                       // for each place in the window
};

// Writes the next byte, or how many earlier bytes are repeated and how far back they stand.
void compressNext (MatchFinder& finder, SymbolTree& tree, BitWriter& writer)
{
    const Match match = finder.getMatch();
    if (match.length < shortestMatch)
    {
        tree.write (finder.getByte(), writer);
        return finder.advance (1);
    }
    tree.write (static_cast<size_t> (firstMatchSymbol + match.length - shortestMatch), writer);
    writeDistance (static_cast<size_t> (match.distance), writer);
    finder.advance (match.length);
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

// Expands a text of this length. It may repeat zeros and blanks that are thought to stand before it.
std::string expandText (std::string_view source, size_t length)
{
    std::string text = std::string (longestMatch, '\0') + std::string (windowSize - longestMatch, ' ');
    BitReader reader { source };
    SymbolTree tree;
    while (text.size() < windowSize + length)
        expandNext (tree, reader, text);
    return text.substr (windowSize, length);
}

}

// Compresses a text: repeated parts are replaced by references to earlier ones, and all is written in a Huffman code. The text's length comes first.
std::string lzhufCompress (std::string_view text)
{
    const auto textLength = static_cast<uint32_t> (text.size());
    BitWriter writer { std::string (reinterpret_cast<const char*> (&textLength), sizeof (textLength)) };
    SymbolTree tree;
    MatchFinder finder (text);
    while (! finder.isAtEnd())
        compressNext (finder, tree, writer);
    return writer.bytes;
}

// Gives the text that lzhufCompress has compressed.
std::string lzhufExpand (std::string_view source)
{
    uint32_t textLength = 0;
    if (source.size() < sizeof (textLength))
        return {};
    std::memcpy (&textLength, source.data(), sizeof (textLength));
    return expandText (source.substr (sizeof (textLength)), std::min<size_t> (textLength, maxStoredBytes));
}
