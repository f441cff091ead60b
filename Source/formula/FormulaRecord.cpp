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

// Enciphers or deciphers whole blocks by AES-128 in CBC mode, which begins with zeros.
std::string runCipher (Direction direction, const std::string& key, std::string_view input)
{
    constexpr uint8_t zeroVector[cipherBlock] {};
    const auto* keyBytes = reinterpret_cast<const uint8_t*> (key.data());
    const auto* inputBytes = reinterpret_cast<const uint8_t*> (input.data());
    std::string output (input.size() + cipherBlock, 0);                  // the cipher wants room for one more block
    auto* outputBytes = reinterpret_cast<uint8_t*> (output.data());
    const int enciphers = direction == Direction::encipher ? 1 : 0;
    int length = 0;
    const std::unique_ptr<EVP_CIPHER_CTX, decltype (&EVP_CIPHER_CTX_free)> context (EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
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

// Some formula files keep the targets of all jumps in a table. This replaces the index in each jump by the target itself.
void resolveJumps (std::vector<Instruction>& instructions, const std::vector<int32_t>& jumpTargets)
{
    for (auto& instruction : instructions)
    {
        const bool isJump = instruction.opcode == opJump || instruction.opcode == opJumpIfNot;
        const uint32_t index = instruction.operand;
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

// Enciphers and writes the length of a text and the text, filled up with zeros to whole cipher blocks. An empty one is stored as the number 0.
void CFormula::saveEnciphered (ArchiveWriter& archive, const std::string& value) const
{
    if (value.empty())
        return archive.write<int32_t> (0);
    const auto length = static_cast<int32_t> (value.size());
    std::string plain = toBytes (length) + value;
    const size_t blockCount = (plain.size() + cipherBlock - 1) / cipherBlock;
    plain.resize (blockCount * cipherBlock);
    if (plain.size() > maxStoredBytes)
        throw ArchiveError ("field too long");
    archive.writeText (runCipher (Direction::encipher, deriveFieldKey(), plain));
}

// Reads a text that saveEnciphered has written: whole cipher blocks with the length of the text, the text itself and zeros.
std::string CFormula::loadEnciphered (ArchiveReader& archive) const
{
    const auto size = archive.read<int32_t>();
    if (size < 1)
        return {};
    if (static_cast<size_t> (size) > maxStoredBytes || size % static_cast<int32_t> (cipherBlock) != 0)
        throw ArchiveError ("damaged field");
    const std::string plain = runCipher (Direction::decipher, deriveFieldKey(), archive.readRaw (static_cast<size_t> (size)));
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

// Writes an indicator as the formula files hold it. indicatorByte has no meaning for this program: it is written as it was read.
void CIndicator::save (ArchiveWriter& archive) const
{
    CFormula::save (archive);
    archive.write (onMainChart);
    archive.write (hideCandles);
    archive.write (static_cast<int32_t> (refLineValues.size()));
    for (const float value : refLineValues)
        archive.write (value);
    archive.write (indicatorByte);
}

// Reads an indicator from a formula file. indicatorByte has no meaning for this program: it is kept to be written back.
void CIndicator::load (ArchiveReader& archive)
{
    CFormula::load (archive);
    onMainChart = archive.readBool();
    hideCandles = archive.readBool();
    refLineValues.resize (archive.readCount (sizeof (float)));
    for (float& value : refLineValues)
        value = archive.read<float>();
    indicatorByte = archive.read<uint8_t>();
}

// Writes a trading system as the formula files hold it. stopSet has no meaning for this program: it is written as it was read.
void CTrader::save (ArchiveWriter& archive) const
{
    CFormula::save (archive);
    for (size_t i = 0; i < signalPrice.size(); ++i)
    {
        archive.write (signalPrice[i]);
        archive.write (signalColour[i]);
    }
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
