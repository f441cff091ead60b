#include "formula/Compiler.h"

#include "constants/Formulas.h"
#include "formula/Nesting.h"

#include <algorithm>
#include <array>

using namespace formula_errors;

namespace {

constexpr size_t maxLoops = 30;                       // one inside the other
constexpr int candleRed = 0xff0000;                   // candles that a formula colours are red where its text doesn't say otherwise
constexpr std::array<const char*, 4> signals { "ENTERLONG", "EXITLONG", "ENTERSHORT", "EXITSHORT" };

}

// A declaration, an assignment, a loop, a block, or a value that becomes an output without a name.
void FuncParser::compileStatement()
{
    const Nesting nesting (nestingDepth);
    if (nesting.isTooDeep())
        fail (syntaxError);
    if (token.kind != Token::name)
        return compileAnonymousOutput();

    const Word word = resolve (token.word);
    if (isAssignment (word))
        return compileAssignment();
    if (word.kind != Word::keyword || word.is (Keyword::otherSecurity))
        return compileAnonymousOutput();

    switch (word.word)
    {
        case Keyword::input:     return compileInput();
        case Keyword::refLine:   return compileRefLines();
        case Keyword::variable:  return compileDeclarations();
        case Keyword::begin:     return compileBlock();
        case Keyword::loopFor:   return compileFor();
        case Keyword::loopWhile: return compileWhile();

        case Keyword::exit:
            next();
            emit ({ opExit });
            return;

        case Keyword::breakLoop:
            if (jumpsOutOfLoops.empty())
                fail (syntaxError);
            next();
            emitMark (opBreak);
            jumpsOutOfLoops.back().push_back (emit ({ opJump }));
            return;

        case Keyword::none: case Keyword::end: case Keyword::then: case Keyword::otherwise: case Keyword::to: case Keyword::downTo:
        case Keyword::loopDo: case Keyword::repeat: case Keyword::until: case Keyword::continueLoop: case Keyword::logicalOr:
        case Keyword::logicalAnd: case Keyword::explorer: case Keyword::system: case Keyword::otherSecurity:
        default:
            fail (syntaxError);
    }
}

// Whether the statement is NAME := value, NAME : value, or the same with NAME[index]. Declarations, as INPUT: ..., only look alike.
bool FuncParser::isAssignment (const Word& firstWord) const
{
    const int following = peekKind();
    if (following == Token::openSquareBracket)
        return isElementStore();
    const bool isDeclaration = firstWord.is (Keyword::input) || firstWord.is (Keyword::refLine) || firstWord.is (Keyword::variable);
    return ! isDeclaration && (following == Token::assign || following == Token::colon);
}

// Whether := or : follows NAME[index], with which the statement begins. Else it's an expression that begins with an element.
bool FuncParser::isElementStore() const
{
    Scanner ahead (scanner);
    int openBrackets = 0;
    do
    {
        const int kind = ahead.next().kind;
        if (kind == Token::end || kind == Token::semicolon)
            return false;
        if (kind == Token::openSquareBracket)
            ++openBrackets;
        else if (kind == Token::closeSquareBracket)
            --openBrackets;
    }
    while (openBrackets != 0);

    const int following = ahead.next().kind;
    return following == Token::assign || following == Token::colon;
}

// NAME := value makes an intermediate variable, NAME : value an output. NAME[index] in the place of the name sets one element.
void FuncParser::compileAssignment()
{
    const std::string name = token.word;
    if (resolve (name).kind != Word::variable)
        fail (reservedWord);
    const int index = findOrAddVariable (name);
    next();

    const bool isElement = token.kind == Token::openSquareBracket;
    if (isElement)
        compileIndex();
    const bool isOutput = token.kind == Token::colon;
    if (isOutput && variables[static_cast<size_t> (index)].isOutput)
        fail (alreadyDefined);
    const bool isSignal = std::ranges::find (signals, name) != signals.end();
    if (isOutput && formula.formulaType == formula_types::trading && ! isSignal)         // a trading system has no other outputs
        fail (notASignal);
    next();

    const int type = compileExpression();
    auto& variable = variables[static_cast<size_t> (index)];
    const bool isSingleValue = type == typeNumber || type == typeText;
    if (variable.isArray && type != variable.valueType)
        fail (wrongElementType);
    if (isElement && ! isSingleValue)
        fail (wrongElementType);
    if (isOutput && type == typeText)
        fail (wrongOutputType);

    const bool isElementOfSeries = isElement && type == typeNumber;
    if (! variable.isArray)
        variable.valueType = isElementOfSeries ? typeSeries : type;
    variable.defined = true;
    variable.isOutput |= isOutput;
    if (formula.formulaType == formula_types::candleColours)
        variable.attributes.colour = candleRed;
    emitVariable (opStoreVariable, index, { .isElement = isElement, .isIntermediate = ! isOutput });
    compileAttributes (index);
}

// A value without a name, as "MA (CLOSE, 5);", is an output, too.
void FuncParser::compileAnonymousOutput()
{
    const int type = compileExpression();
    if (formula.formulaType == formula_types::trading)
        fail (notASignal);
    if (type == typeText)
        fail (wrongOutputType);

    const int index = static_cast<int> (variables.size());
    addVariable ({});
    auto& variable = variables.back();
    variable.defined = variable.isOutput = true;
    variable.valueType = type;
    if (formula.formulaType == formula_types::candleColours)
        variable.attributes.colour = candleRed;
    emitVariable (opStoreVariable, index);
    compileAttributes (index);
}

// Words behind a value say how it's drawn: COLORRED, LINETHICK2. Commas before them may be left out.
void FuncParser::compileAttributes (int variableIndex)
{
    for (;;)
    {
        const bool isAfterComma = token.kind == Token::comma;
        if (isAfterComma)
            next();
        const bool saysHowToDraw = token.kind == Token::name && resolve (token.word).kind == Word::attribute;
        if (isAfterComma && ! saysHowToDraw)
            fail (syntaxError);
        if (! saysHowToDraw)
            return;
        applyAttribute (token.word, variables[static_cast<size_t> (variableIndex)].attributes);
        next();
    }
}

float FuncParser::readSignedNumber()
{
    const bool negative = token.kind == Token::subtract;
    if (negative)
        next();
    const float value = token.value;
    expect (Token::number, syntaxError);
    return negative ? -value : value;
}

// INPUT: NAME (default, minimum, maximum, step), NAME (...): parameters that the user can change.
void FuncParser::compileInput()
{
    next();
    expect (Token::colon, syntaxError);
    compileParameter();
    while (token.kind == Token::comma)
    {
        next();
        compileParameter();
    }
}

// NAME (default, minimum, maximum, step). All behind the default may be left out. A parameter may be declared again: the last one counts.
void FuncParser::compileParameter()
{
    if (token.kind != Token::name)
        fail (syntaxError);
    const Word word = resolve (token.word);
    if (word.kind != Word::parameter && word.kind != Word::variable)
        fail (syntaxError);
    const bool isNew = word.kind == Word::variable;
    if (isNew)
        addParameter (token.word);
    auto& param = isNew ? formula.params.back() : formula.params[static_cast<size_t> (word.index)];
    next();

    expect (Token::openParenthesis, syntaxError);
    param.defaultValue = readSignedNumber();
    param.minimum = std::min (param.defaultValue, 0.0f);
    param.maximum = std::max (param.defaultValue, 100.0f);
    param.stepValue = 1.0f;
    for (const auto field : { &FormulaParam::minimum, &FormulaParam::maximum, &FormulaParam::stepValue })
    {
        if (token.kind != Token::comma)
            break;
        next();
        param.*field = readSignedNumber();
        if (param.defaultValue < param.minimum || param.defaultValue > param.maximum)
            fail (defaultOutOfRange);
        if (param.stepValue < 0.0001f)
            fail (stepTooSmall);
    }
    if (token.kind == Token::comma)
        fail (tooManyLimits);
    expect (Token::closeParenthesis, syntaxError);
}

void FuncParser::addParameter (const std::string& name)
{
    if (std::ranges::find (variables, name, &CVariableTable::name) != variables.end())
        fail (alreadyDefined);
    if (formula.params.size() >= maxParameters)
        fail (tooManyParameters);
    formula.params.emplace_back().name = name;
}

// REFLINE: 20, 80 draws a horizontal line at each of these values.
void FuncParser::compileRefLines()
{
    next();
    expect (Token::colon, syntaxError);
    std::vector<float> values { readSignedNumber() };
    while (token.kind == Token::comma)
    {
        next();
        values.push_back (readSignedNumber());
    }
    if (auto* indicator = dynamic_cast<CIndicator*> (&formula))
        indicator->refLineValues = values;
}

// VARIABLE: NAME = value, ARRAY[length] = value of each element
void FuncParser::compileDeclarations()
{
    next();
    expect (Token::colon, syntaxError);
    emitMark (opDeclarationBegin);
    compileDeclaration();
    while (token.kind == Token::comma)
    {
        next();
        compileDeclaration();
    }
    emitMark (opDeclarationEnd);
}

// NAME = value, or ARRAY[length] = value of each element
void FuncParser::compileDeclaration()
{
    if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
        fail (syntaxError);
    const int index = findOrAddVariable (token.word);
    next();
    const bool isArray = token.kind == Token::openSquareBracket;
    const size_t arrayInstruction = isArray ? compileArrayLength (index) : 0;
    if (token.kind != Token::equal && token.kind != Token::assign)
        fail (syntaxError);
    next();

    const int type = compileExpression();
    auto& variable = variables[static_cast<size_t> (index)];
    variable.defined = true;
    variable.valueType = type;
    variable.isArray = isArray;
    if (! isArray)
        return emitVariable (opStoreVariable, index, { .isIntermediate = true });

    if (type != typeNumber && type != typeText)
        fail (wrongType);
    if (type == typeText)                             // the instruction that makes the array has to know that it holds texts
        formula.instructions[arrayInstruction].operand |= Instruction::elementBit;
    emitVariable (opFillArray, index, { .isIntermediate = true });
}

// [length] behind the name of a new array. Gives the position of the instruction that makes the array.
size_t FuncParser::compileArrayLength (int variable)
{
    next();
    const bool isLiteral = token.kind == Token::number;
    if (isLiteral && ! (token.value >= 1 && token.value <= maxArrayLength))
        fail (syntaxError);
    if (compileExpression() != typeNumber)
        fail (syntaxError);
    expect (Token::closeSquareBracket, syntaxError);
    emitVariable (opDeclareArray, variable);
    return formula.instructions.size() - 1;
}

// BEGIN statement; statement; END
void FuncParser::compileBlock()
{
    next();
    emitMark (opBlockBegin);
    while (! isKeyword (Keyword::end))
    {
        if (token.kind == Token::semicolon)
        {
            next();
            continue;
        }
        if (token.kind == Token::end)
            fail (syntaxError);
        compileStatement();
        if (token.kind != Token::semicolon && token.kind != Token::end && ! isKeyword (Keyword::end))
            fail (semicolonMissing);
    }
    next();
    emitMark (opBlockEnd);
}

// WHILE condition DO statement
void FuncParser::compileWhile()
{
    if (jumpsOutOfLoops.size() >= maxLoops)
        fail (syntaxError);
    next();
    const int conditionPosition = getPosition();
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        fail (syntaxError);
    next();
    emitLoopExit();
    compileStatement();
    emitLoopEnd (conditionPosition);
}

// FOR counter = first TO last DO statement. With DOWNTO instead of TO, the counter falls.
void FuncParser::compileFor()
{
    if (jumpsOutOfLoops.size() >= maxLoops)
        fail (syntaxError);
    next();
    const int counter = compileFirstCount();
    const bool isFalling = isKeyword (Keyword::downTo);
    if (! isFalling && ! isKeyword (Keyword::to))
        fail (syntaxError);
    next();

    const int conditionPosition = getPosition();
    emitVariable (opLoadVariable, counter);
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        fail (syntaxError);
    next();
    emit ({ isFalling ? opGreaterEqual : opLessEqual });
    emitLoopExit();

    emitMark (opBlockBegin);
    compileStatement();
    emitVariable (isFalling ? opDecrement : opIncrement, counter);
    emitMark (opBlockEnd);
    emitLoopEnd (conditionPosition);
}

// The part "counter = first" of a FOR loop. Gives the number of the variable that counts.
int FuncParser::compileFirstCount()
{
    if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
        fail (syntaxError);
    const int counter = findOrAddVariable (token.word);
    next();
    if (token.kind != Token::equal && token.kind != Token::assign)
        fail (syntaxError);
    next();
    if (compileExpression() != typeNumber)
        fail (syntaxError);

    auto& variable = variables[static_cast<size_t> (counter)];
    if (variable.isArray)
        fail (syntaxError);
    variable.defined = true;
    variable.valueType = typeNumber;
    emitVariable (opStoreVariable, counter, { .isIntermediate = true });
    return counter;
}

// Stands behind the condition of a loop: when that doesn't hold, the program goes on behind the loop.
void FuncParser::emitLoopExit()
{
    emitMark (opLoopTest);
    jumpsOutOfLoops.push_back ({ emit ({ opJumpIfNot }) });
}

// Stands at the end of a loop: back to its condition. All jumps out of the loop lead behind this.
void FuncParser::emitLoopEnd (int conditionPosition)
{
    emit ({ opJump, static_cast<uint32_t> (conditionPosition) });
    for (const int jump : jumpsOutOfLoops.back())
        makeJumpLeadHere (jump);
    jumpsOutOfLoops.pop_back();
}
