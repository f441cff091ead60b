#include "formula/Compressor.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <vector>

namespace {

// A text is written as symbols: bytes, and lengths of matches. A match repeats earlier bytes, and the distance back to them follows.
constexpr int windowSize = 4096;                      // the largest distance
constexpr int minMatchLength = 3, maxMatchLength = 60;
constexpr size_t firstMatchSymbol = 256;              // for a match of the shortest length
constexpr size_t lengthToSymbol (size_t matchLength) { return firstMatchSymbol + matchLength - minMatchLength; }
constexpr size_t symbolToLength (size_t symbol) { return symbol - firstMatchSymbol + minMatchLength; }
constexpr unsigned symbolCount = lengthToSymbol (maxMatchLength) + 1;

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

    // Reads the next bit. The highest bit of a byte comes first. After the last byte, all bits are 0.
    bool readBit()
    {
        constexpr int highestBit = 0x80;
        const size_t byte = position / 8, bitsBefore = position % 8;
        ++position;
        if (byte >= bytes.size())
            return false;
        return (static_cast<uint8_t> (bytes[byte]) << bitsBefore & highestBit) != 0;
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
    std::array<uint8_t, 256> numberOfByte {};         // for each byte, the number whose code it begins with

    // Gives each number from 0 to 63 a code of 3 to 8 bits. No code is the beginning of another one.
    constexpr PrefixCodes()
    {
        // The number 0 has the code 000, as all codes are zero at first. Each other number gets the next code.
        for (size_t number = 1; number < codes.size(); ++number)
            codes[number] = getCodeAfter (number - 1);

        // Each byte begins with exactly one of the codes. `numberOfByte` tells which number this code stands for.
        for (size_t byte = 0; byte < numberOfByte.size(); ++byte)
            numberOfByte[byte] = findNumberAtBeginOf (byte);
    }

    // Codes are counted upwards: 0010, 0011, 0100. Where codes get longer, the next one also gets zeros at its end.
    constexpr uint8_t getCodeAfter (size_t number) const
    {
        const int moreBits = lengths[number + 1] - lengths[number];
        return static_cast<uint8_t> ((codes[number] + 1) << moreBits);
    }

    // Finds the number whose code stands at the beginning of a byte.
    constexpr uint8_t findNumberAtBeginOf (size_t byte) const
    {
        uint8_t number = 0;
        while (! beginsWithCodeOf (number, byte))
            ++number;
        return number;
    }

    constexpr bool beginsWithCodeOf (size_t number, size_t byte) const { return byte >> (8 - lengths[number]) == codes[number]; }
};
constexpr PrefixCodes prefixCodes;

// Writes a distance from 1 to 4096. Its upper six bits get a code of 3 to 8 bits, and its lower six are written as they are.
void writeDistance (size_t distance, BitWriter& writer)
{
    const size_t upperBits = (distance - 1) / 64, lowerBits = (distance - 1) % 64;
    writer.putBits (prefixCodes.codes[upperBits], prefixCodes.lengths[upperBits]);
    writer.putBits (lowerBits, 6);
}

// Reads a distance from a compressed text: how many bytes further back the part stands that the text repeats here. Its
// upper six bits are written as a code, which is shorter for small distances, and its lower six as they are.
size_t readDistance (BitReader& reader)
{
    // A code has 3 to 8 bits. So look at the next 8, find the code with which they begin, and skip only its own bits.
    const size_t upperBits = prefixCodes.numberOfByte[reader.peekByte()];
    reader.position += prefixCodes.lengths[upperBits];
    const size_t lowerBits = reader.readBits (6);

    // The distances 1 to 4096 are written as 0 to 4095.
    return upperBits * 64 + lowerBits + 1;
}

// An adaptive Huffman code: the tree changes after each symbol, so that frequent symbols get short codes.
class SymbolTree
{
public:
    // Builds the first Huffman tree, in which all symbols are equally frequent.
    SymbolTree()
    {
        sortedNodes.reserve (nodeCount);
        for (unsigned symbol = 0; symbol < symbolCount; ++symbol)
            sortedNodes.push_back ({ .frequency = 1, .symbol = symbol });
        buildTreeAboveLeaves();
    }

    // Writes a symbol in an adaptive Huffman code.
    void write (size_t symbol, BitWriter& writer)
    {
        writePathTo (leafOfSymbol[symbol], writer);
        countSymbol (symbol);
    }

    // Reads the next symbol of an adaptive Huffman code, in which symbols get shorter codes the more often they occur.
    size_t read (BitReader& reader)
    {
        unsigned node = root;
        while (! sortedNodes[node].isLeaf())
            node = reader.readBit() ? sortedNodes[node].secondChild : sortedNodes[node].firstChild;
        const size_t symbol = sortedNodes[node].symbol;
        countSymbol (symbol);
        return symbol;
    }

private:
    static constexpr unsigned nodeCount = 2 * symbolCount - 1, root = nodeCount - 1, none = nodeCount;

    struct Node
    {
        unsigned frequency;
        unsigned symbol = none;                       // of a leaf
        unsigned firstChild = none, secondChild = none;              // of all other nodes
        bool isLeaf() const { return firstChild == none; }
    };

    bool isSecondChild (unsigned node) const { return node != sortedNodes[parents[node]].firstChild; }

    // Writes the way from the root of the Huffman tree to a node: 0 for each first child, 1 for each second child.
    void writePathTo (unsigned node, BitWriter& writer) const
    {
        if (node == root)
            return;
        writePathTo (parents[node], writer);
        writer.putBit (isSecondChild (node));
    }

    // Counts how often each symbol occurs, as frequent symbols get shorter codes.
    void countSymbol (size_t symbol)
    {
        if (countAllSymbols() == highestCount)
            halveFrequencies();
        increaseFrequency (leafOfSymbol[symbol]);
    }

    unsigned countAllSymbols() const { return sortedNodes[root].frequency; }

    // Adds 1 to the frequency of a node and of all nodes above it in the Huffman tree. The list of nodes stays sorted by frequency.
    void increaseFrequency (unsigned node)
    {
        node = moveBehindEqualNodes (node);
        ++sortedNodes[node].frequency;
        if (node != root)
            increaseFrequency (parents[node]);
    }

    // Moves a node behind all others with the same frequency, and gives its new place in the sorted list.
    unsigned moveBehindEqualNodes (unsigned node)
    {
        unsigned newPlace = node;
        while (newPlace != root && sortedNodes[newPlace + 1].frequency == sortedNodes[node].frequency)
            ++newPlace;
        if (newPlace != node)
            swapNodes (node, newPlace);
        return newPlace;
    }

    // Lets two nodes of the Huffman tree change places. Each takes the nodes below it along.
    void swapNodes (unsigned node1, unsigned node2)
    {
        std::swap (sortedNodes[node1], sortedNodes[node2]);
        updateLinksTo (node1);
        updateLinksTo (node2);
    }

    // Halves how often each symbol was counted, so that later ones count more, and builds the Huffman tree anew.
    void halveFrequencies()
    {
        removeAllButLeaves();
        for (auto& leaf : sortedNodes)
            leaf.frequency -= leaf.frequency / 2;
        buildTreeAboveLeaves();
    }

    void removeAllButLeaves() { std::erase_if (sortedNodes, [] (const Node& node) { return ! node.isLeaf(); }); }

    // Builds a Huffman tree from its leaves: the two rarest nodes get a parent, then the next two, until the tree has all its nodes.
    void buildTreeAboveLeaves()
    {
        for (unsigned child = 0; sortedNodes.size() < nodeCount; child += 2)
            insertParentOf (child, child + 1);
        updateAllLinks();
    }

    void updateAllLinks()
    {
        for (unsigned node = 0; node < nodeCount; ++node)
            updateLinksTo (node);
    }

    // Adds a parent above two nodes of a Huffman tree, which compresses a text by giving frequent symbols short codes.
    // All nodes are in a list sorted by frequency, and a parent refers to its children by their places in this list.
    void insertParentOf (unsigned firstChild, unsigned secondChild)
    {
        // The parent is as frequent as both children together, so it's inserted behind them. This only moves nodes that
        // have no parent yet. So the places that parents have noted for their children stay right.
        const unsigned frequency = sortedNodes[firstChild].frequency + sortedNodes[secondChild].frequency;
        const auto place = std::ranges::upper_bound (sortedNodes, frequency, {}, &Node::frequency);
        sortedNodes.insert (place, { .frequency = frequency, .firstChild = firstChild, .secondChild = secondChild });
    }

    // Notes where in the list a node stands: as the leaf of its symbol, or as the parent of its two children.
    void updateLinksTo (unsigned place)
    {
        const Node& node = sortedNodes[place];
        if (node.isLeaf())
            leafOfSymbol[node.symbol] = place;
        else
            parents[node.firstChild] = parents[node.secondChild] = place;
    }

    static constexpr unsigned highestCount = 0x8000;  // of all symbols
    std::vector<Node> sortedNodes;                    // by frequency, so the root is the last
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
    // Prepares the search for earlier bytes that a text repeats.
    explicit MatchFinder (std::string_view textToSearch) : text (textToSearch)
    {
        // Blanks stand before the text, so that even the first bytes of the text can repeat something.
        putBlanksBeforeText();
        loadFirstBytes();
        addBlanksToSearchTree();
        addPlaceAndFindMatch (beginOfText);
    }

    bool isAtEnd() const { return position >= text.size(); }
    uint8_t getByte() const { return static_cast<uint8_t> (text[position]); }

    // The longest earlier part of the text that is repeated here.
    Match getMatch() const
    {
        const size_t bytesLeft = text.size() - position;
        return { static_cast<int> (std::min (static_cast<size_t> (match.length), bytesLeft)), match.distance };
    }

    // Goes forward in the text byte by byte, and finds the longest match at each position.
    void advance (int byteCount)
    {
        for (int i = 0; i < byteCount; ++i)
        {
            ++position;
            loadNextByte();
            if (! isAtEnd())
                addPlaceAndFindMatch (getPlaceInBuffer (position));
        }
    }

private:
    static constexpr int none = windowSize;
    static constexpr int beginOfText = windowSize - maxMatchLength;  // blanks lie before it
    static constexpr int repeatedBytes = maxMatchLength - 1;
    static constexpr uint8_t unusedByte = 0xff;

    static int getPlaceInBuffer (size_t positionInText) { return static_cast<int> ((positionInText + beginOfText) % windowSize); }

    void putBlanksBeforeText()
    {
        std::ranges::fill (ringBuffer, unusedByte);
        std::fill (ringBuffer, ringBuffer + beginOfText, ' ');
    }

    // Loads as many bytes of the text as a match can have.
    void loadFirstBytes()
    {
        for (int i = 0; i < maxMatchLength; ++i)
            loadNextByte();
    }

    // Lets a match begin at any of the last blanks before the text. Further back, it would only find the same blanks.
    void addBlanksToSearchTree()
    {
        for (int distance = 1; distance <= maxMatchLength; ++distance)
            addPlaceAndFindMatch (beginOfText - distance);
    }

    // Loads the text's next byte, if any, in the place of the oldest one, at which no match can begin any more.
    void loadNextByte()
    {
        const int oldestPlace = getPlaceInBuffer (nextToLoad);
        removeFromTree (oldestPlace);
        if (nextToLoad < text.size())
            setByte (oldestPlace, static_cast<uint8_t> (text[nextToLoad]));
        ++nextToLoad;
    }

    // Sets a byte of the ring buffer. The first bytes are repeated behind the last one, so that a match can go on there.
    void setByte (int place, uint8_t byte)
    {
        ringBuffer[place] = byte;
        if (place < repeatedBytes)
            ringBuffer[windowSize + place] = byte;
    }

    // Adds a place of the text to the search tree, and finds the longest match with the places that are already there.
    void addPlaceAndFindMatch (int place)
    {
        match = {};
        nodes[place] = {};
        addToTreeAndFindMatch (treeOfByte[ringBuffer[place]], place);
    }

    // Finds the longest match for a place in a text that is compressed: an earlier place where the same bytes stand.
    // Earlier places are in a binary search tree, sorted by the bytes from there on. The new place is compared with
    // those that it meets on its way down from `root`, and then joins the tree.
    void addToTreeAndFindMatch (int& root, int place)
    {
        // The way ends at an empty branch, which gets the new place.
        if (root == none)
            return setBranch (root, place);

        const int otherPlace = root;
        const int equalBytes = countEqualBytes (place, otherPlace);
        keepBetterMatch ({ .length = equalBytes, .distance = getDistance (otherPlace, place) });

        // No match can be longer. Of two places that are equal so far, the tree only needs the later one.
        if (equalBytes == maxMatchLength)
            return replaceNode (otherPlace, place);

        // The first byte that differs decides on which side the way goes on.
        const bool isBeforeOther = ringBuffer[place + equalBytes] < ringBuffer[otherPlace + equalBytes];
        addToTreeAndFindMatch (isBeforeOther ? nodes[otherPlace].left : nodes[otherPlace].right, place);
    }

    void keepBetterMatch (const Match& found) { if (found.isBetterThan (match)) match = found; }
    static int getDistance (int earlierPlace, int place) { return (place - earlierPlace + windowSize) % windowSize; }

    int countEqualBytes (int place1, int place2) const
    {
        const uint8_t* bytes = ringBuffer + place1;
        return static_cast<int> (std::mismatch (bytes, bytes + maxMatchLength, ringBuffer + place2).first - bytes);
    }

    // Removes a node from its binary search tree, if it is in one.
    void removeFromTree (int node)
    {
        if (! nodes[node].isInTree())
            return;
        if (nodes[node].left == none)
            replaceSubtree (node, nodes[node].right);
        else if (nodes[node].right == none)
            replaceSubtree (node, nodes[node].left);
        else
            replaceNode (node, takeLastNode (nodes[node].left));
    }

    // Removes the last node of a binary search tree, and returns its number. The search begins at `node`, the root.
    int takeLastNode (int node)
    {
        // In the order of the tree, all nodes on the right come later.
        while (nodes[node].right != none)
            node = nodes[node].right;

        // The node also knows what refers to it, so this corrects the link from its parent.
        removeFromTree (node);
        return node;
    }

    // Puts `replacement` in the place of `node`, which leaves the tree. This is the binary search tree in which the
    // compression of a text looks for earlier bytes that the text repeats.
    void replaceNode (int node, int replacement)
    {
        // The replacement takes over the children.
        const int leftChild = nodes[node].left, rightChild = nodes[node].right;
        setBranch (nodes[replacement].left, leftChild);
        setBranch (nodes[replacement].right, rightChild);

        // With them, it takes the node's place below its parent, or as the root of the tree.
        replaceSubtree (node, replacement);
    }

    // Puts another node, with all nodes below it, on the branch of this one.
    void replaceSubtree (int node, int replacement)
    {
        setBranch (*nodes[node].branch, replacement);
        nodes[node].branch = nullptr;
    }

    void setBranch (int& branch, int node)
    {
        branch = node;
        nodes[node].branch = &branch;
    }

    struct Node
    {
        int left = none, right = none;                // its children
        int* branch = nullptr;                        // what refers to this node: its parent's `left` or `right`, or a root
        bool isInTree() const { return branch != nullptr; }
    };

    std::string_view text;
    size_t position = 0, nextToLoad = 0;
    Match match;                                      // the longest one at this position, and the nearest of equally long ones
    uint8_t ringBuffer[windowSize + repeatedBytes] {};
    std::vector<int> treeOfByte = std::vector<int> (256, none);      // the root of the search tree for each first byte
    Node nodes[windowSize + 1];                       // for each place in the ring buffer
};

// Writes the next byte, or how many earlier bytes are repeated and how far back they stand.
void compressNext (MatchFinder& finder, SymbolTree& tree, BitWriter& writer)
{
    const Match match = finder.getMatch();
    if (match.length < minMatchLength)
    {
        tree.write (finder.getByte(), writer);
        return finder.advance (1);
    }
    tree.write (lengthToSymbol (static_cast<size_t> (match.length)), writer);
    writeDistance (static_cast<size_t> (match.distance), writer);
    finder.advance (match.length);
}

// Reads the next byte, or how many earlier bytes are repeated, and appends this to the text.
void expandNext (SymbolTree& tree, BitReader& reader, std::string& text)
{
    const size_t symbol = tree.read (reader);
    if (symbol < firstMatchSymbol)
        return text.push_back (static_cast<char> (symbol));
    const size_t length = symbolToLength (symbol), distance = readDistance (reader);
    for (size_t i = 0; i < length; ++i)
        text.push_back (text[text.size() - distance]);
}

// What a compressed text can repeat at its beginning, as the file format lays it down.
std::string getPresetDictionary() { return std::string (maxMatchLength, '\0') + std::string (windowSize - maxMatchLength, ' '); }

// Expands a compressed text. `expandedLength` is the number of bytes that the result has.
std::string expandText (std::string_view compressedText, size_t expandedLength)
{
    // A compressed text refers to earlier bytes that are repeated. So that even its beginning can repeat something,
    // some bytes that are always the same stand before it. They don't belong to the result.
    std::string text = getPresetDictionary();
    const size_t begin = text.size();

    BitReader reader { compressedText };
    SymbolTree tree;
    while (text.size() < begin + expandedLength)
        expandNext (tree, reader, text);
    return text.substr (begin, expandedLength);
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
