#include "formula/Compiler.h"

#include "constants/Formulas.h"
#include "formula/Nesting.h"

#include <algorithm>
#include <array>

using namespace formula_errors;

namespace {

constexpr size_t maxLoops = 30;
constexpr std::array<const char*, 4> signals { "ENTERLONG", "EXITLONG", "ENTERSHORT", "EXITSHORT" };

}

void FuncParser::compileStatement()
{
    const Nesting nesting (depth);
    if (nesting.isTooDeep())
        fail (syntaxError);
    if (token.kind != Token::name)
        return compileAnonymousOutput();

    const Word word = resolve (token.word);
    const bool isDeclaration = word.is (Keyword::input) || word.is (Keyword::refLine) || word.is (Keyword::variable);
    const int following = peekKind();
    if (following == Token::openIndex ? isElementStore() : (following == Token::assign || following == Token::colon) && ! isDeclaration)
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
            if (breaks.empty())
                fail (syntaxError);
            next();
            emit ({ opBreak });
            breaks.back().push_back (emit ({ opJump }));
            return;

        case Keyword::none: case Keyword::end: case Keyword::then: case Keyword::otherwise: case Keyword::to: case Keyword::downTo:
        case Keyword::loopDo: case Keyword::repeat: case Keyword::until: case Keyword::continueLoop: case Keyword::logicalOr:
        case Keyword::logicalAnd: case Keyword::explorer: case Keyword::system: case Keyword::otherSecurity:
        default:
            fail (syntaxError);
    }
}

// NAME[index] := value, not an expression that begins with an element.
bool FuncParser::isElementStore() const
{
    Scanner ahead (scanner);
    int open = 0;
    for (;;)
    {
        const int kind = ahead.next().kind;
        if (kind == Token::end || kind == Token::semicolon)
            return false;
        open += kind == Token::openIndex ? 1 : kind == Token::closeIndex ? -1 : 0;
        if (open == 0)
        {
            const int after = ahead.next().kind;
            return after == Token::assign || after == Token::colon;
        }
    }
}

void FuncParser::compileAssignment()
{
    const std::string name = token.word;
    if (resolve (name).kind != Word::variable)
        fail (reservedWord);
    const auto index = static_cast<size_t> (getVariable (name));
    next();

    const bool element = token.kind == Token::openIndex;
    if (element)
        compileIndex();
    const bool output = token.kind == Token::colon;
    if (output && variables[index].isOutput)
        fail (alreadyDefined);
    if (output && formula.formulaType == formula_types::trading && std::find (signals.begin(), signals.end(), name) == signals.end())
        fail (notASignal);
    next();

    const int type = compileExpression();
    const bool isSingle = type == typeNumber || type == typeText;
    auto& variable = variables[index];
    if (variable.isArray ? type != variable.valueType : element && ! isSingle)
        fail (wrongElementType);
    if (output && type == typeText)
        fail (wrongOutputType);
    if (! variable.isArray)
        variable.valueType = element && type == typeNumber ? typeSeries : type;
    variable.defined = true;
    variable.isOutput |= output;
    if (formula.formulaType == formula_types::candleColours)
        variable.attributes.colour = 0xff0000;
    emitVariable (opStoreVariable, static_cast<int> (index), ! output, element);
    compileAttributes (static_cast<int> (index));
}

void FuncParser::compileAnonymousOutput()
{
    const int type = compileExpression();
    if (formula.formulaType == formula_types::trading)
        fail (notASignal);
    if (type == typeText)
        fail (wrongOutputType);
    addVariable ({});
    auto& variable = variables.back();
    variable.defined = variable.isOutput = true;
    variable.valueType = type;
    if (formula.formulaType == formula_types::candleColours)
        variable.attributes.colour = 0xff0000;
    const int index = static_cast<int> (variables.size()) - 1;
    emitVariable (opStoreVariable, index);
    compileAttributes (index);
}

void FuncParser::compileAttributes (int index)
{
    for (;;)
    {
        const bool comma = token.kind == Token::comma;
        if (comma)
            next();
        if (token.kind != Token::name || resolve (token.word).kind != Word::attribute)
        {
            if (comma)
                fail (syntaxError);
            return;
        }
        applyAttribute (token.word, variables[static_cast<size_t> (index)].attributes);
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

// NAME (default, minimum, maximum, step)
void FuncParser::compileParameter()
{
    if (token.kind != Token::name)
        fail (syntaxError);
    const Word word = resolve (token.word);
    auto& params = formula.params;
    size_t index = static_cast<size_t> (word.index);
    if (word.kind == Word::variable)
    {
        if (std::any_of (variables.begin(), variables.end(), [&] (auto& variable) { return variable.name == token.word; }))
            fail (alreadyDefined);
        if (params.size() >= maxParameters)
            fail (tooManyParameters);
        index = params.size();
        params.emplace_back().name = token.word;
    }
    else if (word.kind != Word::parameter)
        fail (syntaxError);
    next();

    auto& param = params[index];
    expect (Token::open, syntaxError);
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
    expect (Token::close, syntaxError);
}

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

void FuncParser::compileDeclarations()
{
    next();
    expect (Token::colon, syntaxError);
    emit ({ opDeclarationBegin });
    for (;;)
    {
        if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
            fail (syntaxError);
        const int index = getVariable (token.word);
        next();

        const bool isArray = token.kind == Token::openIndex;
        size_t declaration = 0;
        if (isArray)
        {
            next();
            if (token.kind == Token::number && ! (token.value >= 1 && token.value <= maxArrayLength))
                fail (syntaxError);
            if (compileExpression() != typeNumber)
                fail (syntaxError);
            expect (Token::closeIndex, syntaxError);
            declaration = formula.instructions.size();
            emitVariable (opDeclareArray, index);
        }
        if (token.kind != Token::equal && token.kind != Token::assign)
            fail (syntaxError);
        next();

        const int type = compileExpression();
        auto& variable = variables[static_cast<size_t> (index)];
        variable.defined = true;
        variable.valueType = type;
        variable.isArray = isArray;
        if (isArray)
        {
            if (type != typeNumber && type != typeText)
                fail (wrongType);
            if (type == typeText)
                formula.instructions[declaration].operand |= Instruction::elementBit;
            emitVariable (opFillArray, index, true);
        }
        else
            emitVariable (opStoreVariable, index, true);

        if (token.kind != Token::comma)
            break;
        next();
    }
    emit ({ opDeclarationEnd });
}

void FuncParser::compileBlock()
{
    next();
    emit ({ opBlockBegin });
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
    emit ({ opBlockEnd });
}

void FuncParser::compileWhile()
{
    if (breaks.size() >= maxLoops)
        fail (syntaxError);
    next();
    const int start = getPosition();
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        fail (syntaxError);
    next();
    emit ({ opLoopTest });
    breaks.push_back ({ emit ({ opJumpIfNot }) });
    compileStatement();
    emit ({ opJump, static_cast<uint32_t> (start) });
    for (const int jump : breaks.back())
        jumpHere (jump);
    breaks.pop_back();
}

// FOR counter = first TO last DO statement
void FuncParser::compileFor()
{
    if (breaks.size() >= maxLoops)
        fail (syntaxError);
    next();
    if (token.kind != Token::name || resolve (token.word).kind != Word::variable)
        fail (syntaxError);
    const int counter = getVariable (token.word);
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
    emitVariable (opStoreVariable, counter, true);

    const bool down = isKeyword (Keyword::downTo);
    if (! down && ! isKeyword (Keyword::to))
        fail (syntaxError);
    next();
    const int start = getPosition();
    emitVariable (opLoadVariable, counter);
    if (compileExpression() != typeNumber || ! isKeyword (Keyword::loopDo))
        fail (syntaxError);
    next();
    emit ({ down ? opGreaterEqual : opLessEqual });
    emit ({ opLoopTest });
    breaks.push_back ({ emit ({ opJumpIfNot }) });
    emit ({ opBlockBegin });
    compileStatement();
    emitVariable (down ? opDecrement : opIncrement, counter);
    emit ({ opBlockEnd });
    emit ({ opJump, static_cast<uint32_t> (start) });
    for (const int jump : breaks.back())
        jumpHere (jump);
    breaks.pop_back();
}
