// The compiled form of a formula. It is part of the formula files: numbers here never change.
#pragma once

#include <bit>
#include <cstdint>
#include <string>

enum Opcode : int32_t
{
    opAdd = 31, opSubtract = 32, opMultiply = 33, opDivide = 34,
    opEqual = 39, opNotEqual = 40, opGreater = 41, opGreaterEqual = 42, opLess = 43, opLessEqual = 44,
    opAnd = 45, opOr = 46,
    opPushConstant = 65, opLoadParameter = 66, opLoadVariable = 67, opStoreVariable = 68,
    opReference = 70, opPushText = 71, opPushPercent = 72,
    opJumpIfNot = 768, opJump = 769, opExit = 770, opIncrement = 773, opDecrement = 774,
    opBlockBegin = 786, opBlockEnd = 787, opLoopTest = 794, opBreak = 797,
    opDeclarationBegin = 819, opDeclarationEnd = 820,
    opDeclareArray = 848, opFillArray = 849, opOtherSecurity = 864
};

// The bytes of opReference: the number of its ReferenceRecord, the field or period, how many arguments, and what it reads, as these bits.
namespace reference_kinds
{
inline constexpr uint32_t barBefore = 1, selection = 2, trading = 4, quoteField = 64, extension = 128;
}

// Types of values, as bits: arguments are checked against masks of them.
enum ValueType : int { typeNone = 1, typeNumber = 2, typeSeries = 4, typeText = 8, typePercent = 16 };

// Eight bytes, stored as they are.
struct Instruction
{
    int32_t opcode = 0;
    uint32_t operand = 0;

    static Instruction withConstant (int32_t opcode, float value) { return { opcode, std::bit_cast<uint32_t> (value) }; }

    // An instruction with four numbers below 256. The first one is in the lowest byte.
    static Instruction withBytes (int32_t opcode, uint32_t first, uint32_t second, uint32_t third = 0, uint32_t fourth = 0)
    {
        return { opcode, first | second << 8 | third << 16 | fourth << 24 };
    }

    // subscriptBit: loads an element, as in X[3], or stores what isn't an output. elementBit: stores an element, or makes an array for texts.
    static constexpr uint32_t subscriptBit = 0x10000, elementBit = 0x1000000;
    static Instruction withVariable (int32_t opcode, int index, bool setsSubscriptBit, bool setsElementBit)
    {
        return { opcode, static_cast<uint32_t> (index & 0xffff) | (setsSubscriptBit ? subscriptBit : 0u) | (setsElementBit ? elementBit : 0u) };
    }

    // The number that the instruction contains, such as the 5 of MA (CLOSE, 5).
    float constant() const { return std::bit_cast<float> (operand); }
    int index() const { return static_cast<int> (operand & 0xffff); }
    bool hasSubscript() const { return byte (2) != 0; }              // of opLoadVariable
    bool elementFlag() const { return byte (3) != 0; }
    void makeTextArray() { operand |= elementBit; }                  // of opDeclareArray
    int byte (int number) const { return static_cast<int> ((operand >> (8 * number)) & 0xff); }          // 0 to 3, from the lowest one

    size_t referenceIndex() const { return operand & 0xff; }
    int field() const { return byte (1); }            // of a security
    int periodCode() const { return byte (1); }       // of a formula
    size_t argumentCount() const { return (operand >> 16) & 0xff; }
    bool readsSecurity() const { return operand >> 24 == reference_kinds::quoteField; }
    bool readsFormula() const { return (operand >> 24 & (reference_kinds::quoteField | reference_kinds::extension)) == 0; }
    bool readsBarBefore() const { return (operand >> 24 & reference_kinds::barBefore) != 0; }
    bool operator== (const Instruction&) const = default;
};
static_assert (sizeof (Instruction) == 8);

// A quoted reference: another formula (or security) and its output.
struct ReferenceRecord { std::string name, output; };

constexpr int maxInstructions = 64000;                // what the stored form holds
constexpr int maxParameters = 16;
constexpr int maxArrayLength = 65535;
