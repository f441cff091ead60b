// How a formula is stored. Its texts and program are enciphered under a key made of the fields before them.
#include "formula/Archive.h"
#include "formula/Compressor.h"
#include "formula/Formula.h"

#include <algorithm>
#include <openssl/evp.h>
#include <span>

namespace {

constexpr size_t cipherBlock = 16, keyLength = 16;    // bytes
constexpr char separator = '\xff';

enum class Direction { decipher, encipher };

// Formula files hold the texts of formulas enciphered. This enciphers or deciphers such a text. The cipher works on
// blocks of 16 bytes, so `input` must consist of whole blocks.
std::string runCipher (Direction direction, const std::string& key, std::string_view input)
{
    // The cipher, AES-128 in CBC mode, mixes each block with the one before it, and the first one with these zeros.
    constexpr uint8_t zeroVector[cipherBlock] {};
    const auto* keyBytes = reinterpret_cast<const uint8_t*> (key.data());
    const auto* inputBytes = reinterpret_cast<const uint8_t*> (input.data());

    // The cipher wants room for one more block.
    std::string output (input.size() + cipherBlock, 0);
    auto* outputBytes = reinterpret_cast<uint8_t*> (output.data());

    const int enciphers = direction == Direction::encipher ? 1 : 0;
    int length = 0;
    const std::unique_ptr<EVP_CIPHER_CTX, decltype (&EVP_CIPHER_CTX_free)> context (EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);

    // Padding, which would add bytes to fill up the last block, is turned off: all blocks are whole.
    const bool isDone = context != nullptr
        && EVP_CipherInit_ex (context.get(), EVP_aes_128_cbc(), nullptr, keyBytes, zeroVector, enciphers) == 1
        && EVP_CIPHER_CTX_set_padding (context.get(), 0) == 1
        && EVP_CipherUpdate (context.get(), outputBytes, &length, inputBytes, static_cast<int> (input.size())) == 1;
    if (! isDone)
        throw ArchiveError ("cipher failed");
    output.resize (static_cast<size_t> (length));
    return output;
}

// The texts as they are stored: in one, with the byte 0xff behind each.
std::string joinTexts (const std::vector<std::string>& texts)
{
    std::string result;
    for (const auto& text : texts)
        result += text + separator;
    return result;
}

// The texts that are stored in one, with the byte 0xff behind each.
std::vector<std::string> splitTexts (const std::string& joined)
{
    std::vector<std::string> texts;
    size_t start = 0;
    for (size_t end = joined.find (separator); end != std::string::npos; end = joined.find (separator, start))
    {
        texts.push_back (joined.substr (start, end - start));
        start = end + 1;
    }
    return texts;
}

void saveAttributes (ArchiveWriter& archive, const OutputAttributes& output)
{
    archive.writeText (output.name);
    archive.write<int32_t> (output.style);
    archive.write<int32_t> (output.colour);
    archive.write (output.shift);
    archive.write (output.thickness);
    archive.write (output.option);
}

void loadAttributes (ArchiveReader& archive, OutputAttributes& output)
{
    output.name = archive.readText();
    output.style = archive.read<int32_t>();
    output.colour = archive.read<int32_t>();
    output.shift = archive.read<uint16_t>();
    output.thickness = archive.read<float>();
    output.option = archive.read<uint8_t>();
}

// A formula runs as a list of instructions, and a jump says which of them comes next. In some formula files, jumps only
// have an index into a table of such targets. This replaces the index in each jump by the target itself.
void resolveJumps (std::vector<Instruction>& instructions, const std::vector<int32_t>& jumpTargets)
{
    for (auto& instruction : instructions)
    {
        const bool isJump = instruction.opcode == opJump || instruction.opcode == opJumpIfNot;
        const uint32_t index = instruction.operand;

        // In other files, the table is empty, and the jumps have their targets already.
        if (isJump && index < jumpTargets.size())
            instruction.operand = static_cast<uint32_t> (jumpTargets[index]);
    }
}

// The MD5 digest of a text, in hexadecimal digits.
std::string getDigest (const std::string& text)
{
    uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (EVP_Digest (text.data(), text.size(), digest, &length, EVP_md5(), nullptr) != 1)
        throw ArchiveError ("digest failed");
    constexpr auto digits = "0123456789ABCDEF";
    std::string result;
    for (const uint8_t byte : std::span (digest, length))
        result += { digits[byte >> 4], digits[byte & 15] };
    return result;
}

template <typename Value> std::string toBytes (const Value& value) { return { reinterpret_cast<const char*> (&value), sizeof (value) }; }

}

// Makes the key by which this formula's texts are enciphered.
std::string CFormula::deriveFieldKey() const
{
    const std::string fields = toBytes (formulaFileKey) + toBytes (modifiedTime) + toBytes (keyBlock) + keyText + name;
    constexpr size_t maxFieldBytes = 10240;
    if (fields.size() > maxFieldBytes)
        throw ArchiveError ("name too long");
    return getDigest (fields).substr (0, keyLength);
}

// Writes a part of the formula, such as its text, to a formula file, enciphered. The cipher only takes whole blocks of
// bytes, so zeros fill up the last one. The length, which comes first, tells where the value ends.
void CFormula::saveEnciphered (ArchiveWriter& archive, const std::string& value) const
{
    // An empty value is stored as the number 0.
    if (value.empty())
        return archive.write<int32_t> (0);

    const auto length = static_cast<int32_t> (value.size());
    std::string plain = toBytes (length) + value;

    // Round up to whole blocks, and add the zeros.
    const size_t blockCount = (plain.size() + cipherBlock - 1) / cipherBlock;
    plain.resize (blockCount * cipherBlock);

    // loadEnciphered() would refuse to read more.
    if (plain.size() > maxStoredBytes)
        throw ArchiveError ("field too long");
    archive.writeText (runCipher (Direction::encipher, deriveFieldKey(), plain));
}

// Reads a part of a formula, such as its text, that saveEnciphered() has written to a formula file. Deciphered, it has
// the length of the value, the value, and zeros that only fill up the last block of the cipher.
std::string CFormula::loadEnciphered (ArchiveReader& archive) const
{
    // An empty value is stored as the number 0.
    const auto size = archive.read<int32_t>();
    if (size < 1)
        return {};

    const bool isTooLong = static_cast<size_t> (size) > maxStoredBytes;
    const bool hasWholeBlocks = size % static_cast<int32_t> (cipherBlock) == 0;
    if (isTooLong || ! hasWholeBlocks)
        throw ArchiveError ("damaged field");
    const std::string plain = runCipher (Direction::decipher, deriveFieldKey(), archive.readRaw (static_cast<size_t> (size)));

    // In a damaged file, the length may be anything.
    int32_t length = 0;
    std::memcpy (&length, plain.data(), sizeof (length));
    if (length < 0 || length > size - static_cast<int32_t> (sizeof (length)))
        throw ArchiveError ("damaged field");
    return plain.substr (sizeof (length), static_cast<size_t> (length));
}

// Writes the formula as the formula files hold it. Fields that this program doesn't use are written as 0 or empty, or as they were read.
void CFormula::save (ArchiveWriter& archive) const
{
    archive.write (recordHead);
    archive.write (modifiedTime);
    archive.writeRaw ({ reinterpret_cast<const char*> (keyBlock.data()), keyBlock.size() });
    archive.writeText (keyText);
    archive.writeText (name);
    archive.writeText (shortcutCode);

    archive.write<int32_t> (0);                       // no table of jump targets: the jumps contain them
    archive.write (static_cast<int32_t> (variableSlots.size()));
    for (const auto slot : variableSlots)
        archive.write (slot);
    archive.write<int32_t> (0);                       // not used

    saveEnciphered (archive, variableNames);
    saveEnciphered (archive, joinTexts (texts));
    const std::string_view program (reinterpret_cast<const char*> (instructions.data()), instructions.size() * sizeof (Instruction));
    saveEnciphered (archive, program.empty() ? std::string() : lzhufCompress (program));
    saveEnciphered (archive, {});                     // not used
    saveEnciphered (archive, source);

    archive.write (static_cast<int32_t> (references.size()));
    for (const auto& reference : references)
    {
        archive.writeText (reference.name);
        archive.writeText (reference.output);
    }

    archive.write (static_cast<int32_t> (outputs.size()));
    for (const auto& output : outputs)
    {
        archive.write<int32_t> (output.kind);
        saveAttributes (archive, output);
        archive.write<int32_t> (0);                   // not used
    }

    archive.write (attrA);
    const auto paramCount = std::min<size_t> (params.size(), maxParameters);
    archive.write (static_cast<uint16_t> (paramCount));
    for (size_t i = 0; i < paramCount; ++i)
    {
        archive.writeText (params[i].name);
        for (const float value : { params[i].defaultValue, params[i].maximum, params[i].minimum, params[i].stepValue })
            archive.write (value);
    }
    archive.writeText (extraTextB);
    archive.writeText (description);
    archive.writeText (extraTextA);
    archive.writeText (groupText);
    archive.write (attrB);
    archive.write (attrC);
    archive.write (isSystem);
    archive.write (attrD);
    archive.write (usageFlags);
}

// Reads a formula from a formula file. What this program doesn't use is read over, or kept to be written back.
void CFormula::load (ArchiveReader& archive)
{
    recordHead = archive.read<uint32_t>();
    modifiedTime = archive.read<int64_t>();
    const auto block = archive.readRaw (keyBlock.size());
    std::copy (block.begin(), block.end(), keyBlock.begin());
    keyText = archive.readText();
    name = archive.readText();
    shortcutCode = archive.readText();
    getInitials();                                    // makes the shortcut code if the file has none

    std::vector<int32_t> jumpTargets (archive.readCount (sizeof (int32_t)));
    for (auto& target : jumpTargets)
        target = archive.read<int32_t>();
    variableSlots.resize (archive.readCount (sizeof (int32_t)));
    for (auto& slot : variableSlots)
        slot = archive.read<int32_t>();
    archive.read<int32_t>();                          // not used

    variableNames = loadEnciphered (archive);
    texts = splitTexts (loadEnciphered (archive));
    const std::string program = lzhufExpand (loadEnciphered (archive));
    instructions.resize (program.size() / sizeof (Instruction));
    if (! instructions.empty())
        std::memcpy (instructions.data(), program.data(), instructions.size() * sizeof (Instruction));
    resolveJumps (instructions, jumpTargets);
    loadEnciphered (archive);                         // not used
    source = loadEnciphered (archive);

    references.resize (archive.readCount (2 * sizeof (int32_t)));
    for (auto& reference : references)
    {
        reference.name = archive.readText();
        reference.output = archive.readText();
    }

    constexpr size_t shortestOutput = 27;             // bytes: more outputs than fit into the file mean that it is damaged
    outputs.resize (archive.readCount (shortestOutput));
    for (auto& output : outputs)
    {
        output.kind = archive.read<int32_t>();
        loadAttributes (archive, output);
        archive.read<int32_t>();                      // not used
    }

    attrA = archive.read<uint32_t>();
    params.resize (std::min<size_t> (archive.read<uint16_t>(), maxParameters));
    for (auto& param : params)
    {
        param = {};
        param.name = archive.readText();
        for (float* value : { &param.defaultValue, &param.maximum, &param.minimum, &param.stepValue })
            *value = archive.read<float>();
        if (param.stepValue == FormulaParam::unset)
            param.stepValue = 1.0f;
    }
    extraTextB = archive.readText();
    description = archive.readText();
    extraTextA = archive.readText();
    groupText = archive.readText();
    attrB = archive.read<uint16_t>();
    attrC = archive.read<uint32_t>();
    isSystem = archive.readBool();
    attrD = archive.read<uint32_t>();
    usageFlags = archive.read<uint16_t>();

    updateCategory();
    changed = false;
}

// Writes an indicator, a formula that draws lines on a chart, into a formula file.
void CIndicator::save (ArchiveWriter& archive) const
{
    // First comes what all kinds of formulas have.
    CFormula::save (archive);

    // Whether the lines lie over the prices, and whether the prices, drawn as "candles", are hidden.
    archive.write (onMainChart);
    archive.write (hideCandles);

    // The heights of horizontal lines, such as 20 and 80.
    archive.write (static_cast<int32_t> (refLineValues.size()));
    for (const float value : refLineValues)
        archive.write (value);

    // This byte has no meaning for the program. It is written as it was read.
    archive.write (indicatorByte);
}

// Reads an indicator, a formula that draws lines on a chart, from a formula file.
void CIndicator::load (ArchiveReader& archive)
{
    // First comes what all kinds of formulas have.
    CFormula::load (archive);

    // Whether the lines lie over the prices, and whether the prices, drawn as "candles", are hidden.
    onMainChart = archive.readBool();
    hideCandles = archive.readBool();

    // The heights of horizontal lines, such as 20 and 80. readCount() throws if the
    // file is too short for so many numbers.
    refLineValues.resize (archive.readCount (sizeof (float)));
    for (float& value : refLineValues)
        value = archive.read<float>();

    // This byte has no meaning for the program. It is kept, so that it can be written back.
    indicatorByte = archive.read<uint8_t>();
}

// Writes a trading system, a formula that tells when to buy and sell shares, into a formula file.
void CTrader::save (ArchiveWriter& archive) const
{
    // First comes what all kinds of formulas have.
    CFormula::save (archive);

    // For each signal to buy or sell, the file has the number of the price that counts for the trade, such as the first
    // price of the next day, and the colour of the signal on the chart.
    for (size_t i = 0; i < signalPrice.size(); ++i)
    {
        archive.write (signalPrice[i]);
        archive.write (signalColour[i]);
    }

    // These numbers have no meaning for the program. They are written as they were read.
    for (const auto value : { stopSet.stopA, stopSet.stopB, stopSet.stopC })
        archive.write (value);
}

// Reads a trading system from a formula file. stopSet has no meaning for this program: it is kept to be written back.
void CTrader::load (ArchiveReader& archive)
{
    CFormula::load (archive);
    for (size_t i = 0; i < signalPrice.size(); ++i)
    {
        signalPrice[i] = archive.read<int32_t>();
        signalColour[i] = archive.read<int32_t>();
    }
    for (auto* value : { &stopSet.stopA, &stopSet.stopB, &stopSet.stopC })
        *value = archive.read<int32_t>();
}
